// net_mailbox.h: the events of a state machine, for its one thread.
//
// An event that is posted while an equal one is pending replaces it, and goes to the end: up, down,
// up is read as down, up. So a mailbox with room for each different event is never full, and
// neither timers, nor callbacks, nor the reader itself ever wait for it or lose an event.
#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "common/base/debug/assert.h"
#include "kits/kernel/guards.h"

template <typename Event, unsigned different_events>
class net_mailbox {
public:
    tx_status create(const char *name) { return tx_event_flags_create(posted_, name); }

    // Works in interrupt context too.
    void post(const Event &event)
    {
        {
            irq_guard masked;
            withdraw(event);
            DBG_ASSERT(count_ < different_events);
            pending_[count_++] = event;
        }
        tx_event_flags_set(posted_, 1, TX_OR);
    }

    // Removes the event, if it is pending.
    void withdraw(const Event &event)
    {
        irq_guard masked;
        count_ = std::remove(pending_.begin(), pending_.begin() + count_, event) - pending_.begin();
    }

    Event receive()
    {
        for (;;) {
            if (std::optional<Event> oldest = take())
                return *oldest;
            std::uint32_t flags;
            tx_event_flags_get(posted_, 1, TX_OR_CLEAR, &flags, TX_WAIT_FOREVER);
        }
    }

private:
    std::optional<Event> take()
    {
        irq_guard masked;
        if (count_ == 0)
            return std::nullopt;
        Event oldest = pending_.front();
        withdraw(oldest);
        return oldest;
    }

    tx_event_flags posted_;
    std::array<Event, different_events> pending_{};
    std::size_t count_ = 0;
};
