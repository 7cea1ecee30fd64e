// grey_ramp.cpp: the stages of a scan, as an even grey passes them.
//
//     light -> PIC's tone table -> curves, RGB matrix -> YCC -> tones -> filter -> RGB
//
// Samples have PIE's 10 bits, and chroma lies around the middle of that range.
#include "common/scan/quality/grey_ramp.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "common/scan/enhancement/pie.h"
#include "common/scan/quality/tables.h"

namespace {

constexpr int brightest = 1023, middle = 512;

using pixel = scan_triple<int>;  // a grey scan has the first

std::size_t count_planes(const scanvar &sv)
{
    return sv.cmode == SCAN_CMODE_COLOR ? 3 : 1;
}

int limit(int sample)
{
    return std::clamp(sample, 0, brightest);
}

// What a register of so many bits keeps of a setting, and of a factor, which has a sign.
int lowest_bits(std::int32_t setting, unsigned bits)
{
    return setting & ((1 << bits) - 1);
}
int sign_extend(std::int32_t factor, unsigned bits)
{
    return static_cast<std::int32_t>(static_cast<std::uint32_t>(factor) << (32 - bits)) >>
           (32 - bits);
}

// A table that is missing gives black.
std::uint32_t look_up(bool valid, const uint32_array &table, int place)
{
    return valid && table.data ? table.data[place] : 0;
}

int widen_byte(std::uint32_t word)
{
    return static_cast<int>(word & 0xFF) << 2;
}

// `light` is the share of what the white strip reflects.
int sense(const scanvar &sv, std::size_t color, double light)
{
    if (sv.cal_led_pwm_valid)
        light *= sv.cal_led_pwm[color] / 100.0;
    if (sv.cal_led_exp_valid)
        light *= sv.cal_led_exp[color] / 100.0;
    const int white = sv.cal_white_digital[color] - sv.cal_black_digital[color];
    const int sample = static_cast<int>(light * white) >> 6;  // from 16 bits to 10
    return sv.pic_bdr_enable && sv.pic_bdr_lut.data ? widen_byte(sv.pic_bdr_lut.data[sample])
                                                    : sample;
}

int apply_curve(const scanvar &sv, std::size_t color, int sample)
{
    constexpr std::uint32_t register_bits = 0x3FF;  // what a register keeps of an entry
    const struct {
        bool valid;
        const uint32_array &curve;
    } own[] = {{sv.csc_r_lut_valid, sv.csc_r_lut},
               {sv.csc_g_lut_valid, sv.csc_g_lut},
               {sv.csc_b_lut_valid, sv.csc_b_lut}};
    const bool is_shared = !own[0].valid && !own[1].valid && !own[2].valid;
    const std::uint32_t entry = is_shared
                                    ? look_up(sv.csc_rgb_lut_valid, sv.csc_rgb_lut, sample >> 2)
                                    : look_up(own[color].valid, own[color].curve, sample >> 2);
    return static_cast<int>(entry & register_bits);
}

struct matrix_stage {
    unsigned factor_bits, shift;
    int chroma_in, chroma_out;  // what stands for no colour
};
constexpr matrix_stage rgb_to_rgb{16, 14, 0, 0};
constexpr matrix_stage rgb_to_ycc{14, 12, 0, middle};
constexpr matrix_stage ycc_to_rgb{14, 12, middle, 0};

pixel mix(const matrix_stage &stage, const scan_matrix &factors, const pixel &p)
{
    const pixel from{p[0], p[1] - stage.chroma_in, p[2] - stage.chroma_in};
    pixel to;
    for (std::size_t i = 0; i < to.size(); ++i) {
        int sum = 0;
        for (std::size_t k = 0; k < from.size(); ++k)
            sum += sign_extend(factors[3 * i + k], stage.factor_bits) * from[k];
        to[i] = limit((sum >> stage.shift) + (i == 0 ? 0 : stage.chroma_out));
    }
    return to;
}

int apply_tones(const scanvar &sv, std::size_t plane, int sample)
{
    constexpr unsigned first_bits[] = {tones_y_bit, tones_cb_bit, tones_cr_bit};
    return widen_byte(look_up(sv.tcns_lut_valid, sv.tcns_lut, sample) >> first_bits[plane]);
}

// The kernel has 5 x 5 factors. Most of the nine that are set stand for four or two of them. The
// table says by how many 32nds the change is amplified.
int filter(const scanvar &sv, std::size_t plane, int sample)
{
    constexpr int times[] = {4, 4, 2, 4, 4, 2, 2, 2, 1};
    const bool is_luma = plane == 0;
    const scan_matrix &factors = is_luma ? sv.mf_var_coeff_y : sv.mf_var_coeff_chroma;
    const int shift = is_luma ? sv.mf_var_coeff_y_shift : sv.mf_var_coeff_chroma_shift;
    const int scale = is_luma ? sv.mf_var_coeff_y_sf : sv.mf_var_coeff_chroma_sf;
    int sum = 0;
    for (std::size_t i = 0; i < factors.size(); ++i)
        sum += times[i] * sign_extend(factors[i], i + 1 < factors.size()
                                                      ? pie_coefficient_bits
                                                      : pie_middle_coefficient_bits);
    const auto shifted =
        static_cast<std::int16_t>(sum * sample >> lowest_bits(shift, pie_kernel_shift_bits));
    const auto smooth = static_cast<std::int16_t>(
        shifted * lowest_bits(scale, pie_scale_factor_bits) >> pie_scale_factor_fraction_bits);
    const int change = limit(smooth) - sample;
    const std::uint32_t gains = look_up(sv.mf_ai_lut_valid, sv.mf_ai_lut, std::abs(change) >> 4);
    const auto gain = static_cast<std::int8_t>(gains >> (is_luma ? gains_y_bit : gains_chroma_bit));
    return limit(sample + change * (32 + gain) / 32);
}

pixel develop(const scanvar &sv, double light)
{
    const bool is_color = sv.cmode == SCAN_CMODE_COLOR;
    pixel p{};
    const auto for_planes = [&](auto stage) {
        for (std::size_t i = 0; i < count_planes(sv); ++i)
            p[i] = stage(sv, i, p[i]);
    };
    for_planes([=](const scanvar &, std::size_t i, int) { return sense(sv, i, light); });
    if (sv.csc_enable && !sv.csc_rgbsrgb_bypass) {
        for_planes(apply_curve);
        if (is_color)
            p = mix(rgb_to_rgb, sv.csc_rgb_matrix, p);
    }
    if (sv.csc_enable && !sv.csc_rgbycc_bypass && is_color)
        p = mix(rgb_to_ycc, sv.csc_rgbycc_matrix, p);
    if (sv.tcns_enable)
        for_planes(apply_tones);
    if (sv.mf_enable && sv.mf_enable_var_coeff)
        for_planes(filter);
    if (sv.csc_enable && !sv.csc_yccrgb_bypass && is_color)
        p = mix(ycc_to_rgb, sv.csc_yccrgb_matrix, p);
    return p;
}

}  // namespace

bool scanvar_keeps_greys(const scanvar &sv)
{
    // Shares of the light. The ink is the blackest there is, since high contrast may drop all
    // others, and the threshold of black-and-white scans may lie anywhere between.
    constexpr double ink = 0.01, paper = 0.9;
    constexpr int least_contrast = 256;
    // Hosts may want a negative. A copy's paper must stay white.
    const bool may_turn = sv.id == SCAN_CLASS_MONO_SCAN_HOST || sv.id == SCAN_CLASS_COLOR_SCAN_HOST;
    pixel dark = develop(sv, ink), light = develop(sv, paper);
    for (std::size_t i = 0; i < count_planes(sv); ++i) {
        if (may_turn && dark[i] > light[i])
            std::swap(dark[i], light[i]);
        if (light[i] < middle || light[i] - dark[i] < least_contrast)
            return false;
    }
    return true;
}
