// A band renderer's life and state.
#include "interpreter/render/bands/renderer.h"

#include <cstring>

#include "interpreter/output/buffers/buffer_manager.h"
#include "interpreter/render/bands/render_context.h"
#include "interpreter/render/display_list/builder.h"
#include "interpreter/render/display_list/color_queries.h"

namespace {

// The colour formats that can be painted, each with the kind its context reports.
// DLRenderCreateContext() returns null for a format that has no row here, so this table decides
// what is accepted.
constexpr struct {
    DLcolorFormat format;
    DLcontextKind kind;
} renderers[] = {
    {colorFormatK1, DLKIND_RENDER_K1},
    {colorFormatK2, DLKIND_RENDER_K2},
    {colorFormatK8, DLKIND_RENDER_K8},
};

// The box has inclusive bounds, as the loops up to yMax show, so a surface at left 0 with width
// 150 ends in column 149.
DLbox box_of(const DLsurface &surface)
{
    return DLbox::ofSize(surface.left, surface.top, surface.width, surface.height);
}

// The plane to paint into, or null.
const DLsurfaceData *color_plane(const DLsurface &surface)
{
    int depth = COLORFORMAT_BPC(surface.colorFormat);
    // A planeK plane without data is passed over, but the first one with data decides: if it is
    // compressed the search ends with null, whatever planes follow.
    for (const DLsurfaceData &plane : surface.planes()) {
        if (plane.plane != planeK || !plane.data)
            continue;
        if (!plane.compressor)
            return &plane;
        DBGwarn(DBG, "Error: DLRenderK%dCreateContext called with compressed surfaceData\n", depth);
        return nullptr;
    }
    DBGwarn(DBG, "Warning: DLRenderK%dCreateContext no planes found\n", depth);
    return nullptr;
}

// The plane that records what is covered, or null.
const DLsurfaceData *mask_plane(const DLsurface &surface)
{
    // A surface without a mask plane is normal and gives null silently. A mask plane that is
    // compressed or has no data is reported and then ignored, so the colour plane still gets its
    // context.
    const DLsurfaceData *plane = DLSurfaceFindPlane(&surface, planeMask);
    if (!plane || (plane->data && !plane->compressor))
        return plane;
    DBGwarn(DBG, "DLRenderK%dCreateContext ignoring %s plane %d\n",
            COLORFORMAT_BPC(surface.colorFormat), plane->data ? "compressed" : "unallocated",
            planeMask);
    return nullptr;
}

// Takes the place of the usual release for a context built inside a buffer of the buffer manager.
// The destructor is called by hand, and before the buffer goes back, because the references that
// the members hold must be dropped while the record still exists.
void release_to_buffer_manager(RefCountObject *object, const char *file, int line)
{
    auto *context = static_cast<DLrenderContext *>(object);
    context->~DLrenderContext();
    BuffMgrReleaseBuffer(context, file, line);
}

// A context that sets every pixel that is drawn into a 1-bit plane.
RefPtr<DLcontext> create_marker(PMspace *space, const DLbox &box, int widthBytes, void *bits)
{
    // This record may die with the function because the context keeps its own copy of the plane's
    // description. The memory at `bits` is not copied and has to outlive the context.
    DLsurface surface{};
    surface.left = static_cast<std::int16_t>(box.xMin);
    surface.top = static_cast<std::int16_t>(box.yMin);
    surface.width = static_cast<std::int16_t>(box.width());
    surface.height = static_cast<std::int16_t>(box.height());
    surface.colorFormat = colorFormatK1;
    DLSurfaceInitPlanes(&surface, surface.width, surface.height, widthBytes, &bits, nullptr);
    RefPtr<DLcontext> context = DLRenderCreateContext(space, surface, false);
    // With this operation the fill no longer matters: even the white fill that a context starts
    // with sets the pixels it covers.
    if (context)
        context->SetRop(rop_all_black);
    return context;
}

// Draws a pattern's own display list into a grey plane and a mask. The pattern gets them only when
// they are complete: an allocation on the way may render other bands that use it.
DLresult render_pattern_list(DLpatternDesc &pattern, PMspace *space)
{
    // This reference keeps the display list alive while it is drawn, even if the pattern lets go
    // of its own in the meantime.
    RefPtr<DLcontext> list = pattern.context;
    RefPtr<DLpatternDesc> cell = DLPatternCreate(space);
    if (!cell)
        return DL_ALLOCFAIL;
    DLresult result =
        DLPatternAllocate(cell.get(), pattern.width, pattern.height, DLPATTERN_COLOR_AND_MASK);
    if (result != DL_SUCCESS)
        return result == DL_INVALIDPARAM ? DL_ILLEGAL_PATTERN : result;
    // A list that answers DL_BUILDCONTEXT has only recorded its drawings, so it is replayed into a
    // renderer made for the cell. Any other result is already the final one.
    result = list->DLRender(&cell->patternSurface);
    if (result == DL_BUILDCONTEXT) {
        RefPtr<DLcontext> renderer = DLRenderCreateContext(space, cell->patternSurface, false);
        result = renderer ? static_cast<DLbuildContext &>(*list).DLReplay(*renderer) : DL_ALLOCFAIL;
    }
    // Rendering that was set off by an allocation may have given the pattern its surface already.
    // That one is kept then, and the cell is dropped with its own.
    if (result == DL_SUCCESS && !pattern.hasSurface())
        std::swap(pattern.patternSurface, cell->patternSurface);
    return result;
}

// The sum of all words that aren't 0, each combined with its row and its place in the row.
std::uint32_t plane_checksum(DLpixelLayout layout, const DLbox &box, const DLsurfaceData &plane)
{
    std::uint32_t sum = 0;
    // The last word is masked so that the padding after the last pixel doesn't count. With 40
    // pixels of 1 bit, last_pixel is 39 and last_word is 1, and of that word only the first 8 bits
    // are summed.
    int last_pixel = box.width() - 1;
    int last_word = layout.wordOf(last_pixel);
    const auto *row = static_cast<const std::uint32_t *>(plane.data);
    for (int y = box.yMin; y <= box.yMax; ++y, row += plane.widthBytes / 4) {
        for (int i = 0; i <= last_word; ++i) {
            std::uint32_t word = row[i];
            if (i == last_word)
                word &= layout.rightMask(last_pixel);
            // Skipping zero words makes a blank plane sum to 0 at any position. The sum is
            // unsigned and simply wraps around.
            if (word != 0)
                sum += y ^ word ^ 4 * i;
        }
    }
    return sum;
}

}  // namespace

// Must agree with the constructor, which hands the memory right behind the record to the band as
// its scratch rows. A smaller result would let those rows run past the allocation.
std::size_t DLRenderContextSize(DLcolorFormat colorFormat, int width)
{
    return sizeof(DLrenderContext) +
           DLband::scratchBytes(DLpixelLayout(COLORFORMAT_BPC(colorFormat)), width);
}

RefPtr<DLcontext> DLRenderCreateContext(PMspace *space, const DLsurface &surface,
                                        bool useBufferManager)
{
    auto renderer = std::ranges::find(renderers, surface.colorFormat,
                                      [](const auto &each) { return each.format; });
    // The box is tested before any plane is looked at, so the code below can rely on at least one
    // row and one pixel.
    if (renderer == std::end(renderers) || box_of(surface).empty())
        return nullptr;
    const DLsurfaceData *plane = color_plane(surface);
    if (!plane)
        return nullptr;
    // Rows are read and written as 32-bit words, so their length must be a multiple of 4 bytes and
    // hold the full width.
    DBGassert(plane->widthBytes % 4 == 0 &&
              plane->widthBytes >= DLrowBytes(surface.width, COLORFORMAT_BPC(surface.colorFormat)));

    RefPtr<DLcontext> maskContext;
    // Once a usable mask plane is found, failing to make its context fails the whole call, since
    // drawings would otherwise go unmarked.
    if (const DLsurfaceData *mask = mask_plane(surface)) {
        maskContext = create_marker(space, box_of(surface), mask->widthBytes, mask->data);
        if (!maskContext)
            return nullptr;
    }
    std::size_t size = DLRenderContextSize(surface.colorFormat, surface.width);
    // If the buffer manager has nothing to give, the memory space is used instead. Only memory
    // from the manager gets the special release below.
    void *buffer = useBufferManager ? BuffMgrGetBuffer(BMClassContext, size) : nullptr;
    auto context =
        DLConstruct<DLrenderContext>(buffer ? buffer : DLAllocatorAlloc(space, size, DLALLOC_LIST),
                                     renderer->kind, space, surface, *plane, maskContext);
    if (buffer)
        context->release = release_to_buffer_manager;
    return context;
}

RefPtr<DLcontext> DLMaskContextCreate(PMspace *space, int x, int y, int width, int height,
                                      void *bits)
{
    // The surface record holds these values in 16 bits. A width of 40000 would turn into -25536
    // there, so such values are refused before they are narrowed.
    if (std::min(x, y) < INT16_MIN || std::max({x, y, width, height}) > INT16_MAX)
        return nullptr;
    RefPtr<DLcontext> context =
        create_marker(space, DLbox::ofSize(x, y, width, height), DLrowBytes(width, 1), bits);
    // Erase() with a solid fill ignores the operation and writes the fill, which is still the
    // initial white. So the bitmap is cleared although drawings set bits.
    if (context)
        context->Erase();
    return context;
}

// The base comes first because the band takes its depth from colorFormat, and the band is declared
// before the fill, which is built on it. `this + 1` is the first byte behind the record.
DLrenderContext::DLrenderContext(DLcontextKind kind, PMspace *space, const DLsurface &surface,
                                 const DLsurfaceData &plane, RefPtr<DLcontext> maskContext)
    : DLcontext(kind, surface.colorFormat, space), surfaceData(plane),
      band(DLpixelLayout(COLORFORMAT_BPC(colorFormat)), box_of(surface), plane.data,
           plane.widthBytes, this + 1),
      fill(band, colorFormat, space), maskContext(std::move(maskContext))
{
}

// Only drops the derived state; the next drawing works it out again through ensureDerived(). Every
// setter that changes something derive() reads has to end here, or drawings go on with old values.
DLresult DLrenderContext::stateChanged()
{
    isDerived = false;
    return DL_SUCCESS;
}

// The mask context isn't told of fills. It marks pixels whatever its fill is, and its Erase()
// clears the mask only because that fill stays white.
DLresult DLrenderContext::SetFillColor(DLcolor color)
{
    fill.setColor(color[0]);
    return stateChanged();
}

DLresult DLrenderContext::SetFillGradient(const DLgradient &gradient)
{
    fill.setGradient(gradient);
    return stateChanged();
}

DLresult DLrenderContext::SetFillPattern(RefPtr<DLpatternDesc> pattern)
{
    // A null pattern is not an error: it leaves the current fill in place.
    if (!pattern)
        return DL_SUCCESS;
    // A pattern that is still only a display list is drawn at this point. Nothing in this context
    // has changed yet, so a failure here or in the checks below keeps the old fill.
    if (pattern->context && !pattern->hasSurface())
        if (DLresult result = render_pattern_list(*pattern, space))
            return result;
    if (!pattern->hasSurface())
        return DL_ILLEGAL_PATTERN;
    for (const DLsurfaceData &plane : pattern->patternSurface.planes())
        if (!plane.data || plane.compressor || plane.width <= 0 || plane.height <= 0)
            return DL_ILLEGAL_PATTERN;
    fill.setPattern(std::move(pattern));
    return stateChanged();
}

DLresult DLrenderContext::SetFillPatternOrigin(int x, int y)
{
    fill.setOrigin(x, y);
    return stateChanged();
}

DLresult DLrenderContext::SetFillPatternColor(DLcolor color)
{
    fill.setPatternColor(color[0]);
    return stateChanged();
}

// A screen of another depth counts as none. One that has no room for its tiles works without them.
DLresult DLrenderContext::SetScreen(DLscreens screens)
{
    // There is only a black plane here, so the first screen is the one that counts.
    RefPtr<DLScreen> screen = screens.empty() ? nullptr : screens.front();
    if (screen && COLORFORMAT_SCREENED(colorFormat))
        screen->getTileCache(band.layout.depth, true);
    fill.setScreen(screen && screen->depth() == band.layout.depth ? screen : nullptr);
    return stateChanged();
}

// The mask context gets the same pushes and pops, so that both clip stacks stay level and it marks
// nothing outside the clip. It is served first because the reference is moved away afterwards.
DLresult DLrenderContext::ClipPush(RefPtr<DLclip> pushed)
{
    if (maskContext)
        maskContext->ClipPush(pushed);
    DLcontext::ClipPush(std::move(pushed));
    return stateChanged();
}

DLresult DLrenderContext::ClipPop()
{
    if (maskContext)
        maskContext->ClipPop();
    stateChanged();
    return DLcontext::ClipPop();
}

DLresult DLrenderContext::SetRop(std::uint8_t code)
{
    rop = code;
    return stateChanged();
}

// Any value is stored; derive() treats one beyond TransparentMask as opaque. The mask context
// isn't told, and Erase() relies on that when it puts the mask context back to its transparent
// mode.
DLresult DLrenderContext::SetTransparency(DLtransparency mode)
{
    transparency = mode;
    return stateChanged();
}

// Turns the settings into what the drawing methods test. The fill is prepared first, since the
// answers it gives afterwards shape all that follows.
void DLrenderContext::derive()
{
    DLtransparency mode =
        transparency <= TransparentMask ? transparency : SourceOpaquePatternOpaque;
    bool is_pattern_opaque = mode & DL_OPAQUE_PATTERN;
    fill.prepare(!is_pattern_opaque);

    std::uint8_t inkRop = ropForInk(rop);
    std::optional<bool> solid = fill.solidFill();
    // A solid fill becomes part of the code, so no pattern rows are needed. The code 0xf0, which
    // copies the pattern, becomes 0xff for black and 0x00 for white.
    derived.inkRop = solid ? ropWithPattern(inkRop, *solid) : inkRop;
    derived.clipBox = clip ? band.box & clip->box : band.box;
    derived.isClipMasked = clip && clip->mask;
    derived.isSourceOpaque = mode & DL_OPAQUE_SOURCE;

    // A plain white fill is a pattern that is transparent all over. Of an opaque source, only the
    // white is painted then.
    bool is_fill_transparent = !is_pattern_opaque && mode != TransparentMask && !fill.paintsInk() &&
                               inkRop != ROP_ALL_ONES;
    // A fill that is transparent all over may have no mask of its own. writeMask() then takes its
    // mask as empty, which leaves just the white pixels of an opaque source.
    derived.isPatternMasked = is_fill_transparent || (!is_pattern_opaque && fill.hasMask());
    bool changes_pixels = derived.inkRop != ROP_DESTINATION;
    derived.drawsShapes = changes_pixels && !is_fill_transparent;
    derived.drawsSources = changes_pixels && (!is_fill_transparent || derived.isSourceOpaque);
    isDerived = true;
}

// Every plane of the destination must be a planeK plane with the same row length and size, so a
// surface that also has a mask plane is refused. The copy allows for overlap, as the destination
// may be the band's own memory. A lent plane stays the property of whoever owns the band.
DLresult DLrenderContext::DLRender(DLsurface *destination)
{
    if (box_of(*destination) != band.box)
        return DL_INVALIDPLANE;
    for (DLsurfaceData &plane : destination->planes()) {
        if (plane.plane != planeK || plane.widthBytes != surfaceData.widthBytes ||
            plane.currentSize != surfaceData.currentSize)
            return DL_INVALIDPLANE;
        if (plane.data)
            std::memmove(plane.data, surfaceData.data, surfaceData.currentSize);
        else
            plane.data = surfaceData.data;
    }
    return DL_SUCCESS;
}

// A given surface is measured by its own box but read at this band's depth, so it should have the
// same colour format.
std::uint32_t DLrenderContext::Checksum(const DLsurface *surface)
{
    if (!surface)
        return plane_checksum(band.layout, band.box, surfaceData);
    std::uint32_t sum = 0;
    for (const DLsurfaceData &plane : surface->planes())
        if (plane.plane == planeK)
            sum += plane_checksum(band.layout, box_of(*surface), plane);
    return sum;
}

DLresult DLrenderContext::DLQueryValue(int code, void *valuePtr)
{
    DBGassert(valuePtr != NULL);
    // Both answers are a 32-bit 1, so the caller must supply room for that. All other codes are
    // left to the colour queries.
    if (code == DLQUERY_SCALES_PATCHES || code == DLQUERY_TURNS_PATCHES) {
        *static_cast<std::int32_t *>(valuePtr) = 1;
        return DL_SUCCESS;
    }
    DLresult result = DLQueryColorsOpaque(colorFormat, code, valuePtr);
    return result == DL_UNSUPPORTED ? DL_INVALIDPARAM : result;
}

std::uint32_t DLrenderContext::QueryUsage(int code)
{
    if (code != DLUSAGE_ALL_BYTES)
        return 0;
    // Counts the bytes of the painted planes, with the mask plane added by its own context. The
    // records and scratch rows are not included.
    return surfaceData.currentSize + (maskContext ? maskContext->QueryUsage(code) : 0);
}
