// motor_drive.h: one of the scanner's motors with its driver chip: how far the pulses of a stepper
// block turn it.
//
// The chip's pins choose direction and step mode. Without current, or with the chip disabled or
// asleep, the motor stands still and the pulses are lost.
#pragma once

#include "machine/soc/board_pins.h"

namespace machine {

class pwm_blocks;
class stepper_block;

class motor_drive {
public:
    struct connection {
        pin enable;            // 1: on
        pin direction;         // 1: backwards
        pin step_mode_a;       // undriven: 8 microsteps a step
        pin step_mode_b;       // otherwise 1: 2 microsteps, 0: full steps
        pin awake;             // 0: the chip sleeps
        unsigned current_pwm;  // the PWM block whose duty is the current
    };

    motor_drive(const connection &wires, board_pins &pins, const pwm_blocks &pwm,
                const stepper_block &block)
        : wires_{wires}, pins_{pins}, pwm_{pwm}, block_{block}
    {
    }

    // The full steps since the last call, backward ones negative. Call it after every change of the
    // pins and of the block, since it counts with what held before.
    double take_steps();
    // Whether it turns now, with the pins as the last take_steps() found them.
    bool turns() const;
    // The voltage at the pin where the firmware measures the motor's current.
    double sense_volts() const;

private:
    double find_gear() const;

    connection wires_;
    board_pins &pins_;
    const pwm_blocks &pwm_;
    const stepper_block &block_;
    double gear_ = 0;    // full steps for a pulse; negative: backwards
    double pulses_ = 0;  // of the block, at the last take_steps()
};

}  // namespace machine
