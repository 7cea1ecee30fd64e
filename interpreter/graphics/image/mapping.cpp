/*
 * Works out how image samples and page pixels correspond, and converts boxes of one into boxes of
 * the other. The matrix is first classified, and if it runs along the axes its edges are moved to
 * whole pixels. Only then is the box cut to the page and the matrix inverted into fixed-point
 * steps, so that the inverse agrees with the moved edges. Going from pixels to samples uses those
 * steps alone, while going from samples to pixels uses the forward matrix in doubles.
 */
#include "interpreter/graphics/image/mapping.h"

#include <cmath>

namespace {

// Positions and steps stay below this, so that no sum of them overflows.
constexpr double largest_position = 1 << 28;

// A coefficient below this share of its neighbour is taken as the rounding error of a quarter turn.
constexpr double dead_zone = 5e-6;

// Beside 100, for example, anything up to 0.0005 is negligible.
bool is_negligible(double coefficient, double neighbour)
{
    return std::abs(coefficient) <= dead_zone * std::abs(neighbour);
}

// The first pixel whose centre lies at or beyond the coordinate.
double pixel_from(double coordinate)
{
    // The centre of pixel 2 is at 2.5, so 2.5 gives 2 and 2.6 gives 3.
    return std::ceil(coordinate - 0.5);
}

// Moves both ends of one axis to pixel edges, at least a pixel apart.
void fit_to_pixels(double &step, double &offset, int samples)
{
    // The end must be computed before the offset is moved. With offset 10.2, step 0.25 and 10
    // samples, the ends 10.2 and 12.7 become 10 and 13, and the step 0.3. If both ends meet, the
    // axis gets one pixel, in the direction of the old step.
    double end = pixel_from(offset + step * samples);
    offset = pixel_from(offset);
    step = (end != offset ? end - offset : std::copysign(1.0, step)) / samples;
}

void IMGclampOrthoMapping(IMGmapping &mapping)
{
    auto &[a, b, c, d, tx, ty, stamp] = mapping.Xform;
    int width = mapping.source.width(), height = mapping.source.height();
    if (mapping.isSideways) {
        // Exact zeros make the inverse steps exact too, so one source coordinate stays constant
        // along a device row. The walk relies on this to reuse its samples. Sideways, x on the
        // page follows the source lines, hence c goes with the height.
        a = d = 0;
        fit_to_pixels(c, tx, height);
        fit_to_pixels(b, ty, width);
    } else {
        b = c = 0;
        fit_to_pixels(a, tx, width);
        fit_to_pixels(d, ty, height);
    }
}

// False for NaN too.
bool is_in_range(PDIdpoint point)
{
    return std::abs(point.x) < largest_position && std::abs(point.y) < largest_position;
}

IMGfixed IMGfixedFromDouble(double value)
{
    return std::llround(value * IMG_ONE);
}

bool IMGmatrixToFixed(IMGmapping &mapping)
{
    const PDIdmatrix &inverse = mapping.inverseXform;
    PDIdpoint origin =
        matrixTransformPoint(inverse, {mapping.box.xMin + 0.5, mapping.box.yMin + 0.5});
    double width = mapping.box.width(), height = mapping.box.height();
    // Steps are tested over the whole box, not singly. Each term of positionOf then stays below
    // 2^28, or 2^60 in fixed point, and the sum of three fits in 64 bits.
    if (!is_in_range(origin) || !is_in_range({inverse.a * width, inverse.b * width}) ||
        !is_in_range({inverse.c * height, inverse.d * height}))
        return false;
    mapping.origin = {IMGfixedFromDouble(origin.x), IMGfixedFromDouble(origin.y)};
    mapping.perDX = {IMGfixedFromDouble(inverse.a), IMGfixedFromDouble(inverse.b)};
    mapping.perDL = {IMGfixedFromDouble(inverse.c), IMGfixedFromDouble(inverse.d)};
    return true;
}

}  // namespace

IMGposition IMGmapping::positionOf(int x, int y) const
{
    x -= box.xMin;
    y -= box.yMin;
    return {origin.x + x * perDX.x + y * perDL.x, origin.y + x * perDX.y + y * perDL.y};
}

DLbox IMGmapping::reach(const DLbox &device) const
{
    // Positions are linear in x and y, so the four corner pixels hold the extremes.
    IMGposition first = positionOf(device.xMin, device.yMin);
    PDIboxOf<IMGfixed> bounds{first.x, first.y, first.x, first.y};
    bounds.extend(positionOf(device.xMax, device.yMin));
    bounds.extend(positionOf(device.xMin, device.yMax));
    bounds.extend(positionOf(device.xMax, device.yMax));
    return {IMGfloor(bounds.x0), IMGfloor(bounds.y0), IMGfloor(bounds.x1), IMGfloor(bounds.y1)};
}

DLbox IMGmapping::sourceOf(const DLbox &device) const
{
    DLbox samples = reach(device);
    if (!isOrthogonal)
        return samples & source;
    // Rounding may carry a pixel at the edge just outside. It takes the nearest sample.
    return {std::clamp(samples.xMin, 0, source.xMax), std::clamp(samples.yMin, 0, source.yMax),
            std::clamp(samples.xMax, 0, source.xMax), std::clamp(samples.yMax, 0, source.yMax)};
}

DLbox IMGmapping::deviceOf(const DLbox &samples) const
{
    auto corner = [&](double x, double y) { return matrixTransformPoint(Xform, {x, y}); };
    PDIdpoint first = corner(samples.xMin, samples.yMin);
    PDIboxOf<double> bounds{first.x, first.y, first.x, first.y};
    bounds.extend(corner(samples.xMax + 1, samples.yMin));
    bounds.extend(corner(samples.xMin, samples.yMax + 1));
    bounds.extend(corner(samples.xMax + 1, samples.yMax + 1));
    // The far edge is the first pixel not covered, hence the -1: edges at 10 and 13 give pixels 10
    // to 12. A box that covers no centre, such as 10.6 to 11.4, gives 11 to 10, which is empty.
    return {PDItoInt(pixel_from(bounds.x0)), PDItoInt(pixel_from(bounds.y0)),
            PDItoInt(pixel_from(bounds.x1)) - 1, PDItoInt(pixel_from(bounds.y1)) - 1};
}

std::optional<IMGmapping> IMGComputeMapping(PDIdmatrix Xform, int swidth, int sheight,
                                            const DLbox &page)
{
    auto [a, b, c, d, tx, ty, stamp] = Xform;
    // One infinite or NaN coefficient is enough to make the sum not finite.
    if (swidth <= 0 || sheight <= 0 || !std::isfinite(a + b + c + d + tx + ty) || a * d == b * c)
        return std::nullopt;

    IMGmapping mapping{.Xform = Xform, .source = DLbox::ofSize(0, 0, swidth, sheight)};
    mapping.isSideways = is_negligible(a, b) && is_negligible(d, c);
    mapping.isOrthogonal = mapping.isSideways || (is_negligible(b, a) && is_negligible(c, d));
    if (mapping.isOrthogonal)
        IMGclampOrthoMapping(mapping);
    mapping.box = mapping.deviceOf(mapping.source) & page;

    // The order counts: the inverse is filled in before IMGmatrixToFixed reads it, and an empty
    // box gets no further.
    if (mapping.box.empty() || matrixInvertDouble(mapping.Xform, mapping.inverseXform) != PDI_OK ||
        !IMGmatrixToFixed(mapping))
        return std::nullopt;
    return mapping;
}
