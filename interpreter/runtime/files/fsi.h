// fsi.h: files by path, for the PJL file commands, the "fs" channel and the channel echo.
//
// A path begins with an alias that names a partition; the partition's device type does the work.
// Results are 0 or more for success and negative FSIerror numbers for failure. The printer has no
// partition, so every path fails with FSI_NODEVICE until a host installs one.
#pragma once

#include <array>
#include <cstdint>

enum FSIerror : int {
    FSI_NOTFOUND = -2,
    FSI_BADHANDLE = -9,
    FSI_NOMEMORY = -12,
    FSI_NOCONTEXT = -16,
    FSI_EXISTS = -17,
    FSI_CROSSDEVICE = -18,
    FSI_NODEVICE = -19,
    FSI_NOHANDLE = -24,
    FSI_DISKFULL = -28,
    FSI_BADCONTEXT = -203
};

enum FSIwhence : int { FSI_FROMSTART, FSI_FROMPOSITION, FSI_FROMEND };

// How FSIopen() is asked for a file. What the single bits mean is known to device types alone.
enum FSIflags : int { FSI_READ = 0, FSI_APPEND = 6, FSI_CREATE = 10, FSI_DOWNLOAD = 41 };

// The mode of what is created.
constexpr int FSI_FILEMODE = 6, FSI_DIRECTORYMODE = 7;

constexpr int FSI_MAXPARTS = 8;
constexpr int FSI_MAXPATH = 200;  // of the buffer for FSIfullPath()

struct FSIstat {
    std::uint32_t size;
};

struct FSIentry {
    char name[256];
    std::uint32_t size;
};

// What a device type does; paths are those of the device, without the alias. `deviceHandle` is the
// type's own handle of a file that it opened, `context` the number that FSI gives to a listing.
struct FSIdeviceOps {
    int (*makeDirectory)(int partition, const char *path, int mode);
    int (*open)(int partition, const char *path, int mode, int flags, int *deviceHandle);
    int (*close)(int deviceHandle);
    int (*remove)(int partition, const char *path, int argument);
    int (*rename)(int partition, const char *path, const char *newPath, int argument);
    int (*seek)(int deviceHandle, int offset, int whence);
    int (*read)(int deviceHandle, void *buffer, int count);
    int (*write)(int deviceHandle, const void *buffer, int count);
    int (*stat)(int deviceHandle, FSIstat *status);
    int (*openDirectory)(int context, int partition, const char *path);
    int (*readDirectory)(int context, FSIentry *entry);  // 1 for an entry, 0 at the end
    int (*closeDirectory)(int context);
};

struct FSIpartition {
    std::uint32_t partblocks;  // its size in blocks; 0: absent
    std::uint8_t devType;      // not used: the partition's `ops` do the work
    std::uint32_t formatSize;  // blocks, as FSIformat() notes them
    const char *name;
};

struct FSIpartitions {
    int count;
    std::array<FSIpartition, FSI_MAXPARTS> parts;
};

int FSIprologue();
int FSIepilogue();

// Adds a partition, whose device type works by `ops`; they aren't copied. To be called after
// FSIprologue(), and before PJLFSProlog(), which gives the partitions their aliases.
void FSIinstallPartition(const FSIpartition &partition, const FSIdeviceOps &ops);

int FSIalias(const char *alias, int partition);
int FSIunalias(const char *alias);
// The partition that a path names, and the rest of the path.
int fsiParsePath(const char *path, int *partition, const char **devicePath);

int FSIopen(const char *path, int mode, int flags);
int FSIclose(int handle);
int FSIread(int handle, void *buffer, int count);
int FSIwrite(int handle, const void *buffer, int count);
int FSIseek(int handle, int offset, int whence);
int FSIfstat(int handle, FSIstat *status);

// `argument` is handed to the device type as it is.
int FSIdelete(const char *path, int argument);
int FSImkdir(const char *path, int mode);
int FSIrename(const char *path, const char *newPath, int argument);

// List a directory. FSIopendir() returns the context for the others. FSIreaddir() returns 1 with an
// entry; any other result has ended the listing. FSIclosedir() ends it earlier.
int FSIopendir(const char *path);
int FSIreaddir(int context, FSIentry *entry);
int FSIclosedir(int context);

int FSIpartitiontab(FSIpartitions *partitions);

// Notes the size in the partition table (0: the whole partition), and erases nothing.
int FSIformat(int partition, std::uint32_t size);

// The partition's name, "/" and the path, in the buffer of FSI_MAXPATH bytes or, when that is too
// small, in a block of its own that the caller frees. Null without memory or without the partition.
char *FSIfullPath(int partition, const char *path, char *buffer);
