// speed_request.h: makes the board's clock faster than the wall's while a device has long work that
// nobody outside the board needs to see at its true speed.
//
// People, clients and servers keep their own time: one who is silent for a second is silent for ten
// of the board's at speed 10. So motors are hurried alone, and time-outs go on in true time: see
// true_time.h. To hurry everything is for when nobody outside is there yet.
#pragma once

#include "machine/core/clock.h"

namespace machine {

// One user's request; the fastest of all holds. Without any, the board's clock is as fast as the
// wall's. At simulated pace, as in most tests, there is no wall to be faster than, and a request
// for everything has no effect. For the core's host thread.
//
//     speed_request fast;
//     fast.hold(10);         // the carriage moves
//     fast.release(3s);      // it stands; a page that follows within 3 s of board time is fast
class speed_request {
public:
    enum class scope {
        everything,
        mechanics,  // time-outs keep true time
    };

    explicit speed_request(scope hurries = scope::everything);
    ~speed_request();
    speed_request(const speed_request &) = delete;
    speed_request &operator=(const speed_request &) = delete;

    // Has the board's clock run `speed` times as fast as the wall's until release(). Another call
    // changes the speed, and withdraws a release that is still due.
    void hold(unsigned speed);
    // Ends the request after so much of the board's time.
    void release(nanoseconds delay = 0ns);

private:
    void set(unsigned speed);
    static unsigned fastest(scope hurried);

    const scope scope_;
    unsigned speed_ = 1;
    event end_{[this] { set(1); }};
};

}  // namespace machine
