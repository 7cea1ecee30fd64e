// interrupt_line.h: the wire from a device's interrupt output to an input of a controller.
#pragma once

namespace machine {

class interrupt_controller {
public:
    virtual ~interrupt_controller() = default;
    virtual void set_input(unsigned input, bool high) = 0;
};

class interrupt_line {
public:
    interrupt_line(interrupt_controller &controller, unsigned input)
        : controller_{&controller}, input_{input}
    {
    }
    void set(bool high) const { controller_->set_input(input_, high); }

private:
    interrupt_controller *controller_;
    unsigned input_;
};

}  // namespace machine
