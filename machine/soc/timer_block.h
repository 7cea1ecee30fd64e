// timer_block.h: four timers that count up, and a watchdog, which resets the chip when timer 0
// expires or a kick is wrong.
#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "machine/core/bus.h"
#include "machine/core/true_time.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class timer_block : public device {
public:
    // The watchdog calls `reset`. Without `reset` the block has no watchdog.
    timer_block(const std::array<interrupt_line, 4> &interrupts, std::function<void()> reset = {});

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct timer {
        interrupt_line interrupt;
        std::uint32_t load = 0;
        std::uint32_t control = 0;
        nanoseconds started{0};  // when the count was 0
        bool held = false;       // a one-shot that has reached its load count
        true_event expiry;
    };

    void start(timer &which);
    void expire(timer &which);
    void set_control(timer &which, std::uint32_t value);
    void set_watchdog(std::uint32_t value);

    timer timers_[4];
    std::function<void()> reset_;
    std::uint32_t watchdog_ = 0;
};

}  // namespace machine
