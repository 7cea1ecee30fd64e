// true_time.h: the time by which time-outs are measured.
//
// While a speed_request hurries the mechanics, the board's clock runs ahead of this one, which goes
// on as before. So motors and lines are fast, and nobody outside gets less time to answer.
// Otherwise both go at the same speed, but the board's clock keeps its lead: never compare now()
// with true_now().
#pragma once

#include "machine/core/clock.h"

namespace machine {

// Since the board was switched on.
nanoseconds true_now();

// Like an `event`, but in true time.
class true_event {
public:
    explicit true_event(std::function<void()> action);
    ~true_event();
    true_event(const true_event &) = delete;
    true_event &operator=(const true_event &) = delete;

    void after(nanoseconds delay);
    void again(nanoseconds period) { after(due_ + period - true_now()); }
    void cancel() { event_.cancel(); }
    bool pending() const { return event_.pending(); }
    nanoseconds due() const { return due_; }

private:
    friend void set_board_lead(unsigned lead);

    event event_;
    nanoseconds due_{0};
};

// Has the board's clock run `lead` times as fast as true time from now on. Only `speed_request`
// calls it.
void set_board_lead(unsigned lead);

}  // namespace machine
