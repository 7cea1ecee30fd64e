// speed_request.h: makes the board's clock faster than the wall's while a device has long work that
// nobody outside the board needs to see at its true speed.
//
// Clients on the network keep their own time: one that is silent for a second is silent for ten of
// the board's at speed 10, and meets its time-outs. So hold a speed only for as long as it helps.
#pragma once

#include "machine/core/clock.h"

namespace machine {

// One user's request; the fastest of all holds. Without any, and in tests at simulated pace, the
// board's time is what it always is. For the core's host thread.
//
//     speed_request fast;
//     fast.hold(10);         // the carriage moves
//     fast.release(3s);      // it stands; a next page within 3 s of board time finds the clock
//     fast
class speed_request {
public:
    speed_request();
    ~speed_request();
    speed_request(const speed_request &) = delete;
    speed_request &operator=(const speed_request &) = delete;

    // Until release(). Another call changes the speed, and withdraws a release that is still due.
    void hold(unsigned speed);
    // Ends the request after so much of the board's time.
    void release(nanoseconds delay = 0ns);

private:
    void set(unsigned speed);

    unsigned speed_ = 1;
    event end_{[this] { set(1); }};
};

}  // namespace machine
