// scanvar.h: all settings of one scan: what the client wants, the image quality, and what follows
// for the hardware.
//
// A client makes a scanvar (scanplat.h has one for each purpose), changes it with the functions of
// scanvar_settings.h, and lends it to the scan manager (scan_messages.h). While the scan runs, the
// scanvar is on top of the scan task's stack, where pipeline, mechanism and calibration read it.
#pragma once

#include <array>
#include <cstdint>

#include "common/scan/buffers/scan_data_type.h"
#include "common/scan/settings/fraction.h"
#include "common/scan/settings/uint32_array.h"
#include "common/scan/support/scan_msg.h"
#include "common/system/jobs/sys_job_mgr.h"

enum scan_cmode : std::uint8_t { SCAN_CMODE_NONE, SCAN_CMODE_MONO, SCAN_CMODE_COLOR };

enum scan_doc_src : std::uint8_t {
    SCAN_DOC_FLATBED = 0,
    SCAN_DOC_ADF = 1,
    SCAN_DOC_ADF_TWO_SENSORS = 4,  // both sides at once
    SCAN_DOC_ADF_DUPLEX = 5,
    SCAN_DOC_SOURCES = 6,
};

// The scanvar's id: the image-quality class that made it.
enum scan_class : std::int32_t {
    SCAN_CLASS_PLAIN = 1,
    SCAN_CLASS_CAL = 100,
    SCAN_CLASS_CAL_MONO = 101,
    SCAN_CLASS_CAL_COLOR = 102,
    SCAN_CLASS_MONO_COPY_DRAFT = 201,
    SCAN_CLASS_MONO_COPY_TEXT = 202,
    SCAN_CLASS_MONO_COPY_PICTURE = 203,
    SCAN_CLASS_MONO_COPY_FILM = 204,
    SCAN_CLASS_MONO_COPY_MIXED = 205,
    SCAN_CLASS_COLOR_COPY_DRAFT = 207,
    SCAN_CLASS_COLOR_COPY_TEXT = 208,
    SCAN_CLASS_COLOR_COPY_PICTURE = 209,
    SCAN_CLASS_COLOR_COPY_FILM = 210,
    SCAN_CLASS_COLOR_COPY_MIXED = 211,
    SCAN_CLASS_COPY_EXTRA = 214,
    SCAN_CLASS_SCAN = 300,
    SCAN_CLASS_MONO_SCAN_HOST = 301,
    SCAN_CLASS_COLOR_SCAN_HOST = 302,
    SCAN_CLASS_MONO_FAX_TEXT = 401,
    SCAN_CLASS_MONO_FAX_MIXED = 402,
};

enum scan_pieout : std::uint8_t {
    PIE_PIXEL_XRGB = 1,  // 32 bits
    PIE_PIXEL_RGBX = 2,
    PIE_PIXEL_MONO = 3,   // 8 bits
    PIE_PIXEL_PLANE = 4,  // 8 bits, one colour a buffer
    PIE_PIXEL_RGB = 5,    // 24 bits
};

constexpr std::int32_t PIE_XY_SCALER_RAPR = 1;    // averages; for all but larger scales
constexpr std::int32_t PIE_XY_SCALER_LINEAR = 2;  // interpolates; for larger scales

constexpr std::int32_t PIE_FILTER_LUT_SIZE = 64;
constexpr std::int32_t PIE_TCNS_LUT_SIZE = 1024;
constexpr std::int32_t PIE_HP_SIZE_LUT_SIZE = 256;
constexpr std::int32_t PIE_HP_DENSITY_LUT_SIZE = 256;
constexpr std::int32_t PIC_BDR_LUT_SIZE = 1025;
constexpr std::int32_t PIE_CSC_RGB_LUT_SIZE = 257;

struct scan_rectangle {
    std::int32_t x, y, width, height;

    bool operator==(const scan_rectangle &) const = default;
};

constexpr std::int32_t SCANVAR_MAX_SCALE_TERM = 32767;  // of a reduced fraction

struct scan_scale {
    fraction x, y;

    bool operator==(const scan_scale &) const = default;
};

// Red, green and blue. A grey scan uses the first.
template <typename T>
using scan_triple = std::array<T, 3>;
using scan_matrix = std::array<std::int32_t, 9>;  // row by row

constexpr std::uint32_t SCANVAR_COOKIE = 0x82DEC2E6;  // marks every scanvar that is alive
constexpr std::uint8_t SCAN_CAL_MODE_OFF = 1;
// Whether a filter in software follows the PIE. Image-quality files may also have a 1, which adds
// no filter either.
constexpr std::uint32_t SCAN_FILTER_NONE = 0, SCAN_FILTER_AFTER_PIE = 2;

struct scanvar {
    std::uint32_t cookie;

    // --- what is asked for
    scan_class id;
    bool is_black_and_white;  // by a threshold
    std::uint32_t dpi;
    scan_cmode cmode;
    scan_rectangle user_area_hinch;  // in hundredths of an inch, from the top left corner
    scan_doc_src doc_src;
    scan_scale scale;
    JOB_TYPES job_type;  // of the job that the scan belongs to; the scan manager sets it

    // --- tone and enhancement, as users set them
    std::int32_t gamma;     // in tenths
    std::int32_t contrast;  // in percent, like the next and the sharpness
    std::int32_t brightness;
    std::uint8_t copy_brightness;  // 1 to 11, 0: not set; darkens halftoned rows
    std::int32_t sharpness;

    // --- the rows on their way to the client
    scan_callback scan_callback_fn;  // gets the scan's messages; null when nobody wants the rows
    std::uint32_t sw_filter;         // SCAN_FILTER_NONE or SCAN_FILTER_AFTER_PIE
    bool line_rev;                   // every row is mirrored
    bool use_fw_margins;             // the gaps between the sensor's chips are filled

    // --- calibration: each group counts when it is valid, else what the calibration finds. Targets
    // are samples of 16 bits; gains, PWM and exposure are in percent.
    bool cal_white_digital_valid, cal_black_digital_valid;
    bool cal_white_analog_valid, cal_black_analog_valid;
    scan_triple<std::uint16_t> cal_white_digital, cal_black_digital;
    scan_triple<std::uint16_t> cal_white_analog, cal_black_analog;
    bool white_clip_valid, black_clip_valid;
    scan_triple<std::uint16_t> white_clip, black_clip;  // 0 to 255
    std::uint8_t cal_mode;  // SCAN_CAL_MODE_OFF; with any other value the scan is calibrated
    bool capture_cal;       // the client gets the calibration's results, and no page
    bool cal_analog_offset_valid;
    scan_triple<std::int32_t> cal_analog_offset;
    bool cal_analog_gain_valid;
    scan_triple<std::uint16_t> cal_analog_gain;
    bool cal_led_pwm_valid;
    scan_triple<std::uint16_t> cal_led_pwm;
    bool cal_led_exp_valid;
    scan_triple<std::uint16_t> cal_led_exp;

    // --- pixel input correction (PIC)
    std::int32_t pic_bpp;  // 8 or 16 bits a pixel
    scan_scale pic_scale;
    bool use_pic_scale;
    bool pic_bdr_enable;
    bool pic_bdr_lut_valid;
    uint32_array pic_bdr_lut;  // tone table

    // --- pixel image enhancement (PIE)
    bool use_pie;
    scan_pieout pieout;
    std::int32_t pie_row_align_bytes;      // rows are padded to a multiple; 0: as they come
    std::int32_t pie_min_pixels;           // narrower rows are padded; 0: no limit
    std::int32_t pie_min_rows_per_buffer;  // 0: no limit
    std::int32_t pie_max_rows;             // further rows are left out; 0: no limit

    bool cis_colorshift_enable;  // see piecs_settings in pie_color.h
    std::uint32_t cis_colorshift_round_mode;
    scan_triple<std::uint32_t> cis_colorshift_mmode, cis_colorshift_mult;

    bool csc_enable;  // colour-space conversion
    bool csc_rgbsrgb_bypass, csc_rgbycc_bypass, csc_yccrgb_bypass;
    bool csc_rgb_lut_valid;
    uint32_array csc_rgb_lut;
    scan_triple<std::int32_t> rgb_tint;  // added to the 10-bit curves
    bool csc_r_lut_valid, csc_g_lut_valid, csc_b_lut_valid;
    uint32_array csc_r_lut, csc_g_lut, csc_b_lut;
    scan_matrix csc_rgb_matrix, csc_rgbycc_matrix, csc_yccrgb_matrix;

    bool tcns_enable;  // tone, contrast, brightness
    bool tcns_lut_valid;
    uint32_array tcns_lut;  // for its entries, see tones_y_bit in common/scan/quality/tables.h

    bool mf_enable;  // the multi-filter; its settings are the block's register codes
    bool mf_ai_lut_valid;
    uint32_array mf_ai_lut;  // for its entries, see gains_y_bit there
    std::int32_t mf_y_radius, mf_cbcr_radius;
    std::int32_t mf_scale_10, mf_scale_15, mf_scale_20, mf_output_scale, mf_offset;
    bool mf_enable_erosion, mf_enable_dilation, mf_enable_var_coeff;
    scan_matrix mf_var_coeff_y, mf_var_coeff_chroma;
    std::int32_t mf_var_coeff_y_shift, mf_var_coeff_y_sf;
    std::int32_t mf_var_coeff_chroma_shift, mf_var_coeff_chroma_sf;
    bool mf_te_enable;  // text enhancement
    std::int32_t te_count_black_min, te_count_white_min, te_count_white_plus_black_min;
    std::int32_t te_center_color_max, te_intense_color_max;
    std::int32_t te_black_y_max, te_black_CbCr_max, te_white_y_min, te_white_CbCr_max;
    bool te_use_5x5_matrix;

    std::int32_t xy_scaler_mode;  // 0, PIE_XY_SCALER_RAPR or PIE_XY_SCALER_LINEAR

    // --- halftoning. Only the depth, hp_horiz_rep and hp_alg_invert_data change the picture. The
    // rest is kept for image-quality files, which may have it.
    bool use_hp;
    std::uint32_t hp_bpp;  // 1, 2 or 4 bits a pixel
    bool hp_horiz_rep;     // every pixel comes twice
    bool hp_size_lut_valid, hp_sbias_lut_valid, hp_density_lut_valid, hp_diffus_lut_valid;
    uint32_array hp_size_lut, hp_sbias_lut, hp_density_lut, hp_diffus_lut;
    std::uint8_t hp_alg_invert_data, hp_alg_accum_err;
    std::uint8_t hp_alg_sbias_idx, hp_alg_sbias_dot, hp_alg_doadot;
    bool hp_alg_shift_valid;
    std::uint8_t hp_alg_shift;  // 4 to 7
    std::uint8_t hp_alg_errweight1, hp_alg_errweight2, hp_alg_errweight3;
    std::uint8_t hp_bias_sram_cfg, hp_bias_reg0, hp_bias_reg1;

    // --- the class's functions that rebuild tables; null: users can't change that setting
    void (*gamma_hook)(scanvar &);
    void (*contrast_hook)(scanvar &);
    void (*brightness_hook)(scanvar &);

    // --- what follows for the hardware
    scan_rectangle scan_area_pixels;          // in sensor pixels and scan lines
    std::uint32_t hw_dpi_horiz, hw_dpi_vert;  // 0: no resolution fits the settings
    scan_scale pie_scale;                     // from the hardware's resolution to what is asked for

    struct named_value {
        char name[33];  // an empty name marks a free entry
        std::uint8_t value;
    };
    named_value named_values[12];
};

// --- life

constexpr int SCANVAR_STACK_MAX = 5;

// 300 dpi, a letter page from the flatbed. Returns null when memory is short, or
// SCANVAR_STACK_MAX scanvars are alive in the whole printer.
scanvar *scanvar_new();
// Clears the caller's pointer.
void scanvar_delete(scanvar *&sv);

// For calibration passes. Null as with scanvar_new().
scanvar *scanvar_new_calibration();
// Takes over the geometry and the calibration's overrides of a client's scan.
scanvar *scanvar_copy_calibration(const scanvar *source);
// With the product's usual targets.
scanvar *scanvar_new_mono_calibration();
scanvar *scanvar_new_color_calibration();
// The product's usual targets.
void scanvar_set_mono_cal_targets(scanvar &sv);
void scanvar_set_color_cal_targets(scanvar &sv);
// Sets them when the scan has none of its own.
void scanvar_complete_cal_targets(scanvar &sv);

// Whether a scan can run with these settings. A client asks before it lends the scanvar.
bool scanvar_is_fit(const scanvar *sv);
// Halts on a scanvar that isn't fit, and returns any other.
scanvar *scanvar_sanity(scanvar *sv);

// The format of the rows that the scan gives.
scan_data_type scanvar_get_data_type(const scanvar &sv);

// Small values by name, of up to 31 characters. Both functions also find a name by its beginning.
// SCANERR_OUT_OF_MEMORY: there are twelve others.
SCANERR scanvar_set_named_value(scanvar &sv, const char *name, std::uint8_t value);
// SCANERR_NO_ENTRY: nobody has set it.
SCANERR scanvar_get_named_value(const scanvar &sv, const char *name, std::uint8_t &value);

// One line in the scan log.
void scanvar_print(const scanvar &sv);

// --- the scan task's stack. Only that task pushes and pops.

void scanvar_push(scanvar *sv);
scanvar *scanvar_pop();
// The one on top. There must be one.
scanvar &scanvar_current();
// The same, or null.
scanvar *scanvar_peek();
void scanvar_print_stack();
