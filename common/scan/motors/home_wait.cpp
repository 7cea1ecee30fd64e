// home_wait.cpp: waits until the carriage is at home. The carriage ends at a stop behind the home
// sensor, so it doesn't matter how late the sensor is seen.
#include "common/devices/timer/timer.h"
#include "common/scan/motors/stepper_motor.h"
#include "kits/kernel/mechanics.h"

namespace {

constexpr std::uint32_t first_look_ticks = 10;
constexpr int looks_between_positions = 10;

struct home_wait_t {
    std::uint32_t limit_usec;
    int mark;               // tells the two waits apart in the log
    const char *time_text;  // for the log: how long it took
};

// Returns when the carriage is at home or stands, or with SCANERR_HARDWARE when the time is up.
SCANERR watch_carriage(const home_wait_t &wait, std::uint32_t started)
{
    std::int32_t position = smot_step_get_position(smot_flatbed);
    for (int look = 1;; ++look) {
        std::uint32_t usec = timer_get_usec() - started;
        smot_stop_check is_at_home = stmotor_of(smot_flatbed).stop_check;
        if (is_at_home && is_at_home()) {
            smot_step_request_motor_stop(smot_flatbed);
            LOG_LINE(smot_log_id, LOG_DEBUG, "[test]FB motor back to home times=%d ms %d\n",
                     usec / 1000, wait.mark);
            smot_step_set_events(smot_flatbed, smot_event_stop_check);
            return SCANERR_NONE;
        }
        if (usec > wait.limit_usec) {
            smot_step_request_motor_stop(smot_flatbed);
            LOG_LINE(smot_log_id, LOG_WARNING, "[test]FB motor back home fail!!%d\n", wait.mark);
            return SCANERR_HARDWARE;
        }
        if (look % looks_between_positions == 0) {
            std::int32_t before = position;
            position = smot_step_get_position(smot_flatbed);
            if (position == before)
                return SCANERR_NONE;
        }
        mechanics_sleep(1);
    }
}

SCANERR wait_for_home(const home_wait_t &wait)
{
    std::uint32_t started = timer_get_usec();
    mechanics_sleep(first_look_ticks);
    SCANERR result = watch_carriage(wait, started);
    smot_step_set_events(smot_flatbed, smot_event_ended);
    LOG_LINE(smot_log_id, LOG_DEBUG, wait.time_text, (timer_get_usec() - started) / 1000);
    mechanics_sleep(1);
    if (result == SCANERR_NONE) {
        smot_set_motor_enable(smot_flatbed, false);
        smot_current_off(smot_flatbed);
    }
    return result;
}

}  // namespace

SCANERR smot_step_wait_fb_home()
{
    return wait_for_home({.limit_usec = 3'000'000,
                          .mark = 11,
                          .time_text = "[test]FB motor_back_to_home_time=%d ms\n"});
}

SCANERR smech_FB_Backhome_for_stop()
{
    return wait_for_home({.limit_usec = 33'000'000,
                          .mark = 22,
                          .time_text = "[test]FB smech_FB_Backhome_for_stop times=%d ms\n"});
}
