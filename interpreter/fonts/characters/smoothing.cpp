/*
 * Slides a window of five by five pixels along a row and turns its middle pixel into a block of
 * two by two or four by four. BMsmoothRow feeds the window one column at a time, BMsmoothWindow
 * fills the block and flips its corners, and is_step decides for each corner. Nothing is kept
 * between calls, so a row needs just the two rows on either side of it.
 */
#include "interpreter/fonts/characters/smoothing.h"

#include "interpreter/render/surface/pixel_layout.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// The corner lies in the direction (dx, dy).
bool is_step(const std::array<std::uint8_t, 5> &window, int dx, int dy)
{
    // Offsets are mirrored by dx and dy, so that (1, 1) is the tested corner in each of the four
    // directions.
    auto pixel = [&](int x, int y) { return window[2 + y * dy] >> (2 - x * dx) & 1; };
    auto same = [&](int x, int y) { return pixel(x, y) == pixel(0, 0); };
    if (same(1, 0) || same(0, 1) || !same(-1, 0) || !same(0, -1))
        return false;
    // Black pixels that touch only here belong to one thin line, which must not break.
    if (pixel(0, 0) && same(1, 1))
        return false;
    bool runs_across = same(-2, 0) && !same(-1, 1) && !same(-2, 1);
    bool runs_down = same(0, -2) && !same(1, -1) && !same(1, -2);
    return !(runs_across && runs_down);
}

}  // namespace

std::uint16_t BMsmoothWindow(const std::array<std::uint8_t, 5> &window, int factor)
{
    // The pixels of a block's corners: top left and right, bottom left and right.
    static constexpr std::uint16_t corners_of_2x2[] = {0x8, 0x4, 0x2, 0x1};
    static constexpr std::uint16_t corners_of_4x4[] = {0xc800, 0x3100, 0x008c, 0x0013};
    const std::uint16_t *corners = factor == 4 ? corners_of_4x4 : corners_of_2x2;
    std::uint16_t block = window[2] & 4 ? (1 << factor * factor) - 1 : 0;
    for (int corner = 0; corner < 4; ++corner)
        if (is_step(window, corner % 2 ? 1 : -1, corner / 2 ? 1 : -1))
            block ^= corners[corner];
    return block;
}

void BMsmoothRow(std::span<const std::uint32_t *const, 5> rows, std::span<std::uint32_t *const> to,
                 int count)
{
    int factor = to.size();
    if (factor != 2 && factor != 4) {
        DBGwarn(DBGPDI1, "Smooth scaling not supported for %dx%d\n", factor, factor);
        DBGstop();
    }
    std::array<std::uint8_t, 5> window{};
    for (int x = -2; x < count; ++x) {
        for (std::size_t i = 0; i < window.size(); ++i) {
            // Pixels enter two columns ahead: when x is 0, pixel 0 has reached bit 2, the middle.
            bool is_black = rows[i] && x + 2 < count && DLbitAt(rows[i], x + 2);
            window[i] = (window[i] << 1 | is_black) & 0b11111;
        }
        if (x < 0)
            continue;
        std::uint32_t block = BMsmoothWindow(window, factor);
        // The lowest bits are the bottom row. As factor divides 32, a block never straddles two
        // words: pixel 15 doubled fills the last two bits of word 0.
        for (int y = factor - 1; y >= 0; --y, block >>= factor)
            to[y][x * factor / 32] |= (block & ((1 << factor) - 1))
                                      << (32 - factor - x * factor % 32);
    }
}
