// pad_margins.h: the registers by which the pads of both print pipelines add a margin to the rows.
#pragma once

#include <cstdint>

struct pad_margin_t {
    bool flag = false;  // its meaning isn't known
    std::uint32_t value = 0;
    std::uint16_t count = 0;  // of pixels with that value
};

// Offsets from a pad's base, where its configuration register lies.
enum pad_register : std::uint32_t {
    pad_left = 0x04,
    pad_left_value = 0x08,
    pad_right = 0x0C,
    pad_right_value = 0x10,
};

void pad_set_margins(std::uint32_t base, pad_margin_t left, pad_margin_t right);
