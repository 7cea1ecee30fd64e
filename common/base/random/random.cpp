// The next number is (31,415,821 * the last one + 1) modulo 100,000,000. The product wouldn't fit
// 32 bits, so both factors are split into two digits of base 10,000.
#include "common/base/random/random.h"

namespace {

constexpr std::uint32_t modulus = 100'000'000;
constexpr std::uint32_t base = 10'000;
constexpr std::uint32_t multiplier = 31'415'821;

std::uint32_t state = utils_default_seed;

}  // namespace

void utils_srand(std::uint32_t seed)
{
    state = seed;
}

std::uint32_t utils_rand()
{
    // A seed from 2^31 on counts as negative, and gives another first number than the formula.
    auto factor = static_cast<std::int32_t>(state);
    auto high = static_cast<std::uint32_t>(factor / static_cast<std::int32_t>(base));
    auto low = static_cast<std::uint32_t>(factor % static_cast<std::int32_t>(base));
    std::uint32_t crossed = (low * (multiplier / base) + high * (multiplier % base)) % base;
    std::uint32_t product = (crossed * base + low * (multiplier % base)) % modulus;
    state = (product + 1) % modulus;
    return state;
}

double utils_rand_unit()
{
    return utils_rand() / static_cast<double>(modulus);
}
