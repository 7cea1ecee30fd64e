// timing.h: how long the web server waits for a client, in ticks.
#pragma once

#include <cstdint>
#include <optional>

#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

// For a whole header. A connection's first one shares this time with the TLS handshake.
constexpr std::uint32_t http_header_ticks = 10 * TX_TICKS_PER_SECOND;
// Between an answer and the next request.
constexpr std::uint32_t http_keep_alive_ticks = 30 * TX_TICKS_PER_SECOND;
// After the last answer, for the client to read it and close.
constexpr std::uint32_t http_linger_ticks = 2 * TX_TICKS_PER_SECOND;

// For the next byte of a body, and for the client to take the next byte of an answer.
inline std::uint32_t http_stall_ticks()
{
    std::uint16_t seconds;
    plat_get_io_timeout(&seconds);
    return 2 * seconds * TX_TICKS_PER_SECOND;
}

// The tick since which a client would lose no request if it were disconnected; else nothing.
using http_idle_since = std::optional<std::uint32_t>;

class http_deadline {
public:
    explicit http_deadline(std::uint32_t ticks) : ticks_{ticks} {}

    std::uint32_t left() const
    {
        std::uint32_t passed = tx_time_get() - start_;
        return passed < ticks_ ? ticks_ - passed : 0;
    }
    bool has_passed() const { return left() == 0; }

private:
    std::uint32_t start_ = tx_time_get();
    std::uint32_t ticks_;
};
