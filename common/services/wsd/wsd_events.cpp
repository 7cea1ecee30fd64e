#include "common/services/wsd/wsd_events.h"

#include <algorithm>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/network/threads/net_thread.h"
#include "common/services/wsd/wsd_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t longest_queue = 32;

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
    net_check_created(
        "WSD", name,
        net_thread_create(
            thread_, name,
            [](std::uintptr_t self) { reinterpret_cast<wsd_event_thread *>(self)->run(); },
            reinterpret_cast<std::uintptr_t>(this)));
}

void wsd_event_thread::post(work work)
{
    {
        mutex_guard guard{lock_};
        if (queue_.size() >= longest_queue) {
            WSD_LOG(LOG_NOTICE, "WSD: %s: an event is lost\n", thread_.name);
            return;
        }
        queue_.push_back(std::move(work));
    }
    tx_semaphore_put(posted_);
}

void wsd_event_thread::post_paced(unsigned kind, work work)
{
    {
        mutex_guard guard{lock_};
        paces_[kind].pending = std::move(work);
    }
    tx_semaphore_put(posted_);
}

void wsd_event_thread::reset_pace(unsigned kind)
{
    mutex_guard guard{lock_};
    paces_[kind] = {};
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

wsd_event_thread::work wsd_event_thread::take_next()
{
    mutex_guard guard{lock_};
    for (pace &each : paces_) {
        if (each.ticks_left() > 0 || !each.pending)
            continue;
        each.quiet_since = tx_time_get();
        each.is_quiet = true;
        return std::exchange(each.pending, nullptr);
    }
    if (queue_.empty())
        return nullptr;
    work next = std::move(queue_.front());
    queue_.pop_front();
    return next;
}

std::uint32_t wsd_event_thread::ticks_until_next()
{
    mutex_guard guard{lock_};
    std::uint32_t ticks = TX_WAIT_FOREVER;
    for (pace &each : paces_) {
        if (each.pending)
            ticks = std::min(ticks, each.ticks_left());
    }
    return ticks;
}

std::uint32_t wsd_event_thread::pace::ticks_left()
{
    std::uint32_t passed = tx_time_get() - quiet_since;
    std::uint32_t period = event_rate * TX_TICKS_PER_SECOND;
    is_quiet = is_quiet && passed < period;
    return is_quiet ? period - passed : 0;
}
