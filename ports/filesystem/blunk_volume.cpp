/*
 * Carries out the unified file system's calls on volumes of the kit. blunk_volume_register hands
 * over one table of operations, which keep no state of their own: they translate flags, lengths
 * and file numbers, call the kit and turn its answer back. On failure an operation stores an error
 * number through `err`, which must not be null, and returns -1, or null or 0 for a directory or
 * file it can't open. The kit keeps one last error, so it is fetched before another kit call can
 * replace it.
 */
#include "ports/filesystem/blunk_volume.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "common/files/ufs/ufs.h"
#include "kits/filesystem/drive.h"
#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/hooks.h"

namespace {

constexpr std::uint32_t new_directory_mode = 0777;

// --- numbers of the unified file system and of the kit

// Both number the bits of a mode alike, but flags and errors differently.
// A change may also set the two bits of a type, but they are only stored: a file stays a file.
constexpr std::uint32_t changeable_mode =
    UFS_PERMISSIONS | UFS_SET_GROUP_ID | UFS_SET_USER_ID | UFS_FIFO | UFS_CHARACTER_DEVICE;
constexpr std::uint32_t known_mode = changeable_mode | UFS_DIRECTORY;
constexpr std::uint32_t root_mode = UFS_DIRECTORY | 0444;

// Single bits, each tested alone. The access mode isn't among them because it is a number to
// compare as a whole, and flags without a row here are dropped.
constexpr struct {
    int ufs;
    int kit;
} open_flags[] = {
    {UFS_APPEND, fskit_append},
    {UFS_CREATE, fskit_create},
    {UFS_EXCLUSIVE, fskit_exclusive},
    {UFS_TRUNCATE, fskit_truncate},
    {UFS_NON_BLOCKING, fskit_non_blocking},
};

int flags_for_kit(int flags)
{
    int access = flags & UFS_ACCESS_MODE;
    // Anything but the two plain modes counts as reading and writing. UFS_WRITE_ONLY | UFS_CREATE
    // ends as fskit_write_only | fskit_create.
    int translated = access == UFS_READ_ONLY    ? fskit_read_only
                     : access == UFS_WRITE_ONLY ? fskit_write_only
                                                : fskit_read_write;
    for (auto flag : open_flags)
        translated |= flags & flag.ufs ? flag.kit : 0;
    return translated;
}

int last_error()
{
    int code = fskit_error_get();
    return code == fskit_not_empty ? ENOTEMPTY : code == fskit_name_too_long ? ENAMETOOLONG : code;
}

// Result must be signed, since a negative one marks failure. Counts and descriptors from 0 up pass
// through and leave `err` alone.
template <typename Result>
Result report(int *err, Result result)
{
    if (result < 0)
        *err = last_error();
    return result;
}

int refuse(int *err, int code)
{
    *err = code;
    return -1;
}

// The kit counts in 32 bits. Reading and writing less than asked is fine.
std::uint32_t length_for_kit(std::int64_t length)
{
    // The comparison comes before the cast: 2^32 + 10 bytes would otherwise shrink to 10.
    return static_cast<std::uint32_t>(std::min<std::int64_t>(length, fskit_largest_file));
}

// A descriptor of the kit may be 0, and a file of the unified file system may not.
int descriptor_of(std::uintptr_t file)
{
    // open_file adds the 1 that is taken off here: the kit's 0 travels as 1, and its failure, -1,
    // as 0.
    return static_cast<int>(file) - 1;
}

// Tells the driver of the volume that the directory which holds the path has changed.
void signal_parent(std::string_view path)
{
    // For "/tmp/dir/" the parent is "/tmp", so the closing slash must go first.
    if (path.ends_with('/'))
        path.remove_suffix(1);
    std::size_t end = path.rfind('/');
    if (end == std::string_view::npos || end + 1 == path.size())
        return;
    // The piece of the path has no terminating zero, hence the copy. The driver's answer is
    // ignored, as the change has already happened.
    fskit_volume_control(std::string{path.substr(0, end)}.c_str(), fskit_directory_changed);
}

int report_change(int *err, int result, const char *path)
{
    if (report(err, result) == 0)
        signal_parent(path);
    return result;
}

// --- directories

int make_directory(int *err, void *, const char *path)
{
    int result = fskit_mkdir(path, new_directory_mode);
    // A directory that exists counts as success, but no signal is sent because nothing changed.
    // fskit_stat may replace the kit's error, so EEXIST is given by name.
    if (result != 0 && fskit_error_get() == fskit_exists) {
        fskit_status found;
        bool is_there = fskit_stat(path, &found) == 0 && found.mode & fskit_directory_mode;
        return is_there ? 0 : refuse(err, EEXIST);
    }
    return report_change(err, result, path);
}

int remove_directory(int *err, void *, const char *path)
{
    return report_change(err, fskit_rmdir(path), path);
}

void *open_directory(int *err, void *, const char *path)
{
    fskit_directory *directory = fskit_opendir(path);
    if (!directory)
        *err = last_error();
    return directory;
}

int close_directory(int *err, void *, void *directory)
{
    return report(err, fskit_closedir(static_cast<fskit_directory *>(directory)));
}

int read_directory(int *err, void *, void *directory, char *name, std::uint32_t size)
{
    const fskit_entry *entry = fskit_readdir(static_cast<fskit_directory *>(directory));
    if (!entry)
        return refuse(err, last_error());
    // strncpy writes no zero when the name fills the buffer, so the last byte is set by hand. With
    // a size of 4, "abcdef" becomes "abc". The size must be at least 1.
    std::strncpy(name, entry->name, size);
    name[size - 1] = '\0';
    return 0;
}

// --- entries

int remove_file(int *err, void *, const char *path)
{
    return report_change(err, fskit_unlink(path), path);
}

int rename_entry(int *err, void *, const char *old_path, const char *new_path)
{
    int result = report_change(err, fskit_rename(old_path, new_path), old_path);
    // A move can change two directories; the old one has been signalled by report_change.
    if (result == 0)
        signal_parent(new_path);
    return result;
}

int stat_entry(int *err, void *, const char *path, ufs_stat_t *status)
{
    if (path[0] != '/')
        return refuse(err, EINVAL);
    // The root above the volumes is answered without the kit: a directory that all may read, with
    // a size and times of 0.
    if (path[1] == '\0') {
        *status = {.mode = root_mode};
        return 0;
    }
    fskit_status found;
    if (report(err, fskit_stat(path, &found)) < 0)
        return -1;
    *status = {.size = found.size,
               .atime = found.accessed,
               .mtime = found.modified,
               .ctime = found.changed,
               .mode = found.mode & known_mode};
    return 0;
}

int stat_volume(int *err, void *, const char *path, ufs_statvfs_t *statistics)
{
    if (path[0] != '/' || !statistics)
        return refuse(err, EINVAL);
    fskit_volume_info info;
    if (report(err, fskit_volume_statistics(path, &info)) < 0)
        return -1;
    *statistics = {};
    // The kit's words have another order for each of these kinds. FAT counts the used sectors
    // itself; for memory they are computed, so 100 sectors with 30 free give 70. Another kind
    // leaves the zeros set before.
    if (info.kind == fskit_fat) {
        const auto &[sector_size, sectors, free_sectors, used_sectors] = info.words;
        *statistics = {
            .sector_size = sector_size, .sectors = sectors, .used_sectors = used_sectors};
    } else if (info.kind == fskit_ram) {
        const auto &[unused, sectors, free_sectors, sector_size] = info.words;
        *statistics = {
            .sector_size = sector_size, .sectors = sectors, .used_sectors = sectors - free_sectors};
    }
    return 0;
}

int change_mode(int *err, void *, const char *path, std::uint32_t mode)
{
    return report_change(err, fskit_chmod(path, mode & changeable_mode), path);
}

int set_times(int *err, void *, const char *path, const ufs_stat_t *times)
{
    if (path[0] != '/')
        return refuse(err, EINVAL);
    if (path[1] == '\0')
        return refuse(err, ENOENT);
    return report(err, fskit_utime(path, times->atime, times->mtime));
}

// --- files

std::uintptr_t open_file(int *err, void *, const char *path, int flags, std::uint32_t mode)
{
    // A created file isn't signalled to the driver, unlike a new directory.
    int descriptor = report(err, fskit_open(path, flags_for_kit(flags), mode & UFS_PERMISSIONS));
    return static_cast<std::uintptr_t>(descriptor + 1);
}

int close_file(int *err, void *, std::uintptr_t file)
{
    return report(err, fskit_close(descriptor_of(file)));
}

std::int64_t read_file(int *err, void *, std::uintptr_t file, void *buffer, std::int64_t length)
{
    return report(err, fskit_read_file(descriptor_of(file), buffer, length_for_kit(length)));
}

std::int64_t write_file(int *err, void *, std::uintptr_t file, const void *data,
                        std::int64_t length)
{
    return report(err, fskit_write_file(descriptor_of(file), data, length_for_kit(length)));
}

std::int64_t seek(int *err, void *, std::uintptr_t file, std::int64_t offset, unsigned whence)
{
    // The kit's offsets are signed and have 32 bits. 3'000'000'000 would turn negative in the
    // cast, so the two sides differ and it is refused.
    if (offset != static_cast<std::int32_t>(offset))
        return refuse(err, EINVAL);
    return report(err, fskit_seek(descriptor_of(file), static_cast<std::int32_t>(offset),
                                  static_cast<int>(whence)));
}

int set_length(int *err, void *, std::uintptr_t file, std::int64_t length)
{
    // A length can't be cut down as in length_for_kit, because the file would end up with a size
    // nobody asked for.
    if (length < 0 || length > fskit_largest_file)
        return refuse(err, length < 0 ? EINVAL : EFBIG);
    return report(err, fskit_set_length(descriptor_of(file), static_cast<std::uint32_t>(length)));
}

constexpr ufs_backend_ops_t operations = {
    .mkdir = make_directory,
    .rmdir = remove_directory,
    .opendir = open_directory,
    .closedir = close_directory,
    .readdir = read_directory,
    .unlink = remove_file,
    .rename = rename_entry,
    .ftruncate = set_length,
    .stat = stat_entry,
    .statvfs = stat_volume,
    .chmod = change_mode,
    .utime = set_times,
    .open = open_file,
    .close = close_file,
    .read = read_file,
    .write = write_file,
    .lseek = seek,
};

}  // namespace

int blunk_volume_register(const char *name)
{
    return ufs_register_backend(name, nullptr, &operations);
}

int blunk_volume_unregister(const char *name, bool force)
{
    return ufs_unregister_backend(name, force);
}
