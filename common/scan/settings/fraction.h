// fraction.h: scale factors as fractions of positive integers.
#pragma once

#include <cstdint>

struct fraction {
    std::int32_t numer;
    std::int32_t denom;

    bool operator==(const fraction &) const = default;
};

fraction fraction_reduce(fraction f);
// In lowest terms. Halts on an overflow.
fraction fraction_multiply(fraction a, fraction b);
