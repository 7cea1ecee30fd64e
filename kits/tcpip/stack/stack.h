// stack.h: what the kit's own sources share.
//
// The stack needs no lock, because threads are switched only in kernel calls and lwIP's callbacks
// make none. They only queue frames, wake-ups and reports. A public function that may have caused
// any of these calls settle() at its end, which hands them on. So any state may have changed after
// settle(), a wait, or a call of a driver.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "kits/tcpip/tcpip.h"

namespace tcpip {

bool is_started();
// Whether lwIP's timers are running. Only this tells its time-outs from aborts, which have the same
// error code.
bool in_timers();

// Delivers looped-back packets, passes frames to the drivers, wakes threads and runs the sockets'
// callbacks.
void settle();
// For lwIP's callbacks: has settle() run `call`, which may use the kernel but must not wait.
void when_settling(std::function<void()> call);

class settle_on_return {
public:
    settle_on_return() = default;
    ~settle_on_return() { settle(); }
    settle_on_return(const settle_on_return &) = delete;
    settle_on_return &operator=(const settle_on_return &) = delete;
};

std::uint32_t random_word();

// The stack's clock without the wrap.
std::uint64_t now_ms();
constexpr std::uint64_t ms_per_second = 1000;

// A time on the stack's clock, which its owner checks at each tick.
class deadline {
public:
    void set_in(std::uint64_t delay_ms) { at_ = now_ms() + delay_ms; }
    void clear() { at_.reset(); }
    bool is_set() const { return at_.has_value(); }
    // 0 when it is due, or not set.
    std::uint64_t left_ms() const { return at_ > now_ms() ? *at_ - now_ms() : 0; }
    // True once, when the time has come.
    bool expires()
    {
        bool due = at_ && *at_ <= now_ms();
        if (due)
            clear();
        return due;
    }

private:
    std::optional<std::uint64_t> at_;
};

}  // namespace tcpip
