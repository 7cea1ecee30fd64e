// laser_unit.h: the laser diode and the turning mirror that sweeps its beam across the drum.
//
//     0x00  control  bit 0: mirror motor, bit 1: diode
//     0x04  status   bit 0: the mirror is locked to its speed, bit 1: the beam detector sees the
//                    beam. A change interrupts; reading acknowledges.
#pragma once

#include "machine/core/bus.h"
#include "machine/core/clock.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

class laser_unit : public device {
public:
    enum class fault { none, mirror_never_locks, diode_dead };

    explicit laser_unit(interrupt_line interrupt) : interrupt_{interrupt} {}

    void pass(nanoseconds time);
    void set_power(bool on);

    bool mirror_turns() const;
    bool shines() const;
    // Whether the beam sweeps at the speed that makes one line for each step of the paper.
    bool scans() const;

    void set_fault(fault which);
    bool is_broken() const { return fault_ != fault::none; }

    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;

private:
    void update();

    interrupt_line interrupt_;
    std::uint32_t control_ = 0;
    std::uint32_t status_ = 0;
    bool powered_ = true;
    nanoseconds turned_{0};  // how long the mirror has turned
    fault fault_ = fault::none;
};

}  // namespace machine
