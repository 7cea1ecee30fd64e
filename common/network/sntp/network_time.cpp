#include "common/network/sntp/network_time.h"

#include <atomic>

#include "common/devices/timer/timer.h"
#include "common/network/sntp/sntp.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint16_t counts_per_second = 1000;

// SNTP counts the seconds from 1900, and begins anew in 2036.
constexpr std::int64_t from_1900_to_1970 = 2'208'988'800;
constexpr std::int64_t era = 1ll << 32;

std::atomic<bool> has_clock = false;
std::uint8_t clock_handle;

void begin_asking()
{
    auto count_milliseconds = [] { return timer_get_usec_since_start() / 1000; };
    has_clock =
        sntp_register_clock(counts_per_second, count_milliseconds, nullptr, &clock_handle) == 0;
}

void wait_for_answer()
{
    constexpr std::uint32_t patience_ticks = 2 * TX_TICKS_PER_SECOND, look_ticks = 5;
    double seconds;
    for (std::uint32_t waited = 0; waited < patience_ticks; waited += look_ticks) {
        if (sntp_get_time(clock_handle, &seconds) == 0)
            return;
        tx_thread_sleep(look_ticks);
    }
}

}  // namespace

std::optional<std::time_t> network_time()
{
    if (!has_clock.exchange(true)) {
        begin_asking();
        wait_for_answer();
    }
    double seconds;
    if (sntp_get_time(clock_handle, &seconds) != 0)
        return std::nullopt;
    const auto since_1900 = static_cast<std::int64_t>(seconds);
    return since_1900 + (since_1900 < era / 2 ? era : 0) - from_1900_to_1970;
}
