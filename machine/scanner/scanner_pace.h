// scanner_pace.h: how fast the board's clock runs while the scanner works. Motors, lines and the
// firmware that drives them share that clock, so all of it is faster, and nothing comes late.
#pragma once

#include "machine/core/speed_request.h"

namespace machine {

class scanner_pace {
public:
    static constexpr unsigned highest_speed = 10;

    // How many times as fast as the wall's. From 1, the default, to the highest.
    void set_speed(unsigned speed) { speed_ = speed; }

    // Call it while a motor turns, and when the sensor looks. The clock stays fast for some
    // seconds.
    void hurry()
    {
        if (has_true_speed_ || speed_ == 1)
            return;
        fast_.hold(speed_);
        fast_.release(time_after_work);
    }

    // The scan of a page has paused, since its client reads slowly. The rest of the page takes its
    // true time, so that the client can follow.
    void begin_true_speed()
    {
        has_true_speed_ = true;
        fast_.release();
    }
    void end_true_speed() { has_true_speed_ = false; }
    bool has_true_speed() const { return has_true_speed_; }

private:
    static constexpr std::chrono::seconds time_after_work = 3s;

    unsigned speed_ = 1;
    bool has_true_speed_ = false;
    speed_request fast_{speed_request::scope::mechanics};
};

}  // namespace machine
