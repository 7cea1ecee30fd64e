// video_config.h: the laser video block and its clocks.
#pragma once

#include <cstdint>

struct video_hw_config_t {
    // Both begin with one for each video channel, and end with that of the laser scanning unit.
    // Nothing uses the register blocks in between.
    std::uint32_t register_blocks[6];
    unsigned interrupts[3];
    std::uint32_t num_video_channels;
};
// Returns 0.
int video_hw_config(const video_hw_config_t **config);

// Lets the channels' clocks through, or stops them.
void video_clock_gate(bool on);
// Switches the clocks on and sets their divisors, but doesn't open the gate. Off closes the gate.
void video_clock_enable(bool on);
