// clock.h: the board's one clock, and the events that its devices put on it.
//
// Time is simulated. It passes only where code on the core spends it (see core.h) or waits, so that
// a run gives the same result on every host. Everything here runs on the core's host thread.
#pragma once

#include <chrono>
#include <functional>
#include <map>

namespace machine {

using namespace std::chrono_literals;
using std::chrono::microseconds;
using std::chrono::milliseconds;
using std::chrono::nanoseconds;

// The time since the board was switched on.
nanoseconds now();

// Something that a device does at a set time: a transfer ends, a timer expires. The action runs
// between two steps of the firmware; it changes registers and interrupt lines, and calls no kernel.
class event {
public:
    explicit event(std::function<void()> action) : action_{std::move(action)} {}
    event(const event &) = delete;
    event &operator=(const event &) = delete;
    ~event() { cancel(); }

    // Carries the action out once, `delay` from now. A pending event is moved.
    void after(nanoseconds delay);
    // For the action of a periodic event: carries it out again, `period` after it was due. The
    // clock may be past that time already, so after() would drift.
    void again(nanoseconds period) { after(due_ + period - now()); }
    void cancel();
    bool pending() const { return pending_; }
    // When the event is due, or was last.
    nanoseconds due() const { return due_; }

private:
    friend class clock;

    std::function<void()> action_;
    std::multimap<nanoseconds, event *>::iterator place_;
    nanoseconds due_{0};
    bool pending_ = false;
};

}  // namespace machine
