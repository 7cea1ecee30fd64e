// print_memory.h: what the sources of print jobs do when memory is short: they wait, since every
// printed page gives some back.
#pragma once

#include <cstdint>

#include "common/base/memory/mlimiter.h"

// What a colour scan at 600 dpi from the feeder needs.
constexpr std::uint32_t memory_for_a_scan = 22 * MiB;

// What print jobs never take, so that the scanner works while pages wait for paper. As many as 16
// MiB of a scan wait for its client, and 2 MiB are to spare.
constexpr std::uint32_t memory_beside_printing = memory_for_a_scan + 18 * MiB;

// What parsers leave of the rest to the generators.
constexpr std::uint32_t print_memory_reserve = 16 * MiB;

// Whether print jobs may take `size` bytes more, with what other users of the heap have given back
// by now.
bool print_memory_has_left(std::uint32_t size);

// For a parser, before it takes more data. Returns false at once while the reserve is there, or
// when no page waits whose memory could come back. Otherwise it sleeps a little and returns true.
bool print_memory_pause();

// The strategy of the limiters "print" and "ipage_print": always tries again.
int print_job_limiter_strategy(mlimiter_t *limiter, std::uint32_t size);

void print_memory_init();
