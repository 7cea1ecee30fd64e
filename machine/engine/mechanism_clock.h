// mechanism_clock.h: the clock of the print engine's mechanism, which may run faster than the
// board's.
//
// It advances in slices of 50 ms, each of which takes 50 ms / speed of true time. It
// doesn't begin a slice while the firmware still owes the engine something from the last one, so
// that neither a high speed nor a slow host can make the firmware late. Firmware that hasn't
// answered after 5 s of true time is late for real, and the mechanism goes on without it.
// While nothing moves or heats, the clock costs nothing.
#pragma once

#include <functional>

#include "machine/core/true_time.h"

namespace machine {

class mechanism_clock {
public:
    static constexpr milliseconds slice = 50ms;
    static constexpr unsigned highest_speed = 100;

    // What the engine wants of the clock before each slice.
    enum class demand {
        rest,  // nothing moves or heats
        run,
        wait_for_firmware,  // for 5 s at most
        wait_for_host,      // until reconsider() is called
    };

    mechanism_clock(std::function<demand()> ask, std::function<void()> run_slice)
        : ask_{std::move(ask)}, run_slice_{std::move(run_slice)}
    {
    }

    // How many times as fast as true time, from 1 to the highest, which is the default.
    void set_speed(unsigned speed);

    // To be called when the demand may have changed.
    void reconsider();

    bool rests() const { return rests_; }
    // In true time.
    nanoseconds rests_since() const { return rests_since_; }
    // The mechanism's time that has passed at rest since the last call.
    std::chrono::duration<double> take_rest_time();

private:
    void when_due();
    void count_rest_time();
    nanoseconds period() const { return nanoseconds{slice} / speed_; }

    std::function<demand()> ask_;
    std::function<void()> run_slice_;
    unsigned speed_ = highest_speed;

    bool rests_ = true;
    nanoseconds rests_since_{0};
    nanoseconds rest_counted_until_{0};
    std::chrono::duration<double> rest_time_{0};

    nanoseconds due_{0};
    bool firmware_is_late_ = false;
    true_event next_{[this] { when_due(); }};
    true_event patience_{[this] {
        firmware_is_late_ = true;
        reconsider();
    }};
};

}  // namespace machine
