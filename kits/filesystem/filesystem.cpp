/*
 * Carries out calls on paths and descriptors by handing them to the volume that holds the entry. A
 * public call takes the lock with kit_guard, resolves its argument with locate() or find_file(),
 * calls the volume, and passes a failure through answer(), which turns a negated fskit_error into
 * -1 and the error word. The calls share `kit`, which has the volumes, open files and open
 * directories. A start function must run first, since it creates the lock.
 */
#include "kits/filesystem/filesystem.h"

#include <algorithm>
#include <array>
#include <vector>

#include "kits/filesystem/drive.h"
#include "kits/filesystem/hooks.h"
#include "kits/filesystem/open_file.h"
#include "kits/filesystem/volume.h"

struct fskit_directory {
    fskit_volume *volume;
    fskit_node_ref node;
    std::uint32_t position;
    fskit_entry entry;
};

namespace {

constexpr std::size_t most_open_files = 100;

struct added_volume {
    std::string name;
    // Stays at the same address when `volumes` grows, so open files and directories can point to
    // it.
    std::unique_ptr<fskit_volume> implementation;
    fskit_node_ref root;  // null until it is mounted
};

struct {
    tx_semaphore *lock = nullptr;
    bool has_fat = false;
    bool has_ram = false;
    std::vector<added_volume> volumes;
    // The index is the descriptor, and an entry with a null node is free.
    std::array<fskit_open_file, most_open_files> files;
    std::vector<std::unique_ptr<fskit_directory>> directories;
} kit;

// Serialises the calls. Drivers and volumes may block in the kernel.
class kit_guard {
public:
    // The semaphore starts at 1, so a second guard within the same call would wait forever. The
    // helpers below therefore leave the lock to their callers, except change_entry(), which takes
    // it itself.
    kit_guard() { fskit_semaphore_obtain(kit.lock, TX_WAIT_FOREVER); }
    ~kit_guard() { fskit_semaphore_release(kit.lock); }
    kit_guard(const kit_guard &) = delete;
    kit_guard &operator=(const kit_guard &) = delete;
};

void start()
{
    if (!kit.lock)
        kit.lock = fskit_semaphore_create("fsys sem", 1);
}

// Converts a result for the caller, and sets the error word.
int answer(int result)
{
    if (result >= 0)
        return result;
    fskit_error_set(-result);
    return -1;
}

// The pointer leads into the vector, so it holds until a volume is added or deleted.
added_volume *find_volume(std::string_view name)
{
    auto found = std::ranges::find(kit.volumes, name, &added_volume::name);
    return found == kit.volumes.end() ? nullptr : &*found;
}

// --- paths

// Takes the next name off the path.
std::string_view take_name(std::string_view &path)
{
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    std::string_view name = path.substr(0, path.find('/'));
    path.remove_prefix(name.size());
    // Slashes behind the name go too, so that an empty path means that no name follows: "/ram//a/"
    // yields "ram" and leaves "a/", which yields "a" and leaves nothing.
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    return name;
}

// Where a path leads.
struct place {
    int error = 0;  // negative: why there is no such entry
    fskit_volume *volume = nullptr;
    fskit_node_ref directory;  // that holds the entry, or could; null for a volume's root
    std::string_view name;     // in the directory
    // Null with `directory` set: the last name is free, and an entry can be created there.
    fskit_node_ref node;
};

// A path that leads through the directory `closed` is refused.
place locate(std::string_view path, const fskit_node *closed = nullptr)
{
    if (!path.starts_with('/'))
        return {.error = -fskit_invalid};
    added_volume *volume = find_volume(take_name(path));
    if (!volume || !volume->root)
        return {.error = -fskit_no_entry};
    // Each round goes one level down: the node found last becomes `directory`, and the next name
    // is looked up in it. The early returns carry just the error, so a caller that finds `volume`
    // set knows that the path was good up to its last name.
    place at{.volume = volume->implementation.get(), .node = volume->root};
    while (!path.empty()) {
        if (!at.node)
            return {.error = -fskit_no_entry};
        if (!at.node->is_directory)
            return {.error = -fskit_no_directory};
        at.name = take_name(path);
        if (at.name.size() > fskit_longest_name)
            return {.error = -fskit_name_too_long};
        if (at.name == "." || at.name == "..")
            return {.error = -fskit_no_entry};
        // Checked when a further name is to be looked up in the node: with /v/a closed, /v/a/b is
        // refused, but /v/a itself is not.
        if (at.node.get() == closed)
            return {.error = -fskit_invalid};
        at.directory = std::move(at.node);
        at.node = at.volume->find(*at.directory, at.name);
    }
    at.error = at.node ? 0 : -fskit_no_entry;
    return at;
}

bool is_empty(fskit_volume &volume, fskit_node &directory)
{
    std::uint32_t position = 0;
    std::string name;
    // A negative result, when the directory can't be read, counts as not empty, so that the
    // directory isn't removed.
    return volume.next_entry(directory, position, name) == 0;
}

// --- what the calls do, with the lock held

int remove_entry(const char *path, bool wants_directory)
{
    place at = locate(path);
    if (at.error)
        return at.error;
    if (!at.directory)
        return -fskit_busy;
    if (at.node->is_directory != wants_directory)
        return wants_directory ? -fskit_no_directory : -fskit_is_directory;
    if (wants_directory && !is_empty(*at.volume, *at.node))
        return -fskit_not_empty;
    return at.volume->remove(*at.directory, *at.node);
}

int open_at(const place &at, int flags, std::uint32_t mode, fskit_node_ref &opened)
{
    bool writes = (flags & (fskit_write_only | fskit_read_write)) != 0;
    if (at.node) {
        if ((flags & fskit_create) && (flags & fskit_exclusive))
            return -fskit_exists;
        if (at.node->is_directory)
            return -fskit_is_directory;
        opened = at.node;
        // A file opened for reading keeps its data, even with fskit_truncate.
        return writes && (flags & fskit_truncate) ? at.volume->set_length(*at.node, 0) : 0;
    }
    // No directory means that the path failed before its last name, so there is nowhere to create
    // the file.
    if (!(flags & fskit_create) || !at.directory)
        return at.error;
    return at.volume->create(*at.directory, at.name, false, mode, opened);
}

int open_file_at(const char *path, int flags, std::uint32_t mode)
{
    // The slot is looked for first, so that a full table doesn't leave a file created or truncated
    // by a failed call. It is filled last, once nothing more can fail.
    auto file = std::ranges::find(kit.files, nullptr, &fskit_open_file::node);
    if (file == kit.files.end())
        return -fskit_too_many_files;
    place at = locate(path);
    fskit_node_ref node;
    if (int error = open_at(at, flags, mode, node); error < 0)
        return error;
    *file = {at.volume, std::move(node), 0, flags};
    return static_cast<int>(file - kit.files.begin());
}

fskit_open_file *find_file(int descriptor)
{
    if (descriptor < 0 || static_cast<std::size_t>(descriptor) >= kit.files.size())
        return nullptr;
    fskit_open_file &file = kit.files[static_cast<std::size_t>(descriptor)];
    return file.node ? &file : nullptr;
}

int rename_entry(const char *old_path, const char *new_path)
{
    place from = locate(old_path);
    if (from.error)
        return from.error;
    place to = locate(new_path, from.node.get());  // a directory can't move into itself
    // A missing last name is no error here, so the test is for the volume, which locate() leaves
    // null when the path itself fails.
    if (!to.volume)
        return to.error;
    if (!from.directory || !to.directory)
        return -fskit_busy;
    if (from.volume != to.volume)
        return -fskit_other_volume;
    // With /v/a.txt renamed to /v/A.TXT on a FAT volume, both paths give one node: nothing is
    // removed, and move() is called with the new spelling.
    bool is_same = from.node == to.node;  // FAT finds an entry in any case of letters
    if (is_same && from.name == to.name)
        return 0;
    if (to.node && !is_same) {
        if (to.node->is_directory || from.node->is_directory)
            return -fskit_exists;
        // The volume in RAM adds the new name without looking for it, so the file that has it must
        // go first.
        if (int error = to.volume->remove(*to.directory, *to.node); error < 0)
            return error;
    }
    return from.volume->move(*from.directory, *from.node, *to.directory, to.name);
}

int add_volume(const char *name, std::unique_ptr<fskit_volume> implementation)
{
    // A kind of volume that wasn't started arrives here as a null implementation.
    if (!name || !*name || !implementation)
        return -fskit_invalid;
    if (find_volume(name))
        return -fskit_exists;
    kit.volumes.push_back({name, std::move(implementation), nullptr});
    return 0;
}

// Whether something on the volume is open.
bool is_in_use(const fskit_volume &volume)
{
    // Serves files and directories alike, as both have `node` and `volume`. The null node of a
    // free slot counts as not in use.
    auto uses = [&](const auto &user) { return user.node && user.volume == &volume; };
    return std::ranges::any_of(kit.files, uses) ||
           std::ranges::any_of(kit.directories, [&](const auto &open) { return uses(*open); });
}

// Has `change` set an entry's mode or times.
template <typename Change>
int change_entry(const char *path, Change change)
{
    kit_guard guard;
    place at = locate(path);
    if (at.error)
        return answer(at.error);
    change(*at.node);
    return answer(at.volume->save(*at.node));
}

}  // namespace

// --- volumes

void fskit_start_fat()
{
    start();
    kit.has_fat = true;
}

void fskit_start_ram()
{
    start();
    kit.has_ram = true;
}

int fskit_add_ram_volume(const char *name)
{
    kit_guard guard;
    return answer(add_volume(name, kit.has_ram ? fskit_make_ram_volume() : nullptr));
}

int fskit_add_fat_volume(const fskit_drive &drive)
{
    kit_guard guard;
    return answer(add_volume(drive.name, kit.has_fat ? fskit_make_fat_volume(drive) : nullptr));
}

int fskit_delete_fat_volume(const char *name)
{
    kit_guard guard;
    added_volume *volume = find_volume(name);
    if (!volume)
        return answer(-fskit_no_entry);
    // A volume without a root has nothing open, since fskit_unmount() refuses otherwise; so no
    // file or directory is left pointing to the implementation.
    if (volume->root)
        return answer(-fskit_busy);
    kit.volumes.erase(kit.volumes.begin() + (volume - kit.volumes.data()));
    return 0;
}

int fskit_format(const char *name)
{
    kit_guard guard;
    added_volume *volume = find_volume(name);
    if (!volume)
        return answer(-fskit_no_entry);
    return answer(volume->root ? -fskit_busy : volume->implementation->format());
}

int fskit_mount(const char *name)
{
    kit_guard guard;
    added_volume *volume = find_volume(name);
    if (!volume)
        return answer(-fskit_no_entry);
    if (!volume->root)
        volume->root = volume->implementation->mount();
    // The root is still null when mount() found nothing to mount, as on a volume in RAM that
    // wasn't formatted yet.
    return answer(volume->root ? 0 : -fskit_io_error);
}

int fskit_unmount(const char *name)
{
    kit_guard guard;
    added_volume *volume = find_volume(name);
    if (!volume || !volume->root)
        return answer(-fskit_no_entry);
    if (is_in_use(*volume->implementation))
        return answer(-fskit_busy);
    volume->root = nullptr;
    return 0;
}

int fskit_volume_statistics(const char *path, fskit_volume_info *info)
{
    kit_guard guard;
    place at = locate(path);
    if (at.error)
        return answer(at.error);
    *info = at.volume->statistics();
    return 0;
}

int fskit_volume_control(const char *path, int code)
{
    kit_guard guard;
    place at = locate(path);
    return answer(at.error ? at.error : at.volume->control(code));
}

// --- files

int fskit_open(const char *path, int flags, std::uint32_t mode)
{
    kit_guard guard;
    return answer(open_file_at(path, flags, mode));
}

int fskit_close(int descriptor)
{
    kit_guard guard;
    fskit_open_file *file = find_file(descriptor);
    if (!file)
        return answer(-fskit_bad_descriptor);
    *file = {};
    return 0;
}

std::int32_t fskit_read_file(int descriptor, void *buffer, std::uint32_t length)
{
    kit_guard guard;
    fskit_open_file *file = find_file(descriptor);
    return answer(file ? fskit_read_from(*file, buffer, length) : -fskit_bad_descriptor);
}

std::int32_t fskit_write_file(int descriptor, const void *data, std::uint32_t length)
{
    kit_guard guard;
    fskit_open_file *file = find_file(descriptor);
    return answer(file ? fskit_write_to(*file, data, length) : -fskit_bad_descriptor);
}

std::int32_t fskit_seek(int descriptor, std::int32_t offset, int whence)
{
    kit_guard guard;
    fskit_open_file *file = find_file(descriptor);
    return answer(file ? fskit_seek_in(*file, offset, whence) : -fskit_bad_descriptor);
}

int fskit_set_length(int descriptor, std::uint32_t length)
{
    kit_guard guard;
    fskit_open_file *file = find_file(descriptor);
    if (!file || !(file->flags & (fskit_write_only | fskit_read_write)))
        return answer(-fskit_bad_descriptor);
    if (length > static_cast<std::uint32_t>(fskit_largest_file))
        return answer(-fskit_too_large);
    return answer(file->volume->set_length(*file->node, length));
}

// --- entries

int fskit_stat(const char *path, fskit_status *status)
{
    kit_guard guard;
    place at = locate(path);
    if (at.error)
        return answer(at.error);
    const fskit_node &node = *at.node;
    *status = {node.size, node.accessed, node.modified, node.changed,
               node.mode | (node.is_directory ? fskit_directory_mode : 0)};
    return 0;
}

int fskit_chmod(const char *path, std::uint32_t mode)
{
    // fskit_stat() adds the directory bit from is_directory, so it stays out of `mode`, and a mode
    // from there can be passed in again.
    return change_entry(path, [&](fskit_node &node) { node.mode = mode & ~fskit_directory_mode; });
}

int fskit_utime(const char *path, std::uint32_t accessed, std::uint32_t modified)
{
    return change_entry(path, [&](fskit_node &node) {
        node.accessed = accessed;
        node.modified = modified;
    });
}

int fskit_mkdir(const char *path, std::uint32_t mode)
{
    kit_guard guard;
    place at = locate(path);
    if (at.node)
        return answer(-fskit_exists);
    // Without a directory, the path failed before its last name. Otherwise the error of locate()
    // is ignored, since a missing last name is what a new directory needs.
    if (!at.directory)
        return answer(at.error);
    fskit_node_ref created;
    return answer(at.volume->create(*at.directory, at.name, true, mode, created));
}

int fskit_rmdir(const char *path)
{
    kit_guard guard;
    return answer(remove_entry(path, true));
}

int fskit_unlink(const char *path)
{
    kit_guard guard;
    return answer(remove_entry(path, false));
}

int fskit_rename(const char *old_path, const char *new_path)
{
    kit_guard guard;
    return answer(rename_entry(old_path, new_path));
}

fskit_directory *fskit_opendir(const char *path)
{
    kit_guard guard;
    place at = locate(path);
    if (!at.error && !at.node->is_directory)
        at.error = -fskit_no_directory;
    if (answer(at.error) < 0)
        return nullptr;
    auto opened = std::make_unique<fskit_directory>(fskit_directory{at.volume, at.node, 0, {}});
    // `kit` owns the object. The caller's pointer stays good when the vector grows, since just the
    // unique_ptr moves.
    return kit.directories.emplace_back(std::move(opened)).get();
}

const fskit_entry *fskit_readdir(fskit_directory *directory)
{
    kit_guard guard;
    std::string name;
    int result = directory->volume->next_entry(*directory->node, directory->position, name);
    // The end gives 0 and a failure a negative code, so the error word tells the caller which of
    // them the null stands for.
    if (result <= 0) {
        fskit_error_set(-result);
        return nullptr;
    }
    directory->entry.number = directory->position;
    // Cuts a longer name to 255 characters, which leaves the last of the 256 for the terminator.
    name.resize(std::min<std::size_t>(name.size(), fskit_longest_name));
    name.copy(directory->entry.name, name.size());
    directory->entry.name[name.size()] = '\0';
    return &directory->entry;
}

int fskit_closedir(fskit_directory *directory)
{
    kit_guard guard;
    // The pointer is compared and not followed, so an unknown or null one just gives an error.
    auto is_it = [&](const auto &open) { return open.get() == directory; };
    return answer(std::erase_if(kit.directories, is_it) > 0 ? 0 : -fskit_bad_descriptor);
}
