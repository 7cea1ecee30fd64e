/*
 * Leads paths and handles to the operations of the partition they belong to. After FSIprologue(),
 * partitions are installed with their operations and then given aliases. A path must begin with an
 * alias, which selects the partition; what follows is the path on the device. Opening stores the
 * device's own handle and the operations in a free slot, and the slot's number is the handle that
 * callers use. Directory listings have slots of their own, whose number is also passed to the
 * device.
 */
#include "interpreter/runtime/files/fsi.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// In the mask of DBGFILESYSTEM.
enum trace_level : std::uint32_t {
    trace_paths = 0x8,
    trace_opens = 0x100,
    trace_transfers = 0x200
};

constexpr int aliases_at_once = 4;

// The name is a copy owned by the slot, and `length` spares fsiParsePath() from measuring it for
// each path.
struct alias_slot {
    int length;
    char *name;  // null: free
    int partNum;
};

// An open file, or a directory being listed.
struct open_object {
    int deviceHandle;         // of a file
    const FSIdeviceOps *ops;  // null: free
};

struct {
    FSIpartitions table;
    std::array<const FSIdeviceOps *, FSI_MAXPARTS> ops;
    alias_slot *aliases;
    int AliasesTableCount, AliasesInUse;
    std::array<open_object, 30> handles;
    std::array<open_object, 5> contexts;
} fsi;

// The bounds are tested before the entry is read. A partition of 0 blocks counts as absent.
bool is_present(int partition)
{
    return partition >= 0 && partition < fsi.table.count && fsi.table.parts[partition].partblocks;
}

alias_slot *find_alias(const char *alias)
{
    for (int i = 0; i < fsi.AliasesTableCount; ++i)
        if (fsi.aliases[i].name && !std::strcmp(fsi.aliases[i].name, alias))
            return &fsi.aliases[i];
    return nullptr;
}

// A slot for a new alias; null without memory.
alias_slot *free_slot()
{
    for (int i = 0; i < fsi.AliasesTableCount; ++i)
        if (!fsi.aliases[i].name) {
            DBGprint(DBGFILESYSTEM, trace_paths, "FSIalias: found free slot at %d\n", i);
            return &fsi.aliases[i];
        }
    // Without a free slot the two counts must agree; otherwise one of them has gone wrong.
    DBGassert(fsi.AliasesInUse == fsi.AliasesTableCount);
    int newCount = fsi.AliasesTableCount + aliases_at_once;
    // Growing may move the table, so no pointer to a slot may be kept across this call. With 4
    // slots in use it grows to 8, slot 4 is returned, and 5 to 7 stay free for later.
    void *grown = bitfieldRealloc(fsi.aliases, newCount * sizeof(alias_slot));
    DBGprint(DBGFILESYSTEM, trace_paths,
             "FSIalias: PM_GLOBAL_REALLOC (newCount %d) returned ap = %p\n", newCount, grown);
    if (!grown)
        return nullptr;
    fsi.aliases = static_cast<alias_slot *>(grown);
    alias_slot *first = fsi.aliases + fsi.AliasesTableCount;
    // The scans tell a free slot by its null name, so the new slots must be cleared before they
    // are counted.
    std::fill_n(first, aliases_at_once, alias_slot{});
    fsi.AliasesTableCount = newCount;
    return first;
}

// Null for a number out of range or a slot that is free, so callers may pass a number unchecked.
template <std::size_t count>
open_object *object_of(std::array<open_object, count> &objects, int number)
{
    bool is_open = number >= 0 && number < static_cast<int>(count) && objects[number].ops;
    return is_open ? &objects[number] : nullptr;
}

template <std::size_t count>
int first_free(const std::array<open_object, count> &objects)
{
    auto free = std::ranges::find(objects, nullptr, &open_object::ops);
    return free == objects.end() ? -1 : static_cast<int>(free - objects.begin());
}

// Where a path leads.
struct place {
    int partition = 0;
    const char *path = nullptr;  // on the device
    const FSIdeviceOps *ops = nullptr;
};

// Returns 0, or an FSIerror.
int find_place(const char *path, place *found)
{
    int error = fsiParsePath(path, &found->partition, &found->path);
    // Not null: FSIalias() accepts only installed partitions, and those have their operations at
    // the same index.
    if (!error)
        found->ops = fsi.ops[found->partition];
    return error;
}

}  // namespace

int FSIprologue()
{
    fsi = {};
    fsi.aliases = static_cast<alias_slot *>(bitfieldMalloc(aliases_at_once * sizeof(alias_slot)));
    if (!fsi.aliases)
        return FSI_NOMEMORY;
    // Cleared for the same reason as in free_slot(): a null name marks a slot as free.
    std::fill_n(fsi.aliases, aliases_at_once, alias_slot{});
    fsi.AliasesTableCount = aliases_at_once;
    return 0;
}

int FSIepilogue()
{
    // FSIunalias() clears slots without moving them, so the table can be walked meanwhile. As
    // aliases are unique, each call removes the very slot whose name it was given.
    for (int i = 0; i < fsi.AliasesTableCount; ++i)
        if (fsi.aliases[i].name)
            FSIunalias(fsi.aliases[i].name);
    DBGassert(fsi.AliasesInUse == 0);
    bitfieldFree(fsi.aliases);
    // The partitions are forgotten as well and must be installed again after the next
    // FSIprologue().
    fsi = {};
    return 0;
}

void FSIinstallPartition(const FSIpartition &partition, const FSIdeviceOps &ops)
{
    // A partition of 0 blocks would take up an entry that is_present() then denies.
    DBGassert(fsi.table.count < FSI_MAXPARTS && partition.partblocks != 0);
    // The operations are kept by address and must outlive their use here, while the partition is
    // copied. Both go to the same index, which becomes the partition's number.
    fsi.ops[fsi.table.count] = &ops;
    fsi.table.parts[fsi.table.count++] = partition;
}

// Aliases and paths.

int FSIalias(const char *alias, int partition)
{
    DBGprint(DBGFILESYSTEM, trace_paths,
             "FSIalias: called to add '%s', AliasesInUse %d, AliasesTableCount %d\n", alias,
             fsi.AliasesInUse, fsi.AliasesTableCount);
    if (!is_present(partition)) {
        // The two texts tell a number beyond the table's room from one within it that has no
        // partition; a negative number gets the second text.
        DBGprint(DBGFILESYSTEM, trace_paths,
                 partition >= std::ssize(fsi.table.parts)
                     ? "FSIalias: bad partition ID %d\n"
                     : "FSIalias: no partition at partition %d\n",
                 partition);
        return FSI_NODEVICE;
    }
    if (find_alias(alias)) {
        DBGprint(DBGFILESYSTEM, trace_paths, "FSIalias: alias '%s' already exists!\n", alias);
        return FSI_EXISTS;
    }
    alias_slot *slot = free_slot();
    int length = static_cast<int>(std::strlen(alias));
    // The slot isn't filled until the name has its memory, so a failure here leaves it free and
    // the count unchanged.
    char *name = slot ? static_cast<char *>(bitfieldMalloc(length + 1)) : nullptr;
    if (!name)
        return FSI_NOMEMORY;
    std::strcpy(name, alias);
    *slot = {length, name, partition};
    ++fsi.AliasesInUse;
    return 0;
}

int FSIunalias(const char *alias)
{
    DBGprint(DBGFILESYSTEM, trace_paths,
             "FSIunalias: Remove '%s', AliasesInUse %d, AliasesTableCount %d\n", alias,
             fsi.AliasesInUse, fsi.AliasesTableCount);
    alias_slot *slot = find_alias(alias);
    if (!slot) {
        DBGprint(DBGFILESYSTEM, trace_paths, "FSIunalias: '%s' is not found!\n", alias);
        return FSI_NOTFOUND;
    }
    // `alias` may be this very name, as when FSIepilogue() calls, so it must not be read after
    // this.
    bitfieldFree(slot->name);
    *slot = {};
    --fsi.AliasesInUse;
    DBGprint(DBGFILESYSTEM, trace_paths, "FSIunalias: Remove okay: AliasesInUse now %d\n",
             fsi.AliasesInUse);
    return 0;
}

int fsiParsePath(const char *path, int *partition, const char **devicePath)
{
    DBGprint(DBGFILESYSTEM, trace_paths, "fsiParsePath: Entered with path \"%s\"\n", path);
    for (int i = 0; i < fsi.AliasesTableCount; ++i) {
        const alias_slot &alias = fsi.aliases[i];
        if (!alias.name || std::strncmp(path, alias.name, alias.length))
            continue;
        path += alias.length;
        // Skips any number of slashes, so the device's path doesn't begin with one; for the alias
        // alone it is empty.
        path += std::strspn(path, "/");
        DBGprint(DBGFILESYSTEM, trace_paths,
                 "fsiParsePath: returning partNum %d and devPath '%s'\n", alias.partNum, path);
        *partition = alias.partNum;
        *devicePath = path;
        return 0;
    }
    DBGprint(DBGFILESYSTEM, trace_paths, "fsiParsePath: alias not found\n");
    return FSI_NODEVICE;
}

// Files.

int FSIopen(const char *path, int mode, int flags)
{
    // The slot is only looked up here and filled after the device has succeeded, so the error
    // returns have nothing to undo.
    int handle = first_free(fsi.handles);
    if (handle < 0)
        return FSI_NOHANDLE;
    place file;
    if (int error = find_place(path, &file))
        return error;
    int deviceHandle;
    if (int result = file.ops->open(file.partition, file.path, mode, flags, &deviceHandle);
        result < 0)
        return result;
    fsi.handles[handle] = {deviceHandle, file.ops};
    DBGprint(DBGFILESYSTEM, trace_opens, "FSIopen: handle %d \"%s\"\n", handle, path);
    return handle;
}

int FSIclose(int handle)
{
    open_object *file = object_of(fsi.handles, handle);
    if (!file)
        return FSI_BADHANDLE;
    int result = file->ops->close(file->deviceHandle);
    // When the device reports an error, the slot is kept and the handle can still be used.
    if (!result)
        *file = {};
    DBGprint(DBGFILESYSTEM, trace_opens, "FSIclose: handle %d returns %d\n", handle, result);
    return result;
}

int FSIread(int handle, void *buffer, int count)
{
    open_object *file = object_of(fsi.handles, handle);
    int result = file ? file->ops->read(file->deviceHandle, buffer, count) : FSI_BADHANDLE;
    DBGprint(DBGFILESYSTEM, trace_transfers, "FSIread: handle %d count %d returns %d\n", handle,
             count, result);
    return result;
}

int FSIwrite(int handle, const void *buffer, int count)
{
    open_object *file = object_of(fsi.handles, handle);
    int result = file ? file->ops->write(file->deviceHandle, buffer, count) : FSI_BADHANDLE;
    DBGprint(DBGFILESYSTEM, trace_transfers, "FSIwrite: handle %d count %d returns %d\n", handle,
             count, result);
    return result;
}

int FSIseek(int handle, int offset, int whence)
{
    // For the trace only; the device gets `whence` unchanged.
    const char *origin = whence == FSI_FROMSTART      ? "SET"
                         : whence == FSI_FROMPOSITION ? "CUR"
                                                      : "END";
    open_object *file = object_of(fsi.handles, handle);
    int result = file ? file->ops->seek(file->deviceHandle, offset, whence) : FSI_BADHANDLE;
    DBGprint(DBGFILESYSTEM, trace_transfers, "FSIseek: handle %d %s+%d returns %d\n", handle,
             origin, offset, result);
    return result;
}

int FSIfstat(int handle, FSIstat *status)
{
    open_object *file = object_of(fsi.handles, handle);
    if (!file)
        return FSI_BADHANDLE;
    return file->ops->stat(file->deviceHandle, status);
}

int FSIdelete(const char *path, int argument)
{
    place file;
    if (int error = find_place(path, &file))
        return error;
    return file.ops->remove(file.partition, file.path, argument);
}

int FSImkdir(const char *path, int mode)
{
    place directory;
    if (int error = find_place(path, &directory))
        return error;
    return directory.ops->makeDirectory(directory.partition, directory.path, mode);
}

int FSIrename(const char *path, const char *newPath, int argument)
{
    place from, to;
    // Both paths are looked up before either error is returned, and the error of the old path
    // comes first.
    int from_error = find_place(path, &from);
    int to_error = find_place(newPath, &to);
    if (from_error)
        return from_error;
    if (to_error)
        return to_error;
    // One device's operation does the renaming, so both paths must lie on the same partition.
    if (from.partition != to.partition)
        return FSI_CROSSDEVICE;
    return from.ops->rename(from.partition, from.path, to.path, argument);
}

// Directories.

int FSIopendir(const char *path)
{
    int context = first_free(fsi.contexts);
    if (context < 0)
        return FSI_NOCONTEXT;
    place directory;
    if (int error = find_place(path, &directory))
        return error;
    // The device gets the slot's number instead of returning a handle of its own, and must keep
    // the state of the listing under it.
    int result = directory.ops->openDirectory(context, directory.partition, directory.path);
    if (result < 0)
        return result;
    fsi.contexts[context].ops = directory.ops;
    return context;
}

// 1 means that an entry was delivered and the listing goes on. With 0 or an error the context is
// freed here, so a later FSIclosedir() with it returns FSI_BADCONTEXT.
int FSIreaddir(int context, FSIentry *entry)
{
    open_object *directory = object_of(fsi.contexts, context);
    if (!directory)
        return FSI_BADCONTEXT;
    int rtn = directory->ops->readDirectory(context, entry);
    if (rtn == 1)
        return rtn;
    DBGassert(rtn <= 0);
    *directory = {};
    return rtn;
}

int FSIclosedir(int context)
{
    open_object *directory = object_of(fsi.contexts, context);
    if (!directory)
        return FSI_BADCONTEXT;
    int result = directory->ops->closeDirectory(context);
    // As with files, an error from the device leaves the context in use.
    if (!result)
        *directory = {};
    return result;
}

// Partitions.

int FSIpartitiontab(FSIpartitions *partitions)
{
    *partitions = fsi.table;
    return 0;
}

// Only records the size in the table, from which FSIpartitiontab() copies it; the device isn't
// called. A size of 0 stands for the whole partition.
int FSIformat(int partition, std::uint32_t size)
{
    if (!is_present(partition))
        return FSI_NODEVICE;
    FSIpartition &part = fsi.table.parts[partition];
    part.formatSize = size ? size : part.partblocks;
    return 0;
}

// The caller's buffer must hold FSI_MAXPATH bytes. A longer result goes into a block from
// bitfieldMalloc() instead, which the caller has to free, so it must compare the returned pointer
// with its own. Null means an absent partition or no buffer.
char *FSIfullPath(int partition, const char *path, char *buffer)
{
    if (!is_present(partition))
        return nullptr;
    const char *name = fsi.table.parts[partition].name;
    // Room for the slash and the terminator: "disk" and "a/b" need 4 + 1 + 3 + 1 = 9 bytes.
    std::size_t size = std::strlen(name) + 1 + std::strlen(path) + 1;
    if (size > FSI_MAXPATH)
        buffer = static_cast<char *>(bitfieldMalloc(size));
    if (buffer)
        std::snprintf(buffer, size, "%s/%s", name, path);
    return buffer;
}
