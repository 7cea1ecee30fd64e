// memlog_filter.h: picks, from a dump of the memory log, lines in which the memory manager
// describes its blocks: "+++" for one in use, "---" for a free one. See memory_dump.cpp:
//
//     +++ address, file, line, time in seconds since the start, size in bytes
#pragma once

#include <string_view>

// Prints any line of the log. While there are filters, a block's line is printed once for each
// filter that it passes.
void memlog_print_line(std::string_view line);

void memlog_filter_by_size(int smallest);
void memlog_filter_by_time(int earliest);
// Up to 20 names; further ones are ignored.
void memlog_filter_by_file(std::string_view name);
// Prints each free block between its neighbours in use.
void memlog_filter_free_blocks();
void memlog_clear_filters();
