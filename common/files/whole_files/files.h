// files.h: writes, reads and copies whole files of the printer's volumes at once.
#pragma once

#include <cstdint>

// -13 has a meaning for writing and one for reading. No function returns it for both.
enum file_result : int {
    file_no_argument = -11,  // no path, or nothing to write
    file_not_opened = -12,
    file_not_written = -13,  // not all of the data
    file_no_size = -13,      // of a file to read: its size isn't known, or is 2 GiB and more
    file_not_read = -14,     // not all of the file
    file_no_memory = -15,
};

// Appends the data to the file, which is created when it is missing. Returns 0 or a file_result.
int file_write_all(const char *path, const void *data, std::uint64_t length);

// Reads the whole file into a buffer for mem_free(), with a NUL behind it. `size` may be null.
// Returns 0 or a file_result, after which there is nothing to free.
int readfile_into_ram(const char *path, char **buffer, std::uint64_t *size);

// Writes the whole file `path` to an open one, at its position. Returns 0 or a file_result.
int file_copy_into(int descriptor, const char *path);

// Registers the "base64" commands for files, after base64_cmd_register().
void base64_file_cmd_register();
