// fraction.h: scale factors as fractions of positive integers.
#pragma once

#include <cstdint>

struct fraction {
    std::int32_t numer;
    std::int32_t denom;

    bool operator==(const fraction &) const = default;
};

std::int32_t fraction_gcd(std::int32_t a, std::int32_t b);
fraction fraction_reduce(fraction f);
// In lowest terms. Halts on an overflow.
fraction fraction_multiply(fraction a, fraction b);
