// power_switch.h: switches the printer off in order: jobs are cancelled and settings are stored,
// and then the program ends with status 0.
#pragma once

// From now on SIGINT, SIGTERM and SIGHUP press the switch.
void power_switch_catch_signals();
// Starts the firmware thread that shuts down. Call it when all services have started.
void power_switch_start();
// The firmware has halted and can't shut down: the switch then ends the program at once.
void power_switch_bypass_firmware();

// For any host thread, and for signal handlers. Another press, a second or more after the first,
// doesn't wait for the firmware.
void power_switch_press();
