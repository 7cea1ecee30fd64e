// carriage.h: moves the flatbed's carriage, which holds the image sensor, and the feeder's paper.
//
// Positions of the carriage are steps from its stop ("home"): 32 for a line of 600 dpi. Moves start
// and go on by themselves. They belong to the scan task's thread.
#pragma once

#include <cstdint>

#include "common/scan/motors/smot_step.h"
#include "common/scan/support/scan_errors.h"

constexpr std::int32_t steps_per_line = 32;
constexpr std::int32_t steps_per_hinch = 192;

// The carriage's way home is unknown; it is searched before the next move.
constexpr std::int32_t carriage_lost = -1;

// Creates the motors and opens the home sensor.
void carriage_init();

bool flatbed_sensor_home_is_found();

// SCANERR_HARDWARE when the home sensor isn't found; the scanner is then out of service.
SCANERR smech_brivan_move_to_home();
// Does nothing when the carriage is there.
SCANERR smech_brivan_move_to_position(std::int32_t target, bool wait);

// Waits until a move has taken the carriage off the home sensor. False when it is stuck.
bool smech_carriage_leaves_home();

// Waits until the motor stands, and switches its current off. SCANERR_TIMEDOUT after 10 s.
SCANERR smech_wait_for_stop(std::int8_t motor);
// Slows the motor down, and waits.
void smech_soft_stop(std::int8_t motor);

// A move of the feeder's motor that goes on until it is stopped.
constexpr std::uint32_t feeder_endless = smot_endless_steps;

// --- moves past which the sensor scans. Places are in steps, and grow in the direction in which
// the motor moves the page past the sensor.

struct scan_travel {
    std::int8_t motor;
    std::uint8_t speed;
    std::int32_t first;  // where the lines begin
    std::int32_t last;   // up to where the motor keeps its speed; the feeder's goes on and on
};

std::int32_t scan_get_place(std::int8_t motor);
// The way that the motor takes to come to its speed.
std::int32_t scan_get_run_up(std::int8_t motor, std::uint8_t speed);
// Goes back first when there is no room for the run-up.
void scan_begin_travel(const scan_travel &travel);
