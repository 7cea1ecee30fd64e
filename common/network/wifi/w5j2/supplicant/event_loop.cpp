/*
 * Lets one thread wait for sockets, time-outs and wake() at once. Each round of run() selects on
 * the sockets in readers_, no longer than until the first time-out is due, then calls drain, one
 * due time-out and the handlers of readable sockets, in that order. timeouts_ stays sorted, so its
 * first entry alone decides how long to wait. Handlers run in the loop's thread and may add or
 * remove entries.
 */
#include "common/network/wifi/w5j2/supplicant/event_loop.h"

#include <algorithm>

#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t longest_wait_ms = 100;

// The signed difference holds when the tick counter wraps: due 0x10 at time 0xFFFFFFF0 gives 32.
// It is negative once `due` has passed.
std::int32_t ticks_until(std::uint32_t due)
{
    return static_cast<std::int32_t>(due - tx_time_get());
}

}  // namespace

void event_loop::add_read_sock(int socket, handler ready, void *context)
{
    readers_.push_back({socket, ready, context});
}

void event_loop::remove_read_sock(int socket)
{
    std::erase_if(readers_, [=](const reader &r) { return r.socket == socket; });
}

void event_loop::add_timeout(unsigned milliseconds, handler expired, void *context)
{
    // Rounds up to whole ticks: at 10 ms a tick, 15 ms become 2.
    timeout added{tx_time_get() + (milliseconds + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK, expired,
                  context};
    auto later = std::ranges::find_if(timeouts_, [&](const timeout &t) {
        return static_cast<std::int32_t>(t.due - added.due) > 0;
    });
    timeouts_.insert(later, added);
}

void event_loop::remove_timeout(handler expired, void *context)
{
    std::erase_if(timeouts_,
                  [=](const timeout &t) { return t.expired == expired && t.context == context; });
}

void event_loop::run(const std::function<void()> &drain)
{
    while (!stopped_) {
        raw_socket_set readable;
        for (const reader &r : readers_)
            readable.set(static_cast<std::size_t>(r.socket));
        int ready = raw_socket_select(&readable, nullptr, ms_to_wait());
        drain();
        run_first_timeout();
        if (ready > 0)
            serve(readable);
    }
}

void event_loop::stop()
{
    stopped_ = true;
    wake();
}

std::uint32_t event_loop::ms_to_wait() const
{
    if (timeouts_.empty())
        return longest_wait_ms;
    std::int32_t ticks = std::max(0, ticks_until(timeouts_.front().due));
    return std::min(longest_wait_ms, static_cast<std::uint32_t>(ticks) * TX_MSEC_PER_TICK);
}

void event_loop::run_first_timeout()
{
    if (timeouts_.empty() || ticks_until(timeouts_.front().due) > 0)
        return;
    // Copied and erased before the call, since the handler may change timeouts_. Others that are
    // due wait for the next round, which doesn't sleep.
    timeout due = timeouts_.front();
    timeouts_.erase(timeouts_.begin());
    due.expired(due.context);
}

// A handler may remove readers, its own among them.
void event_loop::serve(const raw_socket_set &readable)
{
    for (const reader &r : std::vector{readers_}) {
        bool is_still_there =
            std::ranges::find(readers_, r.socket, &reader::socket) != readers_.end();
        if (is_still_there && readable.test(static_cast<std::size_t>(r.socket)))
            r.ready(r.context);
    }
}
