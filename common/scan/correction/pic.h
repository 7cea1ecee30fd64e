// pic.h: pixel input correction: it turns each line from the sensor into an even row, and writes it
// to memory.
//
//     line -> margins -> shading -> chip gaps -> scaler -> tone table (BDR) -> write DMA
//
// For each scan, and before each calibration pass, pic_setup_for_scan() puts everything back into
// bypass; the pipeline then programs what the scan needs. pic_margins.h, pic_shading.h and
// pic_wdma.h are the other parts.
//
// One thread programs the block. Where rows may be coming in meanwhile, it disables the interrupt
// first. An overflow, like every other fault that the block reports, halts.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scan_errors.h"

// At the start. Always returns SCANERR_NONE.
SCANERR pic_onetime_init();
// All parts in bypass, and the interrupt off.
void pic_reset();
// The same, and then what every scan needs: the converter's format, and the interrupts on, even
// if they were off before.
void pic_setup_for_scan();
// Switches the block's interrupt on and, as one of its causes, the normaliser's.
void pic_enable_interrupts();

// The interrupt's number, and its place in the order of service.
constexpr unsigned pic_interrupt_source = 11, pic_interrupt_slot = 1;
void pic_interrupt_attach();
void pic_interrupt_detach();
// The block's interrupt alone.
void pic_interrupt_enable();
// Returns whether it was enabled.
bool pic_interrupt_disable();
void pic_clear_interrupt_stats();

// Disables the interrupt for as long as the guard lives.
class pic_interrupt_guard {
public:
    pic_interrupt_guard() : was_enabled_{pic_interrupt_disable()} {}
    ~pic_interrupt_guard()
    {
        if (was_enabled_)
            pic_interrupt_enable();
    }
    pic_interrupt_guard(const pic_interrupt_guard &) = delete;
    pic_interrupt_guard &operator=(const pic_interrupt_guard &) = delete;

private:
    bool was_enabled_;
};

// The block takes one sensor at a time: these return false, and SCANERR_NOT_IMPLEMENTED.
bool pic_get_dual_channel_enabled();
SCANERR pic_set_dual_channel_enabled(bool on);

// --- the normaliser, which takes the converter's samples

// So many bits does each sample have.
void pic_adcnorm_set_bits(std::uint32_t abits);
// Bits 6, 7 and 8 of ANR. Nobody knows what they mean.
void pic_adcnorm_set_afe_flag(bool on);
void pic_adcnorm_set_input_flag(bool on);
void pic_adcnorm_set_pulse_bit(bool on);
// On: takes pixels from pic_ant_write(). Off: from the sensor, or from the test input block, which
// may stand in for it (icetest.h).
void pic_adcnorm_set_test_input(bool on);

// A test pixel's place in its line.
enum pic_ant_position : std::uint8_t { pic_ant_inner, pic_ant_first, pic_ant_last };
// Sends one test pixel, of 16 bits. Colours 0 to 2 are planes, 3 is mono.
void pic_ant_write(pic_ant_position position, std::uint32_t color, std::uint32_t value);

// --- the horizontal scaler

void pic_hs_set_bypass(bool on);
// A scale is the width after the stage, over the width before it, times 0x10000.
void pic_hs_set_scale(std::uint32_t scale);
std::uint32_t pic_hs_calc_scale(std::uint32_t pixels_in, std::uint32_t pixels_out);
// The pixels of a row that is scaled by numer / denom, rounded up to whole units of 32 bytes.
std::uint32_t pic_hs_calc_row(std::uint32_t pixels_in, std::uint32_t numer, std::uint32_t denom,
                              std::uint32_t bits_per_pixel);

// --- the tone table, of PIC_BDR_LUT_SIZE entries: 8 bits for each 64th sample value

void pic_bdr_set_bypass(bool on);
// Loads the table. Takes the stage out of bypass too.
void pic_bdr_load(std::span<const std::uint32_t> table);
void pic_bdr_dump(bool with_table);

// --- the width of a row in pixels (ppr), stage by stage

struct pic_ppr_calc {
    bool use_margins, use_chipgap, use_hscale;
    std::uint32_t scan_ppr_in;
    std::uint32_t margins_in, margins_out;
    std::uint32_t chipgap_in, chipgap_out;
    std::uint32_t hscale_in, hscale_out;
    std::uint32_t pic_pixels_per_row_out;
};
// Fills in the widths for lines of `scan_ppr_in` pixels. The caller has set the three flags;
// `use_chipgap` is cleared when the sensor has no gaps at this resolution.
void pic_calc_pixels_per_row(const scanvar &sv, pic_ppr_calc &p, std::uint32_t scan_ppr_in);

// --- debugging

void pic_dump();
// Code 1100 prints the registers, as pic_dump() does. Others are SCANERR_INVALID_PARAM.
SCANERR pic_debug(std::uint32_t code);
