/*
 * Turns drawing requests in device space into calls on the display-list context, with the device
 * origin subtracted. Rectangles, spans and glyphs first go through PDIRprepareDrawing(), which
 * sees to a context and a current fill; a bitmap is copied into a glyph and takes the glyph's way.
 * Colours and screens go to the context directly. Errors come back as a DLresult, and the steps
 * after one are skipped.
 */
#include "interpreter/graphics/device/drawing.h"

#include <algorithm>
#include <string>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/render/screens/screen.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

constexpr std::uint32_t trace_glyphs = 0x20;

void dump_glyph(const DLchar &glyph)
{
    for (int y = 0; y < glyph.height && glyph.bits; ++y) {
        std::string row;
        for (int x = 0; x < glyph.width; ++x)
            row += DLbitAt(glyph.bits + y * glyph.widthBytes / 4, x) ? '#' : '.';
        BIOSprintf("%s\n", row.c_str());
    }
}

}  // namespace

int PDIRlongEdgeShift(const PDIstate *state)
{
    return state->interpreter == PDI_PCL && PDI1page.LongScanPaper && PDI1pixelPlacementMode() != 0;
}

DLresult PDIRprepareDrawing(PDIstate *state)
{
    bool on_pcl_page = PDIisPCL(state) && state->CurrentDevice.type == DEV_PAGE;
    // Must come before PDIRcontext(): once that has made a context, this test fails and the
    // deferred page would no longer be ejected here.
    if (on_pcl_page && !PDIRhasContext(state))
        PDI1ejectDeferredPage();
    if (!PDIRcontext(state))
        return DL_ALLOCFAIL;
    // The fill is loaded into the context, so it waits until there is one.
    if (on_pcl_page && PDI1page.fillIsPending)
        return GetFillPat();
    return DL_SUCCESS;
}

DLresult PDIRrectfill(PDIstate *state, const PDIibox &box)
{
    auto [x, y] = state->CurrentDevice.origin;
    return PDIRrectDirect(state, {box.x0 - x, box.y0 - y, box.x1 - x, box.y1 - y});
}

DLresult PDIRrectDirect(PDIstate *state, const PDIibox &box)
{
    if (DLresult error = PDIRprepareDrawing(state))
        return error;
    return state->CurrentDevice.context->DrawRectangle(box.x0, box.y0, box.x1, box.y1);
}

DLresult PDIRxline(PDIstate *state, int x0, int y, int x1)
{
    if (DLresult error = PDIRprepareDrawing(state))
        return error;
    const PDIdevice &device = state->CurrentDevice;
    // One offset for both ends keeps the span's length. With a shift of 1 and an origin at 100,
    // 130 to 110 becomes 11 to 31.
    int dx = PDIRlongEdgeShift(state) - device.origin.x;
    return device.context->DrawXLine(y - device.origin.y, std::min(x0, x1) + dx,
                                     std::max(x0, x1) + dx);
}

DLresult PDIRdrawchar(PDIstate *state, RefPtr<DLchar> glyph, PDIipoint at)
{
    // PDIRdrawbitmap() hands over its copy unchecked, so a failed allocation ends here, before a
    // context is created for nothing.
    if (!glyph)
        return DL_ALLOCFAIL;
    if (DBGmask(DBGPDI) & trace_glyphs)
        dump_glyph(*glyph);
    if (DLresult error = PDIRprepareDrawing(state))
        return error;
    auto [x, y] = at - state->CurrentDevice.origin;
    return state->CurrentDevice.context->DrawCharacter(std::move(glyph), x, y);
}

DLresult PDIRdrawbitmap(PDIstate *state, const std::uint32_t *rows, PDIipoint size, PDIipoint at)
{
    return PDIRdrawchar(state, PDIRcopyBitmap(state, rows, size), at);
}

RefPtr<DLchar> PDIRcopyBitmap(PDIstate *state, const std::uint32_t *rows, PDIipoint size)
{
    RefPtr<DLchar> glyph = DLCharCreate(state->space, size.x, size.y);
    // Copies whole words by the glyph's own row width, so `rows` must have the same one. With 8
    // bytes a row, 10 rows make 20 words.
    if (glyph)
        std::copy_n(rows, std::size_t{glyph->widthBytes} / 4 * glyph->height, glyph->bits);
    return glyph;
}

DLresult PDIRSetColor(PDIstate *state, std::span<const std::uint8_t> color, bool asFill)
{
    const PDIdevice &device = state->CurrentDevice;
    DBGassert(state->CurrentDevice.context);
    if (device.dlColorFormat == colorFormatIllegal) {
        DBGwarn(DBG, "PDIRSetColor - dlColorFormat = colorFormatIllegal.\n");
        return DL_INVALIDPARAM;
    }
    std::size_t numComps = COLORFORMAT_COMPONENTS(device.dlColorFormat);
    DLcolor value{};
    DBGassert(numComps <= color.size() && numComps <= value.size());
    // A single component goes into every entry of the colour. Several fill the first entries and
    // leave the rest 0.
    if (numComps == 1)
        value.fill(color[0]);
    else
        std::copy_n(color.begin(), numComps, value.begin());
    return asFill ? device.context->SetFillColor(value)
                  : device.context->SetFillPatternColor(value);
}

DLresult PDIRsetWhiteBackground(PDIstate *state)
{
    DLcontext *context = PDIRcontext(state);
    if (!context)
        return DL_ALLOCFAIL;
    // Zero means no ink in a subtractive format, while an additive one needs full light for white.
    DLcolor white{};
    if (state->CurrentDevice.dlColorFormat & COLORFORMAT_ADDITIVE)
        white.fill(255);
    if (DLresult error = context->SetFillColor(white))
        return error;
    return context->Erase();
}

RefPtr<DLScreen> PDIRcreateScreen(PDIstate *state, const PDI1ScreenDesc &thresholds)
{
    // The names are bound by position, so they must follow the order of the members of
    // PDI1ScreenDesc.
    auto [width, height, shift, cells, per_cell, table] = thresholds;
    int depth = COLORFORMAT_BPC(state->CurrentDevice.deviceColorFormat);
    switch (DLScreenKindFor(depth, per_cell > 1)) {
    case screenDiffLUT:
        return DLScreenDiffLUTCreate(state->space, width, height, shift, cells, depth, table);
    case screenMultiLevel:
        return DLScreenMultiLevelCreate(state->space, width, height, shift, cells, per_cell);
    default:
        return DLScreenScaledCreate(state->space, width, height, shift, cells);
    }
}

DLresult PDIRsetMultiBitScreens(PDIstate *state, std::span<const PDI1ScreenDesc> planes)
{
    DLcolorFormat format = state->CurrentDevice.deviceColorFormat;
    if (!COLORFORMAT_SCREENED(format))
        return DL_SUCCESS;
    std::size_t count = COLORFORMAT_PLANES(format);
    DBGassert(count <= planes.size() && count <= DL_MAX_SCREENS);

    // All screens are made before the context is touched. When one fails, the context keeps those
    // it had, and the RefPtrs release the new ones.
    RefPtr<DLScreen> screens[DL_MAX_SCREENS];
    for (std::size_t plane = 0; plane < count; ++plane) {
        screens[plane] = PDIRcreateScreen(state, planes[plane]);
        if (!screens[plane]) {
            DBGwarn(DBGPDI, "PDIRsetMultiBitScreens: No memory for screens\n");
            return DL_ALLOCFAIL;
        }
    }
    DLcontext *context = PDIRcontext(state);
    return context ? context->SetScreen({screens, count}) : DL_ALLOCFAIL;
}
