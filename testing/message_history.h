// message_history.h: the messages between the firmware's modules that led to a failed test.
//
// Every test on a board keeps the last hundred. They are printed after the first failed
// expectation, and when the firmware halts; a further failure adds those that were sent since.
#pragma once

// Begins to keep them.
void keep_message_history();

// Prints those that weren't printed yet to the error output.
void print_message_history();
