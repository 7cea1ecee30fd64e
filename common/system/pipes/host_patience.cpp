/*
 * Measures how long the printer has waited for a host and decides when that host must give up its
 * place. Each stage has two limits, one for a host that is alone and one for when somebody else
 * wants the place. host_wait keeps the running count, which data from the host lower or clear, and
 * asks its host_place whether others are waiting.
 */
#include "common/system/pipes/host_patience.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

// A host that is slower is waited for even while it sends. A page that is nearly white has few
// bytes, however long it takes to render.
constexpr std::size_t slowest_bytes_per_tick = 5, slowest_bytes_of_document_per_tick = 2;

constexpr std::uint32_t highest_patience_factor = 4;

host_patience usual_patience(host_stage stage)
{
    constexpr std::uint32_t second = TX_TICKS_PER_SECOND, minute = 60 * second;
    const std::uint32_t io_timeout = host_io_timeout_ticks();
    switch (stage) {  // alone, wanted
    case host_stage::before_request:
        return {10 * second, 0};
    case host_stage::in_request:
        return {2 * io_timeout, 10 * second};
    case host_stage::after_answer:
        return {30 * second, 0};
    case host_stage::before_job:
        return {30 * second, 3 * second};
    case host_stage::before_document:
        return {5 * minute, 10 * second};
    case host_stage::in_document:
        return {5 * minute, io_timeout};
    case host_stage::may_go_on:
        return {io_timeout, io_timeout};
    case host_stage::until_closed:
        return {50 * second, io_timeout};
    case host_stage::after_data:
        return {host_pause_ticks, host_pause_ticks};
    case host_stage::asks_scanner:
        return {2 * minute, io_timeout};
    case host_stage::has_scanner:
        return {2 * minute, 2 * minute};
    }
    return {};
}

}  // namespace

std::uint32_t host_io_timeout_ticks()
{
    std::uint16_t seconds;
    plat_get_io_timeout(&seconds);
    // The setting is in seconds, but all limits here are in ticks.
    return seconds * TX_TICKS_PER_SECOND;
}

host_patience host_patience_in(host_stage stage)
{
    host_patience patience = usual_patience(stage);
    // With a time-out of 60 s, until_closed would otherwise give a lone host 50 s and a host in
    // the way 60 s; both become 60 s.
    patience.alone = std::max(patience.alone, patience.wanted);  // the time-out may be set longer
    return patience;
}

// --- places

void host_place::watch(bool (*has_waiting_hosts)())
{
    // An empty slot is null, and is_wanted() skips it. A fifth watcher finds none and fails the
    // assertion.
    const auto free = std::ranges::find(has_waiting_hosts_, nullptr);
    DBG_ASSERT(free != has_waiting_hosts_.end());
    *free = has_waiting_hosts;
}

void host_place::want()
{
    last_wanted_ = tx_time_get();
}

bool host_place::is_wanted(std::uint32_t ticks) const
{
    // Whoever asked in vain shortly before the last `ticks` began still waited then.
    bool was_asked_for =
        last_wanted_ && tx_time_get() - *last_wanted_ < ticks + host_io_timeout_ticks();
    return was_asked_for || std::ranges::any_of(has_waiting_hosts_, [](auto has_waiting) {
               return has_waiting && has_waiting();
           });
}

// --- hosts

void host_wait::count(bool goes_on_waiting)
{
    const std::uint32_t now = tx_time_get();
    // Time is added only if the wait was running until now. Passing is_waiting_ back in brings the
    // count up to date without starting or stopping it.
    waited_ += is_waiting_ ? now - counted_ : 0;
    counted_ = now;
    is_waiting_ = goes_on_waiting;
}

void host_wait::count_came(std::size_t bytes)
{
    const bool may_be_all = stage_ == host_stage::may_go_on || stage_ == host_stage::until_closed;
    // This must come before begin_anew(), which clears the count that ticks() reads.
    if (bytes > 0 && may_be_all)
        pause_at_end_ = std::max(pause_at_end_, ticks());
    if (bytes > 0 && !place_->is_wanted())
        begin_anew();
    else
        count_taken(bytes);
}

void host_wait::count_taken(std::size_t bytes)
{
    count(is_waiting_);
    const std::size_t slowest = stage_ == host_stage::in_document
                                    ? slowest_bytes_of_document_per_tick
                                    : slowest_bytes_per_tick;
    // Within a document, 50 bytes take off 25 ticks, elsewhere 10. The division rounds down, so a
    // single byte takes off nothing, and the minimum keeps the unsigned count from going below
    // zero.
    waited_ -= std::min(waited_, static_cast<std::uint32_t>(bytes / slowest));
}

void host_wait::begin_anew()
{
    // This moves counted_ to the present; otherwise ticks() would still include the time since the
    // previous count.
    count(is_waiting_);
    waited_ = 0;
}

void host_wait::enter(host_stage stage)
{
    stage_ = stage;
    pause_at_end_ = 0;
    begin_anew();
}

std::uint32_t host_wait::ticks() const
{
    const std::uint32_t now = tx_time_get();
    return waited_ + (is_waiting_ ? now - counted_ : 0);
}

host_patience host_wait::patience() const
{
    host_patience patience = host_patience_in(stage_);
    // With a time-out of 15 s, the limit here is 15, 30 or 60 s, depending on the place's factor.
    if (stage_ == host_stage::in_document)
        patience.wanted *= place_->patience_factor_;
    return patience;
}

std::uint32_t host_wait::ticks_left() const
{
    const std::uint32_t alone = patience().alone;
    return alone - std::min(alone, ticks());
}

bool host_wait::is_in_the_way() const
{
    // For host_pause_ticks after the last count, a host that isn't being waited for is still
    // treated as if it were.
    const bool is_awaited = is_waiting_ || tx_time_get() - counted_ < host_pause_ticks;
    return is_awaited && ticks() >= patience().wanted;
}

bool host_wait::must_leave() const
{
    // Passing ticks() also catches somebody who asked in vain during the wait and isn't asking at
    // this moment.
    return ticks_left() == 0 || (is_in_the_way() && place_->is_wanted(ticks()));
}

void host_wait::send_away()
{
    if (stage_ != host_stage::in_document)
        return;
    std::uint32_t &factor = place_->patience_factor_;
    // The factor goes 1, 2, 4 and back to 1. It belongs to the place, so it also applies to the
    // hosts that hold it later.
    factor = factor < highest_patience_factor ? 2 * factor : 1;
}
