/*
 * Routes each file call to the back end of the volume that its path or descriptor belongs to. A
 * path is resolved to a volume and the path its back end expects; opening then fills a node of a
 * fixed table, whose index is the descriptor, and later calls go from the node to the volume's
 * operations. Files and directories share that table, and one lock guards it together with the
 * volumes, staying held while a back end runs. ufs_init has to come before the first open, so that
 * the standard streams get descriptors 0 to 2.
 */
#include "common/files/ufs/ufs.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <type_traits>

#include "common/base/memory/memory.h"
#include "common/files/ufs/ufs_tables.h"

// A node is free while its volume is null.
std::array<ufs_node_t, UFS_NODES> ufs_nodes;
// A slot is free while its name is null. Nodes keep pointers to slots, so an entry must not move
// while something on it is open.
std::array<ufs_volume_t, UFS_VOLUMES> ufs_volumes;

namespace {

// Stands in for a volume that was removed while something on it was open.
ufs_volume_t removed_volume;

// The -1 also serves the callers that return a 64-bit count or position.
int fail(int *err, int code)
{
    if (err)
        *err = code;
    return -1;
}

// A failure without an error number counts as a refusal.
int fail_as_told(int *err, int code)
{
    return fail(err, code != 0 ? code : EACCES);
}

// --- paths

ufs_volume_t *find_volume(const char *name)
{
    for (ufs_volume_t &volume : ufs_volumes) {
        if (volume.name && std::strcmp(volume.name, name) == 0)
            return &volume;
    }
    return nullptr;
}

bool is_path(const char *path)
{
    return path && path[0] == '/';
}

// The path points into the caller's string or to a literal, so it must be copied if it is to
// outlive the call.
struct place {
    ufs_volume_t *volume;  // null when the path names none
    const char *path;      // for its back end
};

// Finds the volume of a path that begins with "/".
place resolve(const char *path)
{
    // Skips any number of leading slashes, so "//data/a" finds the same volume as "/data/a".
    const char *rest = path + std::strspn(path, "/");
    if (*rest == '\0')
        return {&ufs_root_volume, ""};
    for (ufs_volume_t &volume : ufs_volumes) {
        if (!volume.name || std::strncmp(rest, volume.name, volume.name_length) != 0)
            continue;
        const char *behind = rest + volume.name_length;
        // The name must end where the path's component ends: with a volume "data", the path
        // "/data2/x" matches the first four characters but leaves "2/x" and is passed over. For
        // "/data/a" a back end with UFS_RELATIVE_PATHS gets "/a", another the whole path; for
        // "/data" the former gets an empty path.
        if (*behind == '\0' || *behind == '/')
            return {&volume, volume.ops->flags & UFS_RELATIVE_PATHS ? behind : path};
    }
    return {nullptr, nullptr};
}

// The same, with "/" for the volume itself. Operations that make, move or remove an entry get an
// empty path for it instead.
place resolve_whole(const char *path)
{
    place at = resolve(path);
    if (at.path && *at.path == '\0')
        at.path = "/";
    return at;
}

// Calls an operation of the volume that holds the path.
template <typename Operation, typename... Arguments>
int call(int *err, const place &at, Operation ufs_backend_ops_t::*operation, Arguments... arguments)
{
    // An unknown volume and an operation that the volume lacks both give ENOENT.
    if (!at.volume || !(at.volume->ops->*operation))
        return fail(err, ENOENT);
    // Back ends write to this local, so they get a valid pointer even when the caller's `err` is
    // null.
    int code = 0;
    int result = (at.volume->ops->*operation)(&code, at.volume->context, at.path, arguments...);
    return result == 0 ? 0 : fail_as_told(err, code);
}

// --- nodes

ufs_node_t *find_free_node()
{
    // Finds the node but doesn't reserve it: the caller must hold the lock until it has set the
    // volume.
    auto node = std::ranges::find(ufs_nodes, nullptr, &ufs_node_t::volume);
    return node == ufs_nodes.end() ? nullptr : &*node;
}

bool is_usable(const ufs_node_t &node, bool is_directory)
{
    // removed_volume has a null name, so nodes that were moved to it fail this test, as do free
    // ones.
    return node.volume && node.volume->name && node.is_directory == is_directory;
}

// Null for what is no open file.
ufs_node_t *find_file(int descriptor)
{
    if (descriptor < 0 || static_cast<unsigned>(descriptor) >= UFS_NODES)
        return nullptr;
    ufs_node_t &node = ufs_nodes[static_cast<unsigned>(descriptor)];
    return is_usable(node, false) ? &node : nullptr;
}

// Whether a handle is a node of the table at all.
bool is_node(const ufs_node_t *handle)
{
    // Compares addresses only, so a null or stray handle is turned away before any of its fields
    // is read.
    return std::ranges::any_of(ufs_nodes, [&](const ufs_node_t &node) { return &node == handle; });
}

void free_node(ufs_node_t &node)
{
    mem_free(node.subpath);  // or a directory's `dirent`, which is the same pointer
    // Clearing the volume makes the node free again.
    node = {};
}

// A node of a removed volume can only be closed.
bool free_if_removed(ufs_node_t &node)
{
    if (node.volume != &removed_volume)
        return false;
    free_node(node);
    return true;
}

// A volume without a close operation counts as closed. The open counts and the node itself are
// left to the caller.
int close_in_back_end(ufs_node_t &node, int *code)
{
    const ufs_volume_t &volume = *node.volume;
    if (node.is_directory)
        return volume.ops->closedir ? volume.ops->closedir(code, volume.context, node.directory)
                                    : 0;
    return volume.ops->close ? volume.ops->close(code, volume.context, node.file) : 0;
}

// Calls an operation on an open file. A count or position fails when it is negative, a status when
// it isn't 0. `error_without` is the error on a volume that lacks the operation.
template <typename Result, typename... Parameters, typename... Arguments>
Result call_on_file(int *err, int descriptor, int error_without,
                    Result (*ufs_backend_ops_t::*operation)(Parameters...), Arguments... arguments)
{
    mutex_guard guard{ufs_lock()};
    ufs_node_t *node = find_file(descriptor);
    if (!node)
        return fail(err, EBADF);
    const ufs_volume_t &volume = *node->volume;
    if (!(volume.ops->*operation))
        return fail(err, error_without);
    int code = 0;
    Result result = (volume.ops->*operation)(&code, volume.context, node->file, arguments...);
    // The result type tells the two kinds apart: ufs_read returning 3 is a success, while
    // ufs_ftruncate returning 3 is a failure.
    bool failed = std::is_same_v<Result, int> ? result != 0 : result < 0;
    return failed ? fail_as_told(err, code) : result;
}

// The same for operations that take the path which the file was opened by.
template <typename Operation, typename Argument>
int call_on_subpath(int *err, int descriptor, Operation ufs_backend_ops_t::*operation,
                    Argument argument)
{
    mutex_guard guard{ufs_lock()};
    ufs_node_t *node = find_file(descriptor);
    if (!node)
        return fail(err, EBADF);
    // The standard streams have no subpath, but their tables have no operation that takes a path
    // either, so `call` refuses before it would be used.
    return call(err, {node->volume, node->subpath}, operation, argument);
}

}  // namespace

tx_mutex &ufs_lock()
{
    static tx_mutex lock;
    // The null name shows that the mutex hasn't been created yet.
    if (!lock.name)
        tx_mutex_create(lock, "UFS", true);
    return lock;
}

void ufs_init()
{
    mutex_guard guard{ufs_lock()};
    // Descriptor 0 can't be closed, so a filled node 0 means that this has run already; the
    // command is then not registered again.
    if (ufs_nodes[0].volume)
        return;
    ufs_nodes[0].volume = &ufs_stdin_volume;
    ufs_nodes[1].volume = &ufs_stdout_volume;
    ufs_nodes[2].volume = &ufs_stderr_volume;
    ufs_cmd_register();
}

// --- volumes

int ufs_register_backend(const char *name, void *context, const ufs_backend_ops_t *ops)
{
    // An empty name is refused.
    if (!name || !*name || !ops)
        return -1;
    mutex_guard guard{ufs_lock()};
    auto free = std::ranges::find(ufs_volumes, nullptr, &ufs_volume_t::name);
    if (find_volume(name) || free == ufs_volumes.end())
        return -1;
    *free = {.name = name, .ops = ops, .context = context, .name_length = std::strlen(name)};
    int code = 0;
    // The slot is already filled while mount runs, so a refusal has to empty it again.
    if (ops->mount && ops->mount(&code, context, name) != 0) {
        *free = {};
        return -1;
    }
    return 0;
}

int ufs_unregister_backend(const char *name, bool force)
{
    if (!name || !*name)
        return 0;
    mutex_guard guard{ufs_lock()};
    ufs_volume_t *volume = find_volume(name);
    if (!volume)
        return -1;
    if (!force && (volume->open_files > 0 || volume->open_directories > 0))
        return -2;
    int code = 0;
    // Asked even when forced, and a refusal leaves the volume and its open nodes as they were.
    if (volume->ops->unmount && volume->ops->unmount(&code, volume->context, name, force) != 0)
        return -1;
    for (ufs_node_t &node : ufs_nodes) {
        if (node.volume != volume)
            continue;
        close_in_back_end(node, &code);
        // Without this, a back end registered later in the same slot would receive calls for the
        // old handles. The node stays taken until its owner closes it, so its number isn't given
        // to another file meanwhile. The loop must come before the slot is cleared, because
        // closing needs the volume's operations.
        node.volume = &removed_volume;
    }
    *volume = {};
    return 0;
}

// --- files

int ufs_open(int *err, const char *path, int flags, std::uint32_t mode)
{
    if (!is_path(path))
        return fail(err, EINVAL);
    mutex_guard guard{ufs_lock()};
    place at = resolve_whole(path);
    if (!at.volume || !at.volume->ops->open)
        return fail(err, ENOENT);
    // The node and the memory are obtained before the back end opens anything, so a shortage
    // leaves no file there to close again.
    ufs_node_t *node = find_free_node();
    if (!node)
        return fail(err, EMFILE);
    std::size_t size = std::strlen(at.path) + 1;
    // Freed on every early return; release() below hands it to the node, and free_node frees it in
    // the end.
    mem_owner<char> subpath{static_cast<char *>(mem_malloc(static_cast<std::uint32_t>(size)))};
    if (!subpath)
        return fail(err, ENOMEM);
    std::memcpy(subpath.get(), at.path, size);

    int code = 0;
    // The mode is passed on only when the file may be created; otherwise the back end gets 0.
    std::uintptr_t file = at.volume->ops->open(&code, at.volume->context, subpath.get(), flags,
                                               flags & UFS_CREATE ? mode : 0);
    if (file == 0)
        return fail_as_told(err, code);
    node->volume = at.volume;
    node->file = file;
    node->subpath = subpath.release();
    ++at.volume->open_files;
    // The descriptor is the index in the table: with only the three streams open, the next file
    // gets 3.
    return static_cast<int>(node - ufs_nodes.data());
}

int ufs_creat(int *err, const char *path, std::uint32_t mode)
{
    return ufs_open(err, path, UFS_WRITE_ONLY | UFS_CREATE | UFS_TRUNCATE, mode);
}

int ufs_close(int *err, int descriptor)
{
    mutex_guard guard{ufs_lock()};
    ufs_node_t *node = find_file(descriptor);
    if (!node) {
        // A descriptor of a removed volume gives its node back here, yet the call still returns
        // EBADF.
        if (descriptor >= 0 && static_cast<unsigned>(descriptor) < UFS_NODES)
            free_if_removed(ufs_nodes[static_cast<unsigned>(descriptor)]);
        return fail(err, EBADF);
    }
    if (!node->subpath)  // the standard streams stay open
        return fail(err, EPERM);
    int code = 0;
    bool closed = close_in_back_end(*node, &code) == 0;
    if (closed)  // else the volume keeps it as open, and can only be removed by force
        --node->volume->open_files;
    // The descriptor is gone even when the back end reports a failure, so a second close gives
    // EBADF or hits a file opened since.
    free_node(*node);
    return closed ? 0 : fail_as_told(err, code);
}

std::int64_t ufs_read(int *err, int descriptor, void *buffer, std::int64_t length)
{
    // A length of 0 is allowed and reaches the back end.
    if (!buffer || length < 0)
        return fail(err, EINVAL);
    return call_on_file(err, descriptor, EPERM, &ufs_backend_ops_t::read, buffer, length);
}

std::int64_t ufs_write(int *err, int descriptor, const void *data, std::int64_t length)
{
    if (!data || length < 0)
        return fail(err, EINVAL);
    return call_on_file(err, descriptor, EPERM, &ufs_backend_ops_t::write, data, length);
}

std::int64_t ufs_lseek(int *err, int descriptor, std::int64_t offset, unsigned whence)
{
    // As `whence` is unsigned, this one comparison also catches negative values.
    if (whence > SEEK_END)
        return fail(err, EINVAL);
    return call_on_file(err, descriptor, ENOENT, &ufs_backend_ops_t::lseek, offset, whence);
}

int ufs_ftruncate(int *err, int descriptor, std::int64_t length)
{
    return call_on_file(err, descriptor, ENOENT, &ufs_backend_ops_t::ftruncate, length);
}

int ufs_truncate(int *err, const char *path, std::int64_t length)
{
    // Held across all three steps, so no other thread can use or close the descriptor in between.
    // The calls below take the lock again, which relies on a ThreadX mutex letting its owner do
    // so.
    mutex_guard guard{ufs_lock()};
    int descriptor = ufs_open(err, path, UFS_WRITE_ONLY);
    if (descriptor < 0)
        return -1;
    int result = ufs_ftruncate(err, descriptor, length);
    // Gets no `err`, so that closing can't overwrite the error of the truncation.
    ufs_close(nullptr, descriptor);
    return result;
}

// --- entries

int ufs_stat(int *err, const char *path, ufs_stat_t *status)
{
    // The record is cleared before the call, so fields that a back end doesn't set read as 0; the
    // root sets only the mode.
    if (!is_path(path) || !status)
        return fail(err, EINVAL);
    *status = {};
    mutex_guard guard{ufs_lock()};
    return call(err, resolve_whole(path), &ufs_backend_ops_t::stat, status);
}

int ufs_fstat(int *err, int descriptor, ufs_stat_t *status)
{
    if (!status)
        return fail(err, EINVAL);
    *status = {};
    return call_on_subpath(err, descriptor, &ufs_backend_ops_t::stat, status);
}

int ufs_statvfs(int *err, const char *path, ufs_statvfs_t *statistics)
{
    if (!is_path(path) || !statistics)
        return fail(err, EINVAL);
    *statistics = {};
    mutex_guard guard{ufs_lock()};
    return call(err, resolve_whole(path), &ufs_backend_ops_t::statvfs, statistics);
}

int ufs_chmod(int *err, const char *path, std::uint32_t mode)
{
    if (!is_path(path))
        return fail(err, EINVAL);
    mutex_guard guard{ufs_lock()};
    return call(err, resolve_whole(path), &ufs_backend_ops_t::chmod, mode);
}

int ufs_fchmod(int *err, int descriptor, std::uint32_t mode)
{
    return call_on_subpath(err, descriptor, &ufs_backend_ops_t::chmod, mode);
}

int ufs_utime(int *err, const char *path, const ufs_stat_t *times)
{
    if (!is_path(path) || !times)
        return fail(err, EINVAL);
    mutex_guard guard{ufs_lock()};
    return call(err, resolve_whole(path), &ufs_backend_ops_t::utime, times);
}

int ufs_unlink(int *err, const char *path)
{
    if (!is_path(path))
        return fail(err, EINVAL);
    mutex_guard guard{ufs_lock()};
    return call(err, resolve(path), &ufs_backend_ops_t::unlink);
}

int ufs_rename(int *err, const char *old_path, const char *new_path)
{
    if (!is_path(old_path) || !is_path(new_path))
        return fail(err, EINVAL);
    mutex_guard guard{ufs_lock()};
    place from = resolve(old_path);
    place to = resolve(new_path);
    // Moving "/data/a" to "/tmp/a" gives EXDEV when both volumes exist. An unknown target gives
    // ENOENT below, and an unknown source gets the same from `call`.
    if (from.volume && to.volume && from.volume != to.volume)
        return fail(err, EXDEV);
    if (!to.volume)
        return fail(err, ENOENT);
    return call(err, from, &ufs_backend_ops_t::rename, to.path);
}

// --- directories

int ufs_mkdir(int *err, const char *path)
{
    // A bad path gives ENOTDIR in the directory calls, not EINVAL.
    if (!is_path(path))
        return fail(err, ENOTDIR);
    mutex_guard guard{ufs_lock()};
    return call(err, resolve(path), &ufs_backend_ops_t::mkdir);
}

int ufs_rmdir(int *err, const char *path)
{
    if (!is_path(path))
        return fail(err, ENOTDIR);
    mutex_guard guard{ufs_lock()};
    return call(err, resolve(path), &ufs_backend_ops_t::rmdir);
}

ufs_node_t *ufs_opendir(int *err, const char *path)
{
    auto refuse = [&](int code) -> ufs_node_t * {
        fail_as_told(err, code);
        return nullptr;
    };
    if (!is_path(path))
        return refuse(ENOTDIR);
    mutex_guard guard{ufs_lock()};
    place at = resolve_whole(path);
    if (!at.volume || !at.volume->ops->opendir)
        return refuse(ENOENT);
    ufs_node_t *node = find_free_node();
    if (!node)
        return refuse(EMFILE);
    // Holds the name that ufs_readdir returns. The node owns it, so closing the directory ends the
    // life of that name too.
    mem_owner<char> dirent{static_cast<char *>(mem_calloc(1, UFS_DIRENT_SIZE))};
    if (!dirent)
        return refuse(ENOMEM);
    int code = 0;
    void *directory = at.volume->ops->opendir(&code, at.volume->context, at.path);
    if (!directory)
        return refuse(code);
    node->volume = at.volume;
    node->is_directory = true;
    node->directory = directory;
    node->dirent = dirent.release();
    ++at.volume->open_directories;
    return node;
}

const char *ufs_readdir(int *err, ufs_node_t *directory)
{
    mutex_guard guard{ufs_lock()};
    // The order matters: the handle may be dereferenced only once it is known to be in the table.
    if (!is_node(directory) || !is_usable(*directory, true)) {
        fail(err, EBADF);
        return nullptr;
    }
    const ufs_volume_t &volume = *directory->volume;
    int code = 0;
    if (!volume.ops->readdir || volume.ops->readdir(&code, volume.context, directory->directory,
                                                    directory->dirent, UFS_DIRENT_SIZE) != 0) {
        // The end of a listing comes through here as well. A back end that sets no number for it,
        // such as the root, makes `err` EACCES, so a caller can't tell that end from a refusal.
        fail_as_told(err, code);
        return nullptr;
    }
    directory->dirent[UFS_DIRENT_SIZE - 1] = '\0';
    return directory->dirent;
}

int ufs_closedir(int *err, ufs_node_t *directory)
{
    mutex_guard guard{ufs_lock()};
    // A handle on a removed volume is freed by the second test and still gives EBADF. is_node
    // stands first because the other two read the node.
    if (!is_node(directory) || free_if_removed(*directory) || !is_usable(*directory, true))
        return fail(err, EBADF);
    int code = 0;
    int result = close_in_back_end(*directory, &code);
    // Counted down even when the back end fails to close, unlike in ufs_close, so a failed close
    // doesn't keep the volume from being removed.
    --directory->volume->open_directories;
    free_node(*directory);
    return result == 0 ? 0 : fail_as_told(err, code);
}
