/*
 * Passes the request on to the simulated machine's random number source.
 */
#include "kits/board/entropy.h"

#include "machine/core/entropy.h"

std::uint32_t board_random_word()
{
    return machine::random_word();
}
