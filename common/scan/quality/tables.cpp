/*
 * Computes the lookup tables for tones, colour curves, sharpening and halftones from the settings
 * of a scanvar, or copies ready-made bytes into them. Each table is first provided for through
 * uint32_array_ensure(), and when that gives no memory to write to, the table is left alone. Clip
 * levels pass through clip_levels, so the slopes computed from them never divide by zero. Results
 * are clamped before they become unsigned words, since hosts may send extreme settings.
 */
#include "common/scan/quality/tables.h"

#include <algorithm>
#include <cmath>

#include "common/base/debug/assert.h"
#include "common/scan/quality/scan_quality.h"
#include "common/scan/quality/tone_line.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr int curve_top = 1023;

// Clip levels on the 8-bit scale. Most tables have tones of 10 bits. Hosts may set any
// levels, so white is kept above black.
struct clip_levels {
    int black, white;

    // The levels 30 and 20 become 30 and 31, so white - black is at least 1. The parameters hide
    // the members here, so `black + 1` uses the value passed in.
    clip_levels(int black, int white) : black{black}, white{std::max(white, black + 1)} {}
    clip_levels(const scanvar &sv, std::size_t color)
        : clip_levels{sv.black_clip[color], sv.white_clip[color]}
    {
    }
};

// Success alone isn't enough, because the array may still have no data; callers write only when
// this returns true.
bool make(bool &valid, uint32_array &table, std::int32_t size)
{
    return uint32_array_ensure(valid, table, size) == SCANERR_NONE && table.data;
}

// Black-and-white scans have their threshold here. More brightness lowers it, as more light would,
// and less never raises it above paper.
clip_levels move_threshold(const scanvar &sv, const clip_levels &clip)
{
    // With black at 100, a brightness of 200 moves it to 50, and one of 50 would give 200 but
    // stops at 170. A level that is already above 170, such as 190, stays there when the
    // brightness goes down.
    constexpr int below_paper = 170;
    const int moved =
        std::min(clip.black * 100 / std::max(sv.brightness, 1), std::max(clip.black, below_paper));
    // White moves along with black, so the slope between them stays the same.
    return {moved, moved + clip.white - clip.black};
}

double brighten(double share, int gamma)
{
    // Gamma is given in tenths: 10 changes nothing, and 20 takes the square root, so 0.25 becomes
    // 0.5. Gamma 0 or below counts as 1.
    return std::pow(share, 10.0 / std::max(gamma, 1));
}

void build_curve(bool &valid, uint32_array &curve, int gamma, const clip_levels &clip, int tint)
{
    if (!make(valid, curve, PIE_CSC_RGB_LUT_SIZE))
        return;
    scanlog_print2("init_csc_rgb_lut gamma=%d bc=%d wc=%d rgb_tint=%d\n", gamma, clip.black,
                   clip.white, tint);
    // With clip levels 20 and 120 and gamma 10, level 70 is stretched to 127.5, cut to 127, and
    // gives 509 of 1023. The tint is then added to this, in steps of the 10-bit result.
    for (int level = 0; level < PIE_CSC_RGB_LUT_SIZE; ++level) {
        double stretched = (level - clip.black) * 255.0 / (clip.white - clip.black);
        int clipped = static_cast<int>(std::clamp(stretched, 0.0, 255.0));
        double value = curve_top * brighten(clipped / 255.0, gamma);
        // Added in 64 bits, as a host's tint may be so large that the sum wouldn't fit an int.
        curve.data[level] = static_cast<std::uint32_t>(
            std::clamp<std::int64_t>(std::int64_t{tint} + static_cast<int>(value), 0, curve_top));
    }
}

}  // namespace

void quality_build_mono_tones(scanvar &sv)
{
    if (!make(sv.tcns_lut_valid, sv.tcns_lut, PIE_TCNS_LUT_SIZE))
        return;
    scanlog_print2("init_mono_tcns_lut gamma=%d contrast=%d brightness=%d bc=%d wc=%d\n", sv.gamma,
                   sv.contrast, sv.brightness, sv.black_clip[0], sv.white_clip[0]);
    // More brightness brings the white end nearer.
    float white = sv.white_clip[0] + 127 * (1 - static_cast<float>(sv.brightness) / 100);
    // White was moved by 127 levels for each 100 of brightness: from 200 at brightness 150 it
    // comes to 136. It is clamped while still a float, as converting one that is too large for an
    // int is undefined.
    clip_levels clip{sv.black_clip[0], static_cast<int>(std::clamp(white, 0.0f, 65535.0f))};
    tone_line line{.black = {tones_per_byte_level * static_cast<float>(clip.black), 0},
                   .white = {tones_per_byte_level * static_cast<float>(clip.white), tone_levels}};
    if (sv.contrast != 100)
        line = tone_line_rotate(static_cast<float>(sv.contrast) / 100, line);
    tone_line_fill_lut(sv.tcns_lut.entries(), line);
    // Only the luminance byte is filled; the other bits of the word become 0.
    for (std::uint32_t &entry : sv.tcns_lut.entries())
        entry = (entry & 0xFF) << tones_y_bit;
}

void quality_build_color_tones(scanvar &sv)
{
    if (!make(sv.tcns_lut_valid, sv.tcns_lut, PIE_TCNS_LUT_SIZE))
        return;
    scanlog_print2("init_color_tcns_lut contrast=%d brightness=%d\n", sv.contrast, sv.brightness);
    // Clamped first, because a negative double can't be converted to an unsigned integer.
    auto byte = [](double tone) {
        return static_cast<std::uint32_t>(std::clamp(tone, 0.0, tone_levels - 1.0)) /
               tones_per_byte_level;
    };
    // Brightness shifts luminance by a fixed amount, half the range at 150. Contrast acts on the
    // chroma alone, spreading it around the middle, which stays in place: grey remains grey.
    for (int i = 0; i < tone_levels; ++i) {
        std::uint32_t y = byte(i + (sv.brightness / 100.0 - 1) * tone_levels);
        std::uint32_t chroma =
            byte((i - tone_levels / 2) * (sv.contrast / 100.0) + tone_levels / 2);
        sv.tcns_lut.data[i] = y << tones_y_bit | chroma << tones_cb_bit | chroma << tones_cr_bit;
    }
}

// `bytes` may not be longer than the table, as the copy goes by its length. If it is shorter, the
// remaining entries aren't written.
void quality_copy_tones(scanvar &sv, std::span<const std::uint8_t> bytes)
{
    if (make(sv.tcns_lut_valid, sv.tcns_lut, PIE_TCNS_LUT_SIZE))
        std::ranges::transform(bytes, sv.tcns_lut.data,
                               [](std::uint32_t byte) { return byte << tones_y_bit; });
}

void scanvar_build_pic_tone(scanvar &sv)
{
    if (!make(sv.pic_bdr_lut_valid, sv.pic_bdr_lut, PIC_BDR_LUT_SIZE))
        return;
    // One table serves the whole picture, so the levels of the first colour are used.
    clip_levels clip{sv, 0};
    if (sv.is_black_and_white)
        clip = move_threshold(sv, clip);
    scanlog_print2("init_scan_pic_bdr_lut gamma=%d bc=%d wc=%d\n", sv.gamma, clip.black,
                   clip.white);
    constexpr int size = PIC_BDR_LUT_SIZE;
    constexpr double per_byte_level = tones_per_byte_level;
    double slope = size / per_byte_level / (clip.white - clip.black);
    for (int i = 0; i < size; ++i) {
        // Gamma comes first, and the clip levels are then applied to its result. The 0.5 below
        // rounds to the nearest value, and the clamp removes what lies outside the two levels.
        int level = static_cast<int>(size * brighten(i / static_cast<double>(size), sv.gamma));
        double value = level / per_byte_level * slope - clip.black * slope + 0.5;
        sv.pic_bdr_lut.data[i] = static_cast<std::uint32_t>(std::clamp(value, 0.0, 255.0));
    }
}

void scanvar_build_color_curves(scanvar &sv)
{
    // The common curve has no tint and uses the first colour's levels; the three after it have
    // their own levels and tint.
    build_curve(sv.csc_rgb_lut_valid, sv.csc_rgb_lut, sv.gamma, {sv, 0}, 0);
    build_curve(sv.csc_r_lut_valid, sv.csc_r_lut, sv.gamma, {sv, 0}, sv.rgb_tint[0]);
    build_curve(sv.csc_g_lut_valid, sv.csc_g_lut, sv.gamma, {sv, 1}, sv.rgb_tint[1]);
    build_curve(sv.csc_b_lut_valid, sv.csc_b_lut, sv.gamma, {sv, 2}, sv.rgb_tint[2]);
}

void quality_copy_curve(bool &valid, uint32_array &curve, std::span<const std::uint8_t> bytes)
{
    // Brings a byte to the curve's 10 bits; 255 becomes 1020, a little below the top.
    if (make(valid, curve, PIE_CSC_RGB_LUT_SIZE))
        std::ranges::transform(bytes, curve.data, [](std::uint32_t byte) { return byte << 2; });
}

SCANERR scanvar_build_sharpening(scanvar &sv)
{
    SCANERR scerr = uint32_array_ensure(sv.mf_ai_lut_valid, sv.mf_ai_lut, PIE_FILTER_LUT_SIZE);
    // Having no data without an error counts as success here, and the table is simply not filled.
    if (scerr != SCANERR_NONE || !sv.mf_ai_lut.data)
        return scerr;
    scanlog_print2("init_filter_ai_lut sharp=%d\n", sv.sharpness);
    // Sharpness 100 gives a gain of 0, sharpness 0 gives -32 and 200 gives 32; from 500 on it
    // stays at 127. The product is taken in 64 bits so that a large value can't overflow.
    auto gain = static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(32 * std::int64_t{sv.sharpness} / 100 - 32, -32, 127));
    // The mask keeps a negative gain within its eight bits, so -32 becomes 0xE0 and doesn't spill
    // into the neighbouring field.
    std::ranges::fill(sv.mf_ai_lut.entries(),
                      (gain & 0xFF) << gains_y_bit | (gain & 0xFF) << gains_chroma_bit);
    return SCANERR_NONE;
}

void quality_build_halftone(scanvar &sv)
{
    constexpr struct {
        int end;  // the next step's first grey level
        std::uint32_t size, density;
    } steps[] = {{42, 0, 0}, {128, 1, 127}, {256, 2, 255}};
    // Both tables must be there before either is written, as each step fills them together.
    if (!make(sv.hp_size_lut_valid, sv.hp_size_lut, PIE_HP_SIZE_LUT_SIZE) ||
        !make(sv.hp_density_lut_valid, sv.hp_density_lut, PIE_HP_DENSITY_LUT_SIZE))
        return;
    // Runs on from step to step and isn't reset: greys 0 to 41 get the first pair, 42 to 127 the
    // second, and 128 to 255 the third.
    int i = 0;
    for (const auto &step : steps) {
        for (; i < step.end; ++i) {
            sv.hp_size_lut.data[i] = step.size;
            sv.hp_density_lut.data[i] = step.density;
        }
    }
}
