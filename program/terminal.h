// terminal.h: connects the user's terminal, or a pipe, to one of the board's serial lines.
#pragma once

#include "machine/soc/uart.h"

// Begins to show what the line sends, and to send what is typed. On a terminal, Ctrl-] ends the
// program.
void connect_terminal(machine::uart &line);

// Whether the input has ended and the line has sent all of it.
bool terminal_input_ended();

// Shows what is still under way, and gives the terminal back as it was.
void disconnect_terminal();
// Does that and ends the program.
[[noreturn]] void end_program(int status);
