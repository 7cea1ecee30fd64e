/*
 * Applies contrast to a line of tones and writes the line out as a table of bytes. The turn works
 * in polar form about the line's middle: each end becomes a vector from there, keeps its length,
 * gets a new angle and is moved back. Keeping the angles off the axes is what leaves the table a
 * finite slope.
 */
#include "common/scan/quality/tone_line.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "common/base/debug/assert.h"

namespace {

constexpr double pi = std::numbers::pi;
constexpr double margin = pi / 1000;  // from the vertical and the horizontal

struct polar {
    float length, angle;
};

// A vector and its opposite have the same angle, between -pi/2 and pi/2.
polar tone_to_polar(tone_point v)
{
    return {std::sqrt(v.x * v.x + v.y * v.y), std::atan(v.y / v.x)};
}

tone_point tone_from_polar(float length, float angle)
{
    return {length * std::cos(angle), length * std::sin(angle)};
}

// Up to 1, `k` scales the angle down towards 0; above 1 it closes the gap to the vertical. From
// pi/4, 0.5 gives pi/8 and 1.5 gives 3 pi/8. Above 2 the result passes pi/2, and the caller has to
// clamp it.
float tone_contrast_angle(float k, float angle)
{
    if (k > 1) {
        auto to_vertical = static_cast<float>(pi / 2 - angle);
        return static_cast<float>(angle + to_vertical * (double{k} - 1));
    }
    return static_cast<float>(angle - angle * (1 - double{k}));
}

// Keeps the angle between two axes, and off them: the line must rise.
float keep_between(float angle, double low, double high)
{
    return std::clamp(angle, static_cast<float>(low + margin), static_cast<float>(high - margin));
}

}  // namespace

tone_point tone_line_midpoint(const tone_line &line)
{
    const auto &[black, white] = line;
    return {(white.x - black.x) / 2 + black.x, (white.y - black.y) / 2 + black.y};
}

tone_line tone_line_rotate(float k, const tone_line &line)
{
    tone_point middle = tone_line_midpoint(line);
    float black_length = tone_to_polar(line.black - middle).length;
    auto [white_length, angle] = tone_to_polar(line.white - middle);
    float white_angle = tone_contrast_angle(k, angle);
    // The arctangent can't tell an end from its opposite, so white's angle serves for both and
    // black gets half a turn more.
    auto black_angle = static_cast<float>(white_angle + pi);
    black_angle = keep_between(black_angle, pi, 3 * pi / 2);
    white_angle = keep_between(white_angle, 0, pi / 2);
    return {.black = middle + tone_from_polar(black_length, black_angle),
            .white = middle + tone_from_polar(white_length, white_angle)};
}

void tone_line_fill_lut(std::span<std::uint32_t> table, const tone_line &line)
{
    const auto [x1, y1] = line.black;
    const auto [x2, y2] = line.white;
    DBG_ASSERT(y2 - y1 != 0);
    DBG_ASSERT(x2 - x1 != 0);
    const float slope = (y2 - y1) / (x2 - x1);
    const float intercept = y1 - slope * x1;
    for (std::size_t i = 0; i < table.size(); ++i) {
        float y = static_cast<float>(i) * slope + intercept;
        // The limits come before the cast, as a float outside the integer's range has no defined
        // conversion. On a line from (0, 0) to (1024, 1024), entry 512 gets 512 / 4 = 128.
        table[i] = y < 0              ? 0
                   : y >= tone_levels ? 255
                                      : static_cast<std::uint32_t>(y / tones_per_byte_level);
    }
}
