// backup_log.h: the flash's own log of what was done to the machine: the last 512 lines at least.
//
// Its two areas are filled in turn. A slot of 128 bytes holds a line:
//
//     0   inet_checksum() of what follows, 4 bytes
//     4   length of the text
//     5   text, and its final NUL
#pragma once

#include <functional>

#include "common/settings/nvram/memory.h"

void backup_log_open(const nv_partition_t &partition);

// Queues a line for the write thread. The text is shorter than 123 characters. Returns false when
// memory is short.
bool backup_log_add(const char *text, std::size_t length);
// Writes the lines that wait. For the write thread.
void backup_log_write_lines();

// Gives the lines that are in the flash, oldest first.
void backup_log_read(const std::function<void(const char *line)> &reader);
