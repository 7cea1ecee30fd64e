// memlog_filter.h: picks, from a dump of the memory log, lines in which the memory manager
// describes its blocks: "+++" for one in use, "---" for a free one. See memory_dump.cpp:
//
//     +++ address, file, line, time in seconds since the start, size in bytes
//     --- address, next free block, previous one, size in bytes
#pragma once

#include <cstdint>
#include <string_view>

// Prints any line of the log. While there are filters, a block's line is printed once for each
// filter that it passes.
void memlog_print_line(std::string_view line);

// These pass blocks in use, from so many bytes or seconds on.
void memlog_filter_by_size(std::uint32_t smallest);
void memlog_filter_by_time(std::uint32_t earliest);
// Passes the blocks of files whose names begin with `name`. Up to 20 names; further ones are
// ignored.
void memlog_filter_by_file(std::string_view name);
// Prints each free block between its neighbours in use.
void memlog_filter_free_blocks();
void memlog_clear_filters();
