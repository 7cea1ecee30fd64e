// ports_file.h: the file "ports" in the state folder, with a line "NAME NUMBER" for each port that
// the printer has on this computer. Scripts wait for it: it appears, whole, once the printer
// answers.
#pragma once

#include <cstdint>
#include <string>

// Call this at the end, and at the start too, since a printer that was killed leaves the file
// behind.
void ports_file_remove(const std::string &state_folder);
// Remembers a line for the file. Call this before the firmware starts.
void ports_file_add(const std::string &name, std::uint16_t port);
void ports_file_write(const std::string &state_folder);
