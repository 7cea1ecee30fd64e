// ufs_tables.h: the volumes and what is open on them, for the sources of this directory alone.
#pragma once

#include <array>

#include "common/files/ufs/ufs.h"
#include "kits/kernel/guards.h"

struct ufs_volume_t {
    const char *name = nullptr;  // null: a free record
    const ufs_backend_ops_t *ops = nullptr;
    void *context = nullptr;
    std::size_t name_length = 0;
    unsigned open_files = 0;
    unsigned open_directories = 0;
};

// An open file or directory. A file's descriptor is the index of its node.
struct ufs_node_t {
    ufs_volume_t *volume = nullptr;  // null: a free node
    bool is_directory = false;
    union {
        std::uintptr_t file = 0;
        void *directory;
    };
    union {
        char *subpath = nullptr;  // of a file: what the back end was asked to open
        char *dirent;             // of a directory: the name of the last entry
    };
};

constexpr unsigned UFS_NODES = 100;
constexpr unsigned UFS_VOLUMES = 15;
constexpr std::uint32_t UFS_DIRENT_SIZE = 513;  // of a directory entry's name, with its NUL

extern std::array<ufs_node_t, UFS_NODES> ufs_nodes;
extern std::array<ufs_volume_t, UFS_VOLUMES> ufs_volumes;

// The volume whose directory lists the others, and those of the standard streams.
extern ufs_volume_t ufs_root_volume;
extern ufs_volume_t ufs_stdin_volume;
extern ufs_volume_t ufs_stdout_volume;
extern ufs_volume_t ufs_stderr_volume;

// The recursive lock of the whole module.
tx_mutex &ufs_lock();

void ufs_cmd_register();
