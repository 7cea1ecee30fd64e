// volume_fixture.h: a partition in memory, for tests of what reads and writes files.
//
// All writes append, all seeks count from the file's start, and every directory lists all files.
#pragma once

#include <algorithm>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "interpreter/runtime/files/fsi.h"

// The state behind testing_volume_ops. The functions are lambdas without captures and reach it
// through the one global `volume`, so a test can look into it or change it between calls.
struct testing_volume {
    std::map<std::string, std::string> files;
    std::vector<std::string> directories;
    std::size_t capacity = 1 << 20;  // bytes of one file

    struct open_file {
        std::string path;
        std::size_t position;
    };
    // Closing removes nothing here, so a handle stays a valid index until the volume is replaced.
    std::vector<open_file> open;                          // by device handle
    std::map<std::string, std::string>::iterator listed;  // the next file of a listing
};

inline testing_volume volume;

inline const FSIdeviceOps testing_volume_ops = {
    .makeDirectory =
        [](int, const char *path, int) {
            volume.directories.push_back(path);
            return 0;
        },
    .open =
        [](int, const char *path, int, int flags, int *deviceHandle) {
            // Flags other than reading and appending make the file, or empty one that exists:
            // FSI_CREATE (10) and FSI_DOWNLOAD (41) both come here.
            if (flags != FSI_READ && flags != FSI_APPEND)
                volume.files[path].clear();
            else if (!volume.files.contains(path))
                return int{FSI_NOTFOUND};
            *deviceHandle = static_cast<int>(volume.open.size());
            volume.open.push_back({path, 0});
            return 0;
        },
    .close = [](int) { return 0; },
    .remove = [](int, const char *path,
                 int) { return volume.files.erase(path) ? 0 : int{FSI_NOTFOUND}; },
    .rename =
        [](int, const char *path, const char *newPath, int) {
            volume.files[newPath] = volume.files[path];
            volume.files.erase(path);
            return 0;
        },
    .seek =
        [](int deviceHandle, int offset, int) {
            volume.open[deviceHandle].position = offset;
            return offset;
        },
    .read =
        [](int deviceHandle, void *buffer, int count) {
            // Both names are references into the open file, so the addition below moves its
            // position for the next read.
            auto &[path, position] = volume.open[deviceHandle];
            // At the end of the file copy() takes 0 bytes, which is then the result. A position
            // beyond the end would make it throw.
            std::size_t taken =
                volume.files[path].copy(static_cast<char *>(buffer), count, position);
            position += taken;
            return static_cast<int>(taken);
        },
    .write =
        [](int deviceHandle, const void *buffer, int count) {
            std::string &content = volume.files[volume.open[deviceHandle].path];
            // A write that doesn't fit is refused whole: with 1048570 bytes in the file, 10 more
            // exceed 1048576 and none is appended. The int{} gives all returns of the lambda one
            // type.
            if (content.size() + count > volume.capacity)
                return int{FSI_DISKFULL};
            content.append(static_cast<const char *>(buffer), count);
            return count;
        },
    .stat =
        [](int deviceHandle, FSIstat *status) {
            status->size = volume.files[volume.open[deviceHandle].path].size();
            return 0;
        },
    .openDirectory =
        [](int, int, const char *) {
            // There is one place for all listings, so a second one starts the first again. Files
            // come in the order of their names.
            volume.listed = volume.files.begin();
            return 0;
        },
    .readDirectory =
        [](int, FSIentry *entry) {
            if (volume.listed == volume.files.end())
                return 0;
            *entry = {};
            // copy() writes no terminator. The cleared entry and the byte kept free provide it,
            // also for a name cut at 255 characters.
            volume.listed->first.copy(entry->name, sizeof entry->name - 1);
            entry->size = volume.listed->second.size();
            ++volume.listed;
            return 1;
        },
    .closeDirectory = [](int) { return 0; },
};

inline constexpr FSIpartition testing_partition = {
    .partblocks = 100, .devType = 1, .formatSize = 0, .name = "memory"};

// Starts the file interface with an empty volume, where "0:name" is a file's path.
inline void start_testing_volume()
{
    // The order matters: the table must exist before the partition goes in, and the alias needs a
    // partition to name. It is number 0 as the first one installed.
    volume = {};
    FSIprologue();
    FSIinstallPartition(testing_partition, testing_volume_ops);
    FSIalias("0:", 0);
}
