#include "interpreter/main/helpers.h"

#include <algorithm>

void arrayRotateWords(std::uint32_t *array, int count, int shift)
{
    if (count <= 0)
        return;
    int step = (shift % count + count) % count;
    std::rotate(array, array + count - step, array + count);
}
