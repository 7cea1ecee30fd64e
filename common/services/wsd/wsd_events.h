// wsd_events.h: a service's thread for its events. Subscribers are slow, or silent, so only this
// thread ever waits for them.
//
//     events.post([id] { send_job_end(id); });
//     events.post_paced(job_status, [id] { send_job_status(id); });
//
// The functions run in the thread, one after another, and call web_service_notify(). They look the
// values up themselves, so that an event tells the latest.
#pragma once

#include <array>
#include <deque>
#include <functional>

#include "kits/kernel/kernel.h"

// The least time between two events of a paced kind, in seconds, for both services: 1 to 600.
std::uint32_t wsd_get_event_rate();
void wsd_set_event_rate(std::uint32_t seconds);

class wsd_event_thread {
public:
    using work = std::function<void()>;
    static constexpr unsigned most_paced_kinds = 4;

    void start(const char *name);

    // Never waits. Drops the work, and logs that, when 32 others wait.
    void post(work work);

    // At once, and from then on only once in each period of the event rate: of what is posted
    // meanwhile, the last is done.
    void post_paced(unsigned kind, work work);
    // Forgets what is still to be done of that kind, and lets the next one pass at once.
    void reset_pace(unsigned kind);

private:
    struct pace {
        std::uint32_t ticks_left();

        work pending;
        bool is_quiet = false;  // for one period of the event rate
        std::uint32_t quiet_since = 0;
    };

    void run();
    work take_next();
    std::uint32_t ticks_until_next();

    tx_thread thread_;
    tx_mutex lock_;
    tx_semaphore posted_;
    std::deque<work> queue_;
    std::array<pace, most_paced_kinds> paces_;
};
