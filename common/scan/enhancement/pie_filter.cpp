// pie_filter.cpp: the multi-filter, which smooths and sharpens.
#include "common/devices/registers/registers.h"
#include "common/scan/enhancement/pie_driver.h"
#include "kits/board/bus.h"

namespace {

// The first number is the lowest bit and the second the width, so a strip can have at most 63
// rows. The reset value 0x306 reads as 6 rows of 3 pixels.
constexpr register_place strip_rows_in{0, 6}, row_pixels{8, 18};  // of PIE_ALIGN_PACR

// In PIE_FILTER_SCR2. "te" is the text enhancement.
enum scr2_bit : unsigned {
    te_5x5_bit = 0,
    te_bypass_bit = 4,
    bypass_bit = 8,
    mono_bit = 12,
    access_bit = 16,
    coefficients_bit = 20,
    dilation_bit = 24,
    erosion_bit = 28,
};

// What the table holds after a reset: a gain of 64 for Cb and Cr, and none for Y.
constexpr std::uint32_t lut_reset = 64;

// What a reset clears: the three registers of the text enhancement, one whose use nobody knows, and
// the first eight Y coefficients, which stand in pairs.
constexpr std::uint32_t registers_to_clear = 8;

// Settings are signed. The register takes as many bits as the field has.
register_field field(unsigned first_bit, unsigned width, std::int32_t setting)
{
    // A negative setting becomes two's complement, and its low bits go into the field: -1 in 9
    // bits is 0x1FF.
    return {first_bit, width, static_cast<std::uint32_t>(setting)};
}

// Eight coefficients in pairs, then the ninth with the shift.
void load_coefficients(std::uint32_t address, const scan_matrix &coefficients, std::int32_t shift)
{
    // Four words take the eight coefficients, and `address` moves along with them. It then points
    // at the fifth word, which the write below needs.
    for (std::size_t i = 0; i < 8; i += 2, address += 4)
        register_set(address, {field(0, pie_coefficient_bits, coefficients[i]),
                               field(16, pie_coefficient_bits, coefficients[i + 1])});
    register_set(address, {field(0, pie_middle_coefficient_bits, coefficients[8]),
                           field(16, pie_kernel_shift_bits, shift)});
}

// Called only when the enhancement is wanted. Otherwise these limits keep their old values, and
// its bypass is on.
void set_up_text_enhancement(const scanvar &sv)
{
    register_write(PIE_FILTER_TEL1R,
                   {field(0, 5, sv.te_count_black_min), field(8, 5, sv.te_count_white_min),
                    field(16, 6, sv.te_count_white_plus_black_min),
                    field(24, 7, sv.te_center_color_max)});
    register_write(PIE_FILTER_TEL2R, {field(0, 7, sv.te_intense_color_max)});
    register_write(PIE_FILTER_TEL3R,
                   {field(0, 7, sv.te_black_y_max), field(8, 7, sv.te_black_CbCr_max),
                    field(16, 7, sv.te_white_y_min), field(24, 7, sv.te_white_CbCr_max)});
    pie_filter_set_5x5(sv.te_use_5x5_matrix);
}

}  // namespace

// This stage has its bypass in bit 8, not in bit 0 like the others. The reset value 0x100 sets it,
// so the filter is bypassed after a reset.
void pie_filter_set_bypass(bool on)
{
    register_set_bit(PIE_FILTER_SCR2, bypass_bit, on);
}

void pie_filter_set_te_bypass(bool on)
{
    register_set_bit(PIE_FILTER_SCR2, te_bypass_bit, on);
}

// The table is reached with this on. Whoever turns it on must turn it off again when done.
void pie_filter_set_cpu_access(bool on)
{
    register_set_bit(PIE_FILTER_SCR2, access_bit, on);
}

void pie_filter_set_mono(bool on)
{
    register_set_bit(PIE_FILTER_SCR2, mono_bit, on);
}

void pie_filter_set_5x5(bool on)
{
    register_set_bit(PIE_FILTER_SCR2, te_5x5_bit, on);
}

void pie_filter_reset()
{
    bus_write32(PIE_ALIGN_PACR, PIE_ALIGN_PACR_R);
    bus_write32(PIE_FILTER_SCR1, 0);
    bus_write32(PIE_FILTER_SCR2, PIE_FILTER_SCR2_R);
    // Eight words from offset 0x108 end at 0x124. The scale factors at 0x12C lie beyond them and
    // need their own write.
    pie_fill(PIE_FILTER_TEL1R, registers_to_clear);
    bus_write32(PIE_FILTER_COEFF_SF, 0);
    // SCR2 was just written whole, which left access off, so it is turned on for the table.
    pie_filter_set_cpu_access(true);
    pie_fill(PIE_FILTER_LUT, PIE_FILTER_LUT_SIZE, lut_reset);
    pie_filter_set_cpu_access(false);
}

// Sets the filter up from the current scanvar. It is bypassed before its table and coefficients
// change, and the bypass is lifted last, so that no row is filtered with half of the settings.
void pie_filter_setup(std::uint32_t strip_rows, std::uint32_t pixels_per_row)
{
    const scanvar &sv = scanvar_current();
    register_write(PIE_ALIGN_PACR, {strip_rows_in(strip_rows), row_pixels(pixels_per_row)});
    pie_filter_set_bypass(true);
    // Without a valid table nothing is written, and the one from the reset or an earlier setup
    // stays in use.
    if (sv.mf_ai_lut_valid && sv.mf_ai_lut.data) {
        pie_filter_set_cpu_access(true);
        for (std::uint32_t i = 0; i < PIE_FILTER_LUT_SIZE; ++i)
            bus_write32(PIE_FILTER_LUT + 4 * i, sv.mf_ai_lut.data[i]);
    }
    pie_filter_set_cpu_access(false);

    register_set(PIE_FILTER_SCR1, {field(0, 2, sv.mf_y_radius), field(4, 2, sv.mf_cbcr_radius),
                                   field(8, 2, sv.mf_scale_10), field(12, 2, sv.mf_scale_15),
                                   field(16, 2, sv.mf_scale_20), field(20, 2, sv.mf_output_scale),
                                   field(23, 9, sv.mf_offset)});
    // These three switches share the register with the bypass and access bits that the calls above
    // have set.
    register_set(PIE_FILTER_SCR2, {{erosion_bit, 1, sv.mf_enable_erosion},
                                   {dilation_bit, 1, sv.mf_enable_dilation},
                                   {coefficients_bit, 1, sv.mf_enable_var_coeff}});
    // Without variable coefficients their registers are left alone, and whatever they held before
    // remains.
    if (sv.mf_enable_var_coeff) {
        load_coefficients(PIE_FILTER_COEFF_Y, sv.mf_var_coeff_y, sv.mf_var_coeff_y_shift);
        register_set(PIE_FILTER_COEFF_SF,
                     {field(0, pie_scale_factor_bits, sv.mf_var_coeff_y_sf),
                      field(16, pie_scale_factor_bits, sv.mf_var_coeff_chroma_sf)});
        load_coefficients(PIE_FILTER_COEFF_CHROMA, sv.mf_var_coeff_chroma,
                          sv.mf_var_coeff_chroma_shift);
    }
    if (sv.mf_te_enable)
        set_up_text_enhancement(sv);
    // The sense is inverted, since the register has a bypass and the setting an enable. It follows
    // the limits, so they are in place before the enhancement runs.
    pie_filter_set_te_bypass(!sv.mf_te_enable);
    pie_filter_set_mono(sv.cmode == SCAN_CMODE_MONO);
    pie_filter_set_bypass(false);
}
