/*
 * Keeps a fixed table of software timers, whose callbacks run in whichever thread calls
 * net_timer_process(). Starting a timer fills a free slot and returns a handle; each pass copies
 * the running timers under the lock, then claims the due ones one by one with expire() and calls
 * them after releasing it. A timer that a callback starts waits for the next pass, since it isn't
 * in the copy. Until net_utils_init() has run, starting returns an invalid handle, and cancelling
 * and processing do nothing.
 */
#include "common/network/timers/net_timer.h"

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <tuple>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/asic/power/asic_pwr.h"
#include "common/network/log/net_log.h"
#include "common/network/threads/net_thread.h"
#include "kits/kernel/guards.h"

namespace {

struct net_timer_t {
    net_timer_handle_t handle = NET_TIMER_INVALID_HANDLE;  // the last one that the slot gave out
    bool running = false;
    std::uint32_t flags = 0;
    net_timer_func expiration_func = nullptr;
    void *user_data = nullptr;
    std::uint32_t expiration_ticks = 0;
    std::uint32_t period_ticks = 0;
    std::uint64_t start_order = 0;

    bool is_sleep_proof() const { return flags & NET_TIMER_FLAG_SLEEP_PROOF; }
    bool is_periodic() const { return flags & NET_TIMER_FLAG_PERIODIC; }
    std::uint32_t now() const
    {
        return is_sleep_proof() ? asic_pwr_get_system_ticks() : tx_time_get();
    }
    // A signed difference stays right when the tick count wraps.
    std::int32_t ticks_left() const { return static_cast<std::int32_t>(expiration_ticks - now()); }
};

struct {
    bool initialized = false;
    tx_mutex lock;
    std::array<net_timer_t, NET_TIMER_MAX_HANDLES> slots;
    // A start takes the lowest free slot, so this is also the largest number of timers that ever
    // ran at once.
    unsigned slots_ever_used = 0;
    std::uint64_t starts = 0;
} timers;

// Copies of the running ones among some timers: the sleep-proof ones first, each kind by its
// expiry.
class timer_list {
public:
    explicit timer_list(std::span<const net_timer_t> slots)
    {
        for (const net_timer_t &timer : slots) {
            if (timer.running)
                entries_[count_++] = {timer, timer.ticks_left()};
        }
        // The time left was read once for each entry, since a clock that moves on during the sort
        // could upset the order. `false` sorts first, hence the negated flag; equal expiries go by
        // the order of starting.
        std::ranges::sort(entries(), {}, [](const entry &e) {
            return std::tuple{!e.timer.is_sleep_proof(), e.ticks_left, e.timer.start_order};
        });
    }

    struct entry {
        net_timer_t timer;
        std::int32_t ticks_left;
    };
    std::span<entry> entries() { return {entries_.data(), count_}; }

private:
    std::array<entry, NET_TIMER_MAX_HANDLES> entries_;
    std::size_t count_ = 0;
};

net_timer_t *find_running(net_timer_handle_t handle)
{
    if (handle < 0)
        return nullptr;
    // With 32 slots, say, handles 5, 37 and 69 all belong to slot 5. The comparison below turns
    // away an old handle whose slot has gone to another timer.
    net_timer_t &timer = timers.slots[handle % NET_TIMER_MAX_HANDLES];
    return timer.running && timer.handle == handle ? &timer : nullptr;
}

net_timer_handle_t next_handle(net_timer_handle_t previous, unsigned slot)
{
    constexpr net_timer_handle_t step = NET_TIMER_MAX_HANDLES;
    // Compared before adding, since signed overflow is undefined. Starting over at the slot number
    // keeps the handle modulo the slot count equal to the slot.
    bool starts_over = previous == NET_TIMER_INVALID_HANDLE ||
                       previous > std::numeric_limits<net_timer_handle_t>::max() - step;
    return starts_over ? static_cast<net_timer_handle_t>(slot) : previous + step;
}

// Returns false when the timer was cancelled by the callback of another that was due with it.
bool expire(net_timer_handle_t handle)
{
    mutex_guard guard{timers.lock};
    net_timer_t *timer = find_running(handle);
    if (!timer)
        return false;
    // A one-shot timer frees its slot before its callback runs, so the callback can start another
    // even when the table was full.
    timer->running = timer->is_periodic();
    // Counted from the last expiry, not from now, so delays don't add up. A timer of 50 ticks that
    // was due at 100 and is handled at 170 is next due at 150, and so runs again in the next pass.
    timer->expiration_ticks += timer->period_ticks;
    return true;
}

timer_list list_timers()
{
    mutex_guard guard{timers.lock};
    return timer_list{timers.slots};
}

void dump(int (*print)(const char *format, ...), const char *prefix)
{
    timer_list list = list_timers();
    print("%sNET TIMERS: (highwater=%d)\n   callback func  remain    handle      flags\n", prefix,
          timers.slots_ever_used);
    int sleep_proof_rows = 0, other_rows = 0;
    for (const auto &[timer, ticks_left] : list.entries()) {
        int row = timer.is_sleep_proof() ? ++sleep_proof_rows : ++other_rows;
        print("%s%2d cb=0x%08x %7dms  hndl=%-6d 0x%08x%s%s\n", prefix, row, timer.expiration_func,
              ticks_left * TX_MSEC_PER_TICK, timer.handle, timer.flags,
              timer.is_sleep_proof() ? " rt" : "", timer.is_periodic() ? " p" : "");
    }
}

}  // namespace

void net_utils_init()
{
    net_check_created("NET", "net_ctxt mutex", tx_mutex_create(timers.lock, "netUtilsCtxt", true));
    timers.initialized = true;
}

net_timer_handle_t net_timer_start(std::uint32_t flags, std::uint32_t timer_ticks,
                                   net_timer_func expiration_func, void *user_data)
{
    DBG_ASSERT(expiration_func);
    // Beyond the positive signed range, ticks_left() would come out negative and the timer would
    // be due at once.
    DBG_ASSERT_VALUE(static_cast<std::int32_t>(timer_ticks) > 0, timer_ticks);
    if (!timers.initialized)
        return NET_TIMER_INVALID_HANDLE;

    mutex_guard guard{timers.lock};
    auto timer = std::ranges::find(timers.slots, false, &net_timer_t::running);
    if (timer == timers.slots.end()) {
        NET_LOG(LOG_ERR, "NET: no timer slots available (max=%d)\n", NET_TIMER_MAX_HANDLES);
        // Takes the lock again in list_timers(), which works because a thread may take a kernel
        // mutex that it already holds.
        net_timer_dump();
    }
    DBG_ASSERT(timer != timers.slots.end());

    auto slot = static_cast<unsigned>(timer - timers.slots.begin());
    timers.slots_ever_used = std::max(timers.slots_ever_used, slot + 1);
    *timer = {.handle = next_handle(timer->handle, slot),
              .running = true,
              .flags = flags,
              .expiration_func = expiration_func,
              .user_data = user_data,
              .period_ticks = timer_ticks,
              .start_order = timers.starts++};
    // Has to follow the assignment, because now() picks the clock by the flags just stored.
    timer->expiration_ticks = timer->now() + timer_ticks;
    return timer->handle;
}

net_timer_handle_t net_timer_start_ms(std::uint32_t flags, std::uint32_t milliseconds,
                                      net_timer_func expiration_func, void *user_data)
{
    // Rounds down: less than one tick becomes 0, which net_timer_start() asserts against.
    return net_timer_start(flags, milliseconds / TX_MSEC_PER_TICK, expiration_func, user_data);
}

void net_timer_cancel(net_timer_handle_t handle)
{
    if (!timers.initialized)
        return;
    mutex_guard guard{timers.lock};
    // The handle stays in the slot, so that the next start there can derive a different one from
    // it.
    if (net_timer_t *timer = find_running(handle))
        timer->running = false;
}

void net_timer_restart_ms(net_timer_handle_t &handle, std::uint32_t milliseconds,
                          net_timer_func expiration_func, void *user_data)
{
    net_timer_cancel(handle);
    handle =
        net_timer_start_ms(NET_TIMER_FLAG_SLEEP_PROOF, milliseconds, expiration_func, user_data);
    DBG_ASSERT(handle != NET_TIMER_INVALID_HANDLE);
}

// Timers that are due together run in reverse: kernel-tick ones first, the latest expiry first.
void net_timer_process()
{
    if (!timers.initialized)
        return;
    timer_list list = list_timers();
    std::ranges::reverse(list.entries());
    for (const auto &[timer, ticks_left] : list.entries()) {
        // expire() looks the handle up again, since an earlier callback in this pass may have
        // cancelled the timer or started another in its slot.
        if (ticks_left <= 0 && expire(timer.handle))
            timer.expiration_func(timer.user_data);
    }
}

void net_timer_dump()
{
    if (logger_enabled(net_log_iface, LOG_ERR))
        dump(dbg_printf, "NET: ");
}

void net_timer_dump_cmd()
{
    dump(cmd_printf, "");
}
