// volume.h: what each kind of volume does for the calls of filesystem.h, which find files by their
// paths and keep what is open.
//
// Results are 0 or more, or a negated fskit_error.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "kits/filesystem/filesystem.h"

// A file or directory. It stays valid while it is referenced, even after its last name is removed.
struct fskit_node {
    virtual ~fskit_node() = default;

    bool is_directory = false;
    std::uint32_t mode = 0;  // permissions
    std::uint32_t size = 0;
    std::uint32_t accessed = 0, modified = 0, changed = 0;
};
using fskit_node_ref = std::shared_ptr<fskit_node>;

class fskit_volume {
public:
    virtual ~fskit_volume() = default;

    virtual int format() = 0;
    // The root directory, or null when the medium holds no volume of this kind.
    virtual fskit_node_ref mount() = 0;
    virtual fskit_volume_info statistics() = 0;
    // Passes an fskit_drive_code to the driver, if there is one.
    virtual int control(int code) = 0;

    // --- directories. Names are valid ones.

    // Null when the directory has no such entry.
    virtual fskit_node_ref find(fskit_node &directory, std::string_view name) = 0;
    virtual int create(fskit_node &directory, std::string_view name, bool is_directory,
                       std::uint32_t mode, fskit_node_ref &created) = 0;
    // Removes an empty directory, or a file.
    virtual int remove(fskit_node &directory, fskit_node &node) = 0;
    // Only called when the new name is free, or the entry's own in other letters.
    virtual int move(fskit_node &from, fskit_node &node, fskit_node &to, std::string_view name) = 0;
    // Goes on from `position`, at first 0. Returns 1 for an entry and 0 at the end.
    virtual int next_entry(fskit_node &directory, std::uint32_t &position, std::string &name) = 0;

    // --- files. Reading stays within the file, and writing begins within it or at its end.

    virtual int read(fskit_node &node, std::uint32_t position, void *buffer,
                     std::uint32_t length) = 0;
    // Returns how many bytes fitted.
    virtual int write(fskit_node &node, std::uint32_t position, const void *data,
                      std::uint32_t length) = 0;
    // A file that grows is filled with zeros.
    virtual int set_length(fskit_node &node, std::uint32_t length) = 0;
    // Keeps the mode and the times of a node, which were changed.
    virtual int save(fskit_node &node) = 0;
};

// The constructors of each kind of volume.
std::unique_ptr<fskit_volume> fskit_make_ram_volume();
std::unique_ptr<fskit_volume> fskit_make_fat_volume(const fskit_drive &drive);
