// allocation_log.h: remembers who allocated which block, while it is switched on.
// The log in memory, to which modules write lines, is in common/base/debug/memlog.h.
#pragma once

#include <cstdint>

// Called once, before the log is switched on.
void mem_log_init();
// Blocks that are freed while the log is off stay in it.
void mem_log_enable(bool on);

// While the log is full, further blocks aren't recorded.
void mem_log_add(const void *block, std::uint32_t size, const char *file, int line);
void mem_log_remove(const void *block);

// Lists the recorded blocks to whoever runs the command.
void mem_log_show();
