// posix_files.h: directories, for services that were written against POSIX. Functions that return
// an int give 0 or -1.
#pragma once

#include <cstdint>

struct ufs_node_t;

// Null when there is no such directory.
ufs_node_t *posix_opendir(const char *path);
// The name of the next entry, valid until the next call, or null at the end.
const char *posix_readdir(ufs_node_t *directory);
int posix_closedir(ufs_node_t *directory);

struct posix_statvfs_t {
    std::uint64_t sector_size;
    std::uint64_t sectors;
    std::uint64_t free_sectors;
    std::uint64_t available_sectors;  // as many as are free
};
int posix_statvfs(const char *path, posix_statvfs_t *statistics);
