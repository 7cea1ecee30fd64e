// gloss.h: the firmware's own file calls, in the manner of the C library. Paths name files of the
// printer's volumes, such as "/tmp/list.txt", and never the host's.
//
// Every call returns a negative value when it fails, and gloss_errno() then says why.
#pragma once

#include <cstdint>

enum gloss_open_flag : int {
    gloss_read_only = 0,
    gloss_write_only = 0x1,
    gloss_append = 0x8,
    gloss_create = 0x200,
    gloss_truncate = 0x400,
};

// Returns a descriptor.
int gloss_open(const char *path, int flags);
int gloss_close(int descriptor);
// Return the number of bytes.
int gloss_read(int descriptor, void *buffer, std::uint32_t length);
int gloss_write(int descriptor, const void *buffer, std::uint32_t length);

int gloss_unlink(const char *path);
int gloss_mkdir(const char *path, std::uint32_t mode);
int gloss_chmod(const char *path, std::uint32_t mode);
// Times are seconds since 1970.
int gloss_utime(const char *path, std::uint32_t accessed, std::uint32_t modified);

// Of the calling thread's last failed call, in Linux numbering.
int gloss_errno();
