#include "common/panel/status/panel_events.h"

#include "common/panel/lamps/panel_timers.h"
#include "common/panel/link/panel_link.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t any_event = ~0u;

struct {
    tx_event_flags events;
    tx_event_flags counts;
} groups;

std::uint32_t look(std::uint32_t mask, unsigned option)
{
    std::uint32_t flags = 0;
    tx_status status = tx_event_flags_get(groups.counts, mask, option, &flags, TX_NO_WAIT);
    return status == TX_SUCCESS ? flags : 0;
}

}  // namespace

void panel_events_init()
{
    tx_event_flags_create(groups.events, "sts_EventFlags");
    tx_event_flags_create(groups.counts, "timeout_Eventflags");
}

void pnl_sts_event_set(std::uint32_t events)
{
    if (!panel_link_is_stopped())
        tx_event_flags_set(groups.events, events, TX_OR);
}

void pnl_sts_event_clear(std::uint32_t events)
{
    tx_event_flags_set(groups.events, ~events, TX_AND);
}

std::uint32_t pnl_sts_event_wait()
{
    std::uint32_t events = 0;
    tx_event_flags_get(groups.events, any_event, TX_OR_CLEAR, &events, TX_WAIT_FOREVER);
    return events;
}

void pnl_timeout_event_set(std::uint32_t requests)
{
    tx_event_flags_set(groups.counts, requests, TX_OR);
    panel_timers_count();
}

std::uint32_t pnl_timeout_event_peek(std::uint32_t mask)
{
    return look(mask, TX_OR);
}

std::uint32_t pnl_timeout_event_take(std::uint32_t mask)
{
    return look(mask, TX_OR_CLEAR);
}
