// demo_picture.cpp: mountain ridges in the mist, under a low sun.
//
// Lengths are in heights of the picture, y grows downwards, and brightness goes from 0 to 1.
#include <algorithm>
#include <cmath>

#include "oem/brivan/mfp_tesmar/romfiles/reports/artwork.h"

namespace {

constexpr double sun_x = 1.62, sun_y = 0.27, sun_radius = 0.085;

// From the farthest to the nearest. Each fades from its crest into the mist below.
constexpr struct {
    double foot, height, peaks_per_unit, crest_brightness, mist_brightness;
} ridges[] = {
    {0.58, 0.34, 1.9, 0.76, 0.97}, {0.70, 0.32, 1.5, 0.60, 0.93}, {0.82, 0.30, 1.3, 0.43, 0.84},
    {0.95, 0.28, 1.1, 0.24, 0.66}, {1.07, 0.26, 0.9, 0.02, 0.20},
};

// From 0 to 1, the same for the same arguments.
double random_at(int position, unsigned seed)
{
    std::uint32_t bits = static_cast<std::uint32_t>(position) * 0x9E3779B1u + seed * 0x85EBCA6Bu;
    bits = (bits ^ bits >> 15) * 0xC2B2AE35u;
    return (bits ^ bits >> 13) / 4294967296.0;
}

// Straight lines between random heights, and ever finer ones on top. From 0 to 1.
double crags(double x, unsigned seed)
{
    double sum = 0;
    for (double weight = 0.5; weight > 0.005; weight /= 2) {
        int cell = static_cast<int>(x);
        sum += weight * std::lerp(random_at(cell, seed), random_at(cell + 1, seed), x - cell);
        x *= 2.1;
        seed += 100;
    }
    return sum;
}

// How much of a pixel lies within a shape, when its centre is `depth` inside.
double coverage(double depth, double pixel)
{
    return std::clamp(depth / pixel + 0.5, 0.0, 1.0);
}

double sky(double x, double y, double pixel)
{
    double from_sun = std::hypot(x - sun_x, y - sun_y);
    double plain = std::min(0.58 + 0.7 * y, 0.93);
    double glow = std::lerp(plain, 0.95, 0.8 * std::exp(-3.5 * from_sun));
    return std::lerp(glow, 1.0, coverage(sun_radius - from_sun, pixel));
}

double brightness(double x, double y, double pixel)
{
    double shade = sky(x, y, pixel);
    unsigned seed = 1;
    for (const auto &ridge : ridges) {
        constexpr int first_peak = 7;  // which of the random peaks stands at the left edge
        double crest =
            ridge.foot - ridge.height * crags(x * ridge.peaks_per_unit + first_peak, seed);
        double mist = std::clamp(1 - (ridge.foot - y) / (0.8 * ridge.height), 0.0, 1.0);
        double slope = std::lerp(ridge.crest_brightness, ridge.mist_brightness, mist * mist);
        shade = std::lerp(shade, slope, coverage(y - crest, pixel));
        ++seed;
    }
    return shade;
}

}  // namespace

std::vector<std::uint8_t> demo_picture(int width, int height)
{
    const double pixel = 1.0 / height;
    std::vector<std::uint8_t> pixels;
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x)
            pixels.push_back(
                static_cast<std::uint8_t>(255 * brightness(x * pixel, y * pixel, pixel)));
    }
    return pixels;
}
