// terminal.h: connects the user's terminal, or a script, to one of the board's serial lines.
#pragma once

#include <string_view>

#include "machine/soc/uart.h"

// Begins to show what the line sends. What is typed on a terminal goes to the line, and Ctrl-]
// presses the power switch. A line that begins with "!", typed or in a script, goes to the
// operator.
void connect_terminal(machine::uart &line);

// Shows whole lines that aren't the firmware's, on lines of their own. For the core's host thread.
void terminal_show(std::string_view lines);

// Whether the input is a file or a pipe, and neither a terminal nor /dev/null.
bool terminal_is_script();
// Sends the script's next line, for which it may wait. Returns false at its end. What wasn't sent
// stays in the file or pipe, so that a script goes on after a reset.
bool terminal_send_next_line();
// Whether the firmware has read all that was sent.
bool terminal_input_is_read();
// Whether nothing of the output still waits for its reader.
bool terminal_output_is_shown();

// Shows the remaining output, and restores the terminal's modes. Waits for a reader who is late,
// but not for long when the printer is switched off.
void disconnect_terminal(bool is_off = false);
// Does that and ends the program.
[[noreturn]] void end_program(int status);
// Ends it without showing the rest. Any host thread may call this.
[[noreturn]] void abandon_program(int status);
