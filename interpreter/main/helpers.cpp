#include "interpreter/main/helpers.h"

#include <numeric>
#include <utility>

void arrayRotateWords(std::uint32_t *array, int count, int shift)
{
    if (count <= 0)
        return;
    int step = shift % count;
    if (step < 0)
        step += count;
    if (step == 0)
        return;

    // Each cycle moves every word that lies a multiple of `step` away.
    for (int start = std::gcd(count, step) - 1; start >= 0; --start) {
        std::uint32_t carry = array[start];
        int i = start;
        do {
            i = (i + step) % count;
            std::swap(carry, array[i]);
        } while (i != start);
    }
}
