#include "common/scan/quality/curves.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/files/syscalls/gloss.h"
#include "common/scan/quality/classes.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr double paper_white = 25.0 / 32;

// A curve has these heights at these places, and straight lines between them. But if it has a gamma
// (in tenths), it is computed: it follows a PIC table with that gamma and its clip levels, and
// makes the picture look as the document does.
constexpr int places[] = {0, 16, 64, 128, 192, 255};
struct curve {
    std::array<std::uint8_t, std::size(places)> heights;
    int gamma = 0, black_clip = 0, white_clip = 255;
};

constexpr curve straight{{0, 15, 63, 127, 191, 254}};
constexpr curve lift{{0, 27, 90, 174, 230, 255}};
constexpr curve color{{0, 24, 95, 191, 255, 255}};
constexpr curve shadow_lift{{0, 91, 155, 225, 255, 255}};
constexpr curve true_after(int gamma, int black_clip = 0, int white_clip = 255)
{
    return {{}, gamma, black_clip, white_clip};
}

// By quality_curve_number.
constexpr curve curves[] = {
    lift,  // curve_factory_test
    lift,
    lift,
    color,  // curve_color_host
    color,
    color,
    shadow_lift,  // curve_color_light
    shadow_lift,
    shadow_lift,
    straight,  // curve_gray_from_color
    straight,
    straight,
    true_after(15, 0, 250),  // curve_extra_copy_color
    true_after(15, 0, 250),
    true_after(15, 0, 250),
    {{0, 31, 126, 251, 255, 255}},  // curve_mono_host
    true_after(20),                 // curve_mono_true
    true_after(20),                 // curve_mono_true_2
    true_after(20),                 // curve_color_true
    true_after(20),
    true_after(20),
    true_after(14),                // curve_mono_host_14
    true_after(12, 25),            // curve_fax_best
    true_after(12, 50, 190),       // curve_fax_normal
    true_after(12, 50),            // curve_fax_better
    {{0, 32, 99, 186, 245, 255}},  // curve_copy_text
    straight,                      // curve_copy_picture
    straight,                      // curve_copy_mixed
    straight,                      // curve_copy_mixed_sharp
    true_after(22, 30, 235),       // curve_extra_copy_b
    true_after(22, 30, 235),       // curve_extra_copy_a
};
static_assert(std::size(curves) == curve_extra_copy_a + 1);

// Red, green and blue, in place of curve_color_host.
std::optional<quality_curve_bytes> calibrated[3];

double height_at(const curve &which, int place)
{
    std::size_t i = 0;
    while (i + 2 < std::size(places) && place >= places[i + 1])
        ++i;
    double share = (place - places[i]) / double(places[i + 1] - places[i]);
    return which.heights[i] + share * (which.heights[i + 1] - which.heights[i]);
}

// sRGB. Both values go from 0 to 1.
double screen_level(double light)
{
    return light <= 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
}

double true_height_at(const curve &which, double place)
{
    double stretched =
        (which.black_clip + place * (which.white_clip - which.black_clip) / 255) / 255;
    double light = std::pow(stretched, which.gamma / 10.0) / paper_white;
    return 255 * screen_level(std::min(light, 1.0));
}

}  // namespace

quality_curve_bytes quality_curve(int number)
{
    DBG_ASSERT(number >= 0 && number < static_cast<int>(std::size(curves)));
    if (number >= curve_color_host && number < curve_color_host + 3 &&
        calibrated[number - curve_color_host])
        return *calibrated[number - curve_color_host];
    const curve &which = curves[number];
    quality_curve_bytes bytes;
    for (int i = 0; i < 256; ++i) {
        double height = which.gamma != 0 ? true_height_at(which, i) : height_at(which, i);
        bytes[static_cast<std::size_t>(i)] =
            static_cast<std::uint8_t>(std::clamp(height + 0.5, 0.0, 255.0));
    }
    bytes.back() = 255;
    return bytes;
}

// The file has a leading word and 256 values for each colour, and a word at the end. The values are
// for the levels from 1 on, up to the end of the range. Level 0 keeps the built-in curve's value.
void quality_load_calibrated_curves()
{
    constexpr std::size_t block_words = 257;
    std::array<std::uint8_t, (3 * block_words + 1) * 4> file;
    std::FILE *stream = gloss_fopen("/Lumeno/calibration", "rb");
    if (!stream) {
        scanlog_print2("cal_file read error,use the default lut\n");
        return;
    }
    std::size_t length = std::fread(file.data(), 1, file.size(), stream);
    std::fclose(stream);
    auto word = [&](std::size_t offset) {
        return file[offset] | file[offset + 1] << 8 | file[offset + 2] << 16 |
               std::uint32_t{file[offset + 3]} << 24;
    };
    // Two of the values tell whether somebody has filled the file.
    constexpr std::size_t first_green = (block_words + 1) * 4,
                          first_blue = (2 * block_words + 1) * 4;
    if (length != file.size() || word(first_green) != 1 || word(first_blue) == 0) {
        scanlog_print2("-------cal_curve can't be used!!---------\n");
        return;
    }
    scanlog_print2("-------cal_curve can be used!!---------\n");
    for (std::size_t color = 0; color < 3; ++color) {
        calibrated[color].reset();
        quality_curve_bytes bytes = quality_curve(curve_color_host + static_cast<int>(color));
        for (std::size_t i = 1; i < block_words; ++i)
            bytes[i] = file[(color * block_words + i) * 4];
        calibrated[color] = bytes;
    }
}

std::array<std::uint8_t, 1024> quality_fax_tones(fax_quality quality)
{
    constexpr struct {
        int place, height;
    } darker[] = {{0, 0}, {64, 0}, {256, 2}, {512, 45}, {768, 113}, {1023, 255}};
    std::array<std::uint8_t, 1024> tones;
    const auto *from = darker;
    for (int i = 0; i < 1024; ++i) {
        if (i > from[1].place)
            ++from;
        int height = from->height + (from[1].height - from->height) * (i - from->place) /
                                        (from[1].place - from->place);
        tones[static_cast<std::size_t>(i)] =
            static_cast<std::uint8_t>(quality == fax_quality::normal ? i / 4 : height);
    }
    return tones;
}
