// pie.h: PIE, the block that turns corrected sensor rows into the picture that a scan asked for.
//
//     rows in memory -> colour shift -> curves, colour spaces, tones -> filter -> scaler -> memory
//
// A scan programs it in this order, from the settings record of the running scan: pie_reset(), the
// strip (pie_scale.h), the stages below, and the DMA (piems_dma.h). The stages keep their settings
// until the next reset. All of this runs in the scan task.
#pragma once

#include <cstdint>

#include "common/scan/settings/scanvar.h"

struct pie_scale;
struct pie_strip;

std::uint32_t pie_bits_per_pixel(scan_pieout pieout);
std::uint32_t pie_bytes_per_pixel(scan_pieout pieout);
// The data type that buffers with such pixels carry.
scan_data_type pie_pieout_to_dtype(scan_pieout pieout);

// Whether a scan uses the colour shift. It takes two rows of each strip. With the filter and a
// vertical scale below 1/14, strips would be left without a row to write, so then it isn't used.
bool pie_uses_colorshift(const scanvar &sv);

// At the start: resets the block, checks the reset values, and takes its interrupt.
void pie_onetime_init();
// Gives the interrupt back.
void pie_cleanup();
// Puts all stages into bypass and clears their tables. Leaves the interrupts on, even if they were
// off before.
void pie_reset();

// Returns whether the interrupts were enabled.
bool pie_interrupt_disable();
void pie_interrupt_enable();

// Keeps PIE's interrupts off while a DMA channel's lists change.
class pie_interrupt_guard {
public:
    pie_interrupt_guard() : enabled_{pie_interrupt_disable()} {}
    ~pie_interrupt_guard()
    {
        if (enabled_)
            pie_interrupt_enable();
    }
    pie_interrupt_guard(const pie_interrupt_guard &) = delete;
    pie_interrupt_guard &operator=(const pie_interrupt_guard &) = delete;

private:
    bool enabled_;
};

// --- the stages, each from the running scan's settings

// All that the scan uses before the scaler. `strip` is what pie_calc_strip() gives.
void pie_set_up_stages(const scanvar &sv, const pie_strip &strip, std::uint32_t pixels_per_row);
// Tells the read DMA how the strips overlap. It must be open.
void pie_set_up_strips(const pie_strip &strip, const pie_scale &scale);

void pie_csc_setup();
// The tone table, for scans with `tcns_enable`.
void pie_tcns_setup();
// `strip_rows` enter the filter for each strip.
void pie_filter_setup(std::uint32_t strip_rows, std::uint32_t pixels_per_row);
// How many bits the filter's registers keep of a kernel (see quality_kernel in class_table.h).
constexpr unsigned pie_coefficient_bits = 9, pie_middle_coefficient_bits = 11;  // signed
constexpr unsigned pie_kernel_shift_bits = 4, pie_scale_factor_bits = 12;
constexpr unsigned pie_scale_factor_fraction_bits = 11;

// --- single settings, for self-tests and debug commands
//
// A stage in bypass lets the rows pass as they are. To read a stage's table, the processor needs
// access to it.

// Bit depth enhancement, which no scan uses.
void pie_bde_set_bypass(bool on);
void pie_bde_set_cpu_access(bool on);
// Loads 256 entries of 14 bits into a table that is clear, and ends the bypass. The mode is 2 or
// another number; nobody knows how they differ.
void pie_bde_set_lut(int mode, const std::uint32_t *lut);

// Colour spaces. Each colour has a table of its own; "RGB" is another name for the red one.
enum pie_csc_lut_t {
    PIE_CSC_RGB_LUT,
    PIE_CSC_RED_LUT = PIE_CSC_RGB_LUT,
    PIE_CSC_GREEN_LUT,
    PIE_CSC_BLUE_LUT
};
void pie_csc_set_bypass(bool on);
void pie_csc_set_cpu_access(bool on);
// Loads 256 entries of 10 bits, and one more for the values above them. `lut` is a pie_csc_lut_t.
void pie_csc_set_lut(const std::uint32_t *lut_data, int lut);

// Tones.
void pie_tcns_set_bypass(bool on);
void pie_tcns_set_cpu_access(bool on);
// PIE_TCNS_LUT_SIZE entries, like scanvar::tcns_lut.
void pie_tcns_set_lut(const std::uint32_t *lut);

// The filter, and in it the text enhancement (te).
void pie_filter_set_bypass(bool on);
void pie_filter_set_te_bypass(bool on);
void pie_filter_set_cpu_access(bool on);
void pie_filter_set_mono(bool on);
void pie_filter_set_5x5(bool on);  // the text enhancement looks at 5 x 5 pixels

// --- counts and dumps

struct pie_int_counts_t {
    std::uint32_t count;             // of PIE's interrupts
    std::uint32_t rdma[6], wdma[6];  // always 0: pie_dma_dump_counters() has the channels' counts
};
void pie_clear_int_counts();
pie_int_counts_t pie_get_int_counts();
void pie_dump_int_counts();

void pie_dump();
void pie_bde_dump();
void pie_csc_dump();
void pie_tcns_dump();
void pie_filter_dump();
void pie_filter_lut_dump();
