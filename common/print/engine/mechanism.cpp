/*
 * Runs the motor, fuser, laser unit and high voltage as one machine, and turns their states into a
 * status word when one fails. mechanism_start() resets the shared run state; from then on
 * mechanism_supervise() has to come once per engine tick, since its calls are the clock for all
 * time limits here. It also regulates the fuser and refreshes the readiness to be asked for before
 * mechanism_pick(). mechanism_stop() clears the state again.
 */
#include "common/print/engine/mechanism.h"

#include <utility>

#include "common/devices/engine/engine_timer.h"
#include "common/devices/engine/fuser.h"
#include "common/devices/engine/hvps.h"
#include "common/devices/engine/laser.h"
#include "common/devices/engine/stepper.h"

namespace {

constexpr std::uint32_t longest_laser_start_ticks = engine_ticks_of_ms(6000);
constexpr std::uint32_t longest_standstill_ticks = engine_ticks_of_ms(200);

constexpr int plain_celsius = 180;
// A type without a row prints at plain_celsius.
constexpr struct {
    media_type_t type;
    int celsius;
} fuser_targets[] = {
    {media_type_transparency, 175}, {media_type_light, 175},     {media_type_thin, 175},
    {media_type_heavy, 188},        {media_type_labels, 188},    {media_type_thick, 188},
    {media_type_envelope, 195},     {media_type_cardstock, 195}, {media_type_extra_heavy, 195},
};

// What has happened since mechanism_start().
struct run_state {
    bool runs = false;
    bool is_ready = false;
    bool laser_was_ready = false;
    std::uint32_t ticks = 0;
    std::uint32_t position = 0;
    std::uint32_t ticks_standing = 0;
} mechanism;

std::optional<print_status> fault_of(fuser_state state)
{
    switch (state) {
    case fuser_state::too_slow:
        return status_fuser_slow;
    case fuser_state::too_hot:
        return status_fuser_too_hot;
    case fuser_state::sensor_broken:
        return status_fuser_sensor_broken;
    default:
        return std::nullopt;
    }
}

// Once the laser has been ready, even one tick without it spoils a sheet.
std::optional<print_status> fault_of(laser_state state)
{
    // The patience ends at the first ready laser, or after 6000 ms without one.
    bool may_still_start =
        !mechanism.laser_was_ready && mechanism.ticks < longest_laser_start_ticks;
    if (state == laser_state::ready || may_still_start)
        return std::nullopt;
    // Any state but no_beam ends up as a missing mirror lock, also that of a laser which is merely
    // still starting when its time is over.
    return state == laser_state::no_beam ? status_no_beam : status_no_mirror_lock;
}

bool motor_stands()
{
    std::uint32_t position = stepper_get_position();
    // Compares for a difference, not for growth, so a step count that wraps around still counts as
    // movement.
    bool has_moved = std::exchange(mechanism.position, position) != position;
    mechanism.ticks_standing = has_moved ? 0 : mechanism.ticks_standing + 1;
    return mechanism.ticks_standing > longest_standstill_ticks;
}

}  // namespace

void mechanism_start()
{
    // The present step count is stored, or the first tick could take an old count for a movement.
    mechanism = {.runs = true, .position = stepper_get_position()};
    dec_fuser_set_target(plain_celsius);
    dec_fuser_start();
    dec_laser_start();
    stepper_start();
    engine_timer_run(true);
}

void mechanism_stop()
{
    stepper_stop();
    hvps_off();
    dec_laser_stop();
    dec_fuser_stop();
    engine_timer_run(false);
    mechanism = {};
}

bool mechanism_runs()
{
    return mechanism.runs;
}

void mechanism_prepare_for(media_type_t type)
{
    int celsius = plain_celsius;
    for (const auto &row : fuser_targets) {
        if (row.type == type)
            celsius = row.celsius;
    }
    dec_fuser_set_target(celsius);
}

std::optional<print_status> mechanism_supervise()
{
    ++mechanism.ticks;
    stepper_release_pick();
    fuser_state fuser = dec_fuser_regulate();
    laser_state laser = dec_laser_get_state();
    // Has to be noted before fault_of(laser) below, which reads it.
    if (laser == laser_state::ready)
        mechanism.laser_was_ready = true;
    mechanism.is_ready = fuser == fuser_state::ready && laser == laser_state::ready;
    // When several parts fail in the same tick, the motor is reported before the fuser, and the
    // fuser before the laser.
    if (motor_stands())
        return status_motor_failed;
    if (std::optional<print_status> fault = fault_of(fuser))
        return fault;
    return fault_of(laser);
}

bool mechanism_is_ready()
{
    return mechanism.is_ready;
}

void mechanism_pick(const PAGE_DATA &page)
{
    // Passes the distance from the normal density, so 0 is normal and a lighter page gives a
    // negative number.
    hvps_on(page.density - print_density_normal);
    stepper_pick(media_to_dots(page.paper.width), media_to_dots(page.paper.height));
}
