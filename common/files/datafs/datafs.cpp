#include "common/files/datafs/datafs.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/files/datafs/datafs_zlib.h"
#include "common/files/ufs/ufs.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t directory_mode = UFS_DIRECTORY | UFS_PERMISSIONS;
constexpr std::uint32_t file_mode = UFS_PERMISSIONS;

struct datafs_node_t {
    datafs_node_t *next = nullptr;  // the sibling that was there before
    char *name = nullptr;
    std::uint32_t mode = directory_mode;
    std::uint32_t number = 0;  // counts up, so it is lower in each sibling that follows
    // One for the node itself, one for each child, and one for each user.
    unsigned references = 1;
    datafs_node_t *parent = nullptr;  // null when its name is gone, and for the root

    datafs_node_t *first_child = nullptr;

    const void *data = nullptr;
    std::uint64_t stored_length = 0;
    std::uint64_t content_size = 0;  // 0: not measured yet
    bool is_gzip = false;

    bool is_directory() const { return (mode & UFS_DIRECTORY) != 0; }
};

struct datafs_file_t {
    datafs_node_t *node;
    std::uint64_t position;
    mem_owner<datafs_zstream_t> stream;  // for a gzip member
};

struct datafs_dir_t {
    datafs_node_t *node;
    std::uint32_t last_number;  // of the entry that was listed last; at first higher than any
};

char root_name[] = "datafs_root";

struct {
    tx_mutex lock;
    datafs_node_t root{.name = root_name, .references = 2};  // one more, so that it always stays
    std::uint32_t last_number = 0;
} datafs;

int refuse(int *err, int code)
{
    *err = code;
    return -1;
}

// --- the tree, with the lock held

void release(datafs_node_t *node);

// Unlinks the node. A directory is removed with its last entry.
void detach(datafs_node_t &node)
{
    datafs_node_t *parent = node.parent;
    if (!parent)
        return;
    datafs_node_t **link = &parent->first_child;
    while (*link != &node)
        link = &(*link)->next;
    *link = node.next;
    node.parent = nullptr;
    release(parent);
}

void release(datafs_node_t *node)
{
    --node->references;
    bool is_empty_directory = node->is_directory() && node->references == 1;
    if (node->references > 0 && !is_empty_directory)
        return;
    detach(*node);
    DBG_ASSERT_TEXT("node->name", node->name);
    mem_free(node->name);
    mem_delete(node);
}

datafs_node_t *add_child(datafs_node_t &directory, std::string_view name, std::uint32_t mode)
{
    mem_owner<char> copy{
        static_cast<char *>(mem_calloc(1, static_cast<std::uint32_t>(name.size() + 1)))};
    auto *child = copy ? new (mem_system) datafs_node_t : nullptr;
    if (!child)
        return nullptr;
    name.copy(copy.get(), name.size());
    child->name = copy.release();
    child->mode = mode;
    child->number = ++datafs.last_number;
    child->parent = &directory;
    child->next = directory.first_child;
    directory.first_child = child;
    ++directory.references;
    return child;
}

datafs_node_t *find_child(const datafs_node_t &directory, std::string_view name)
{
    datafs_node_t *child = directory.first_child;
    while (child && child->name != name)
        child = child->next;
    return child;
}

// Follows the path from the root on. With `create`, what is missing is made on the way: directories
// and at last a file.
datafs_node_t *look_up(std::string_view path, bool create = false)
{
    if (!path.starts_with('/'))
        return nullptr;
    datafs_node_t *node = &datafs.root;
    for (;;) {
        path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
        if (path.empty())
            return node;
        if (!node->is_directory())
            return nullptr;
        std::string_view name = path.substr(0, path.find('/'));
        path.remove_prefix(name.size());
        datafs_node_t *child = find_child(*node, name);
        if (!child && create)
            child = add_child(*node, name, path.empty() ? file_mode : directory_mode);
        if (!child)
            return nullptr;
        node = child;
    }
}

int unlink_path(int *err, std::string_view path)
{
    datafs_node_t *node = look_up(path);
    if (!node)
        return refuse(err, ENOENT);
    if (node->is_directory())
        return refuse(err, EISDIR);
    // An open file stays readable after it has lost its name.
    detach(*node);
    release(node);
    return 0;
}

// Finds the inflated size of a gzip member. A damaged one is refused as a whole.
int measure(int *err, datafs_node_t &node)
{
    if (!node.is_gzip || node.content_size > 0)
        return 0;
    auto stream = datafs_zstream_t::open(node.data, node.stored_length);
    if (!stream)
        return refuse(err, ENOMEM);
    std::uint64_t size = 0;
    std::uint8_t block[1024];
    std::int64_t count;
    while ((count = stream->read(size, block, sizeof(block))) > 0)
        size += static_cast<std::uint64_t>(count);
    if (count < 0)
        return refuse(err, EIO);
    node.content_size = size;
    return 0;
}

// --- directories

void *open_directory(int *err, void *, const char *path)
{
    if (!path)
        return nullptr;
    mutex_guard guard{datafs.lock};
    datafs_node_t *node = look_up(path);
    if (!node || !node->is_directory()) {
        *err = ENOTDIR;
        return nullptr;
    }
    auto *directory = new (mem_system) datafs_dir_t{node, UINT32_MAX};
    if (!directory) {
        *err = ENOMEM;
        return nullptr;
    }
    ++node->references;
    return directory;
}

int close_directory(int *err, void *, void *handle)
{
    if (!handle)
        return refuse(err, EBADF);
    mutex_guard guard{datafs.lock};
    auto *directory = static_cast<datafs_dir_t *>(handle);
    release(directory->node);
    mem_delete(directory);
    return 0;
}

int read_directory(int *err, void *, void *handle, char *name, std::uint32_t size)
{
    if (!handle)
        return refuse(err, EBADF);
    mutex_guard guard{datafs.lock};
    auto *directory = static_cast<datafs_dir_t *>(handle);
    const datafs_node_t *entry = directory->node->first_child;
    while (entry && entry->number >= directory->last_number)
        entry = entry->next;
    if (!entry)
        return -1;
    directory->last_number = entry->number;
    std::strncpy(name, entry->name, size);
    return 0;
}

// --- entries

int unlink_file(int *err, void *, const char *path)
{
    mutex_guard guard{datafs.lock};
    return unlink_path(err, path);
}

int stat_entry(int *err, void *, const char *path, ufs_stat_t *status)
{
    if (!path || !status)
        return refuse(err, EINVAL);
    mutex_guard guard{datafs.lock};
    *status = {};
    // "" and "/" are the volume itself.
    datafs_node_t *node = std::strlen(path) <= 1 ? &datafs.root : look_up(path);
    if (!node)
        return refuse(err, ENOENT);
    if (measure(err, *node) < 0)
        return -1;
    status->mode = node->mode;
    // A directory's size is the number of its entries, and of those who have it open.
    status->size = node == &datafs.root   ? node->references - 2
                   : node->is_directory() ? node->references - 1
                                          : node->content_size;
    return 0;
}

// --- files

std::uintptr_t open_file(int *err, void *, const char *path, int flags, std::uint32_t)
{
    auto fail = [&](int code) -> std::uintptr_t {
        *err = code;
        return 0;
    };
    if (flags & UFS_ACCESS_MODE)
        return fail(EACCES);
    mutex_guard guard{datafs.lock};
    datafs_node_t *node = look_up(path);
    if (!node || node->is_directory())
        return fail(node ? EISDIR : ENOENT);
    mem_owner<datafs_file_t> file{new (mem_system) datafs_file_t{node, 0, nullptr}};
    if (!file)
        return fail(ENOMEM);
    if (node->is_gzip) {
        file->stream = datafs_zstream_t::open(node->data, node->stored_length);
        if (!file->stream)
            return fail(ENOSYS);
    }
    ++node->references;
    return reinterpret_cast<std::uintptr_t>(file.release());
}

datafs_file_t *file_at(std::uintptr_t handle)
{
    return reinterpret_cast<datafs_file_t *>(handle);
}

int close_file(int *err, void *, std::uintptr_t handle)
{
    if (handle == 0)
        return refuse(err, EBADF);
    mutex_guard guard{datafs.lock};
    release(file_at(handle)->node);
    mem_delete(file_at(handle));
    return 0;
}

std::int64_t read_file(int *err, void *, std::uintptr_t handle, void *buffer, std::int64_t length)
{
    if (handle == 0)
        return refuse(err, EBADF);
    mutex_guard guard{datafs.lock};
    datafs_file_t &file = *file_at(handle);
    if (measure(err, *file.node) < 0)
        return -1;
    if (file.position >= file.node->content_size)
        return 0;
    auto count = static_cast<std::uint32_t>(
        std::min({static_cast<std::uint64_t>(length), file.node->content_size - file.position,
                  std::uint64_t{UINT32_MAX}}));
    if (!file.stream)
        std::memcpy(buffer, static_cast<const char *>(file.node->data) + file.position, count);
    else if (file.stream->read(file.position, buffer, count) != count)
        return refuse(err, EIO);
    file.position += count;
    return count;
}

std::int64_t seek(int *err, void *, std::uintptr_t handle, std::int64_t offset, unsigned whence)
{
    if (handle == 0)
        return refuse(err, EBADF);
    mutex_guard guard{datafs.lock};
    datafs_file_t &file = *file_at(handle);
    if (whence > SEEK_END)
        return refuse(err, EINVAL);
    if (whence == SEEK_END && measure(err, *file.node) < 0)
        return -1;
    // For SEEK_SET, SEEK_CUR and SEEK_END.
    const std::uint64_t origins[] = {0, file.position, file.node->content_size};
    std::int64_t position;
    if (__builtin_add_overflow(static_cast<std::int64_t>(origins[whence]), offset, &position) ||
        position < 0)
        return refuse(err, EOVERFLOW);
    file.position = static_cast<std::uint64_t>(position);
    return position;
}

constexpr ufs_backend_ops_t operations = {
    .opendir = open_directory,
    .closedir = close_directory,
    .readdir = read_directory,
    .unlink = unlink_file,
    .stat = stat_entry,
    .open = open_file,
    .close = close_file,
    .read = read_file,
    .lseek = seek,
    .flags = UFS_RELATIVE_PATHS,
};

}  // namespace

void datafs_init()
{
    if (datafs.lock.name)
        return;
    tx_mutex_create(datafs.lock, "datafs", true);
    ufs_register_backend("data", nullptr, &operations);
}

int datafs_add_file(const char *path, const void *data, std::uint64_t stored_length, bool is_gzip)
{
    if (!path || !*path || stored_length == 0)
        return -1;
    std::string_view place = path;
    if (place.starts_with("/data/"))
        place.remove_prefix(std::strlen("/data"));
    if (!place.starts_with('/') || place.ends_with('/'))
        return -2;
    mutex_guard guard{datafs.lock};
    int ignored;
    unlink_path(&ignored, place);
    datafs_node_t *node = look_up(place, true);
    if (!node || node->is_directory())
        return -2;
    node->data = data;
    node->stored_length = stored_length;
    node->content_size = is_gzip ? 0 : stored_length;
    node->is_gzip = is_gzip;
    return 0;
}
