// stepper_block.h: a controller for one stepper motor. A command makes a number of equal steps, or
// holds the motor for as long as these would take. The block keeps two commands: the one that runs
// and the next.
//
// Commands come from the firmware, which is told when one has ended, or from the DMA controller.
// Writing 1 to the abort bit ends the command that runs, and nothing else.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/dma_request.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class stepper_block : public device {
public:
    stepper_block(interrupt_line interrupt, dma_request request)
        : interrupt_{interrupt}, request_{request}
    {
    }

    // The step pulses since power-on, forward and backward ones added up, with the part of the
    // current one.
    double pulses() const { return pulses_ + running_pulses(); }
    // Whether the command that runs turns the motor, and doesn't hold it.
    bool makes_steps() const;

    // Has `observer` called whenever the motor has begun or ended a command.
    void on_change(std::function<void()> observer) { observer_ = std::move(observer); }
    // Has `start` called when a command begins whose line-sync bit starts the sensor's lines.
    void on_line_sync(std::function<void()> start) { line_sync_ = std::move(start); }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct command {
        nanoseconds duration;  // of the whole command
        double steps;
        std::uint32_t word;  // as in the command register
        bool is_endless() const;
        bool makes_steps() const;
    };

    bool runs() const;
    double running_pulses() const;
    std::int64_t running_count() const;
    void load_command();
    void begin_first_command(nanoseconds when);
    void end_first_command();
    void when_over();
    void set_control(std::uint32_t value);
    void set_action(std::uint32_t value);
    void update() const;

    interrupt_line interrupt_;
    dma_request request_;
    std::function<void()> observer_ = [] {};
    std::function<void()> line_sync_ = [] {};

    std::uint32_t registers_[0x100 / 4] = {};
    std::deque<command> commands_;  // the first one runs while the block does
    nanoseconds begun_{0};
    event over_{[this] { when_over(); }};
    double pulses_ = 0;       // of the commands that have ended
    std::int64_t count_ = 0;  // of whole steps, backward ones negative
    std::uint32_t pending_ = 0;
};

}  // namespace machine
