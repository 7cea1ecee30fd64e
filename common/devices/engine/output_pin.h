// output_pin.h: an output of the engine, which remembers its level. set() is safe in a halt.
#pragma once

#include "common/devices/config/engine_config.h"

class output_pin {
public:
    // Makes the pin an output, switched off.
    void open(engine_pin_t pin)
    {
        gpio_open(&handle_, pin.bank, pin.number, GPIO_DIRECTION_OUTPUT,
                  GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    }

    void set(bool on)
    {
        is_on_ = on;
        gpio_write(handle_, on);
    }
    bool is_on() const { return is_on_; }

private:
    gpio_handle_t handle_ = nullptr;
    bool is_on_ = false;
};
