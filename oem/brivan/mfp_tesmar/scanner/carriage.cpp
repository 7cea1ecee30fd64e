/*
 * Moves the flatbed's carriage and the feeder's paper through the stepper driver. carriage_init()
 * must come first, as it creates the motors and opens the home sensor. The driver counts the
 * steps; homing sets the carriage's count to 0 at the stop, and later moves are worked out as
 * differences from that count. A move is only started by the driver's call, and
 * smech_wait_for_stop() then polls until the motor stands. For scans, the length of the ramp
 * decides where the motor has to start.
 */
#include "oem/brivan/mfp_tesmar/scanner/carriage.h"

#include <cstdlib>

#include "common/base/debug/assert.h"
#include "common/devices/gpio/gpio.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/mechanism/scanmech.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/scan/support/scanlog.h"
#include "common/scan/support/scos.h"
#include "oem/brivan/mfp_tesmar/scanner/feeder_sensors.h"

namespace {

constexpr std::uint32_t poll_ms = 10;

// Moves that scan no lines use the speeds of scans, too.
constexpr std::uint8_t fast = smot_grey_300;
constexpr std::uint8_t slow = smot_colour_300;
constexpr std::uint8_t careful = smot_colour_600;

// A search toward home, which ends at the sensor or when the steps are done.
struct home_search {
    std::uint32_t steps;
    std::uint8_t speed;
};
// Tried in this order until the sensor is found. The short search spares a carriage near home the
// long ones.
constexpr home_search home_searches[] = {
    {1920, careful},  // when it stands close to home
    {288'000, slow},  // more than the whole bed
    {288'000, careful},
};
// Where the search for home begins when the carriage's position is known.
constexpr std::int32_t before_home = 960;
// Takes the carriage off the sensor, and back against the stop.
constexpr std::int32_t off_home = 3840;

constexpr unsigned home_sensor_pin = 1;  // of GPIO_BANK_D
gpio_handle_t home_sensor;

// The driver takes a function that returns int, so this wraps the bool.
int home_is_found()
{
    return flatbed_sensor_home_is_found();
}

int sheet_is_found()
{
    return adf_get_sensor_pip();
}

// The driver calls it when a soft stop is over.
void smech_set_ready_from_motor()
{
    scanlog_print2("\n[test]5%s:set SCAN_MECH_READY\n", __func__);
    smech_set_mech_status(SCAN_MECH_READY);
}

void move_toward_home(std::uint32_t steps, std::uint8_t speed)
{
    smot_step_move(smot_flatbed, speed, steps, smot_reverse);
}

// Doesn't move when the carriage is on the sensor already. The waits' results are not used, since
// the sensor alone decides; it is read once more at the end because the loop doesn't look after
// its last search.
bool find_home()
{
    for (const home_search &search : home_searches) {
        if (flatbed_sensor_home_is_found())
            return true;
        move_toward_home(search.steps, search.speed);
        smech_FB_Backhome_for_stop();
        smech_wait_for_stop(smot_flatbed);
    }
    return flatbed_sensor_home_is_found();
}

// Whatever the speed at which the sensor was found, the carriage then touches its stop. False when
// it is stuck there.
bool settle_at_stop()
{
    // A sensor that still reports home after 3840 steps forward means that the carriage didn't
    // move.
    smot_step_move(smot_flatbed, careful, off_home, smot_forward);
    smech_wait_for_stop(smot_flatbed);
    if (flatbed_sensor_home_is_found())
        return false;
    // 7680 steps back for 3840 forward: more than the way out, so that the carriage reaches the
    // stop wherever on the sensor it began.
    move_toward_home(2 * off_home, careful);
    smot_step_wait_fb_home();
    smech_wait_for_stop(smot_flatbed);
    return flatbed_sensor_home_is_found();
}

// Starts the move and returns. The position must be known, as the way is the difference from it:
// from 5000 to 960 it is -4040, which makes 4040 steps in reverse. No move is started for a way of
// 0.
void move_to(std::int32_t target, std::uint8_t speed)
{
    const std::int32_t way = target - smot_step_get_position(smot_flatbed);
    scanlog_print2("smech_brivan_move_to_position_worker: delta_move=%d, move_direction=%d\n",
                   std::abs(way), way > 0 ? smot_forward : smot_reverse);
    if (way != 0)
        smot_step_move(smot_flatbed, speed, std::abs(way), way > 0 ? smot_forward : smot_reverse);
}

// --- how a motor moves the page past the sensor

struct ramps {
    std::int32_t up, down;  // in steps
};

unsigned get_microsteps(std::int8_t motor, std::uint8_t speed)
{
    return motor == smot_flatbed ? smot_step_fb_microsteps(speed) : smot_step_adf_microsteps(speed);
}

// To the nearest whole block, with a half rounded up. If a block had 64 microsteps, 100 would
// become 128.
std::uint32_t round_to_block(std::uint32_t microsteps)
{
    return (microsteps + block_steps / 2) / block_steps * block_steps;
}

// The driver gives the ramps in blocks of `block_steps` microsteps. Multiplying before dividing by
// the microsteps of a step keeps the rounding loss below one step.
ramps get_ramps(std::int8_t motor, std::uint8_t speed)
{
    std::uint32_t up = 0;
    std::uint32_t down = 0;
    smot_step_get_ramp_blocks(motor, speed, &up, &down);
    const unsigned microsteps = get_microsteps(motor, speed);
    return {.up = static_cast<std::int32_t>(up * block_steps / microsteps),
            .down = static_cast<std::int32_t>(down * block_steps / microsteps)};
}

// The feeder's motor takes paper in with backward steps.
std::uint8_t scan_direction(std::int8_t motor)
{
    return motor == smot_flatbed ? smot_forward : smot_reverse;
}

std::uint8_t opposite(std::uint8_t direction)
{
    return direction == smot_forward ? smot_reverse : smot_forward;
}

}  // namespace

void carriage_init()
{
    constexpr int motors = 2;
    smot_step_init(motors, {.stopped = smech_set_ready_from_motor});
    // The order of creation matters: the numbers returned must equal smot_flatbed and smot_feeder,
    // by which the motors are addressed everywhere else. The assertion below holds them to it.
    const std::int8_t flatbed = smot_step_create_motor(smot_flatbed_config, home_is_found);
    const std::int8_t feeder = smot_step_create_motor(smot_feeder_config, sheet_is_found);
    DBG_ASSERT(flatbed == smot_flatbed && feeder == smot_feeder);
    scanlog_print2("FB_MOTOR ID = %d\nADF_MOTOR ID = %d\n", flatbed, feeder);
    const int err = gpio_open(&home_sensor, GPIO_BANK_D, home_sensor_pin, GPIO_DIRECTION_INPUT,
                              GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    DBG_ASSERT(err == 0);
}

// The level starts as 0, so a failed read that leaves it alone counts as "not at home".
bool flatbed_sensor_home_is_found()
{
    unsigned level = 0;
    if (gpio_read(home_sensor, &level) != 0)
        scanlog_print1("%s: gpio_read failed\n", __func__);
    return level != 0;
}

// The caller has started the move. It counts as stuck if the sensor still reports home after 3840
// steps, or once the motor stands.
bool smech_carriage_leaves_home()
{
    while (flatbed_sensor_home_is_found()) {
        if (smot_step_get_position(smot_flatbed) >= off_home || smot_step_is_stopped(smot_flatbed))
            return false;
        scos_sleep_ms(poll_ms);
    }
    return true;
}

SCANERR smech_wait_for_stop(std::int8_t motor)
{
    constexpr std::uint32_t patience_ms = 10'000;
    std::uint32_t ms = 0;
    // Time is counted in sleeps of 10 ms, so the limit comes after 1000 of them. A motor that
    // stands already is only switched off.
    for (; !smot_step_is_stopped(motor); ms += poll_ms) {
        if (ms >= patience_ms) {
            scanlog_print1("[test]smech_wait_for_stop timeout!!!!!\n");
            // The motor's current is left on here, because it may still be moving.
            return SCANERR_TIMEDOUT;
        }
        scos_sleep_ms(poll_ms);
    }
    scanlog_print2("%s times=%d ms\n", __func__, ms);
    smot_set_motor_enable(motor, false);
    smot_current_off(motor);
    return SCANERR_NONE;
}

void smech_soft_stop(std::int8_t motor)
{
    smot_step_request_motor_stop(motor);
    smech_wait_for_stop(motor);
}

SCANERR smech_brivan_move_to_home()
{
    scanlog_print2("%s\n", __func__);
    // When the position is known, most of a long way is done at the fast speed. From 960 steps the
    // first search, of 1920, reaches past home. A lost carriage, at -1, skips this and is searched
    // for at once.
    if (smot_step_get_position(smot_flatbed) > before_home) {
        move_to(before_home, fast);
        smech_wait_for_stop(smot_flatbed);
    }
    if (!find_home() || !settle_at_stop()) {
        scanlog_print1("home sensor err\n");
        scan_set_hw_error(ScannerHWError_MotorMoveProblem);
        return SCANERR_HARDWARE;
    }
    // Only now, with the carriage against its stop, does the count start afresh. The failures
    // above leave it as it is.
    smot_step_set_position(smot_flatbed, 0);
    return SCANERR_NONE;
}

SCANERR smech_brivan_move_to_position(std::int32_t target, bool wait)
{
    // -1 is a marker and not a place, so a way reckoned from it would be wrong.
    if (smot_step_get_position(smot_flatbed) == carriage_lost) {
        scanlog_print1("%s: Warning: Attempted move with unknown position. Re-homing before "
                       "completing move.\n",
                       __func__);
        if (const SCANERR scerr = smech_brivan_move_to_home(); scerr != SCANERR_NONE)
            return scerr;
    }
    scanlog_print2("%s: current_pos=%d,target_pos=%d\n", __func__,
                   smot_step_get_position(smot_flatbed), target);
    move_to(target, slow);
    return wait ? smech_wait_for_stop(smot_flatbed) : SCANERR_NONE;
}

// Turns the feeder's count around, since it falls as paper goes in: a position of -500 is place
// 500.
std::int32_t scan_get_place(std::int8_t motor)
{
    const std::int32_t position = smot_step_get_position(motor);
    return scan_direction(motor) == smot_forward ? position : -position;
}

std::int32_t scan_get_run_up(std::int8_t motor, std::uint8_t speed)
{
    return get_ramps(motor, speed).up;
}

// The motor must start `ramp.up` steps before `first`. With first = 1000 and a ramp of 300, the
// start is 700. From place 650 the skip would be 50, which is too short, so the motor goes back 78
// steps to 572 and the skip becomes 128. From 800 the skip is -100; going back 228 steps leads to
// 572 as well.
void scan_begin_travel(const scan_travel &travel)
{
    // The driver skips none or more than 100 microsteps between the run-up and the first line. This
    // is in steps, which have one microstep or more.
    constexpr std::int32_t least_skip = 128;
    // The last rows may come late.
    constexpr std::int32_t reserve = 750;  // in steps

    if (travel.motor == smot_flatbed && smot_step_get_position(smot_flatbed) == carriage_lost)
        smech_brivan_move_to_home();
    const ramps ramp = get_ramps(travel.motor, travel.speed);
    const std::int32_t start = travel.first - ramp.up;
    std::int32_t skip = start - scan_get_place(travel.motor);
    // A skip of 0 is allowed, and needs no way back.
    if (skip != 0 && skip < least_skip) {
        smot_step_move(travel.motor, slow, least_skip - skip,
                       opposite(scan_direction(travel.motor)));
        smech_wait_for_stop(travel.motor);
        scanlog_print2("[test] motor re-back finsh!!\n");
        // Reckoned again from the motor's count, now that it stands.
        skip = start - scan_get_place(travel.motor);
    }
    scanlog_print2("%s first=%d last=%d skip=%d\n", __func__, travel.first, travel.last, skip);
    // The feeder runs until it is stopped, and `last` has no effect on it. The flatbed's sum
    // leaves out the skip, which the driver gets as an argument of its own, in microsteps and
    // whole blocks.
    const std::uint32_t steps = travel.motor == smot_feeder
                                    ? smot_endless_steps
                                    : ramp.up + travel.last - travel.first + reserve + ramp.down;
    smot_step_move(travel.motor, travel.speed, steps, scan_direction(travel.motor), true,
                   round_to_block(skip * get_microsteps(travel.motor, travel.speed)));
}
