// motor_config.h: what differs between the scanner's motors: how each is connected, and its speeds.
#pragma once

#include <array>
#include <cstdint>
#include <span>

// A block of the ramp whose period is known. The others lie on a line of constant acceleration.
struct stmotor_ramp_point_t {
    std::uint16_t block;
    std::uint32_t period;
};

// One speed. A microstep lasts pwm_m x period / 196 MHz.
struct stmotor_speed_t {
    std::uint8_t microsteps;    // in a step: 1, 2 or 8
    std::uint8_t current_mode;  // a column of the tables in motor_current.cpp
    std::uint32_t pwm_m;
    std::uint32_t pwm_p_start;   // the period of hold commands
    std::uint32_t pwm_p_target;  // and of the constant part
    std::uint16_t tvt;           // the current's shape, as the stepper's registers take it
    // The ramps' lengths, in blocks of 32 microsteps.
    std::uint16_t ramp_up, ramp_down;
    // From the first block to the last; without any, from pwm_p_start to pwm_p_target and back.
    std::span<const stmotor_ramp_point_t> up_points = {}, down_points = {};
};

struct smot_motor_config_t {
    std::uint8_t stepper_block;  // the stepper's number in the chip, 0 to 3
    // For the stepper's registers. What their parts mean isn't known.
    std::array<std::uint8_t, 6> outputs;
    std::array<std::uint32_t, 6> seq_table;
    std::span<const stmotor_speed_t> speeds;
};

extern const smot_motor_config_t smot_flatbed_config;
extern const smot_motor_config_t smot_feeder_config;
