#include "common/network/wifi/w5j2/commands/timers.h"

#include <algorithm>
#include <vector>

#include "common/base/threads/threads.h"
#include "common/network/wifi/w5j2/commands/commands.h"

namespace {

// Right also when the kernel's ticks have wrapped between the two.
bool is_over(std::uint32_t due, std::uint32_t now)
{
    return static_cast<std::int32_t>(now - due) >= 0;
}

}  // namespace

struct dlan_timer_thread {
    static void wake()
    {
        if (!tx_thread_is_created(thread)) {
            tx_event_flags_create(changed, "wosl_timers");
            threads_start(thread, "wosl_timers", run, {.stack_size = 16384, .time_slice = 1});
        }
        tx_event_flags_set(changed, 1, TX_OR);
    }

    static void add(dlan_timer &timer)
    {
        running.push_back(&timer);
        wake();
    }

private:
    static std::uint32_t ticks_to_wait()
    {
        if (running.empty())
            return TX_WAIT_FOREVER;
        std::uint32_t now = tx_time_get(), first = UINT32_MAX;
        for (const dlan_timer *timer : running)
            first = std::min(first, is_over(timer->due_, now) ? 0 : timer->due_ - now);
        return first;
    }

    static void run_first_expired()
    {
        std::uint32_t now = tx_time_get();
        auto expired = std::ranges::find_if(
            running, [=](const dlan_timer *timer) { return is_over(timer->due_, now); });
        if (expired == running.end())
            return;
        auto call = (*expired)->expired_;
        (*expired)->stop();
        call();
    }

    [[noreturn]] static void run(std::uintptr_t)
    {
        for (;;) {
            if (std::uint32_t ticks = ticks_to_wait(); ticks != 0) {
                std::uint32_t flags;
                tx_event_flags_get(changed, 1, TX_OR_CLEAR, &flags, ticks);
            }
            run_first_expired();
            dlan_run_main_loop();
        }
    }

    friend dlan_timer;
    static inline std::vector<dlan_timer *> running;
    static inline tx_thread thread;
    static inline tx_event_flags changed;
};

void dlan_timer::start(std::uint32_t ms, void (*expired)())
{
    stop();
    due_ =
        tx_time_get() + std::max<std::uint32_t>((ms + TX_MSEC_PER_TICK - 1) / TX_MSEC_PER_TICK, 1);
    expired_ = expired;
    dlan_timer_thread::add(*this);
}

void dlan_timer::stop()
{
    if (expired_)
        std::erase(dlan_timer_thread::running, this);
    expired_ = nullptr;
}

void dlan_wake_main_loop()
{
    dlan_timer_thread::wake();
}
