// datafs.h: the volume "/data", whose files lie in the firmware's image and can only be read.
//
// Files that are stored as gzip members are inflated while they are read.
#pragma once

#include <cstdint>

// Registers the volume.
void datafs_init();

// Adds a file, replacing one of the same path. The "/data" prefix is optional. The data is not
// copied. Returns 0, -1 for a missing path or no data, or -2 for a path that no file can have, or
// when memory is short.
int datafs_add_file(const char *path, const void *data, std::uint64_t stored_length, bool is_gzip);
