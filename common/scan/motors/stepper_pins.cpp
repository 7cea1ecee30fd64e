// stepper_pins.cpp: the pins of the chips that drive the motors.
#include "common/base/debug/assert.h"
#include "common/devices/config/board_pins.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/gpio/gpio.h"
#include "common/scan/motors/stepper_motor.h"

namespace {

enum motor_pin {
    direction_pin,
    mode_a_pin,
    mode_b_pin,
    wake_pin,
    enable_pin,
    pins_each,
};

struct pin_t {
    gpio_bank_id_t bank;
    unsigned number;
    unsigned level;  // when it is opened
};

// The flatbed's and the feeder's, in the order of motor_pin.
constexpr pin_t motor_pins[2][pins_each] = {
    {{GPIO_BANK_B, 16, 0},
     {GPIO_BANK_C, 9, 0},
     {GPIO_BANK_B, 18, 0},
     {GPIO_BANK_B, 19, 1},
     {GPIO_BANK_D, 18, 0}},
    {{GPIO_BANK_B, 21, 0},
     {GPIO_BANK_C, 11, 0},
     {GPIO_BANK_B, 25, 0},
     {GPIO_BANK_B, 26, 1},
     {GPIO_BANK_D, 19, 0}},
};
constexpr pin_t scan_en_pin = {GPIO_BANK_B, 27, 1};  // 1: both chips are off

gpio_handle_t handles[2][pins_each];
gpio_handle_t scan_en;

gpio_handle_t open(const pin_t &pin)
{
    gpio_handle_t handle = nullptr;
    int err = gpio_open(&handle, pin.bank, pin.number, GPIO_DIRECTION_OUTPUT,
                        GPIO_LOGIC_SETTING_ACTIVE_HIGH, pin.level);
    DBG_ASSERT(err == OK);
    return handle;
}

void write(std::int8_t motor, motor_pin pin, bool high)
{
    int err = gpio_write(handles[motor][pin], high);
    DBG_ASSERT(err == OK);
}

}  // namespace

void stmotor_open_pins()
{
    for (int motor = 0; motor < 2; ++motor) {
        for (int pin = 0; pin < pins_each; ++pin)
            handles[motor][pin] = open(motor_pins[motor][pin]);
    }
    scan_en = open(scan_en_pin);
    DBG_ASSERT(OK == gpio_write(scan_en, 0));
}

// The chip's mode pins A and B say 0 0 for full steps and 0 1 for half steps. With A undriven, a
// step has eight microsteps.
void stmotor_set_step_mode(std::int8_t motor, unsigned microsteps)
{
    bool is_driven = microsteps != 8;
    board_pin_scan_motor(motor, is_driven ? board_pin_output : board_pin_undriven);
    gpio_set_direction(handles[motor][mode_a_pin],
                       is_driven ? GPIO_DIRECTION_OUTPUT : GPIO_DIRECTION_INPUT);
    if (is_driven)
        write(motor, mode_a_pin, false);
    write(motor, mode_b_pin, microsteps == 2);
}

// The pin is 1 for the carriage's way home, and for the feeder's way back to the tray, which counts
// as forward.
void stmotor_set_direction(std::int8_t motor, bool forward)
{
    write(motor, direction_pin, motor == smot_flatbed ? !forward : forward);
}

void stmotor_set_enable(std::int8_t motor, bool on)
{
    write(motor, enable_pin, on);
}

void stmotor_set_asleep(bool asleep)
{
    gpio_write(scan_en, asleep);
    for (std::int8_t motor : {smot_flatbed, smot_feeder})
        write(motor, wake_pin, !asleep);
}
