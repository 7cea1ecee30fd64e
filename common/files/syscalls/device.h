// device.h: the device table behind the file calls. There is one device, the unified file system.
#pragma once

#include "common/files/syscalls/gloss.h"

// Operations return what the calls of gloss.h do, and store the reason of a failure with
// gloss_set_errno().
struct gloss_device_ops_t {
    const char *prefix;  // of the device's paths; nothing reads it
    int (*open)(const char *path, int flags, std::uint32_t mode);
    int (*close)(int descriptor);
    int (*read)(int descriptor, void *buffer, std::uint32_t length);
    int (*write)(int descriptor, const void *data, std::uint32_t length);
    int (*fstat)(int descriptor, gloss_stat_t *status);
    std::int32_t (*lseek)(int descriptor, std::int32_t offset, int whence);
    int (*unlink)(const char *path);
    int (*stat)(const char *path, gloss_stat_t *status);
    int (*ftruncate)(int descriptor, std::int32_t length);
    int (*mkdir)(const char *path, std::uint32_t mode);
    int (*rmdir)(const char *path);
    int (*chmod)(const char *path, std::uint32_t mode);
    int (*utime)(const char *path, std::uint32_t accessed, std::uint32_t modified);
    int (*rename)(const char *old_path, const char *new_path);
    gloss_device_ops_t *next;  // set by gloss_add_device_table()
};

extern gloss_device_ops_t gloss_file_system;

// Appends a device to the list. Returns the one before it, or itself when it is the first.
gloss_device_ops_t *gloss_add_device_table(gloss_device_ops_t *table);
// Store the device, which is always the first one, and return 0.
int gloss_table_for_path(const char *path, gloss_device_ops_t **table);
int gloss_table_for_fd(int descriptor, gloss_device_ops_t **table);

// Sets the calling thread's error, which gloss_errno() returns, and the C library's errno.
void gloss_set_errno(int code);
