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
    host_patience patience = host_patience_table[static_cast<std::size_t>(stage)];
    for (std::uint32_t *ticks : {&patience.alone, &patience.wanted}) {
        if (*ticks == host_io_timeout)
            *ticks = host_io_timeout_ticks();
        else if (*ticks == host_io_timeout_twice)
            *ticks = 2 * host_io_timeout_ticks();
    }
    patience.alone = std::max(patience.alone, patience.wanted);  // the time-out may be set longer
    return patience;
}

bool host_wait::begin()
{
    if (is_waiting_)
        return false;
    since_ = tx_time_get() - waited_;
    return is_waiting_ = true;
}

void host_wait::end()
{
    waited_ = ticks();
    since_ = tx_time_get();
    is_waiting_ = false;
}

void host_wait::count_moved(std::size_t bytes)
{
    spare_bytes_ += bytes;
    const std::size_t made_up =
        std::min<std::size_t>(spare_bytes_ / slowest_bytes_per_tick, ticks());
    spare_bytes_ %= slowest_bytes_per_tick;
    if (is_waiting_)
        since_ += static_cast<std::uint32_t>(made_up);
    else
        waited_ -= static_cast<std::uint32_t>(made_up);
}

void host_wait::begin_anew()
{
    waited_ = 0;
    since_ = tx_time_get();
}

void host_wait::enter(host_stage new_stage)
{
    stage = new_stage;
    begin_anew();
}

std::uint32_t host_wait::ticks() const
{
    return is_waiting_ ? tx_time_get() - since_ : waited_;
}

bool host_wait::is_too_long(bool is_wanted) const
{
    const host_patience patience = host_patience_in(stage);
    return ticks() >= (is_wanted ? patience.wanted : patience.alone);
}

std::uint32_t host_wait::ticks_left() const
{
    const std::uint32_t patience = host_patience_in(stage).alone;
    return patience - std::min(patience, ticks());
}

bool host_wait::is_awaited() const
{
    return is_waiting_ || tx_time_get() - since_ < host_pause_ticks;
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
    return host.is_too_long(false) || (host.is_too_long(true) && printer_is_wanted(host.ticks()));
}
