/*
 * Serves a table of files in memory as a read-only device. The driver table at the end hands these
 * functions to the general file layer, which checks handles, mounts and counts before it calls
 * them. An open file is a pointer to its table entry and a position within the data, so reading
 * and seeking move only that pointer and closing has nothing to release.
 */
#include "interpreter/runtime/files/fs_rom.h"

#include <algorithm>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/files/fs.h"

namespace {

std::span<const ROMfile> files;

// The comparison is exact, including case. If a name stands in the table twice, the first entry
// wins.
const ROMfile *ROM_find(const char *name)
{
    for (const ROMfile &file : files) {
        DBGprint(DBGFONTFILES, FS_TRACE_SEARCH, "fs: ROM_find: trying %s, %s\n", name, file.name);
        if (!std::strcmp(file.name, name))
            return &file;
    }
    return nullptr;
}

// Between 0 and the file's length, because the position never leaves the data or its end.
int remaining(const FSfile &file)
{
    return static_cast<int>(file.file->data + file.file->length - file.position);
}

FSerror ROM_mount(FSdevice &device)
{
    device.mounted = true;
    return FS_SUCCESS;
}

FSerror ROM_dismount(FSdevice &device)
{
    device.mounted = false;
    return FS_SUCCESS;
}

FSerror ROM_status(FSdevice &, const char *name, FSstatus &status)
{
    const ROMfile *file = ROM_find(name);
    if (!file)
        return FS_NOTFOUND;
    status.size = file->length;
    return FS_SUCCESS;
}

const char *ROM_getnext(FSdevice &device)
{
    // An empty table ends here at once. The cursor has to be set by ROM_getfirst() before the
    // first call.
    if (device.cursor == files.data() + files.size())
        return nullptr;
    const char *name = device.cursor->name;
    ++device.cursor;
    return name;
}

const char *ROM_getfirst(FSdevice &device)
{
    device.cursor = files.data();
    return ROM_getnext(device);
}

FSerror ROM_open(FSdevice &device, FSfile &file, const char *name, int flags)
{
    // FSopen1() already refuses writing with FS_WRPROT, as the device isn't writable; this covers
    // a direct call.
    if (flags & FS_WRITE)
        return FS_INVALOP;
    const ROMfile *found = ROM_find(name);
    if (!found)
        return FS_NOTFOUND;
    DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "fs: ROM_open: %s on %s\n", name, device.name);
    file.readable = true;
    file.writable = false;
    file.file = found;
    file.position = found->data;
    return FS_SUCCESS;
}

int ROM_read(FSfile &file, void *buffer, int count)
{
    count = std::min(count, remaining(file));
    std::copy_n(file.position, count, static_cast<std::uint8_t *>(buffer));
    file.position += count;
    return count;
}

const std::uint8_t *ROM_locate(FSfile &file, int count)
{
    // All or nothing, unlike ROM_read(), which shortens the count: with 4 bytes left, a request
    // for 5 fails and the position stays.
    if (count > remaining(file)) {
        fsFail(FS_PASTEND);
        return nullptr;
    }
    const std::uint8_t *located = file.position;
    file.position += count;
    return located;
}

int ROM_seek(FSfile &file, int offset, int whence)
{
    // With 64 bits the sum of position and offset can't overflow. In a file of 5 bytes, an offset
    // of -2 from position 5 gives 3.
    std::int64_t length = file.file->length, target = offset;
    switch (whence) {
    case FS_FROMSTART:
        break;
    case FS_FROMPOSITION:
        target += file.position - file.file->data;
        break;
    case FS_FROMEND:
        target += length;
        break;
    default:
        DBGstop();
    }
    // The length itself is allowed and means the end, where reads return 0.
    if (target < 0 || target > length) {
        fsFail(FS_INVALOP);
        return -1;
    }
    file.position = file.file->data + target;
    return static_cast<int>(target);
}

FSerror ROM_close(FSfile &)
{
    return FS_SUCCESS;
}

constexpr FSdriver driver = {
    .name = "rom",
    .mount = ROM_mount,
    .dismount = ROM_dismount,
    .status = ROM_status,
    .getFirst = ROM_getfirst,
    .getNext = ROM_getnext,
    .open = ROM_open,
    .read = ROM_read,
    .locate = ROM_locate,
    .write = nullptr,
    .seek = ROM_seek,
    .close = ROM_close,
};

}  // namespace

void ROMsetFiles(std::span<const ROMfile> new_files)
{
    // Open files and the device's cursor point into the former table, so it must not be replaced
    // while they are in use.
    files = new_files;
}

FSdevice &ROMdevice()
{
    static FSdevice device = {.driver = &driver,
                              .name = "internal ROM",
                              .writable = false,
                              .removable = false,
                              .mounted = false,
                              .id = 0,
                              .cursor = nullptr,
                              .next = nullptr};
    return device;
}
