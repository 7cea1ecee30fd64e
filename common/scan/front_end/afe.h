// afe.h: the analog front end: the amplifier and converter behind the image sensor (HT82V42). Its
// registers are written through the scan coprocessor. Only the scan task's thread calls this.
#pragma once

#include <cstdint>

// The product has one front end, device 0.

// Loads the coprocessor's program, sets the chip up, and has the sensor run for a moment.
void afe_onetime_init();
// Resets the chip and sets it up, with a gain of 300 percent and an offset of 1280 steps.
void afe_init();

// Registers go to 0x2B, values to 0xFF.
void afe_write_reg(unsigned device, std::uint32_t regnum, std::uint32_t data);
// These two take the chip's codes for gains and offsets.
void afe_write_pga(unsigned device, std::uint32_t red, std::uint32_t green, std::uint32_t blue);
void afe_write_dac(unsigned device, std::uint32_t red, std::uint32_t green, std::uint32_t blue);
// Has the chip convert grey lines. Colour scans call sccplite_acyc_run() instead.
void afe_set_gray_mode();

// Start and stop the cycle that converts red, green and blue in turn.
void sccplite_acyc_run();
void sccplite_acyc_stop();

// A message to the scan task: the front end has failed, and `param1` says how. This product's front
// end never sends it.
constexpr std::uint32_t SMSG_AFE_FAILURE = 150;

// --- calibration results

// Gains are in percent: 100 is none. From 809 to 845, the chip's highest gain is set, which is 808;
// what lies beyond gives a wrong one. Calibration stays below 800.
void scansen_set_afe_gains(unsigned device, std::uint32_t red, std::uint32_t green,
                           std::uint32_t blue);
// Offsets are in steps of a 16-bit sample.
void scansen_set_afe_offsets(unsigned device, std::int32_t red, std::int32_t green,
                             std::int32_t blue);

// The chip's code for an offset is offset / offset_divisor + offset_zero_code.
struct afe_offset_conf_t {
    std::int32_t offset_divisor;
    std::uint8_t offset_zero_code;
    std::uint8_t offset_max_code;
};
const afe_offset_conf_t &afe_get_offset_conf();

// What the pixel blocks must know of its samples.
struct afe_info_t {
    std::uint8_t bits;
    std::uint8_t flag;  // nobody knows what it means: see pic_adcnorm_set_afe_flag()
};
void afe_get_info(afe_info_t *info);

// Logs that it was called. Nothing reads the chip's registers.
void afe_dump();
