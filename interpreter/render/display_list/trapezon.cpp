#include "interpreter/render/display_list/trapezon.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

constexpr auto dlBitSum = [] {
    std::array<std::uint8_t, 256> sums{};
    for (unsigned byte = 0; byte < sums.size(); ++byte)
        sums[byte] = std::popcount(byte);
    return sums;
}();

// Moves an edge down by `rows` steps, the first of which has bit `first` of the first byte. `bits`
// moves on to the byte of the next step. Whole bytes are counted, so the bits before `first` are
// taken off beforehand.
void advance(int &x, int dx, const std::uint8_t *&bits, int first, int rows)
{
    x += dx * rows;
    if (!bits)
        return;
    int end = first + rows;
    x -= dlBitSum[bits[0] & ((1 << first) - 1)];
    for (; end >= 8; end -= 8)
        x += dlBitSum[*bits++];
    if (end > 0)
        x += dlBitSum[bits[0] & ((1 << end) - 1)];
}

}  // namespace

DLtrapezon DLtrapezon::rows(int top, int bottom) const
{
    DLtrapezon part = *this;
    part.y = std::max(y, top);
    part.height = std::max(std::min(lastRow(), bottom) - part.y + 1, 0);
    if (part.height > 0 && part.y > y) {
        advance(part.xLeft, dxLeft, part.leftBits, y & 7, part.y - y);
        advance(part.xRight, dxRight, part.rightBits, y & 7, part.y - y);
    }
    return part;
}
