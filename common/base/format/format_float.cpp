// format_float.cpp: floating-point numbers in decimal, cut where the precision ends.
//
// Beside what format.h says, two things differ from the C library: "%e" leaves out a fraction that
// is 0, and "%g" writes as many decimals as "%f" and "%e".
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "common/base/format/format_state.h"

namespace {

constexpr const char *decimal_digits = "0123456789";
constexpr int most_digits = 20;  // of 64 bits
constexpr int default_precision = 6;
constexpr int smallest_plain_exponent = -4;  // "%g" writes what is smaller with an exponent

// `value` times ten to the `exponent`, without the fraction. What 64 bits don't hold is cut off at
// their greatest number.
std::uint64_t scale(double value, int exponent)
{
    if (value == 0)
        return 0;
    double scaled = value * std::pow(10.0, exponent);
    bool fits = scaled < 0x1p64;
    return fits ? static_cast<std::uint64_t>(scaled) : std::numeric_limits<std::uint64_t>::max();
}

int decimal_exponent(double value)
{
    if (value == 0)
        return 0;
    int exponent = static_cast<int>(std::floor(std::log10(value)));
    // The logarithm may be slightly off at a power of ten.
    if (std::pow(10.0, exponent) > value)
        --exponent;
    else if (std::pow(10.0, exponent + 1) <= value)
        ++exponent;
    return exponent;
}

void put_plain(format_state &state, double value, int precision)
{
    char buffer[most_digits];
    std::uint64_t scaled = scale(value, precision);
    std::string_view digits;
    if (scaled != 0)
        digits = format_digits(std::end(buffer), scaled, 10, decimal_digits);

    auto fraction = std::min(digits.size(), static_cast<std::size_t>(precision));
    std::string_view integer = digits.substr(0, digits.size() - fraction);
    state.put(integer.empty() ? "0" : integer);
    if (precision == 0)
        return;
    state.put('.');
    state.repeat('0', precision - static_cast<int>(fraction));
    state.put(digits.substr(digits.size() - fraction));
}

void put_with_exponent(format_state &state, double value, int precision, int exponent, char letter)
{
    char buffer[most_digits];
    std::uint64_t scaled = scale(value, precision - exponent);
    // Rounding may have left a power of ten just below it, with one digit less.
    if (value != 0)
        scaled = std::max(scaled, scale(1, precision));
    std::string_view digits = format_digits(std::end(buffer), scaled, 10, decimal_digits);
    state.put(digits[0]);
    if (digits.find_first_not_of('0', 1) != digits.npos) {
        state.put('.');
        state.put(digits.substr(1));
    }
    state.put(letter);
    state.put(exponent < 0 ? '-' : '+');
    auto magnitude = static_cast<std::uint64_t>(std::abs(exponent));
    if (magnitude < 10)
        state.put('0');
    state.put(format_digits(std::end(buffer), magnitude, 10, decimal_digits));
}

}  // namespace

void format_float(format_state &state, char conversion, double value)
{
    bool upper = std::isupper(static_cast<unsigned char>(conversion));
    if (std::isnan(value)) {
        state.put(upper ? "NAN" : "nan");
        return;
    }
    if (value < 0)
        state.put('-');
    else if (state.flags & format_plus)
        state.put('+');
    else if (state.flags & format_blank)
        state.put(' ');
    value = std::fabs(value);
    if (std::isinf(value)) {
        state.put(upper ? "INF" : "inf");
        return;
    }

    int exponent = decimal_exponent(value);
    int precision = state.precision < 0 ? default_precision : state.precision;
    bool plain = conversion == 'f' || conversion == 'F';
    if (conversion == 'g' || conversion == 'G') {
        precision = std::max(precision, 1);
        plain = exponent >= smallest_plain_exponent && exponent < precision;
    }
    if (plain)
        put_plain(state, value, precision);
    else
        put_with_exponent(state, value, precision, exponent, upper ? 'E' : 'e');
}
