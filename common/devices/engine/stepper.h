// stepper.h: the motor that moves the paper, and the solenoid that picks a sheet from the tray.
#pragma once

#include <cstdint>

void stepper_start();
// Releases the solenoid too.
void stepper_stop();
// False also when the cover's interlock has stopped it.
bool stepper_is_on();
// The steps that the rollers have really made. It wraps: use differences.
std::uint32_t stepper_get_position();

// Pulls the solenoid, and tells the drive which paper to expect, in dots of 1/600 inch. Release the
// solenoid after one engine tick.
void stepper_pick(std::uint32_t paper_width, std::uint32_t paper_length);
void stepper_release_pick();

// Registers the command "motor".
void stepper_init();
