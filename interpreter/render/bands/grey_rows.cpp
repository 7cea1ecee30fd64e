/*
 * Computes one row of grey levels, a byte per pixel, for a gradient or a placed pattern.
 * DLpatternRow() picks one of three ways: a plain tiling, a grid whose copies keep the cell's
 * size, or an exact grid whose copies meet. Both grids share grid_axis, which converts between
 * copy numbers and page pixels in 16-bit fixed point. They write only where a copy lies, so the
 * row is cleared before them.
 */
#include "interpreter/render/bands/grey_rows.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "interpreter/render/blit/rows.h"

namespace {

constexpr int fraction_bits = 16;
constexpr std::int64_t one_pixel = 1 << fraction_bits;

const std::uint8_t *byte_row(const DLsurfaceData &plane, int y)
{
    return static_cast<const std::uint8_t *>(plane.data) + y * plane.widthBytes;
}

const std::uint32_t *bit_row(const DLsurfaceData &plane, int y)
{
    return reinterpret_cast<const std::uint32_t *>(byte_row(plane, y));
}

// The caller keeps x + count within the plane's width. Mask bits are widened to 0 or 255, while
// other planes are copied as one byte per pixel.
void copy_pixels(const DLsurfaceData &plane, int x, int y, std::uint8_t *to, int count)
{
    if (plane.plane != planeMask) {
        std::memcpy(to, byte_row(plane, y) + x, count);
        return;
    }
    const std::uint32_t *row = bit_row(plane, y);
    for (int i = 0; i < count; ++i)
        to[i] = DLbitAt(row, x + i) ? 255 : 0;
}

// One period is fetched from the cell, and the rest of the row repeats it.
void tiled_row(const DLplacedPattern &placed, int x, int y, std::uint8_t *to, int count)
{
    const DLsurfaceData &plane = placed.plane;
    std::int64_t down = std::int64_t{y} - placed.originY;
    int row = DLfloorMod(down, plane.height);
    // Taking off `row` first makes the division exact above the origin too: with a height of 8,
    // down = -1 gives row 7 and cell row -1.
    std::int64_t shift = (down - row) / plane.height * placed.pattern.rowShift;
    // For an 8 by 8 cell with a rowShift of 3 and its origin at 0, y = 17 lies in cell row 2,
    // which is shifted by 6, so x = 0 reads column 2.
    int column = DLfloorMod(x - (placed.originX + shift), plane.width);
    int head = std::min(count, plane.width - column);
    copy_pixels(plane, column, row, to, head);
    // The part from the column to the cell's edge and the part before the column make one period.
    // A short row may end within either.
    copy_pixels(plane, 0, row, to + head, std::min(count - head, column));
    if (count > plane.width)
        byteRowRepeat(to, plane.width, 0, to + plane.width, count - plane.width);
}

// Places copies along one axis, the first at the origin and the others after it. A negative step
// changes only the order in which for_copies() visits them.
class grid_axis {
public:
    // A step below one pixel gives the same places as a step of one. No step gives a single copy.
    grid_axis(std::int32_t origin, std::int32_t signed_step)
        : origin(origin),
          step(signed_step ? std::max(std::abs(std::int64_t{signed_step}), one_pixel) : no_step),
          is_reversed(signed_step < 0)
    {
    }

    int position(int copy) const { return (origin + copy * step) >> fraction_bits; }
    // Rounding down makes each distance this or one more: a step of 8.5 from 0 puts copies at 0,
    // 8, 17 and 25, at distances of 8, 9 and 8.
    int least_distance() const { return step >> fraction_bits; }

    // The last copy that starts at or before the pixel, or -1.
    int copy_at(int pixel) const
    {
        // Measures to the last fraction within the pixel, so that a copy starting partway through
        // it counts. With a step of 8.5 from 0, pixel 16 gives copy 1 and pixel 17 gives copy 2.
        std::int64_t distance = (pixel + 1) * one_pixel - 1 - origin;
        return distance < 0 ? -1 : distance / step;
    }

    // Calls visit(position) for the copies that reach into `first` to `last`, in their order.
    template <class Visitor>
    void for_copies(int size, int first, int last, Visitor visit) const
    {
        // A copy that starts at first - size ends just before `first`, so the next one is the
        // lowest that reaches in. Before the origin copy_at() gives -1, which makes this copy 0.
        int lowest = copy_at(first - size) + 1;
        int highest = copy_at(last);
        for (int copy = lowest; copy <= highest; ++copy)
            visit(position(is_reversed ? lowest + highest - copy : copy));
    }

private:
    // This is 1048576 pixels, so copy 1 falls far outside the row.
    static constexpr std::int64_t no_step = one_pixel << 20;  // beyond every page

    std::int64_t origin;
    std::int64_t step;
    bool is_reversed;
};

// Copies have the size of the cell, so they may overlap or leave gaps. Masks add up.
void grid_row(const DLplacedPattern &placed, int x, int y, std::uint8_t *to, int count)
{
    const DLsurfaceData &plane = placed.plane;
    const DLpatternGrid &grid = placed.pattern.grid;
    bool is_mask = plane.plane == planeMask;
    // A mask is its own stencil. A colour plane is clipped only in the masked mode, and is laid
    // whole if the pattern has no mask.
    const DLsurfaceData *stencil =
        is_mask || grid.tilingMode == DLTILING_MASKED
            ? DLSurfaceFindPlane(&placed.pattern.patternSurface, planeMask)
            : nullptr;
    auto lay_copy = [&](int left, int row) {
        for (int at = std::max(left, x); at < std::min(left + plane.width, x + count); ++at)
            if (!stencil || DLbitAt(bit_row(*stencil, row), at - left))
                to[at - x] = is_mask ? 255 : byte_row(plane, row)[at - left];
    };
    // Where colour copies overlap, the one visited last stays on top, so the order of for_copies()
    // shows in the result.
    grid_axis(grid.originY, grid.stepY).for_copies(plane.height, y, y, [&](int top) {
        grid_axis(grid.originX, grid.stepX)
            .for_copies(plane.width, x, x + count - 1, [&](int left) { lay_copy(left, y - top); });
    });
}

// Each copy reaches to the next, and comes from the variant of its size.
void exact_grid_row(const DLplacedPattern &placed, int x, int y, std::uint8_t *to, int count)
{
    const DLpatternGrid &grid = placed.pattern.grid;
    grid_axis columns(grid.originX, grid.stepX);
    grid_axis rows(grid.originY, grid.stepY);
    int copy_row = rows.copy_at(y);
    if (copy_row < 0)
        return;
    int top = rows.position(copy_row);
    // A fractional step makes some copies one pixel larger than least_distance(), and those use
    // another variant.
    bool is_taller = rows.position(copy_row + 1) - top > rows.least_distance();
    // The row may begin left of the grid, hence the lower bound of 0. A step is at least one
    // pixel, so the positions grow and the loop ends.
    for (int copy = std::max(columns.copy_at(x), 0); columns.position(copy) < x + count; ++copy) {
        int left = columns.position(copy);
        int width = columns.position(copy + 1) - left;
        bool is_wider = width > columns.least_distance();
        // Variant 1 is wider, 2 is taller and 3 is both. Where one is absent the plain cell stands
        // in, and pixels beyond its size stay 0.
        const DLsurfaceData *variant =
            placed.pattern.tileVariants[(is_wider ? 1 : 0) + (is_taller ? 2 : 0)];
        const DLsurfaceData &cell = variant ? *variant : placed.plane;
        int first = std::max(left, x);
        int end = std::min(left + std::min<int>(width, cell.width), x + count);
        if (y - top < cell.height && first < end)
            copy_pixels(cell, first - left, y - top, to + (first - x), end - first);
    }
}

}  // namespace

void DLgradientRow(const DLgradient &gradient, int x, int y, std::uint8_t *to, int count)
{
    std::int64_t step = gradient.stepX[0];
    // The added half rounds to the nearest level: from 100 with a step of 0.25, the third pixel
    // reaches 101.0 and is the first to give 101.
    std::int64_t level = gradient.color[0] * one_pixel + one_pixel / 2 +
                         step * (x - gradient.originX) +
                         std::int64_t{gradient.stepY[0]} * (y - gradient.originY);
    // Only the output is clamped, so a ramp that starts below 0 enters the range at the right
    // pixel.
    for (int i = 0; i < count; ++i, level += step)
        to[i] = static_cast<std::uint8_t>(std::clamp<std::int64_t>(level >> fraction_bits, 0, 255));
}

void DLpatternRow(const DLplacedPattern &placed, int x, int y, std::uint8_t *to, int count)
{
    const DLpatternGrid &grid = placed.pattern.grid;
    if (!grid.isUsed())
        return tiled_row(placed, x, y, to, count);
    std::memset(to, 0, count);
    // Masks have no variants here and take the ordinary grid even in the exact mode.
    if (grid.tilingMode == DLTILING_EXACT && placed.plane.plane != planeMask)
        exact_grid_row(placed, x, y, to, count);
    else
        grid_row(placed, x, y, to, count);
}
