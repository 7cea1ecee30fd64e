// own_volumes.cpp: the volumes that need no storage: the root directory, which lists the others,
// and the standard streams.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/files/ufs/ufs_tables.h"

namespace {

// --- the root directory. An open one is the number of the next volume to list, from 1 on.

constexpr unsigned root_iterators = 10;
// Octal: the read bit for owner, group and others.
constexpr std::uint32_t read_permission_for_all = 0444;

std::array<unsigned, root_iterators> iterators;  // 0: free

void *open_root(int *err, void *, const char *)
{
    auto iterator = std::ranges::find(iterators, 0u);
    if (iterator == iterators.end()) {
        *err = ENFILE;
        return nullptr;
    }
    *iterator = 1;
    // The handle is the address of the array element, so read_root and close_root reach it without
    // a search. Starting at 1 also marks it as taken.
    return &*iterator;
}

int close_root(int *err, void *, void *directory)
{
    auto &iterator = *static_cast<unsigned *>(directory);
    if (iterator == 0) {
        *err = EBADF;
        return -1;
    }
    iterator = 0;
    return 0;
}

int read_root(int *err, void *, void *directory, char *name, std::uint32_t size)
{
    auto &iterator = *static_cast<unsigned *>(directory);
    if (iterator == 0) {
        *err = EBADF;
        return -1;
    }
    // The number is advanced before the slot is checked, so the next call resumes behind the
    // volume that was returned. With volumes in slots 0 and 2, the first call returns slot 0 and
    // leaves 2; the second skips the empty slot 1, returns slot 2 and leaves 4.
    while (iterator <= UFS_VOLUMES) {
        const ufs_volume_t &volume = ufs_volumes[iterator++ - 1];
        if (!volume.name)
            continue;
        std::strncpy(name, volume.name, size);
        // strncpy adds no terminator when the name fills the buffer.
        name[size - 1] = '\0';
        return 0;
    }
    // The end sets no error number, so ufs_readdir reports it as EACCES.
    return -1;
}

int stat_root(int *, void *, const char *, ufs_stat_t *status)
{
    status->mode = UFS_DIRECTORY | read_permission_for_all;
    return 0;
}

// Operations that aren't named are null, so opening "/" as a file fails with ENOENT.
constexpr ufs_backend_ops_t root_ops = {
    .opendir = open_root,
    .closedir = close_root,
    .readdir = read_root,
    .stat = stat_root,
};

// --- the standard streams

struct {
    // Until a function is set, its stream's calls return -1.
    ufs_stream_reader in = nullptr;
    ufs_stream_writer out = nullptr;
    ufs_stream_writer error = nullptr;
} streams;

std::int64_t read_stream(int *, void *, std::uintptr_t, void *buffer, std::int64_t length)
{
    return streams.in ? streams.in(buffer, length) : -1;
}

// The context points to the writer function.
std::int64_t write_stream(int *, void *context, std::uintptr_t, const void *data,
                          std::int64_t length)
{
    // The context is the address of the pointer in `streams`, not the function itself, so a writer
    // that is set later takes effect at once and one operation serves both outputs.
    ufs_stream_writer writer = *static_cast<ufs_stream_writer *>(context);
    return writer ? writer(data, length) : -1;
}

constexpr ufs_backend_ops_t input_ops = {.read = read_stream};
constexpr ufs_backend_ops_t output_ops = {.write = write_stream};

}  // namespace

// These four are not in ufs_volumes, so read_root doesn't list them. Paths reach the root through
// resolve, and ufs_init ties the streams to their descriptors.
ufs_volume_t ufs_root_volume = {.name = "", .ops = &root_ops};
ufs_volume_t ufs_stdin_volume = {.name = "stdin", .ops = &input_ops};
ufs_volume_t ufs_stdout_volume = {.name = "stdout", .ops = &output_ops, .context = &streams.out};
ufs_volume_t ufs_stderr_volume = {.name = "stderr", .ops = &output_ops, .context = &streams.error};

void ufs_set_stdin_reader(ufs_stream_reader reader)
{
    streams.in = reader;
}
void ufs_set_stdout_writer(ufs_stream_writer writer)
{
    streams.out = writer;
}
void ufs_set_stderr_writer(ufs_stream_writer writer)
{
    streams.error = writer;
}
