/*
 * Reduces scale factors to lowest terms and multiplies them.
 */
#include "common/scan/settings/fraction.h"

#include <numeric>

#include "common/base/debug/assert.h"
#include "common/scan/support/safeint.h"

namespace {

// The greatest common divisor; `b` when `a` is 0. A negative `a` isn't expected.
std::int32_t fraction_gcd(std::int32_t a, std::int32_t b)
{
    return a > 0 ? std::gcd(a, b) : b;
}

}  // namespace

fraction fraction_reduce(fraction f)
{
    // A numerator of 0 gives the denominator as divisor, so 0/7 becomes 0/1.
    std::int32_t divisor = fraction_gcd(f.numer, f.denom);
    DBG_ASSERT_TEXT_VALUE("f_in->numer%divisor==0", divisor != 0 && f.numer % divisor == 0,
                          divisor);
    DBG_ASSERT_TEXT_VALUE("f_in->denom%divisor==0", f.denom % divisor == 0, divisor);
    return {f.numer / divisor, f.denom / divisor};
}

fraction fraction_multiply(fraction a, fraction b)
{
    // Multiplies first and reduces afterwards: 2/3 * 3/4 is 6/12, then 1/2. Both raw products must
    // therefore fit, even if the reduced ones would.
    return fraction_reduce(
        {safeint_scale(a.numer, b.numer, 1), safeint_scale(a.denom, b.denom, 1)});
}
