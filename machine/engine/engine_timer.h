// engine_timer.h: the timer that counts the mechanism's time. It interrupts every 50 ms.
//
//     0x00  control  bit 0: run
//     0x04  status   bit 0: a period has ended. Writing it acknowledges the interrupt.
#pragma once

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class engine_timer : public device {
public:
    explicit engine_timer(interrupt_line interrupt) : interrupt_{interrupt} {}

    bool runs() const { return runs_; }
    bool is_pending() const { return pending_; }
    // Called by print_engine after every 50 ms of the mechanism's time.
    void end_period() { set_pending(runs_); }

    std::uint32_t read(std::uint32_t offset) override
    {
        return offset == control ? runs_ : pending_;
    }
    void write(std::uint32_t offset, std::uint32_t value) override
    {
        if (offset == control)
            runs_ = value & 1;
        if (!runs_ || (offset == status && (value & 1)))
            set_pending(false);
    }

private:
    enum timer_register : std::uint32_t { control = 0x00, status = 0x04 };

    void set_pending(bool pending)
    {
        pending_ = pending;
        interrupt_.set(pending);
    }

    interrupt_line interrupt_;
    bool runs_ = false;
    bool pending_ = false;
};

}  // namespace machine
