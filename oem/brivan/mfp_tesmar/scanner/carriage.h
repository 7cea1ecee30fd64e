// carriage.h: moves the flatbed's carriage, which holds the image sensor, and the feeder's paper.
//
// Positions of the carriage are steps from its stop ("home"). `motor` is smot_flatbed or
// smot_feeder, and a speed is a row of its table (smot_step.h). While the scanner works, moves are
// for the scan task's thread.
#pragma once

#include <cstdint>

#include "common/scan/motors/smot_step.h"
#include "common/scan/support/scan_errors.h"

// For a line of 600 dpi, and for a hundredth of an inch.
constexpr std::int32_t steps_per_line = carriage_steps_per_inch / 600;
constexpr std::int32_t steps_per_hinch = carriage_steps_per_inch / 100;

// The position while nobody knows it. The next move then begins with a search for home.
constexpr std::int32_t carriage_lost = -1;

// Creates the motors and opens the home sensor.
void carriage_init();

bool flatbed_sensor_home_is_found();

// Returns when the carriage stands at its stop, which is position 0. SCANERR_HARDWARE when the home
// sensor isn't found; the scanner is then out of service.
SCANERR smech_brivan_move_to_home();
// Without `wait` it returns while the carriage is still on its way.
SCANERR smech_brivan_move_to_position(std::int32_t target, bool wait);

// Waits until the running move has taken the carriage off the home sensor. False when it is stuck.
bool smech_carriage_leaves_home();

// Waits until the motor stands, and switches its current off. SCANERR_TIMEDOUT after 10 s.
SCANERR smech_wait_for_stop(std::int8_t motor);
// Slows the motor down, and waits.
void smech_soft_stop(std::int8_t motor);

// --- moves past which the sensor scans. Places are in steps, and grow in the direction in which
// the motor moves the page past the sensor.

struct scan_travel {
    std::int8_t motor;
    std::uint8_t speed;
    std::int32_t first;  // where the lines begin
    std::int32_t last;   // up to where the motor keeps its speed; the feeder's goes on and on
};

std::int32_t scan_get_place(std::int8_t motor);
// How many steps the motor needs to come to its speed.
std::int32_t scan_get_run_up(std::int8_t motor, std::uint8_t speed);
// Starts the motor, so that it has its speed at `first`. Goes back before when there is no room for
// the run-up.
void scan_begin_travel(const scan_travel &travel);
