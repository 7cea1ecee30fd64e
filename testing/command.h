// command.h: debug commands, as tests run them.
#pragma once

#include <string>

// Runs a command line and returns what it printed, its result and "\r\n\r\n". A command that fails
// says so there.
std::string run_command(const char *line);
