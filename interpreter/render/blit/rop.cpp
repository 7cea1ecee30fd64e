/*
 * Instantiates one loop for each raster operation, with and without a mask row, and gathers them
 * in a table that is indexed by the operation's code.
 */
#include "interpreter/render/blit/rop.h"

#include <utility>

namespace {

template <std::uint8_t rop, bool is_masked>
void blit(std::uint32_t *__restrict dst, const std::uint32_t *src, const std::uint32_t *pattern,
          const std::uint32_t *maskRow, int renderWords)
{
    constexpr bool uses_source = ropUsesSource(rop);
    constexpr bool uses_pattern = ropUsesPattern(rop);
    for (int i = 0; i < renderWords; ++i) {
        // The row of an unused operand is never read, which is why it may be null.
        std::uint32_t result =
            ropOp<rop>(dst[i], uses_source ? src[i] : 0, uses_pattern ? pattern[i] : 0);
        dst[i] = is_masked ? bitSelect(maskRow[i], result, dst[i]) : result;
    }
}

template <std::size_t... rop>
constexpr std::array<ROPtableRow, sizeof...(rop)> table_of(std::index_sequence<rop...>)
{
    return {ROPtableRow{blit<rop, false>, blit<rop, true>}...};
}

}  // namespace

constinit const std::array<ROPtableRow, 256> ROPtable = table_of(std::make_index_sequence<256>());
