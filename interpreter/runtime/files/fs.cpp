/*
 * Routes file operations to the drivers of the installed devices and keeps the table of open
 * files. FSProlog() installs the ROM device, then allocates the table and mounts, so the block
 * allocator must be up before it. An open picks a free table entry, lets the driver fill it in and
 * only then marks it open; later calls turn the handle back into that entry. Failures that a
 * return value can't name go into one shared error, which a successful open or read doesn't clear.
 */
#include "interpreter/runtime/files/fs.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/files/fs_rom.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

struct {
    FSdevice *devices;  // in the order of installation
    FSfile *files;      // handle n is entry n - 1
    int file_count;
    FSerror error;
} fs;

// Null when no installed device has the id. FSInstallDevice() asserts that ids are unique, so the
// first match is the only one.
FSdevice *device_of(int id)
{
    FSdevice *device = fs.devices;
    while (device && device->id != id)
        device = device->next;
    return device;
}

// The open file of a handle on a mounted device, or null after fsFail().
FSfile *file_of(int handle)
{
    // The range is tested first, so that the table isn't indexed out of bounds: with 27 entries,
    // handles 1 to 27 lead to entries 0 to 26.
    if (handle < 1 || handle > fs.file_count || !fs.files[handle - 1].open) {
        fsFail(FS_BADHANDLE);
        return nullptr;
    }
    FSfile &file = fs.files[handle - 1];
    // Dismounting a device doesn't touch its open entries, so the mount is checked again on each
    // use.
    if (!file.device->mounted) {
        fsFail(FS_NOMOUNT);
        return nullptr;
    }
    return &file;
}

FSerror not_mounted(const FSdevice &device)
{
    return device.removable ? FS_NOMEDIA : FS_NOMOUNT;
}

// The name buffers have one byte more than FSmaxName for the terminator: 127 characters fit, 128
// don't. This has to pass before a name is copied into such a buffer.
bool fits(const char *name)
{
    return std::strlen(name) <= FSmaxName;
}

// The first check that fails gives the error. The entry isn't marked open here, so after a failure
// it is still free, even if the name was already written into it.
FSerror open_on(FSdevice &device, FSfile &file, const char *name, int flags)
{
    if (!device.mounted)
        return not_mounted(device);
    if ((flags & FS_WRITE) && !device.writable)
        return FS_WRPROT;
    if (!fits(name))
        return FS_NAMESIZE;
    // Why names that begin with a question mark aren't traced isn't known.
    if (name[0] != '?')
        DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "FSopen1 %s on %s\n", name, device.name);
    std::strcpy(file.name, name);
    file.writable = flags & FS_WRITE;
    return device.driver->open(device, file, name, flags);
}

}  // namespace

int FSProlog()
{
    fs = {};
    DBGprint(DBGSYSTEM, DBGSYSTEM_STEPS, "FSProlog: installing FS Devices\n");
    if (FSInstallDevice(&ROMdevice(), ROM_DEVICE_ID)) {
        BIOSprintf("FSProlog: cannot install device ROM\n");
        return 1;
    }
    if (FSerror error = FSmountalldevs(FShandles)) {
        BIOSprintf("FSProlog: FSmountalldevs error %d\n", error);
        return 1;
    }
    return 0;
}

void FSEpilog()
{
    if (FSerror error = FSdismountalldevs())
        BIOSprintf("FSEpilog: FSdismountalldevs error %d\n", error);
}

// Devices.

FSerror FSInstallDevice(FSdevice *device, std::uint8_t id)
{
    DBGassert(device && device->driver);
    // `end` points at the link to be filled, so an empty list needs no case of its own. Linking a
    // device twice would close the list into a ring, which the assertion on the way prevents.
    FSdevice **end = &fs.devices;
    for (; *end; end = &(*end)->next)
        DBGassert(*end != device && (*end)->id != id);
    // The device object can outlive a run, as the static one of the ROM does, so what an earlier
    // run left in it is reset.
    device->mounted = false;
    device->id = id;
    device->next = nullptr;
    *end = device;
    return FS_SUCCESS;
}

FSerror FSmount(int id)
{
    FSdevice *device = device_of(id);
    if (!device)
        return FS_BADDEV;
    if (device->mounted) {
        DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSmount %s already mounted\n", device->name);
        return FS_MOUNTED;
    }
    DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSmount %s %d\n", device->name, id);
    // Setting `mounted` is left to the driver.
    return device->driver->mount(*device);
}

FSerror FSdismount(int id)
{
    FSdevice *device = device_of(id);
    if (!device)
        return FS_BADDEV;
    DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSdismount %s\n", device->name);
    return device->driver->dismount(*device);
}

FSerror FSmountalldevs(int count)
{
    std::size_t size = count * sizeof(FSfile);
    DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSmountalldevs: %d handles (%d bytes)\n", count,
             static_cast<int>(size));
    fs.files = static_cast<FSfile *>(bitfieldMalloc(size));
    if (!fs.files) {
        BIOSprintf("FSmountalldevs: cannot allocate FCB for %d handles\n", count);
        return FS_NOMEMORY;
    }
    // Clears the entries, whatever the block held before, so that FSopen1() finds them free.
    std::uninitialized_value_construct_n(fs.files, count);
    fs.file_count = count;
    for (FSdevice *device = fs.devices; device; device = device->next) {
        DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSmountalldevs: %s \n", device->name);
        FSerror error = FSmount(device->id);
        // A device without a medium or without files doesn't keep the rest from being mounted.
        // Another error ends the loop, and the devices after it aren't tried.
        if (error && error != FS_NOMEDIA && error != FS_NOFILES) {
            BIOSprintf("FSmountalldevs: mount %s failed because of error %s\n", device->name,
                       fsErrorName(error));
            return error;
        }
    }
    return FS_SUCCESS;
}

FSerror FSdismountalldevs()
{
    for (FSdevice *device = fs.devices; device; device = device->next) {
        DBGprint(DBGFONTFILES, FS_TRACE_DEVICES, "FSdismountalldevs: device %s\n", device->name);
        // The result is dropped, so that one failing device doesn't keep the others from being
        // dismounted.
        FSdismount(device->id);
    }
    bitfieldFree(fs.files);
    // The device list goes too, so devices must be installed again before the next mount.
    fs = {};
    return FS_SUCCESS;
}

FSerror fsDeviceInfo(int id, FSdeviceInfo &info)
{
    const FSdevice *device = device_of(id);
    if (!device)
        return FS_BADDEV;
    info = {device->mounted, device->removable, device};
    return FS_SUCCESS;
}

// Opening and closing.

int FSopenf(const char *name, int flags)
{
    DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "FSopenf %s\n", name);
    for (FSdevice *device = fs.devices; device; device = device->next) {
        if ((flags & FS_WRITE) && !device->writable)
            continue;
        DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "FSopenf %s on %s\n", name, device->name);
        if (int handle = FSopen1(device->id, name, flags)) {
            DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "FSopenf %s on %s = %d \n", name, device->name,
                     handle);
            return handle;
        }
    }
    return 0;
}

// The entry is chosen before the device is looked up, so a full table gives FS_XSHANDLE even for
// an unknown id.
int FSopen1(int id, const char *name, int flags)
{
    DBGassert(name);
    FSfile *end = fs.files + fs.file_count;
    FSfile *file = std::find_if(fs.files, end, [](const FSfile &file) { return !file.open; });
    if (file == end) {
        fsFail(FS_XSHANDLE);
        return 0;
    }
    FSdevice *device = device_of(id);
    FSerror error = device ? open_on(*device, *file, name, flags) : FS_BADDEV;
    if (error) {
        fsFail(error);
        return 0;
    }
    // Only a successful open claims the entry. Entry 0 becomes handle 1, which leaves 0 free to
    // mean failure.
    file->open = true;
    file->device = device;
    return static_cast<int>(file - fs.files) + 1;
}

int FSopen(const char *ids, const char *name, int flags)
{
    DBGprint(DBGFONTFILES, FS_TRACE_HANDLES, "FSopen %s\n", name);
    if (!*ids) {
        DBGwarn(DBGFONTFILES, "FSopen %s - no devices mounted\n", name);
        fsFail(FS_BADDEV);
    }
    for (; *ids; ++ids) {
        // The cast keeps ids from 128 up positive where char is signed; without it the byte 200
        // would be looked up as -56.
        FSdevice *device = device_of(static_cast<std::uint8_t>(*ids));
        DBGassert(device);
        if (!device->mounted) {
            fsFail(not_mounted(*device));
        } else if (int handle = FSopen1(device->id, name, flags)) {
            DBGprint(DBGFONTFILES, FS_TRACE_OPEN, "FSopen %s on %s\n", name, device->name);
            return handle;
        }
    }
    return 0;
}

FSerror FSclose(int handle)
{
    // When this gives null, it has just set fs.error, so the error returned below belongs to this
    // call.
    FSfile *file = file_of(handle);
    if (!file)
        return fs.error;
    DBGprint(DBGFONTFILES, FS_TRACE_HANDLES, "FSclose %s=%d\n", file->name, handle);
    // The entry is cleared even when the driver reports an error, so the handle is gone either
    // way.
    FSerror error = file->device->driver->close(*file);
    *file = {};
    return error;
}

// Files.

int fsRead(int handle, void *buffer, int count)
{
    FSfile *file = file_of(handle);
    if (!file)
        return -1;
    // Drivers rely on a positive count: a negative one would move the position of a ROM file
    // backwards.
    if (!file->readable || count <= 0) {
        fsFail(FS_INVALOP);
        return -1;
    }
    return file->device->driver->read(*file, buffer, count);
}

int fsWrite(int handle, const void *buffer, int count)
{
    FSfile *file = file_of(handle);
    if (!file)
        return -1;
    auto write = file->device->driver->write;
    if (!file->writable || count < 0 || !write) {
        // A file not open for writing gives FS_WRPROT whatever the count; a negative count or a
        // driver without `write` gives FS_INVALOP.
        fsFail(file->writable ? FS_INVALOP : FS_WRPROT);
        return -1;
    }
    // Writing nothing succeeds without the driver, whereas fsRead() refuses a count of 0.
    return count ? write(*file, buffer, count) : 0;
}

int fsSeek(int handle, int offset, int whence)
{
    FSfile *file = file_of(handle);
    return file ? file->device->driver->seek(*file, offset, whence) : -1;
}

const std::uint8_t *fsLocate(int handle, int count)
{
    FSfile *file = file_of(handle);
    if (!file)
        return nullptr;
    if (!file->readable || count <= 0) {
        fsFail(FS_INVALOP);
        return nullptr;
    }
    return file->device->driver->locate(*file, count);
}

FSerror fsStatus(int id, const char *name, FSstatus &status)
{
    FSdevice *device = device_of(id);
    if (!device)
        return FS_BADDEV;
    if (!device->mounted)
        return FS_NOMOUNT;
    if (!fits(name))
        return FS_NAMESIZE;
    // Device and name are filled in even when the driver fails, so only the returned error tells
    // whether the size holds.
    FSerror error = device->driver->status(*device, name, status);
    status.device = device->id;
    std::strcpy(status.name, name);
    return error;
}

FSerror FSstatusFile(int handle, FSstatus &status)
{
    FSfile *file = file_of(handle);
    if (!file)
        return fs.error;
    DBGprint(DBGFONTFILES, FS_TRACE_HANDLES, "FSstatusFile %s\n", file->name);
    return fsStatus(file->device->id, file->name, status);
}

// Searching.

bool fsNameMatch(const char *pattern, const char *name)
{
    // Turns true once the match has passed the name's dot. With "*.bmf" on "l16.bmf" the star
    // skips "l16" and the dot, the pattern's own dot is then passed over, and "bmf" is compared
    // letter by letter.
    bool in_extension = false;
    for (; *pattern; ++pattern) {
        if (*pattern == '.') {
            if (in_extension)
                continue;
            // The end of the name counts as its dot, so "l16." also matches the name "l16".
            if (*name && *name != '.')
                return false;
            if (*name == '.')
                ++name;
            in_extension = true;
        } else if (*pattern == '*') {
            if (in_extension)
                return true;
            name += std::strcspn(name, ".");
            if (*name == '.')
                ++name;
            in_extension = true;
        } else {
            if (*name == '.' || *pattern != *name)
                return false;
            ++name;
        }
    }
    // Characters left over in the name spoil the match: "*" alone fails on "l16.bmf", where "bmf"
    // remains.
    return in_extension && !*name;
}

FSerror fsFindFirst(const char *ids, const char *pattern, FSstatus &status, FSsearch &search)
{
    if (!fits(pattern))
        return FS_NAMESIZE;
    search = {};
    std::strcpy(search.pattern, pattern);
    // Ids beyond the room in `devices`, which is 20, are left out of the search.
    search.deviceCount = static_cast<int>(std::min(std::strlen(ids), search.devices.size()));
    std::copy_n(ids, search.deviceCount, search.devices.begin());
    return fsFindNext(status, search);
}

FSerror fsFindNext(FSstatus &status, FSsearch &search)
{
    for (; search.deviceIndex < search.deviceCount; ++search.deviceIndex, search.namesTaken = 0) {
        // An id that isn't installed ends the search with an error, while an unmounted device is
        // passed over.
        FSdevice *device = device_of(search.devices[search.deviceIndex]);
        if (!device)
            return FS_BADDEV;
        if (!device->mounted)
            continue;
        // The driver has one cursor for the whole device, which other searches move too. So each
        // call lists the names from the start and skips those taken before: after a match on the
        // third name, testing resumes at the fourth.
        int seen = 0;
        for (const char *name = device->driver->getFirst(*device); name;
             name = device->driver->getNext(*device)) {
            ++seen;
            if (seen <= search.namesTaken || !fsNameMatch(search.pattern, name))
                continue;
            search.namesTaken = seen;
            return fsStatus(device->id, name, status);
        }
    }
    return FS_NOTFOUND;
}

// Errors.

FSerror fsLastError()
{
    return fs.error;
}

void fsFail(FSerror error)
{
    fs.error = error;
}

const char *fsErrorName(int error)
{
    // Indexed by the error's value, so the names must keep the order of FSerror, here 0 to 16.
    static constexpr const char *names[] = {
        "FS_SUCCESS",  "FS_BADDEV",  "FS_NOMEDIA",  "FS_NOMOUNT",  "FS_MOUNTED",   "FS_NOFILES",
        "FS_INVALOP",  "FS_WRPROT",  "FS_BADNAME",  "FS_NOTFOUND", "FS_BADHANDLE", "FS_XSHANDLE",
        "FS_DEVERROR", "FS_DEVFULL", "FS_NOMEMORY", "FS_NAMESIZE", "FS_NAMEEXIST"};
    if (error < 0 || error >= static_cast<int>(std::size(names)))
        DBGstop();
    return names[error];
}
