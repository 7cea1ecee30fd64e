// board_pins.h: what each of the chip's pins is on this board.
#pragma once

// Gives every pad its function. Called once, before any driver opens a pin.
void board_pins_init();

// Connects the two lines of the network socket's lamps, or leaves them as plain inputs.
void board_pin_net_select(bool on);

// Gives the step-mode pin of scan motor 0 or 1 a function: 0 makes it a plain output, and 4 leaves
// it undriven.
void board_pin_scan_motor(unsigned motor, unsigned function);
