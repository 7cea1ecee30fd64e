// sccplite.h: the scan coprocessor, a small processor that runs a program from its own memory.
#pragma once

#include <cstdint>
#include <span>

// Resets and halts the coprocessor, and fills its memory with instructions that do nothing.
void sccplite_init();

// Up to 1023 words of 16 bits, from the memory's first word on.
void sccplite_load_program(std::span<const std::uint32_t> program);
// The word where it begins to run, from 0 to 1023.
void sccplite_set_iptr(std::uint32_t iptr);
void sccplite_run();
void sccplite_halt();

// The words by which its program and the firmware talk.
std::uint32_t sccplite_read_word(unsigned word);
void sccplite_write_word(unsigned word, std::uint32_t value);

void sccplite_dump();
