/*
 * Makes the samples of a sensor line from the row that the scanner sees. The first call of
 * read_line draws the sensor's faults, which then stay the same for the life of the object. For
 * each line, join_chips leaves out the gaps and join_dots adds up dots to pixels and picks their
 * faults; then exposure, saturation, dark level, gain, offset and noise give the 16-bit samples.
 * All the working arrays are in one object that each line overwrites.
 */
#include "machine/soc/scan/image_sensor.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "machine/core/entropy.h"

namespace machine {
namespace {

constexpr unsigned active_dots = 10368;
// The width of a line mustn't be greater, or its noise would be read past the end of the list.
constexpr unsigned longest_line = 0x10000;

constexpr unsigned first_chip_dots = 690;
constexpr unsigned chip_dots = 864;
constexpr unsigned gap_dots = 2;
// Rounded up: behind the first chip are 9678 dots, which fill 11 chips and 174 dots of another, so
// there are 13.
constexpr unsigned chips = 1 + (active_dots - first_chip_dots + chip_dots - 1) / chip_dots;
// With 12 gaps of 2 dots, the last chip ends exactly at the scanner's last dot.
static_assert(active_dots + (chips - 1) * gap_dots == scanner::sensor_dots);

constexpr float full_well = 17500;  // where a pixel saturates

constexpr float edge_loss = 0.18f;
constexpr float chip_sensitivity_spread = 0.02f;
constexpr float pixel_sensitivity_spread = 0.015f;
constexpr float chip_dark_spread = 60;
constexpr float pixel_dark_spread = 25;
constexpr float noise_deviation = 40;
constexpr unsigned noise_values = 1 << 16;

constexpr unsigned chip_of(unsigned dot)
{
    return dot < first_chip_dots ? 0 : 1 + (dot - first_chip_dots) / chip_dots;
}

}  // namespace

struct image_sensor::pixels {
    pixels();

    void join_chips(scanner::row seen);
    template <unsigned pitch>
    void join_dots();

    std::array<float, active_dots> dot_sensitivity, dot_dark;
    std::vector<float> noise;

    std::array<std::uint16_t, active_dots> dots;
    // The pixels of the current line. One that joins several dots has the faults of its first dot.
    std::array<float, active_dots> brightness, sensitivity, dark;
    std::vector<std::uint16_t> samples;
    std::minstd_rand random;  // chooses where a line's noise begins
};

image_sensor::pixels::pixels()
{
    // This generator hides the member of the same name, which keeps its default seed.
    std::mt19937 random{random_word()};
    auto within = [&](float spread) {
        return std::uniform_real_distribution<float>{-spread, spread}(random);
    };
    std::array<float, chips> chip_sensitivity, chip_dark;
    for (unsigned i = 0; i < chips; ++i) {
        chip_sensitivity[i] = within(chip_sensitivity_spread);
        chip_dark[i] = within(chip_dark_spread);
    }
    for (unsigned dot = 0; dot < active_dots; ++dot) {
        // Runs from -1 to nearly 1. Squared below, it takes 18 percent of the sensitivity at the
        // edges and nothing at dot 5184.
        float from_middle = 2.0f * static_cast<float>(dot) / active_dots - 1;
        dot_sensitivity[dot] = (1 - edge_loss * from_middle * from_middle) *
                               (1 + chip_sensitivity[chip_of(dot)]) *
                               (1 + within(pixel_sensitivity_spread));
        dot_dark[dot] = dark_level + chip_dark[chip_of(dot)] + within(pixel_dark_spread);
    }
    // A line takes its noise from any place of this list.
    noise.resize(noise_values + longest_line);
    std::normal_distribution<float> normal{0, noise_deviation};
    std::generate_n(noise.begin(), noise_values, [&] { return normal(random); });
    // Repeats the beginning behind the end, so that a line can start at the last place and read on
    // without wrapping.
    std::copy_n(noise.begin(), longest_line, noise.begin() + noise_values);
}

// The light that falls between two chips is lost.
void image_sensor::pixels::join_chips(scanner::row seen)
{
    unsigned dot = 0;
    for (unsigned chip = 0; chip < chips; ++chip) {
        unsigned length = chip == 0 ? first_chip_dots : std::min(chip_dots, active_dots - dot);
        // The source runs ahead by 2 dots for each chip before: chip 1 begins at 692 in the row,
        // but at 690 in the dots.
        std::copy_n(seen.begin() + dot + chip * gap_dots, length, &dots[dot]);
        dot += length;
    }
}

template <unsigned pitch>
void image_sensor::pixels::join_dots()
{
    for (unsigned i = 0; i < active_dots / pitch; ++i) {
        // Four dots give at most 262140, which a float still holds exactly.
        unsigned sum = 0;
        for (unsigned k = 0; k < pitch; ++k)
            sum += dots[i * pitch + k];
        brightness[i] = static_cast<float>(sum);
        sensitivity[i] = dot_sensitivity[i * pitch];
        dark[i] = dot_dark[i * pitch];
    }
}

image_sensor::image_sensor(scanner &source) : scanner_{source} {}

// Defined here because the unique_ptr needs the complete type to delete it.
image_sensor::~image_sensor() = default;

std::span<const std::uint16_t> image_sensor::read_line(lamp light, double lit, resolution pitch,
                                                       unsigned width)
{
    if (!pixels_)
        pixels_ = std::make_unique<pixels>();
    pixels &line = *pixels_;
    line.join_chips(scanner_.look(light));
    switch (pitch) {
    case dpi_300:
        line.join_dots<dpi_300>();
        break;
    case dpi_600:
        line.join_dots<dpi_600>();
        break;
    case dpi_1200:
        line.join_dots<dpi_1200>();
        break;
    }

    auto gain = static_cast<float>(scanner_.converter().gain(light));
    auto offset = static_cast<float>(scanner_.converter().offset(light));
    // The brightness is a sum over the joined dots, so dividing by the pitch makes it independent
    // of the resolution. For the first lamp, white at 65535 with the LED lit throughout gives
    // 18750, which saturates; lit for 0.8 of the line, it gives 15000.
    float exposure = static_cast<float>(lit) * led_strength[static_cast<unsigned>(light)] *
                     full_scale / (65535.0f * static_cast<float>(pitch));
    const float *noise = &line.noise[line.random() % noise_values];
    // The clamp has to come before the conversion, which is undefined for a float out of range.
    auto digitise = [&](float charge, unsigned i) {
        float sample = gain * charge + offset + noise[i];
        // By way of 32 bits, which compilers make vectors of.
        return static_cast<std::uint16_t>(
            static_cast<std::int32_t>(std::clamp(sample, 0.0f, 65535.0f)));
    };

    // The inner minimum keeps the subtraction from wrapping: a width of 50 gives 0 active pixels.
    // At dpi_600, a width of 5300 has room for 5216, but the sensor has only 5184.
    unsigned active = std::min(width - std::min(width, dark_pixels), active_dots / pitch);
    line.samples.resize(width);
    std::uint16_t *samples = line.samples.data();
    std::uint16_t *lit_samples = samples + dark_pixels;
    for (unsigned i = 0; i < active; ++i) {
        // Saturation limits only the charge from light; the dark level comes on top.
        float charge = std::min(line.brightness[i] * line.sensitivity[i] * exposure, full_well);
        lit_samples[i] = digitise(charge + line.dark[i], dark_pixels + i);
    }
    for (unsigned i = 0; i < std::min(width, dark_pixels); ++i)
        samples[i] = digitise(dark_level, i);
    // Samples behind the last active pixel look like the dark ones at the beginning: plain dark
    // level and noise, without faults of their own.
    for (unsigned i = dark_pixels + active; i < width; ++i)
        samples[i] = digitise(dark_level, i);
    return line.samples;
}

}  // namespace machine
