// tone_line.h: the mono tone curve begins as a straight line in a square plane of tones, from
// the black point at the bottom to the white point at the top. Contrast turns the line about its
// middle; its ends keep their distance from there.
#pragma once

#include <cstdint>
#include <span>

constexpr int tone_levels = 1024;  // in each direction of the plane
constexpr int tones_per_byte_level = tone_levels / 256;

struct tone_point {
    float x, y;

    friend tone_point operator+(tone_point a, tone_point b) { return {a.x + b.x, a.y + b.y}; }
    friend tone_point operator-(tone_point a, tone_point b) { return {a.x - b.x, a.y - b.y}; }
};

struct tone_line {
    tone_point black, white;
};

tone_point tone_line_midpoint(const tone_line &line);

// `k` is 1 for no change, and more for more contrast. The line never gets vertical or horizontal.
tone_line tone_line_rotate(float k, const tone_line &line);

// The line's height at each entry's number, as 8 bits. Its ends must differ in both directions.
void tone_line_fill_lut(std::span<std::uint32_t> table, const tone_line &line);
