/*
 * Holds the two motors' constants: speeds, ramps and register values, which the driver reaches
 * through the config objects at the end. A speed is chosen by its row number, so both tables keep
 * one order, and a row put in between would shift the ones after it. The length of a table also
 * tells which speeds a motor has: the feeder's five rows stop before 1200 dpi.
 */
#include "common/scan/motors/motor_config.h"

namespace {

// The last point is the ramp's last block: 125 blocks end at block 124, with the period 701 that
// the constant part has.
constexpr stmotor_ramp_point_t flatbed_300_up[] = {{0, 8188}, {1, 6003}, {2, 4402},
                                                   {3, 3668}, {4, 3229}, {5, 2920},
                                                   {6, 2690}, {7, 2512}, {124, 701}};
constexpr stmotor_ramp_point_t flatbed_300_down[] = {{0, 701}, {1, 725}, {2, 750},
                                                     {3, 777}, {4, 806}, {24, 3201}};
constexpr stmotor_ramp_point_t flatbed_600_down[] = {{0, 19}, {1, 21}, {2, 24}, {3, 27}, {4, 31},
                                                     {5, 37}, {6, 46}, {7, 60}, {8, 86}, {9, 153}};

// Microsteps, current mode, pwm_m, pwm_p_start, pwm_p_target, tvt, ramps up and down. The rows are
// numbered as smot_step.h says.
constexpr stmotor_speed_t flatbed_speeds[] = {
    {1, 2, 240, 240, 180, 350, 0, 0},                                       // for no scan
    {1, 0, 3, 8188, 701, 1000, 125, 25, flatbed_300_up, flatbed_300_down},  // grey 300 dpi
    {2, 1, 1, 20067, 3155, 666, 250, 50},                                   // colour 300
    {2, 2, 60, 334, 69, 750, 250, 50},                                      // grey 600
    {8, 3, 143, 140, 19, 500, 250, 10, {}, flatbed_600_down},               // colour 600
    {8, 3, 54, 372, 76, 400, 250, 10},                                      // grey 1200
    {8, 3, 75, 164, 164, 400, 2, 10},                                       // colour 1200
};

// Grey 300 dpi starts with 1 x 20469 / 196 MHz, some 104 us for a microstep, and reaches 3884,
// some 20 us, over 250 x 32 = 8000 microsteps.
constexpr stmotor_speed_t feeder_speeds[] = {
    {1, 1, 135, 270, 270, 500, 0, 0},       // for no scan
    {1, 0, 1, 20469, 3884, 1600, 250, 50},  // grey 300 dpi
    {2, 1, 17, 1204, 366, 750, 250, 50},    // colour 300
    {2, 1, 4, 5117, 2036, 1000, 250, 50},   // grey 600
    {8, 1, 5, 4094, 1222, 1000, 250, 50},   // colour 600
};

}  // namespace

const smot_motor_config_t smot_flatbed_config = {
    .stepper_block = 1,
    .outputs = {4, 0, 0, 0, 0, 0},
    .seq_table = {0xFFFF0000, 0, 0, 0, 0, 0xFFFFFFFF},
    .speeds = flatbed_speeds,
};

const smot_motor_config_t smot_feeder_config = {
    .stepper_block = 2,
    .outputs = {4, 0, 0, 0, 0, 0},
    .seq_table = {0xFFFF0000, 0, 0, 0, 0, 0xFFFFFFFF},
    .speeds = feeder_speeds,
};
