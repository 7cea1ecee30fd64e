// file_system_device.cpp: passes the file calls to the unified file system, and translates their
// flags.
#include "common/files/syscalls/device.h"
#include "common/files/ufs/ufs.h"

namespace {

// Pairs each flag with its counterpart; reading only is 0 and needs no row. The flags of
// gloss_creat(), 0x1 | 0x200 | 0x400 = 0x601, become UFS_WRITE_ONLY | UFS_CREATE | UFS_TRUNCATE.
constexpr struct {
    int gloss;
    int ufs;
} open_flags[] = {
    {gloss_write_only, UFS_WRITE_ONLY}, {gloss_read_write, UFS_READ_WRITE},
    {gloss_append, UFS_APPEND},         {gloss_create, UFS_CREATE},
    {gloss_truncate, UFS_TRUNCATE},     {gloss_exclusive, UFS_EXCLUSIVE},
};

// The bits of a mode that mean the same to both.
constexpr std::uint32_t shared_mode =
    UFS_PERMISSIONS | UFS_DIRECTORY | UFS_SET_USER_ID | UFS_SET_GROUP_ID;

// Calls a function of the file system, and sets errno when it fails.
template <typename Function, typename... Arguments>
auto call(Function function, Arguments... arguments)
{
    // Looked at only after a negative result, so a call that succeeds leaves the thread's earlier
    // error standing.
    int error = 0;
    // The result keeps the function's own type, so the sign is tested before a caller narrows it.
    auto result = function(&error, arguments...);
    if (result < 0)
        gloss_set_errno(error);
    return result;
}

// Mode bits outside the shared ones are dropped, and of the size only the low 32 bits remain: a
// file of 4 GiB and 1 byte shows as 1.
gloss_stat_t translate(const ufs_stat_t &status)
{
    return {status.mode & shared_mode, static_cast<std::uint32_t>(status.size), status.atime,
            status.mtime, status.ctime};
}

int device_open(const char *path, int flags, std::uint32_t mode)
{
    int translated = 0;
    for (auto flag : open_flags) {
        // Bits without a row are dropped silently.
        if (flags & flag.gloss)
            translated |= flag.ufs;
    }
    return call(ufs_open, path, translated, mode & shared_mode);
}

int device_close(int descriptor)
{
    return call(ufs_close, descriptor);
}

int device_read(int descriptor, void *buffer, std::uint32_t length)
{
    // The length passes as a signed number, so it has to stay below 2 GiB to arrive unchanged.
    return static_cast<int>(call(ufs_read, descriptor, buffer, static_cast<std::int32_t>(length)));
}

int device_write(int descriptor, const void *data, std::uint32_t length)
{
    return static_cast<int>(call(ufs_write, descriptor, data, static_cast<std::int32_t>(length)));
}

int device_fstat(int descriptor, gloss_stat_t *status)
{
    // Zeroed because the caller's status is written even after a failure; it then gets zeros
    // instead of undefined values. For the same reason the status must not be null.
    ufs_stat_t found{};
    int result = call(ufs_fstat, descriptor, &found);
    *status = translate(found);
    return result;
}

std::int32_t device_lseek(int descriptor, std::int32_t offset, int whence)
{
    // The failure test in call() sees the position before it is cut to 32 bits. A position of 3
    // GiB therefore returns as a negative number without an error being set, and callers can't
    // judge such files by the sign.
    return static_cast<std::int32_t>(
        call(ufs_lseek, descriptor, offset, static_cast<unsigned>(whence)));
}

int device_unlink(const char *path)
{
    return call(ufs_unlink, path);
}

int device_stat(const char *path, gloss_stat_t *status)
{
    ufs_stat_t found{};
    int result = call(ufs_stat, path, &found);
    *status = translate(found);
    return result;
}

int device_ftruncate(int descriptor, std::int32_t length)
{
    return call(ufs_ftruncate, descriptor, length);
}

int device_mkdir(const char *path, std::uint32_t)
{
    return call(ufs_mkdir, path);
}

int device_rmdir(const char *path)
{
    return call(ufs_rmdir, path);
}

int device_chmod(const char *path, std::uint32_t mode)
{
    return call(ufs_chmod, path, mode & shared_mode);
}

int device_utime(const char *path, std::uint32_t accessed, std::uint32_t modified)
{
    // The file system takes the times in a status; the members not named here are zero.
    ufs_stat_t times{.atime = accessed, .mtime = modified};
    return call(ufs_utime, path, &times);
}

int device_rename(const char *old_path, const char *new_path)
{
    return call(ufs_rename, old_path, new_path);
}

}  // namespace

// Not const, because gloss_add_device_table() writes the link to the next device into it.
gloss_device_ops_t gloss_file_system = {
    .prefix = "/",
    .open = device_open,
    .close = device_close,
    .read = device_read,
    .write = device_write,
    .fstat = device_fstat,
    .lseek = device_lseek,
    .unlink = device_unlink,
    .stat = device_stat,
    .ftruncate = device_ftruncate,
    .mkdir = device_mkdir,
    .rmdir = device_rmdir,
    .chmod = device_chmod,
    .utime = device_utime,
    .rename = device_rename,
    .next = nullptr,
};
