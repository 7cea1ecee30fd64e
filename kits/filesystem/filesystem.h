// filesystem.h: files on volumes: one kind keeps them in memory, the other on a drive in the FAT
// format.
//
// Paths are absolute, "/volume/directory/file"; "." and ".." are no names. Calls return a negative
// value when they fail, or null, and the platform's error word then says why (hooks.h).
#pragma once

#include <cstdint>

// What the error word may hold.
enum fskit_error : int {
    fskit_no_entry = 2,
    fskit_io_error = 5,
    fskit_bad_descriptor = 9,
    fskit_no_access = 13,
    fskit_busy = 16,
    fskit_exists = 17,
    fskit_other_volume = 18,
    fskit_no_directory = 20,
    fskit_is_directory = 21,
    fskit_invalid = 22,
    fskit_too_many_files = 24,
    fskit_too_large = 27,
    fskit_no_space = 28,
    fskit_not_empty = 90,
    fskit_name_too_long = 91,
};

constexpr unsigned fskit_longest_name = 255;
constexpr std::int32_t fskit_largest_file = INT32_MAX;

// --- volumes

// Enable each kind of volume. Call them first.
void fskit_start_fat();
void fskit_start_ram();

struct fskit_drive;

// A volume is added, formatted when it is new, as one in memory always is, and mounted. Deleting
// and formatting are refused while it is mounted.
int fskit_add_ram_volume(const char *name);
// The drive's record is copied.
int fskit_add_fat_volume(const fskit_drive &drive);
int fskit_delete_fat_volume(const char *name);
int fskit_format(const char *name);
int fskit_mount(const char *name);
// Refused while something on the volume is open.
int fskit_unmount(const char *name);

// The meaning of the words depends on the kind.
enum fskit_volume_kind : std::uint32_t {
    fskit_fat = 1,  // sector size, sectors, free sectors, used sectors
    fskit_ram = 5,  // 0, sectors, free sectors, sector size
};
struct fskit_volume_info {
    std::uint32_t kind;
    std::uint32_t words[4];
};
int fskit_volume_statistics(const char *path, fskit_volume_info *info);

// Passes an fskit_drive_code to the driver of the volume that holds the path, and returns its
// answer.
int fskit_volume_control(const char *path, int code);

// --- files

// One of the first three, with any of the others.
enum fskit_open_flag : int {
    fskit_read_only = 0,
    fskit_write_only = 1,
    fskit_read_write = 2,
    fskit_append = 0x4,
    fskit_create = 0x8,
    fskit_exclusive = 0x10,  // with fskit_create: the file must be new
    fskit_truncate = 0x20,
    fskit_non_blocking = 0x40,  // no effect
};

// Returns a descriptor, from 0 on. `mode` has the permissions of a new file; FAT volumes ignore it.
// A file can be removed while it is open, and is freed when it is closed.
int fskit_open(const char *path, int flags, std::uint32_t mode);
int fskit_close(int descriptor);
// Return how many bytes were read or written: fewer at the end of the file or on a full volume.
std::int32_t fskit_read_file(int descriptor, void *buffer, std::uint32_t length);
std::int32_t fskit_write_file(int descriptor, const void *data, std::uint32_t length);
// `whence` is SEEK_SET, SEEK_CUR or SEEK_END. Returns the new position, which may lie behind the
// end.
std::int32_t fskit_seek(int descriptor, std::int32_t offset, int whence);
// A file that grows is filled with zeros. The position stays.
int fskit_set_length(int descriptor, std::uint32_t length);

// --- entries

constexpr std::uint32_t fskit_directory_mode = 0x4000;  // beside the permissions

struct fskit_status {
    std::uint32_t size;
    std::uint32_t accessed, modified, changed;  // seconds since 1970
    std::uint32_t mode;
};
int fskit_stat(const char *path, fskit_status *status);
int fskit_chmod(const char *path, std::uint32_t mode);
int fskit_utime(const char *path, std::uint32_t accessed, std::uint32_t modified);

int fskit_mkdir(const char *path, std::uint32_t mode);
int fskit_rmdir(const char *path);
int fskit_unlink(const char *path);
// Moves an entry within its volume. A file replaces another one that has the new name.
int fskit_rename(const char *old_path, const char *new_path);

struct fskit_directory;
struct fskit_entry {
    std::uint32_t number;  // grows from entry to entry
    char name[fskit_longest_name + 1];
};
fskit_directory *fskit_opendir(const char *path);
// The next entry, valid until the next call for this directory. Null at the end, where the error
// word is 0, and when reading fails. Entries may be removed and added meanwhile.
const fskit_entry *fskit_readdir(fskit_directory *directory);
int fskit_closedir(fskit_directory *directory);
