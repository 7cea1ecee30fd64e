// Draws a strongly enlarged image as filled shapes, one for each rectangle of equal samples.
//
// A shape has a black source and takes its colour from the fill. So the samples become the fill,
// and the raster operation is rewritten to take from the fill what it would take from the source.
#include <algorithm>
#include <array>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/host/cancel.h"
#include "interpreter/render/blit/rop.h"

namespace {

// Bits 0 and 1 of an operation are its results when source and fill are black, bits 2 and 3 those
// for a white source. The latter also become bits 4 to 7, the results for a white fill.
std::uint8_t with_fill_as_source(std::uint8_t rop)
{
    const int with_black_source = rop & 0b0011, with_white_source = rop & 0b1100;
    return with_black_source | with_white_source | with_white_source << 2 | with_white_source << 4;
}

// The largest rectangle of one ink that starts at the top left corner of `area`.
DLbox IMGFastFillFindRect(const IMGstate &image, DLbox area, std::uint8_t ink)
{
    DLbox best = DLbox::ofSize(area.xMin, area.yMin, 1, 1);
    for (int y = area.yMin; y <= area.yMax && !area.empty(); ++y) {
        std::span row = image.pixarray.row(y);
        int end = area.xMin;
        while (end <= area.xMax && IMGsample(image.srcFormat, row.data(), end) == ink)
            ++end;
        area.xMax = end - 1;
        DLbox found{area.xMin, area.yMin, area.xMax, y};
        if (found.width() * found.height() > best.width() * best.height())
            best = found;
    }
    return best;
}

bool fill_slanted(const IMGstate &image, const DLbox &samples)
{
    auto corner = [&](double x, double y) {
        PDIdpoint point = matrixTransformPoint(image.Xform, {x, y});
        return PDIpoint{float(point.x), float(point.y)};
    };
    int right = samples.xMax + 1, bottom = samples.yMax + 1;
    PDIpoint corners[] = {corner(samples.xMin, samples.yMin), corner(right, samples.yMin),
                          corner(right, bottom), corner(samples.xMin, bottom)};
    return NFfillPoints(image.state, corners, CenterPixel) == PDI_OK;
}

bool fill_samples(const IMGstate &image, const DLbox &samples, std::uint8_t ink)
{
    DLbox pixels = image.mapping.deviceOf(samples) & image.mapping.box;
    if (pixels.empty())
        return true;
    if (PDI1setFillColor(ink) != DL_SUCCESS)
        return false;
    if (!image.mapping.isOrthogonal)
        return fill_slanted(image, samples);
    PDIibox box = IMGdeviceSpace(image, pixels);
    return image.clipped ? clipFillPixels(image.state, box) == PDI_OK
                         : PDIRrectfill(image.state, box) == DL_SUCCESS;
}

DLresult fill_rectangles(const IMGstate &image, const DLbox &source)
{
    std::array<int, IMG_FAST_FILL_ROWS> progress;  // the first column of each row that is left
    progress.fill(source.xMin);
    for (int i = 0; i < source.height(); ++i) {
        if (hostYieldAndCheckCancel())
            return DL_STOP;
        while (progress[i] <= source.xMax) {
            int x = progress[i];
            DLbox area{x, source.yMin + i, source.xMax, source.yMin + i};
            while (area.yMax < source.yMax && progress[area.yMax + 1 - source.yMin] == x)
                ++area.yMax;
            std::uint8_t ink = IMGsample(image.srcFormat, image.pixarray.row(area.yMin).data(), x);
            DLbox found = IMGFastFillFindRect(image, area, ink);
            if (!fill_samples(image, found, ink))
                return DL_ALLOCFAIL;
            std::fill_n(&progress[i], found.height(), found.xMax + 1);
        }
    }
    return DL_SUCCESS;
}

}  // namespace

// The samples replace the current fill, so the result must not depend on that.
bool IMGFastFillSupported(PDIstate *state)
{
    std::int32_t is_black = 0;
    if (PDI1.foregroundKind == FG_PLAIN_COLOR)
        state->CurrentDevice.context->DLQueryValue(DLQUERY_FILL_IS_BLACK, &is_black);
    return PDI1.sourceOpaque && (is_black || (PDI1.patternOpaque && !ropUsesPattern(PDI1.rop)));
}

DLresult IMGFastFill(IMGstate &image, const IMGpatch &pt)
{
    DLresult result = PDIRprepareDrawing(image.state);
    if (result == DL_SUCCESS)
        result = PDIRsetopcode(with_fill_as_source(PDI1.rop));
    if (result == DL_SUCCESS)
        result = PDIRsettransparency(true, true);
    if (result == DL_SUCCESS)
        result = fill_rectangles(image, pt.source);
    PDIsetBrushChanged();  // the next drawing installs fill, operation and transparency again
    return result;
}
