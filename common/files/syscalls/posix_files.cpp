/*
 * Passes directory and volume queries to the unified file system with a null error pointer, so
 * callers learn that a call failed but not why.
 */
#include "common/files/syscalls/posix_files.h"

#include "common/files/ufs/ufs.h"

ufs_node_t *posix_opendir(const char *path)
{
    return ufs_opendir(nullptr, path);
}

const char *posix_readdir(ufs_node_t *directory)
{
    return ufs_readdir(nullptr, directory);
}

int posix_closedir(ufs_node_t *directory)
{
    return ufs_closedir(nullptr, directory);
}

int posix_statvfs(const char *path, posix_statvfs_t *statistics)
{
    ufs_statvfs_t found;
    if (!statistics || ufs_statvfs(nullptr, path, &found) != 0)
        return -1;
    // Serves as both the free and the available count: 100 sectors with 30 used give 70 for each.
    std::uint64_t free = found.sectors - found.used_sectors;
    *statistics = {found.sector_size, found.sectors, free, free};
    return 0;
}
