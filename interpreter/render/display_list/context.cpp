/*
 * Gives each operation of a context a default that accepts the call and draws nothing. Of the
 * state, only the clip, the raster operation, the transparency and the neutral axis are kept;
 * colours, patterns and screens are dropped, so a kind that paints must store them itself. The
 * null context is a plain object of this class.
 */
#include "interpreter/render/display_list/context.h"

#include "interpreter/render/display_list/color_queries.h"
#include "interpreter/render/display_list/pattern.h"

RefPtr<DLcontext> DLNullContextCreate(DLcolorFormat colorFormat, PMspace *space)
{
    return DLConstruct<DLcontext>(DLAllocatorAlloc(space, sizeof(DLcontext), DLALLOC_LIST),
                                  DLKIND_NULL, colorFormat, space);
}

DLresult DLcontext::Stop()
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetFillColor(DLcolor)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetFillGradient(const DLgradient &)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetFillPattern(RefPtr<DLpatternDesc>)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetFillPatternOrigin(int, int)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetFillPatternColor(DLcolor)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetScreen(DLscreens)
{
    return DL_SUCCESS;
}

DLresult DLcontext::ClipPush(RefPtr<DLclip> pushed)
{
    // A clip that is already linked was cut to its enclosing clip, so it may only be pushed again
    // inside that same one.
    if (pushed->prev)
        DBGassert(pushed->prev == clip);
    // Must come before the assignment, while `clip` is still the enclosing one. With columns 0 to
    // 99 in force, a push of 50 to 149 leaves 50 to 99 visible.
    DLClipIntersect(pushed.get(), clip.get());
    clip = std::move(pushed);
    return DL_SUCCESS;
}

DLresult DLcontext::ClipPop()
{
    if (!clip)
        return DL_NO_CLIP;
    // The links between the clips serve as the stack, so a pop restores the enclosing clip without
    // computing anything.
    clip = clip->prev;
    return DL_SUCCESS;
}

DLresult DLcontext::SetRop(std::uint8_t code)
{
    rop = code;
    return DL_SUCCESS;
}

DLresult DLcontext::SetTransparency(DLtransparency mode)
{
    transparency = mode;
    return DL_SUCCESS;
}

DLresult DLcontext::DrawCharacter(RefPtr<DLchar>, int, int)
{
    return DL_SUCCESS;
}

DLresult DLcontext::DrawRectangle(int, int, int, int)
{
    return DL_SUCCESS;
}

DLresult DLcontext::DrawTrapezon(const DLtrapezon &)
{
    return DL_SUCCESS;
}

DLresult DLcontext::DrawXLine(int y, int x1, int x2)
{
    // The call is virtual, so a kind that overrides only DrawRectangle() gets its lines there too,
    // as rectangles of one row.
    return DrawRectangle(x1, y, x2, y);
}

DLresult DLcontext::DrawPatch(RefPtr<DLpatchSource>)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetStatePair(std::uint8_t, std::uint8_t)
{
    return DL_SUCCESS;
}

DLresult DLcontext::Reclaim(std::uint32_t)
{
    // Nothing is held here that could be freed, and success would claim that memory was gained.
    return DL_COMPRESSFAIL;
}

DLresult DLcontext::Erase()
{
    return DL_SUCCESS;
}

DLresult DLcontext::DLRender(DLsurface *)
{
    return DL_SUCCESS;
}

std::uint32_t DLcontext::Checksum(const DLsurface *)
{
    DBGstop();
}

DLresult DLcontext::DLQueryValue(int code, void *valuePtr)
{
    // The helpers behind the query write through this pointer, so callers must always pass a place
    // for the answer.
    DBGassert(valuePtr != NULL);
    return DLQueryColorsOpaque(colorFormat, code, valuePtr);
}

std::uint32_t DLcontext::QueryUsage(int)
{
    return 0;
}

DLresult DLcontext::SetObjectHalftone(int, int, int)
{
    return DL_SUCCESS;
}

DLresult DLcontext::SetNeutralAxis(DLneutralAxis axis)
{
    neutralAxis = axis;
    return DL_SUCCESS;
}
