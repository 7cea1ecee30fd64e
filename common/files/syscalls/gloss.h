// gloss.h: the firmware's own file, memory and time calls, in the manner of the C library. Paths
// name files of the printer's volumes, such as "/tmp/list.txt", and never the host's.
//
// Unless it says otherwise, a call returns 0, or a negative value when it fails; gloss_errno() then
// says why.
#pragma once

#include <cstdint>
#include <cstdio>

// --- files

enum gloss_open_flag : int {
    gloss_read_only = 0,
    gloss_write_only = 0x1,
    gloss_read_write = 0x2,
    gloss_append = 0x8,
    gloss_create = 0x200,
    gloss_truncate = 0x400,
    gloss_exclusive = 0x800,
};

// Return a descriptor. 0, 1 and 2 are the console's.
int gloss_open(const char *path, int flags);
// Opens a new or an emptied file for writing.
int gloss_creat(const char *path);
int gloss_close(int descriptor);
// Return the number of bytes.
int gloss_read(int descriptor, void *buffer, std::uint32_t length);
int gloss_write(int descriptor, const void *buffer, std::uint32_t length);
// `whence` is SEEK_SET, SEEK_CUR or SEEK_END. Returns the low 32 bits of the new position.
std::int32_t gloss_lseek(int descriptor, std::int32_t offset, int whence);
int gloss_ftruncate(int descriptor, std::int32_t length);
// Whether the descriptor is one of the console's.
bool gloss_isatty(int descriptor);

struct gloss_stat_t {
    std::uint32_t mode;  // permissions, and for a directory UFS_DIRECTORY (ufs.h)
    std::uint32_t size;
    std::uint32_t accessed, modified, changed;  // seconds since 1970
};
int gloss_stat(const char *path, gloss_stat_t *status);
int gloss_fstat(int descriptor, gloss_stat_t *status);

int gloss_unlink(const char *path);
int gloss_rename(const char *old_path, const char *new_path);
int gloss_mkdir(const char *path, std::uint32_t mode);  // ignores the mode
int gloss_rmdir(const char *path);
int gloss_chmod(const char *path, std::uint32_t mode);
// Times are seconds since 1970.
int gloss_utime(const char *path, std::uint32_t accessed, std::uint32_t modified);

// Opens a stream for the library's fread(), fprintf() and so on; null when it fails.
std::FILE *gloss_fopen(const char *path, const char *mode);

// The error of the calling thread's last failed call, in Linux numbering.
int gloss_errno();

// --- memory of the system's own limiter. Null when it is short.

void *gloss_malloc(std::uint32_t size);
void *gloss_calloc(std::uint32_t count, std::uint32_t size);
void *gloss_realloc(void *block, std::uint32_t size);
void gloss_free(void *block);

// --- time

struct gloss_time_t {
    std::int32_t seconds;
    std::int32_t microseconds;
};
// Time since the printer's start.
int gloss_gettimeofday(gloss_time_t *time);

struct gloss_times_t {
    std::uint32_t user, system, children_user, children_system;
};
// Returns the core's cycle counter, and stores it as each of the times.
std::uint32_t gloss_times(gloss_times_t *times);

// Registers the command "gloss_test".
void gloss_cmd_register();
