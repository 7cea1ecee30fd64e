// timing.h: how long the web server waits for a client, in ticks, beside what host_patience.h says.
#pragma once

#include "common/system/pipes/host_patience.h"
#include "kits/kernel/kernel.h"

// After the last answer, for the client to read it and close.
constexpr std::uint32_t http_linger_ticks = 2 * TX_TICKS_PER_SECOND;

// How long a client may take to send a request's next data, or to take those of the answer.
inline std::uint32_t http_stall_ticks()
{
    return host_patience_in(host_stage::in_request).alone;
}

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
