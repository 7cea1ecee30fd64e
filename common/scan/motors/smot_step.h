// smot_step.h: the scanner's two stepper motors: the flatbed's, which moves the carriage, and the
// feeder's, which moves paper.
//
// A move is a number of steps at one of the motor's speeds, and goes on while the caller does other
// things. Steps are full steps.
//
// `motor` is smot_flatbed or smot_feeder. One motor belongs to one thread at a time; the scan
// manager sees to that.
#pragma once

#include <cstdint>

#include "common/scan/motors/motor_config.h"
#include "common/scan/support/scan_errors.h"

// As smot_step_create_motor() numbers them: create the flatbed's motor first.
enum : std::int8_t { smot_flatbed, smot_feeder };

// Speeds: rows of the motor's table in motor_config.cpp, with the names of the scans that need
// them. The feeder has none for 1200 dpi. Row 0 is for no scan.
enum : std::uint8_t {
    smot_grey_300 = 1,
    smot_colour_300,
    smot_grey_600,
    smot_colour_600,
    smot_grey_1200,
    smot_colour_1200,
};

constexpr std::int32_t carriage_steps_per_inch = 19'200, paper_steps_per_inch = 9757;

// The microsteps of a ramp's command. The driver moves by blocks of so many.
constexpr std::uint32_t block_steps = 32;

// Returns nonzero when the motor has to stop: the home sensor, or the feeder's lever.
using smot_stop_check = int (*)();

// What the mechanism wants to know of a soft stop. Either may be null.
struct smot_listener_t {
    // How far the flatbed's move had come when it was asked to stop, in microsteps. May run in an
    // interrupt.
    void (*paused_at)(std::int32_t microsteps);
    // The motor has come to rest: the mechanism is ready again.
    void (*stopped)();
};

// Returns SCANERR_REGISTERED, and changes nothing, when it was called before.
SCANERR smot_step_init(int max_motors, const smot_listener_t &listener = {});
// Returns the motor's number.
std::int8_t smot_step_create_motor(const smot_motor_config_t &config, smot_stop_check stop_check);

// --- moves

enum : std::uint8_t { smot_reverse, smot_forward };

// Starts a move, and returns once the motor has current, some 50 ms later. A move that is under way
// ends at once. Forward takes the carriage away from home, and paper back out of the feeder.
//
// With line sync, the sensor's lines begin `ls_start_pos` microsteps after the end of the ramp, or
// right at its end if that is 100 or less.
void smot_step_move(std::int8_t motor, std::uint8_t speed, std::uint32_t steps,
                    std::uint8_t direction, bool line_sync = false, std::uint32_t ls_start_pos = 0);

// Lets the motor slow down and stop, waits for that, and reports it to the listener.
void smot_step_request_motor_stop(std::int8_t motor);
// The same in two parts. The first may be called in an interrupt; a thread then calls the second.
void smot_step_begin_stop(std::int8_t motor);
void smot_step_finish_stop(std::int8_t motor);

// Ends the running command, so that the next one begins. To stop at once, switch off too.
void smot_step_set_abort(std::int8_t motor, bool on);
// Ends the move where it is, and switches the motor's driver chip off.
void smot_step_motor_off(std::int8_t motor);
// The same, and first switches the motor's interrupt off.
void smot_step_stop_now(std::int8_t motor);
// The driver chip alone.
void smot_set_motor_enable(std::int8_t motor, bool on);

bool smot_step_is_stopped(std::int8_t motor);

// --- where it is

// In steps, and true at any moment, also in a ramp and after a stop. It is -1 until it is set.
std::int32_t smot_step_get_position(std::int8_t motor);
// Returns the motor's number.
std::int8_t smot_step_set_position(std::int8_t motor, std::int32_t position);

// --- events

// Flags. A move that the DMA controller feeds (see smot_step_set_cdma_mode()) doesn't set them:
// only the waits for home below do.
constexpr std::uint32_t smot_event_stop_check = 1;  // the stop check wants the motor to stop
constexpr std::uint32_t smot_event_ended = 2;       // the move has ended
// Waits for any of the flags, and clears what it returns.
std::uint32_t smot_step_wait_events(std::int8_t motor, std::uint32_t flags);
void smot_step_set_events(std::int8_t motor, std::uint32_t flags);
void smot_step_clear_events(std::int8_t motor);
std::uint32_t smot_step_get_events(std::int8_t motor);

// Wait until the carriage is at home or stands, for 3 s and for 33 s. SCANERR_HARDWARE when it
// still moves then; it is stopped in any case. They set smot_event_ended, and smot_event_stop_check
// when the carriage is at home.
SCANERR smot_step_wait_fb_home();
SCANERR smech_FB_Backhome_for_stop();

// --- settings of the next moves

// Line sync of the block itself. `ls_incr` is an increment, from 1 on; nobody knows what of.
void smot_step_set_line_sync(std::int8_t motor, bool enable, std::uint32_t ls_incr);
// While it is on, the block keeps no commands.
void smot_step_set_queue_reset(std::int8_t motor, bool on);
// A move of at least so many microsteps goes on until it is stopped.
void smot_step_set_long_move_limit(std::uint32_t steps);
// The limit until somebody sets another. A move of so many full steps reaches it at any speed.
constexpr std::uint32_t smot_endless_steps = 11'520'000;
// 1, the default: the whole move is handed to the DMA controller. 0: an interrupt feeds each
// command, sets the events, and begins the lines at the end of the ramp, whatever `ls_start_pos`
// says.
void smot_step_set_cdma_mode(std::uint8_t value);
// Nonzero: every command after the line-sync start carries it again.
void smot_step_set_ls_repeat(std::uint8_t value);
// Nonzero: the next time that the feeder's motor is enabled, the call lets the raised feeder
// settle.
void smot_step_set_adf_raised(std::uint8_t value);

// --- tables

// Microsteps in a step at that speed.
unsigned smot_step_fb_microsteps(std::uint8_t speed);
unsigned smot_step_adf_microsteps(std::uint8_t speed);
// The lengths of a speed's ramps, in blocks. An unknown speed leaves both as they are.
void smot_step_get_ramp_blocks(std::int8_t motor, std::uint8_t speed, std::uint32_t *up,
                               std::uint32_t *down);
// How many steps, in units of 32, a scan takes before and after its lines. `colour_mode` is a
// scan_cmode: mono or colour.
void get_fb_motor_offset_steps(std::uint32_t dpi, std::uint8_t colour_mode, std::uint32_t *before,
                               std::uint32_t *after);
// The current's shape at a speed, which the debug command "smech tvt" changes.
std::uint16_t smot_step_get_tvt(std::int8_t motor, std::uint8_t speed);
void smot_step_set_tvt(std::int8_t motor, std::uint8_t speed, std::uint16_t value);

// --- the current

// Switches the motor's current off. A move switches it on.
void smot_current_off(std::int8_t motor);
