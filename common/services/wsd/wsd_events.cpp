#include "common/services/wsd/wsd_events.h"

#include <algorithm>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/network/threads/net_thread.h"
#include "common/services/wsd/wsd_log.h"
#include "kits/kernel/guards.h"

namespace {

// Jobs may end faster than a subscriber takes the news.
constexpr std::size_t longest_queue = 500;

std::uint32_t event_rate = 1;

}  // namespace

std::uint32_t wsd_get_event_rate()
{
    return event_rate;
}

void wsd_set_event_rate(std::uint32_t seconds)
{
    event_rate = seconds;
}

void wsd_event_thread::start(const char *name)
{
    tx_mutex_create(lock_, name, true);
    tx_semaphore_create(posted_, name, 0);
    net_check_created("WSD", name,
                      threads_start(thread_, name,
                                    [](std::uintptr_t self) {
                                        reinterpret_cast<wsd_event_thread *>(self)->run();
                                    },
                                    {.argument = reinterpret_cast<std::uintptr_t>(this)}));
}

void wsd_event_thread::add(entry added)
{
    {
        mutex_guard guard{lock_};
        auto earlier =
            added.about ? std::ranges::find(queue_, added.about, &entry::about) : queue_.end();
        if (earlier != queue_.end()) {
            *earlier = std::move(added);
        } else if (queue_.size() < longest_queue) {
            // News of the printer doesn't wait for that of all its jobs, only for its own.
            auto place = added.is_of_printer()
                             ? std::ranges::find_if_not(queue_, &entry::is_of_printer)
                             : queue_.end();
            queue_.insert(place, std::move(added));
        } else {
            WSD_LOG(LOG_NOTICE, "WSD: %s: an event is lost\n", thread_.name);
            return;
        }
    }
    tx_semaphore_put(posted_);
}

void wsd_event_thread::post(work what)
{
    add({.about = {}, .is_paced = false, .what = std::move(what)});
}

void wsd_event_thread::post_latest(wsd_event_topic about, work what)
{
    add({.about = about, .is_paced = false, .what = std::move(what)});
}

void wsd_event_thread::post_paced(wsd_event_topic about, work what)
{
    add({.about = about, .is_paced = true, .what = std::move(what)});
}

void wsd_event_thread::reset_pace(wsd_event_topic about)
{
    mutex_guard guard{lock_};
    std::erase_if(queue_, [=](const entry &each) { return each.about == about; });
    std::erase_if(pauses_, [=](const pause &each) { return each.about == about; });
}

void wsd_event_thread::run()
{
    SysWaitForInit();
    for (;;) {
        if (work next = take_next())
            next();
        else
            tx_semaphore_get(posted_, ticks_until_next());
    }
}

// Those with and without a topic take turns. Either may come faster than a slow subscriber takes
// them.
wsd_event_thread::work wsd_event_thread::take_next()
{
    mutex_guard guard{lock_};
    std::erase_if(pauses_, [](const pause &each) { return each.ticks_left() == 0; });
    auto is_due = [this](const entry &each) {
        return !each.about || std::ranges::count(pauses_, *each.about, &pause::about) == 0;
    };
    auto next = std::ranges::find_if(queue_, [&](const entry &each) {
        return each.about.has_value() != last_had_topic_ && is_due(each);
    });
    if (next == queue_.end())
        next = std::ranges::find_if(queue_, is_due);
    if (next == queue_.end())
        return nullptr;
    last_had_topic_ = next->about.has_value();
    if (next->is_paced)
        pauses_.push_back({*next->about, tx_time_get()});
    work what = std::move(next->what);
    queue_.erase(next);
    return what;
}

std::uint32_t wsd_event_thread::ticks_until_next()
{
    mutex_guard guard{lock_};
    std::uint32_t ticks = TX_WAIT_FOREVER;
    for (const pause &each : pauses_)
        ticks = std::min(ticks, each.ticks_left());
    return ticks;
}

std::uint32_t wsd_event_thread::pause::ticks_left() const
{
    const std::uint32_t passed = tx_time_get() - since;
    const std::uint32_t period = event_rate * TX_TICKS_PER_SECOND;
    return passed < period ? period - passed : 0;
}
