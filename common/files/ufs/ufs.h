// ufs.h: the one name space through which the firmware reaches files: "/<volume>/<path>".
//
// Storage registers as a back end under the name of a volume. The first argument of every call
// receives the error number (<cerrno>), and may be null. Unless it says otherwise it returns 0, or
// -1 when it failed. Any thread may call.
//
// Most code wants the calls of common/files/syscalls/gloss.h instead.
#pragma once

#include <cstdint>

enum UFS_OPEN_FLAGS : int {
    UFS_READ_ONLY = 0,
    UFS_WRITE_ONLY = 1,
    UFS_READ_WRITE = 2,
    UFS_ACCESS_MODE = 3,  // the bits of the three above
    UFS_CREATE = 0x40,
    UFS_EXCLUSIVE = 0x80,
    UFS_TRUNCATE = 0x200,
    UFS_APPEND = 0x400,
    UFS_NON_BLOCKING = 0x800,
};

// Bits of a mode.
constexpr std::uint32_t UFS_PERMISSIONS = 0x1FF;
constexpr std::uint32_t UFS_SET_GROUP_ID = 0x400;
constexpr std::uint32_t UFS_SET_USER_ID = 0x800;
constexpr std::uint32_t UFS_FIFO = 0x1000;
constexpr std::uint32_t UFS_CHARACTER_DEVICE = 0x2000;
constexpr std::uint32_t UFS_DIRECTORY = 0x4000;

struct ufs_stat_t {
    std::uint64_t size;
    std::uint32_t atime, mtime, ctime;  // seconds since 1970
    std::uint32_t mode;
};

struct ufs_statvfs_t {
    std::uint64_t sector_size;
    std::uint64_t sectors;
    std::uint64_t used_sectors;
};

// --- files

void ufs_init();

// Return a descriptor. `flags` are UFS_OPEN_FLAGS; `mode` has the permissions of a new file.
int ufs_open(int *err, const char *path, int flags, std::uint32_t mode = 0);
int ufs_creat(int *err, const char *path, std::uint32_t mode);
int ufs_close(int *err, int descriptor);
// Return the number of bytes.
std::int64_t ufs_read(int *err, int descriptor, void *buffer, std::int64_t length);
std::int64_t ufs_write(int *err, int descriptor, const void *data, std::int64_t length);
// `whence` is SEEK_SET, SEEK_CUR or SEEK_END. Returns the new position.
std::int64_t ufs_lseek(int *err, int descriptor, std::int64_t offset, unsigned whence);
int ufs_ftruncate(int *err, int descriptor, std::int64_t length);
int ufs_truncate(int *err, const char *path, std::int64_t length);

int ufs_stat(int *err, const char *path, ufs_stat_t *status);
int ufs_fstat(int *err, int descriptor, ufs_stat_t *status);
int ufs_statvfs(int *err, const char *path, ufs_statvfs_t *statistics);
int ufs_chmod(int *err, const char *path, std::uint32_t mode);
int ufs_fchmod(int *err, int descriptor, std::uint32_t mode);
// Takes only atime and mtime from the record.
int ufs_utime(int *err, const char *path, const ufs_stat_t *times);

int ufs_unlink(int *err, const char *path);
// Both names are on the same volume.
int ufs_rename(int *err, const char *old_path, const char *new_path);

// --- directories

struct ufs_node_t;

int ufs_mkdir(int *err, const char *path);
int ufs_rmdir(int *err, const char *path);
ufs_node_t *ufs_opendir(int *err, const char *path);
// The name of the next entry, valid until the next call. Null after a failure, and at the end,
// where `err` gets a number as well.
const char *ufs_readdir(int *err, ufs_node_t *directory);
int ufs_closedir(int *err, ufs_node_t *directory);

// The name of an error, or the long form that describes it. Null for an unknown one when `err` is
// given, else a text that says so.
const char *ufs_strerror(int *err, int code, bool in_full);

// --- back ends

// Operations get a pointer for the error number, and the context of the registration. A null
// operation means that the volume doesn't support it. Those that return int return 0 on success,
// and opendir returns null when it fails.
struct ufs_backend_ops_t {
    int (*mkdir)(int *err, void *context, const char *path);
    int (*rmdir)(int *err, void *context, const char *path);
    void *(*opendir)(int *err, void *context, const char *path);
    int (*closedir)(int *err, void *context, void *directory);
    // Stores the name of the next entry. Any result but 0 means the end, or a failure.
    int (*readdir)(int *err, void *context, void *directory, char *name, std::uint32_t size);
    int (*unlink)(int *err, void *context, const char *path);
    int (*rename)(int *err, void *context, const char *old_path, const char *new_path);
    int (*ftruncate)(int *err, void *context, std::uintptr_t file, std::int64_t length);
    int (*stat)(int *err, void *context, const char *path, ufs_stat_t *status);
    int (*statvfs)(int *err, void *context, const char *path, ufs_statvfs_t *statistics);
    int (*chmod)(int *err, void *context, const char *path, std::uint32_t mode);
    int (*utime)(int *err, void *context, const char *path, const ufs_stat_t *times);
    // Returns the file's handle, or 0 when it fails.
    std::uintptr_t (*open)(int *err, void *context, const char *path, int flags,
                           std::uint32_t mode);
    int (*close)(int *err, void *context, std::uintptr_t file);
    // Return the number of bytes, the last one the new position, or a negative value.
    std::int64_t (*read)(int *err, void *context, std::uintptr_t file, void *buffer,
                         std::int64_t length);
    std::int64_t (*write)(int *err, void *context, std::uintptr_t file, const void *data,
                          std::int64_t length);
    std::int64_t (*lseek)(int *err, void *context, std::uintptr_t file, std::int64_t offset,
                          unsigned whence);
    // Called before the volume is added or removed. Any result but 0 refuses.
    int (*mount)(int *err, void *context, const char *volume);
    int (*unmount)(int *err, void *context, const char *volume, bool force);
    std::uint32_t flags;  // UFS_RELATIVE_PATHS or 0
};
// The back end gets paths without "/<volume>".
constexpr std::uint32_t UFS_RELATIVE_PATHS = 1;

// The name and the table are not copied. Fails when the name is taken, when there are too many
// volumes, and when the back end refuses.
int ufs_register_backend(const char *name, void *context, const ufs_backend_ops_t *ops);
// Returns -2 when something on the volume is open, unless it is forced. What is open then can only
// be closed.
int ufs_unregister_backend(const char *name, bool force);

// --- what descriptors 0, 1 and 2 are connected to. The functions return the number of bytes, or a
// negative value.

using ufs_stream_reader = std::int64_t (*)(void *buffer, std::int64_t length);
using ufs_stream_writer = std::int64_t (*)(const void *data, std::int64_t length);
void ufs_set_stdin_reader(ufs_stream_reader reader);
void ufs_set_stdout_writer(ufs_stream_writer writer);
void ufs_set_stderr_writer(ufs_stream_writer writer);
