// files.h: whole files at once.
#pragma once

#include <cstdint>

enum file_result : int {
    file_no_argument = -11,
    file_not_opened = -12,
    file_not_written = -13,  // not all of the data
    file_no_size = -13,
    file_not_read = -14,  // not all of the file
    file_no_memory = -15,
};

// Appends the data to the file, which is created when it is missing. Returns 0 or a file_result.
int file_write_all(const char *path, const void *data, std::uint64_t length);

// Reads the whole file into a buffer for mem_free(), with a NUL behind it. `size` may be null.
int readfile_into_ram(const char *path, char **buffer, std::uint64_t *size);

// Writes the whole file to an open one, at its position. Returns 0 or a file_result.
int file_copy_into(int descriptor, const char *path);

// Feeds a file to the connection manager as if it came from a port. `done_callback` is called when
// it has been parsed. Returns 0, or -1 when the file can't be read.
using file_done_callback = void (*)(const char *path, void *user_data);
int file_to_pipe(const char *path, file_done_callback done_callback, void *user_data);

// Registers "file_to_pipe".
void file_to_pipe_cmd_register();
