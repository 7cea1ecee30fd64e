// Drawing of image patches.
//
// Along either axis, a DLscaler maps the pixels of the patch's rectangle onto those of a plane. A
// mask is sampled nearer to the middle of the rectangle's pixels than a colour plane. A plane's row
// is scaled once, and only halftoned anew for each row of the band that it covers.
#include <algorithm>
#include <cstdio>

#include "interpreter/host/cancel.h"
#include "interpreter/render/bands/render_context.h"
#include "interpreter/render/surface/plane_storage.h"

namespace {

constexpr int rows_per_interrupt_point = 128;

// One plane of a patch, as rows of the band.
class patch_plane {
public:
    patch_plane(const DLband &band, const DLspan &span, const DLpatchSource &patch, DLplane code);

    bool exists() const { return plane != nullptr; }

    // Makes the pixels readable.
    DLresult open(const DLScreen *screen);

    // The words of page row y. Rows are asked for from top to bottom.
    const std::uint32_t *row(int y);

private:
    DLresult expand();
    void DLPatchPlaneGeometry();
    void fetch(int index);

    const DLband &band;
    const DLspan &span;
    const DLpatchSource &patch;
    const DLsurfaceData *plane;
    const bool is_mask;
    std::uint8_t *const greys;
    std::uint32_t *const words;

    DLscratchBuffer buffer;
    DLpixelLine first_line{};
    std::ptrdiff_t line_step = 0;
    DLscaler across{};
    DLscaler down{};
    const DLScreen *halftone = nullptr;
    int fetched = -1;  // the index of the latest fetch()
};

patch_plane::patch_plane(const DLband &band, const DLspan &span, const DLpatchSource &patch,
                         DLplane code)
    : band(band), span(span), patch(patch), plane(DLSurfaceFindPlane(&patch.surface, code)),
      is_mask(code == planeMask), greys(is_mask ? band.greys : band.sourceGreys),
      words(is_mask ? band.patchMaskRow : band.sourceRow)
{
    if (plane && !plane->data)
        plane = nullptr;
}

DLresult patch_plane::open(const DLScreen *screen)
{
    int depth = is_mask ? 1 : COLORFORMAT_BPC(patch.surface.colorFormat);
    if ((depth != 1 && depth != 2 && depth != 8) || plane->width <= 0 || plane->height <= 0)
        return DL_INVALIDPARAM;
    first_line.depth = depth;
    first_line.data = plane->data;
    halftone = depth > band.layout.depth ? screen : nullptr;
    DLPatchPlaneGeometry();
    return plane->compressor || DLIsDiscoAllocator(plane->allocator) ? expand() : DL_SUCCESS;
}

DLresult patch_plane::expand()
{
    char caller[sizeof "DLRenderK8DrawPatch"];
    std::snprintf(caller, sizeof caller, "DLRenderK%cDrawPatch", '0' + band.layout.depth);
    void *pixels = buffer.take(is_mask ? BMClassMask : BMClassTemp, plane->uncompressedSize);
    if (!pixels) {
        DBGwarn(DBGDISPLAYLIST, "%s: failure in BMGETBUFFER()\n", caller);
        return DL_ALLOCFAIL;
    }
    first_line.data = pixels;
    return DLExpandPlane(patch.surface.colorFormat, *plane, pixels, caller);
}

// Where the walk through the plane starts and how it steps, by the orientation of the patch.
void patch_plane::DLPatchPlaneGeometry()
{
    std::ptrdiff_t row = plane->widthBytes * 8 / first_line.depth;
    std::ptrdiff_t last_column = plane->width - 1;
    std::ptrdiff_t last_row = (plane->height - 1) * row;
    const struct {
        std::ptrdiff_t first;
        std::ptrdiff_t across;
        std::ptrdiff_t down;
    } walks[] = {
        {0, 1, row},
        {last_column, row, -1},
        {last_row + last_column, -1, -row},
        {last_row, -row, 1},
    };
    int orientation = is_mask ? 0 : patch.flags & DLPATCH_ORIENTATION;
    first_line.first = walks[orientation].first;
    first_line.step = walks[orientation].across;
    line_step = walks[orientation].down;

    bool is_sideways = orientation % 2;
    across = {is_sideways ? plane->height : plane->width, patch.surface.width};
    down = {is_sideways ? plane->width : plane->height, patch.surface.height};
    // Nearly half a page pixel. The axes round it differently where the mask's size is odd.
    if (is_mask) {
        across.bias = std::max(across.source / 2 - 1, 0);
        down.bias = (down.source - 1) / 2;
    }
}

void patch_plane::fetch(int index)
{
    DLpixelLine line = first_line;
    line.first += index * line_step;
    int skipped = span.x1 - patch.surface.left;
    if (line.depth == 1 && line.step == 1 && across.source == across.dest) {
        band.placeBits(static_cast<const std::uint32_t *>(line.data),
                       static_cast<int>(line.first) + skipped, span, words);
        return;
    }
    byteRowScale(line, across, skipped, greys + span.offset(), span.length());
    if (!halftone)
        byteRowPack(band.layout, greys, words, span.words.count);
}

const std::uint32_t *patch_plane::row(int y)
{
    int index = down.sourceOf(y - patch.surface.top);
    if (index != fetched) {
        fetch(index);
        fetched = index;
    }
    if (halftone)
        halftone->imageSpan(greys, words, span.wordX, y, span.words.count);
    return words;
}

const std::uint32_t *complement(const std::uint32_t *row, std::uint32_t *to, int words)
{
    std::transform(row, row + words, to, [](std::uint32_t word) { return ~word; });
    return to;
}

}  // namespace

// `box` is the part that is visible.
DLresult DLrenderContext::paintPatch(const DLpatchSource &patch, const DLbox &box)
{
    const DLspan span = band.span(box.xMin, box.xMax);
    patch_plane color(band, span, patch, planeK);
    patch_plane mask(band, span, patch, planeMask);

    // Without a black plane the mask is the source: as it is when it is all that the patch has,
    // and inverted when the patch has planes of other colours. Without either, the source is white.
    std::uint8_t inkRop = derived.inkRop;
    if (!color.exists() && !mask.exists())
        inkRop = ropWithSource(inkRop, false);
    else if (!color.exists() && patch.surface.numSurfaceData > 1)
        inkRop = ropWithSourceInverted(inkRop);
    bool reads_color = color.exists() && ropUsesSource(inkRop);

    // An opaque source under a transparent pattern paints the pixels outside the mask, and those
    // inside where the pattern has ink. A fill without a mask has ink everywhere or nowhere.
    bool follows_fill = transparency == SourceOpaquePatternTransparent && !derived.isPatternMasked;

    DLresult result = mask.exists() ? mask.open(nullptr) : DL_SUCCESS;
    if (result == DL_SUCCESS && reads_color)
        result = color.open(fill.screen());
    for (int y = box.yMin; y <= box.yMax && result == DL_SUCCESS; ++y) {
        if ((y - box.yMin) % rows_per_interrupt_point == 0 && hostYieldAndCheckCancel())
            return DL_STOP;
        const std::uint32_t *coverage = mask.exists() ? mask.row(y) : nullptr;
        const std::uint32_t *source = reads_color ? color.row(y) : coverage;
        if (coverage && follows_fill)  // patternMaskRow is free, as the pattern has no mask
            coverage = fill.paintsInk()
                           ? nullptr
                           : complement(coverage, band.patternMaskRow, span.words.count);
        blit(inkRop, y, span, source, writeMask(y, span, coverage));
    }
    return result;
}

DLresult DLrenderContext::DrawPatch(RefPtr<DLpatchSource> patch)
{
    ensureDerived();
    const DLsurface &surface = patch->surface;
    DLbox box =
        derived.clipBox & DLbox::ofSize(surface.left, surface.top, surface.width, surface.height);
    if (!derived.drawsSources || box.empty() || surface.numSurfaceData == 0)
        return DL_SUCCESS;
    DLresult result = paintPatch(*patch, box);
    return result == DL_SUCCESS && maskContext ? maskContext->DrawPatch(std::move(patch)) : result;
}
