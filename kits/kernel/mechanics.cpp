/*
 * Turns a pause into a one-shot event and a semaphore: the calling thread arms the event, then
 * blocks until the event's interrupt puts the semaphore.
 */
#include "kits/kernel/mechanics.h"

#include <memory>

#include "kits/kernel/kernel.h"
#include "kits/kernel/start.h"
#include "machine/core/clock.h"
#include "machine/core/core.h"

namespace {

// Outlives a thread that is deleted amid its pause.
struct timed_pause : std::enable_shared_from_this<timed_pause> {
    tx_semaphore over{.name = "mechanics"};
    machine::event end{[this] {
        machine::interrupt([self = shared_from_this()] {
            tx_irq_enter();
            tx_semaphore_put(self->over);
            tx_irq_leave();
        });
    }};
};

}  // namespace

void mechanics_sleep_for(std::chrono::nanoseconds time)
{
    auto pause = std::make_shared<timed_pause>();
    pause->end.after(time);
    tx_semaphore_get(pause->over, TX_WAIT_FOREVER);
}

void mechanics_sleep(std::uint32_t ticks)
{
    constexpr machine::milliseconds tick{TX_MSEC_PER_TICK};
    machine::nanoseconds now = machine::now();
    // Rounds down to the last tick, so that the pause ends on one: if a tick were 10 ms, 2 ticks
    // asked for at 14 ms would give 10 + 20 - 14 = 16 ms.
    machine::nanoseconds last_tick = now / tick * tick;
    mechanics_sleep_for(last_tick + ticks * tick - now);
}
