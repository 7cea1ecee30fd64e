// video_config.h: the laser video block and its clocks.
#pragma once

#include <cstdint>

struct video_hw_config_t {
    std::uint32_t register_blocks[6];
    unsigned interrupts[3];
    std::uint32_t num_video_channels;
};
int video_hw_config(const video_hw_config_t **config);

// Lets the clocks through to the video channels, or holds them back.
void video_clock_gate(bool on);
// Sets the clocks up. Off, it only holds them back.
void video_clock_enable(bool on);
