#include "common/system/pipes/host_patience.h"

#include <algorithm>
#include <array>
#include <optional>

#include "common/base/debug/assert.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

// A host that is slower is waited for even while it sends.
constexpr std::size_t slowest_bytes_per_tick = 5;

using queue_check = bool (*)();

struct {
    std::array<queue_check, 4> queues{};
    std::optional<std::uint32_t> last_wanted;  // in vain
} printer;

}  // namespace

std::uint32_t host_io_timeout_ticks()
{
    std::uint16_t seconds;
    plat_get_io_timeout(&seconds);
    return seconds * TX_TICKS_PER_SECOND;
}

host_patience host_patience_in(host_stage stage)
{
    const std::uint32_t io_timeout = host_io_timeout_ticks();
    const host_patience table[] = {
        /* before_request  */ {1000, 0},
        /* in_request      */ {2 * io_timeout, 1000},
        /* after_answer    */ {3000, 0},
        /* before_job      */ {3000, 300},
        /* before_document */ {30'000, 1000},
        /* in_document     */ {30'000, io_timeout},
        /* may_go_on       */ {io_timeout, io_timeout},
        /* after_data      */ {host_pause_ticks, host_pause_ticks},
        /* asks_scanner    */ {12'000, io_timeout},
        /* has_scanner     */ {12'000, 12'000},
    };
    host_patience patience = table[static_cast<std::size_t>(stage)];
    patience.alone = std::max(patience.alone, patience.wanted);  // the time-out may be set longer
    return patience;
}

void host_wait::count(bool goes_on_waiting)
{
    const std::uint32_t now = tx_time_get();
    waited_ += is_waiting_ ? now - counted_ : 0;
    counted_ = now;
    is_waiting_ = goes_on_waiting;
}

void host_wait::count_moved(std::size_t bytes)
{
    count(is_waiting_);
    waited_ -= std::min(waited_, static_cast<std::uint32_t>(bytes / slowest_bytes_per_tick));
}

void host_wait::begin_anew()
{
    count(is_waiting_);
    waited_ = 0;
}

void host_wait::enter(host_stage new_stage)
{
    stage = new_stage;
    begin_anew();
}

std::uint32_t host_wait::ticks() const
{
    const std::uint32_t now = tx_time_get();
    return waited_ + (is_waiting_ ? now - counted_ : 0);
}

std::uint32_t host_wait::ticks_left() const
{
    const std::uint32_t patience = host_patience_in(stage).alone;
    return patience - std::min(patience, ticks());
}

bool host_wait::is_in_the_way() const
{
    const bool is_awaited = is_waiting_ || tx_time_get() - counted_ < host_pause_ticks;
    return is_awaited && ticks() >= host_patience_in(stage).wanted;
}

void printer_register_queue(queue_check has_waiting_jobs)
{
    const auto free = std::ranges::find(printer.queues, nullptr);
    DBG_ASSERT(free != printer.queues.end());
    *free = has_waiting_jobs;
}

void printer_want()
{
    printer.last_wanted = tx_time_get();
}

bool printer_is_wanted(std::uint32_t ticks)
{
    // Whoever has asked shortly before it still waits.
    bool was_asked_for = printer.last_wanted &&
                         tx_time_get() - *printer.last_wanted < ticks + host_io_timeout_ticks();
    return was_asked_for ||
           std::ranges::any_of(printer.queues, [](queue_check check) { return check && check(); });
}

bool printer_gives_up(const host_wait &host)
{
    return host.ticks_left() == 0 || (host.is_in_the_way() && printer_is_wanted(host.ticks()));
}
