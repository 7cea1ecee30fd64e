// cal_analog.h: the first half of a calibration: finds the offsets and gains of the analog front
// end, and how long the LEDs may shine.
//
// Each search makes some passes that stand over the white strip, and stores what it found in the
// case. The offsets come first, then the light, then the gains.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/scan/calibration/cal_case.h"

// Takes usual offsets when the search doesn't settle.
cal_error cal_calc_analog_offset_new(calibration_case &cal);
cal_error cal_calc_led_pwm(calibration_case &cal);
cal_error cal_calc_analog_gain(calibration_case &cal);

// --- the arithmetic

// Finds the front end's offset for one colour at which black lies a little above the target. A
// higher offset gives a lighter black.
struct offset_search {
    enum { started, settled, went_down, went_up } state = started;
    std::int32_t offset = 9000;  // the first one to be measured

    // `average` is the black level that was measured with `offset`.
    void step(std::int32_t average);
};

constexpr std::array<std::uint32_t, 7> led_duties = {40, 50, 60, 70, 80, 90, 100};  // in percent
// The sensor's level at each duty.
using led_ceilings = std::array<std::uint16_t, led_duties.size()>;
// The duty from which on the sensor answers more light with less than 95% of the rise that it had
// first: an index into led_duties.
unsigned find_knee(const led_ceilings &ceil);
// The duty in percent for red (0), green (1) or blue (2): somewhat below the knee, but at most 70
// for red, and at least 80 for the others.
std::uint32_t choose_duty(unsigned color, unsigned knee);

// Leaves the `num_to_drop` highest values out, and returns the mean of the next `num_to_avg`. Sorts
// the values.
std::uint16_t findCurveCeiling(std::span<std::uint16_t> values, std::uint32_t num_to_drop,
                               std::uint32_t num_to_avg);
