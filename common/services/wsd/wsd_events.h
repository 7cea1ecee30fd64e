// wsd_events.h: a service's thread for its events. Subscribers are slow, or silent, so only this
// thread ever waits for them.
//
//     events.post([job] { send_job_end(job); });
//     events.post_paced({job_status, id}, [id] { send_job_status(id); });
//
// The functions run in the thread, one after another, and call web_service_notify(). One about a
// topic takes the place of the one that still waits, so that an event tells the latest.
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "kits/kernel/kernel.h"

// The least time between two paced events about the same topic, in seconds, for printing and
// scanning alike. Callers allow 1 to 600.
std::uint32_t wsd_get_event_rate();
void wsd_set_event_rate(std::uint32_t seconds);

// What an event is about: a job, or the printer itself.
struct wsd_event_topic {
    unsigned kind = 0;     // what it tells; each service has numbers of its own
    std::uint32_t id = 0;  // of the job; 0: the printer

    bool operator==(const wsd_event_topic &) const = default;
};

class wsd_event_thread {
public:
    using work = std::function<void()>;

    void start(const char *name);

    // Never waits. Drops the work, and logs that, when 500 others wait.
    void post(work what);

    // The same, but takes the place of what is still to be done about that topic.
    void post_latest(wsd_event_topic about, work what);
    // The same, but only once in each period of the event rate. The first is done at once.
    void post_paced(wsd_event_topic about, work what);
    // Forgets what is still to be done about that topic, and lets what comes next pass at once.
    void reset_pace(wsd_event_topic about);

private:
    struct entry {
        bool is_of_printer() const { return about && about->id == 0; }

        std::optional<wsd_event_topic> about;
        bool is_paced;
        work what;
    };
    // Follows a paced event: one period in which nothing is done about its topic.
    struct pause {
        std::uint32_t ticks_left() const;

        wsd_event_topic about;
        std::uint32_t since;  // in ticks
    };

    void add(entry added);
    void run();
    work take_next();
    std::uint32_t ticks_until_next();

    tx_thread thread_;
    tx_mutex lock_;
    tx_semaphore posted_;
    std::deque<entry> queue_;
    std::vector<pause> pauses_;
    bool last_had_topic_ = false;  // the work that was done last
};
