/*
 * Draws random words from a default-seeded Mersenne Twister, or from the host's device once a flag
 * is set, which nothing clears.
 */
#include "machine/core/entropy.h"

#include <random>

namespace machine {
namespace {

bool from_host = false;

}  // namespace

std::uint32_t random_word()
{
    if (from_host) {
        static std::random_device host{"getentropy"};
        return host();
    }
    static std::mt19937 repeatable;
    return static_cast<std::uint32_t>(repeatable());
}

void use_host_entropy()
{
    from_host = true;
}

}  // namespace machine
