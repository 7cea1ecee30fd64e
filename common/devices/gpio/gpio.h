// gpio.h: the chip's general-purpose pins.
//
// Open a pin once and keep its handle. Levels are 0 and 1, and mean "inactive" and "active" by the
// pin's logic setting. Every int result is 0; misuse is an assertion.
#pragma once

#include <cstdint>

enum gpio_bank_id_t : std::uint8_t {
    GPIO_BANK_A,
    GPIO_BANK_B,
    GPIO_BANK_C,
    GPIO_BANK_D,
    GPIO_BANK_E,
};

enum gpio_direction_t : std::uint8_t { GPIO_DIRECTION_INPUT, GPIO_DIRECTION_OUTPUT };

enum gpio_logic_setting_t : std::uint8_t {
    GPIO_LOGIC_SETTING_ACTIVE_HIGH,
    GPIO_LOGIC_SETTING_ACTIVE_LOW,
};

enum gpio_isr_type_t : std::uint8_t {
    GPIO_ISR_TYPE_FALLING_EDGE,
    GPIO_ISR_TYPE_RISING_EDGE,
    GPIO_ISR_TYPE_EITHER_EDGE,
    GPIO_ISR_TYPE_LEVEL_LOW,
    GPIO_ISR_TYPE_LEVEL_HIGH,
};

struct gpio_pin_t;
using gpio_handle_t = gpio_pin_t *;

// Runs in interrupt context and must not wait.
using gpio_callback_t = void (*)(gpio_handle_t pin, unsigned logic_level, void *user_data);

void gpio_init();

// An output begins with `logic_level`. A pin that is open already is set up again, and has the same
// handle. Unregister its callback first.
int gpio_open(gpio_handle_t *handle, gpio_bank_id_t bank, unsigned number,
              gpio_direction_t direction, gpio_logic_setting_t logic_setting, unsigned logic_level);
// Leaves the pin's direction and level as they are. Unregister its callback first.
int gpio_close(gpio_handle_t handle);

int gpio_write(gpio_handle_t handle, unsigned logic_level);
int gpio_read(gpio_handle_t handle, unsigned *logic_level);
int gpio_set_direction(gpio_handle_t handle, gpio_direction_t direction);

// --- interrupts. To start: register, clear, enable. To stop: disable, then unregister.

// The pin becomes an input. Pulses shorter than the filter time are ignored.
int gpio_register_isr(gpio_handle_t handle, gpio_callback_t callback, void *user_data,
                      std::uint32_t filter_nsec, gpio_isr_type_t type);
int gpio_unregister_isr(gpio_handle_t handle);
// These three may be called by a callback, too.
int gpio_enable_isr(gpio_handle_t handle);
int gpio_disable_isr(gpio_handle_t handle);
int gpio_clear_isr(gpio_handle_t handle);  // forgets an interrupt that is pending
