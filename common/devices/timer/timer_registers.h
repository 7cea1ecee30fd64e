// timer_registers.h: the registers of the hardware timers. Only the timer's own sources use them.
#pragma once

#include <cstdint>

#include "common/devices/config/timer_config.h"

// Offsets in the window of each timer.
enum timer_register : std::uint32_t {
    timer_load = 0x4,
    timer_control = 0x8,
    timer_current = 0xC,
};
// In each block: a register with a bit for each of its timers, which ends that timer's interrupt.
constexpr std::uint32_t timer_acknowledge = 0x20;

// Bits of timer_control, which also holds a timer_base_t (timer.h).
constexpr std::uint32_t timer_enabled = 0x01;
constexpr std::uint32_t timer_periodic = 0x02;

constexpr std::uint32_t timer_window_size = 0x10;

inline std::uint32_t timer_address(unsigned id, timer_register offset)
{
    return timer_config_block_base(id) + id % TIMERS_PER_BLOCK * timer_window_size + offset;
}

// Registers the commands "timer_usec" and "msleep".
void timer_cmd_init();
// Registers the power driver "timr".
void timer_pwr_init();
