// stages.h: the raster pipeline's stages, except the MIP, which has a header of its own.
//
// Fields that are named after bits go there as they are: what they mean isn't known. Functions
// return 0 where nothing else is said. Those that save or restore a slot return -1 when there is no
// such slot; for others that is a programming error.
#pragma once

#include <cstdint>

#include "common/devices/pipr/pipr.h"
#include "common/devices/registers/pad_margins.h"

// 0 to 3 for a depth of 1, 2, 4 or 8 bits. Another depth is a programming error.
std::uint32_t pipr_bpp_code(std::uint32_t bpp);

// A picture for the self-tests, of 8-bit pixels. It lasts until the next call for one.
struct pipr_test_image {
    std::uint8_t *data;
    std::uint32_t size, stride;  // in bytes
    std::uint32_t output_bpp;    // of the dots that the test makes of it
};

// --- the pads, which can add a margin to the rows: the contone pad to those of input channel 0,
// the text pad to those of channel 1

struct contone_pad_cfg_t {
    std::uint32_t bpp;  // 1, 2, 4 or 8
    bool bit8 = true;
    bool bit5 = false;
    pad_margin_t left, right;
};
int contone_pad_set_config(const contone_pad_cfg_t *cfg);
void contone_pad_dump_regs();

struct text_pad_cfg_t : contone_pad_cfg_t {
    bool bit4 = true;
};
int text_pad_set_config(const text_pad_cfg_t *cfg);
int text_pad_set_bpp(std::uint8_t bpp);  // changes nothing else
void text_pad_dump_regs();
void text_pad_init();

// --- the horizontal scaler, which only enlarges

struct fhs_cfg_t {
    bool bypass = true;
    bool bit24 = true;
    std::uint16_t input_width = 0;
    std::uint16_t output_width = 0;
};
int fhs_set_config(const fhs_cfg_t *cfg);
// These two replace the whole configuration. The bypass keeps the widths of fhs_set_widths().
int fhs_set_bypass(bool bypass);
// Ends the bypass. Returns -1 for fewer than 2 input pixels, or fewer output pixels than those.
int fhs_set_widths(std::uint16_t input_width, std::uint16_t output_width);
void fhs_dump_regs();

// --- the edge enhancement

struct edger_cfg_t {
    bool bypass = false;
    bool bit4 = false;
    std::uint8_t bits5_6 = 0, bits8_9 = 0, bits16_17 = 0, bits24_25 = 0;
    std::uint8_t coefficients[16] = {};  // of 4 bits
    bool strength_enable = false;
    std::uint8_t strength_scale = 0;
    std::uint16_t strength_offset = 0;  // at most 4095
};
int edger_set_config(const edger_cfg_t *cfg);
int edger_set_line_width(std::uint32_t width);  // in pixels
// Forgets the rows of the plane before. For a plane's first strip.
int edger_clear_slot(std::uint8_t slot);
// The kind decides how much there is to save: nothing without a threshold halftone.
int edger_save_state(std::uint8_t slot, pipr_pipe_kind kind);
int edger_restore_state(std::uint8_t slot, pipr_pipe_kind kind);
void edger_dump_regs();
// Registers the command "edger" at the first call. A strength that is set with it replaces that of
// every configuration.
void edger_init();

// --- the tone table. An entry's low byte goes to the halftone, its high byte to the accumulator.

// Both arrays have 256 bytes. Ends the bypass. `invert` complements the entries.
int one_d_lut_load(const std::uint8_t *low_bytes, const std::uint8_t *high_bytes, bool invert);
int one_d_lut_bypass(bool bypass);
void one_d_lut_dump();

// --- the threshold halftone. Its settings are in config/th_halftone_config.h.

// These four return -1, with a part of the settings written, for a value that doesn't fit its
// field. `ignore_alternatives` loads in_lut even where the settings have an in_lut_alt.
int th_halftone_set_config(const th_halftone_cfg_t *cfg, bool ignore_alternatives);
int th_halftone_load_sram(const th_halftone_cfg_t *cfg, bool ignore_alternatives);
int th_halftone_set_bypass(std::uint8_t bypass);  // 1 or 0
// Settings of the alternate halftone, both up to 15.
int th_halftone_set_tter(std::uint8_t edge_factor, std::uint8_t pulse_width);
int th_halftone_save_state(std::uint8_t slot);
int th_halftone_restore_state(std::uint8_t slot);
pipr_test_image th_input_test_buffer();  // a ramp from white to black along each row
void th_halftone_dump_regs(bool with_sram);
void th_halftone_init();

// --- the error diffusion. Its settings are in config/ued_config.h.

int ued_set_config(const ued_cfg_t *cfg);
int ued_bypass(bool on);
int ued_set_line_width(std::uint32_t pixels);
int ued_set_output_bits_per_pixel(std::uint32_t bpp);  // 1, 2 or 4
int ued_save_state(std::uint8_t slot);
int ued_restore_state(std::uint8_t slot);
// Test 1 is white, 2 black, 3 a ramp. For others the data is null. Also sets the line width.
pipr_test_image ued_input_test_buffer(std::uint32_t test);
void ued_dump_regs();
void ued_init();

// --- the YIPI. What it does isn't known.

struct yipi_cfg_t {
    bool yccr_bit31 = true, yccr_bit30 = false, yccr_bit29 = false, yccr_bit28 = false;
    std::uint8_t yccr_bits24_25 = 0;
    std::uint16_t yccr_bits12_21 = 1, yccr_bits0_9 = 1;
    // From the highest field down: four of 4 bits, and four of 2 bits.
    std::uint8_t ycfr_high[4] = {15, 15, 15, 0};
    std::uint8_t ycfr_low[4] = {};
    struct {
        std::uint16_t high, low;
    } parameters[4] = {};
};
int yipi_set_config(const yipi_cfg_t *cfg);
int yipi_set_width(std::uint32_t width);
int yipi_save_state(std::uint8_t slot);
int yipi_restore_state(std::uint8_t slot);
void yipi_dump_regs();
void yipi_init();

// --- the accumulator: two counters that sum the pixels of a plane

struct accum_cfg_t {
    struct {
        bool enable;
        bool bit0, bit1;
        std::uint8_t bits16_23;
    } channels[2];
    bool restart = true;
};
int accum_set_config(const accum_cfg_t *cfg);
// Adds the counters to the slot's totals, and starts a new count.
int accum_save_state(std::uint8_t slot);
int accum_restore_state(std::uint8_t slot);  // does nothing but check the slot
// What was counted, in fully dark pixels. The plane's total is that of channel 1.
std::uint64_t accum_get_total(unsigned channel, std::uint8_t slot);
std::uint64_t accum_get_plane_total(std::uint8_t slot);
void accum_clear_totals();
void accum_dump_regs();
void accum_init();
