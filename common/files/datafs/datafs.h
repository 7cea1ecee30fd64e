// datafs.h: the volume "/data", whose files lie in the firmware's image and can only be read.
//
// Files that are stored as gzip members are inflated while they are read.
#pragma once

#include <cstdint>

// Registers the volume.
void datafs_init();

// Enters a file, in place of one that has the path, with or without "/data" before it. The data
// must stay. Returns 0, -1 for a missing path or no data, or -2 for a path that can't be.
int datafs_add_file(const char *path, const void *data, std::uint64_t stored_length, bool is_gzip);
