// paper_drive.h: the stepper motor that turns all rollers, and the capture of the paper sensors'
// edges. One step moves the paper by one line, 1/600 inch.
//
//     0x00  control    bit 0: run. Opening the cover clears it.
//     0x04  rate       steps a second
//     0x08  position   steps that the rollers have really made
//     0x0C  width      } of the paper that the next pick expects, in dots. An operator who keeps
//     0x10  length     } the tray filled reads them.
//     0x20  edge       takes the oldest captured edge: bit 31: there is one, bit 1: at the exit
//                      sensor, not the top sensor, bit 0: paper arrived, not left
//     0x24  edge step  the position at the edge that was taken last
//
// Only edges that the motor's steps cause are captured, not those of a hand that clears a jam.
#pragma once

#include <cstdint>
#include <deque>

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/engine/paper_path.h"

namespace machine {

class paper_drive : public device {
public:
    void set_power(bool on);
    void set_broken(bool broken) { broken_ = broken; }

    bool is_on() const { return on_; }
    bool turns() const { return on_ && !broken_; }
    // The most steps that it makes in that time.
    unsigned most_steps_in(nanoseconds time) const;
    // The steps that are due now; the fraction of a step is kept for the next call.
    unsigned take_steps(nanoseconds time);
    void count_step() { ++position_; }
    void capture(paper_sensor sensor, bool arrived);

    paper_size expected_paper() const { return expected_; }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    struct edge {
        std::uint32_t kind, position;
    };

    std::uint32_t take_edge();

    bool powered_ = true;
    bool broken_ = false;
    bool on_ = false;
    std::uint32_t rate_ = 0;
    std::uint32_t position_ = 0;
    nanoseconds step_fraction_{0};  // time, multiplied by the rate
    paper_size expected_;
    std::deque<edge> edges_;
    std::uint32_t taken_position_ = 0;
};

}  // namespace machine
