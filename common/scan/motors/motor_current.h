// motor_current.h: the current of the scanner's motors. Each driver chip takes it from the duty of
// a PWM output, and a converter measures it. See smot_step.h for smot_current_off().
#pragma once

#include <cstdint>

void smot_current_init();

// Switches the motor's current on. `mode` is a column of the duty table, from 0 to 3, and `speed`
// (see smot_step.h) tells full steps from microsteps.
void smot_set_current_mode(std::int8_t motor, std::uint8_t mode, std::uint8_t speed);
// Whether the current has settled. Call it until then: each call asks for another measurement.
// After eight wrong ones the answer is true as well.
bool smot_current_is_ready(std::int8_t motor);

// The duty is in hundredths of a percent. 0, and more than 100%, switch the current off.
constexpr std::uint32_t smot_whole_duty = 10'000;
void smot_set_current_duty(std::int8_t motor, std::uint32_t duty);

// --- for the debug commands

std::uint32_t smot_read_current_mv(std::int8_t motor);
// The period of both PWM outputs, in counts of 5.076 ns. Both currents go off.
void smot_set_current_period(std::uint16_t counts);

constexpr unsigned smot_current_modes = 4;  // columns of the duty table
// An entry of the duty table, in hundredths of a percent, for full steps or for microsteps.
std::uint16_t &smot_current_duty_entry(std::int8_t motor, bool microsteps, unsigned mode);
