// video_config.h: the laser video block and its clocks.
#pragma once

#include <cstdint>

struct video_hw_config_t {
    std::uint32_t num_video_channels;
    std::uint32_t channel_bases[2];
    unsigned channel_interrupts[2];
    std::uint32_t laser_base;  // the laser scanning unit's registers
    unsigned laser_interrupt;
};
// Returns 0.
int video_hw_config(const video_hw_config_t **config);

// Lets the channels' clocks through, or stops them.
void video_clock_gate(bool on);
// Switches the clocks on and sets their divisors, but doesn't open the gate. Off closes the gate.
void video_clock_enable(bool on);
