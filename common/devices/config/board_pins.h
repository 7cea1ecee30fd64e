// board_pins.h: what each of the chip's pins is on this board.
#pragma once

// Gives every pad its function. Called once, before any driver opens a pin.
void board_pins_init();

// Connects the two lines of the network socket's lamps, or leaves them as plain inputs.
void board_pin_net_select(bool on);

// What drives the step-mode pin of a scan motor: its GPIO line or nothing.
enum board_pin_function : unsigned { board_pin_output = 0, board_pin_undriven = 4 };
// `motor` is 0 for the flatbed's, 1 for the feeder's.
void board_pin_scan_motor(unsigned motor, board_pin_function function);
