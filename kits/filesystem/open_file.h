// open_file.h: a file that a program has opened, and its position.
//
// Results are those of the calls in filesystem.h, or a negated fskit_error.
#pragma once

#include "kits/filesystem/volume.h"

struct fskit_open_file {
    fskit_volume *volume;
    fskit_node_ref node;  // null: no file is open
    std::uint32_t position;
    int flags;  // fskit_open_flag
};

int fskit_read_from(fskit_open_file &file, void *buffer, std::uint32_t length);
int fskit_write_to(fskit_open_file &file, const void *data, std::uint32_t length);
int fskit_seek_in(fskit_open_file &file, std::int32_t offset, int whence);
