/*
 * Runs the mechanism slice by slice from a true-time event, asking for the demand before each.
 * While it rests or waits, no slice is scheduled, and reconsider() has to set it going again. Time
 * spent at rest is added up for the caller to take later.
 */
#include "machine/engine/mechanism_clock.h"

#include <algorithm>
#include <utility>

namespace machine {
namespace {

constexpr std::chrono::seconds longest_wait_for_firmware = 5s;

}

void mechanism_clock::set_speed(unsigned speed)
{
    // Rest so far must be counted at the old speed: 2 s at speed 100 are 200 s for the mechanism.
    count_rest_time();
    speed_ = std::clamp(speed, 1u, highest_speed);
}

void mechanism_clock::reconsider()
{
    if (next_.pending())
        return;
    if (!rests_)
        return next_.after(0ns);
    if (ask_() == demand::rest)
        return;
    count_rest_time();
    rests_ = false;
    due_ = true_now() + period();
    next_.after(period());
}

void mechanism_clock::when_due()
{
    demand wanted = ask_();
    if (wanted != demand::wait_for_firmware) {
        firmware_is_late_ = false;
        patience_.cancel();
    } else if (!firmware_is_late_) {
        // Repeated questions don't restart the 5 s.
        if (!patience_.pending())
            patience_.after(longest_wait_for_firmware);
        return;
    }
    if (wanted == demand::wait_for_host)
        return;
    if (wanted == demand::rest) {
        rests_ = true;
        rests_since_ = rest_counted_until_ = true_now();
        return;
    }
    // A wait of less than a slice is made up for; a longer one isn't.
    due_ = std::max(due_ + period(), true_now());
    // Scheduled before the slice runs, so that a reconsider() from within it finds the event
    // pending and does nothing.
    next_.after(due_ - true_now());
    run_slice_();
}

void mechanism_clock::count_rest_time()
{
    if (!rests_)
        return;
    rest_time_ += std::chrono::duration<double>{true_now() - rest_counted_until_} * speed_;
    rest_counted_until_ = true_now();
}

std::chrono::duration<double> mechanism_clock::take_rest_time()
{
    count_rest_time();
    return std::exchange(rest_time_, {});
}

}  // namespace machine
