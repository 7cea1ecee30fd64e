// fs.h: the small file system from which the interpreter reads its resident fonts.
//
// Devices are named by an id and served by a driver; files by handles from 1, 0 meaning none. The
// one device of the printer is the read-only volume of built-in files (fs_rom.h). This is not the
// firmware's own file system.
#pragma once

#include <array>
#include <cstdint>

struct ROMfile;
struct FSdevice;

enum FSerror : std::uint8_t {
    FS_SUCCESS,
    FS_BADDEV,
    FS_NOMEDIA,
    FS_NOMOUNT,
    FS_MOUNTED,
    FS_NOFILES,
    FS_INVALOP,
    FS_WRPROT,
    FS_BADNAME,
    FS_NOTFOUND,
    FS_BADHANDLE,
    FS_XSHANDLE,  // all handles are in use
    FS_DEVERROR,
    FS_DEVFULL,
    FS_NOMEMORY,
    FS_NAMESIZE,
    FS_NAMEEXIST,
    FS_PASTEND = 255  // fsLocate of more than the file still has
};

enum FSopenFlags : int { FS_READ = 1, FS_WRITE = 2 };
enum FSwhence : int { FS_FROMSTART, FS_FROMPOSITION, FS_FROMEND };

constexpr int FSmaxName = 127;
constexpr int FShandles = 27;

// One open file.
struct FSfile {
    bool open, readable, writable;
    FSdevice *device;
    const std::uint8_t *position;  // the next byte
    const ROMfile *file;
    char name[FSmaxName + 1];
};

struct FSstatus {
    std::uint8_t device;
    std::uint32_t size;
    char name[FSmaxName + 1];
};

// What a driver does for its devices; without `write` they can't be written. What gives a count, a
// position or a pointer answers a failure with -1 or null, after fsFail().
struct FSdriver {
    const char *name;
    FSerror (*mount)(FSdevice &device);
    FSerror (*dismount)(FSdevice &device);
    FSerror (*status)(FSdevice &device, const char *name, FSstatus &status);  // fills in the size
    const char *(*getFirst)(FSdevice &device);  // names, null after the last
    const char *(*getNext)(FSdevice &device);
    FSerror (*open)(FSdevice &device, FSfile &file, const char *name, int flags);
    int (*read)(FSfile &file, void *buffer, int count);
    const std::uint8_t *(*locate)(FSfile &file, int count);
    int (*write)(FSfile &file, const void *buffer, int count);
    int (*seek)(FSfile &file, int offset, int whence);
    FSerror (*close)(FSfile &file);
};

struct FSdevice {
    const FSdriver *driver;
    const char *name;
    bool writable, removable;
    bool mounted;
    std::uint8_t id;
    const ROMfile *cursor;  // the next file that getNext() names
    FSdevice *next;         // in the order of installation
};

// Levels of DBGFONTFILES.
constexpr std::uint32_t FS_TRACE_DEVICES = 0x40;
constexpr std::uint32_t FS_TRACE_HANDLES = 0x80;
constexpr std::uint32_t FS_TRACE_OPEN = 0x100;
constexpr std::uint32_t FS_TRACE_SEARCH = 0x200;

// Installs the devices and mounts them. Returns 0, or 1 after saying what failed.
int FSProlog();
void FSEpilog();

FSerror FSInstallDevice(FSdevice *device, std::uint8_t id);
FSerror FSmount(int device);
FSerror FSdismount(int device);
FSerror FSmountalldevs(int handles);  // makes room for so many open files first
FSerror FSdismountalldevs();          // forgets the open files and the devices

// Open a file, with FSopenFlags: on the first device that has it, on one device, or on the first of
// those whose ids are the bytes of a text. Return its handle, or 0 with fsLastError set. For
// writing, FSopenf() passes over devices that can't be written, and sets no error when that leaves
// none.
int FSopenf(const char *name, int flags);
int FSopen1(int device, const char *name, int flags);
int FSopen(const char *devices, const char *name, int flags);
FSerror FSclose(int handle);

// Return the count of bytes moved, which is 0 at the file's end, or the new position. -1 with
// fsLastError set when it can't be done.
int fsRead(int handle, void *buffer, int count);
int fsWrite(int handle, const void *buffer, int count);
int fsSeek(int handle, int offset, int whence);  // with an FSwhence

// Like fsRead(), but returns the file's next `count` bytes where they lie; they stay valid while
// the file system is up. Null with fsLastError set when they can't be had.
const std::uint8_t *fsLocate(int handle, int count);

FSerror fsStatus(int device, const char *name, FSstatus &status);
FSerror FSstatusFile(int handle, FSstatus &status);

// Finds the files whose names match a pattern, one a call, on the devices whose ids are the bytes
// of a text; FS_NOTFOUND after the last. `search` is kept between the calls.
struct FSsearch {
    std::array<std::uint8_t, 20> devices;
    int deviceCount, deviceIndex;
    int namesTaken;  // of the device being searched, whether they matched or not
    char pattern[FSmaxName + 1];
};
FSerror fsFindFirst(const char *devices, const char *pattern, FSstatus &status, FSsearch &search);
FSerror fsFindNext(FSstatus &status, FSsearch &search);

// Whether the name matches a pattern such as "*.bmf": "*" stands for the rest of the name before
// the dot, or of the extension. A pattern with neither "*" nor a dot matches nothing.
bool fsNameMatch(const char *pattern, const char *name);

struct FSdeviceInfo {
    bool mounted, removable;
    const FSdevice *device;
};
FSerror fsDeviceInfo(int device, FSdeviceInfo &info);

// The error of the last operation that had no other way to tell it.
FSerror fsLastError();
void fsFail(FSerror error);
const char *fsErrorName(int error);  // FS_PASTEND has no name, and stops the interpreter
