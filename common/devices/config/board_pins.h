// board_pins.h: what each of the chip's pins is on this board.
#pragma once

// Gives every pad its function. Called once, before any driver opens a pin.
void board_pins_init();

// Connects the two lines of the network socket's lamps, or leaves them as plain inputs.
void board_pin_net_select(bool on);

// The step-mode pin of scan motor 0 or 1: function 0 drives it as a plain output.
void board_pin_scan_motor(unsigned motor, unsigned function);
