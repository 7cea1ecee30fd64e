// internal_page_pipe.h: a print stream that the firmware writes itself, and that is printed as if
// it had arrived on a port.
#pragma once

#include <cstdint>

constexpr std::uint32_t BUFFER_SIZE = 4096;

void internal_page_pipe_init();

// Adds `size` bytes to the stream, at most BUFFER_SIZE. Returns 1.
int internal_page_pipe_write(const void *data, std::uint32_t size);
// Ends the stream and has it printed. What is written before the parser has reached the end joins
// the same stream. Returns 1.
int internal_page_pipe_close();
