// ht82v42sccplite.h: the coprocessor's program for the analog front end, and the mailbox by which
// it takes commands. One command is under way at a time.
#pragma once

#include <cstdint>

// Resets the coprocessor, and starts its program as the next function does.
void ht82v42_sccplite_onetime_init();
// Loads the program and starts it.
void ht82v42_sccplite_load();

// Writes a register of the front end. Returns when the program has done it.
void ht82v42_sccplite_write(std::uint32_t regnum, std::uint32_t data);
