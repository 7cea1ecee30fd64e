#include "common/scan/support/safeint.h"

#include "common/base/debug/assert.h"

std::uint32_t safeint_scale_ulong(std::uint32_t value, std::uint32_t numer, std::uint32_t denom)
{
    DBG_ASSERT_TEXT_VALUE("value < ULONG_MAX/numer", numer != 0 && value < UINT32_MAX / numer,
                          value);
    return value * numer / denom;
}

std::int32_t safeint_scale(std::int32_t value, std::int32_t numer, std::int32_t denom)
{
    DBG_ASSERT_TEXT_VALUE("value < LONG_MAX/numer", numer != 0 && value < INT32_MAX / numer, value);
    return value * numer / denom;
}

std::uint32_t safeint_div_round(std::uint32_t numer, std::uint32_t denom)
{
    constexpr std::uint32_t limit = 1u << 24;
    DBG_ASSERT(denom > 0);
    DBG_ASSERT_TEXT_VALUE("(numer & (0xff<<24))==0", numer < limit, numer);
    DBG_ASSERT_TEXT_VALUE("(denom & (0xff<<24))==0", denom < limit, denom);
    return (2 * numer / denom + 1) / 2;
}

std::uint32_t safeint_div_round_up(std::uint32_t numer, std::uint32_t denom)
{
    DBG_ASSERT(denom > 0);
    return safeint_div_round(numer % denom == 0 ? numer : numer + denom - 1, denom);
}
