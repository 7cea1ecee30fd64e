// interrupt_controllers.h: the vectored controller, whose output is the core's interrupt request,
// and the secondary controllers, each of which is one input of the vectored one.
#pragma once

#include <cstdint>

#include "machine/core/bus.h"
#include "machine/soc/interrupt_line.h"

namespace machine {

// An ARM PL190 with 32 vector slots. Slot 0 is the most urgent; a source without a slot gets the
// default vector.
class vectored_controller : public device, public interrupt_controller {
public:
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;
    void set_input(unsigned input, bool high) override;

private:
    static constexpr unsigned slots = 32;

    std::uint32_t pending() const { return (inputs_ | software_) & enabled_ & ~fast_; }
    std::uint32_t current_vector() const;
    void update() const;

    std::uint32_t inputs_ = 0;
    std::uint32_t software_ = 0;
    std::uint32_t enabled_ = 0;
    std::uint32_t fast_ = 0;  // routed to the fast interrupt, which this core leaves unconnected
    std::uint32_t default_vector_ = 0;
    std::uint32_t vectors_[slots] = {};
    std::uint32_t controls_[slots] = {};
};

// Remembers that an enabled source asked for service until the firmware has acknowledged it.
class secondary_controller : public device, public interrupt_controller {
public:
    explicit secondary_controller(interrupt_line output) : output_{output} {}
    std::uint32_t read(std::uint32_t offset) override;
    void write(std::uint32_t offset, std::uint32_t value) override;
    void set_input(unsigned input, bool high) override;

private:
    void update();

    interrupt_line output_;
    std::uint32_t inputs_ = 0;
    std::uint32_t remembered_ = 0;
    std::uint32_t enabled_ = 0;
};

}  // namespace machine
