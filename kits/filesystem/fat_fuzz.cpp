// However a FAT drive is damaged, every operation terminates and stays within the drive.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "kits/filesystem/fat_table.h"
#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/hooks.h"
#include "kits/filesystem/little_endian.h"

// --- the platform: one thread

tx_semaphore *fskit_semaphore_create(const char *, std::uint32_t)
{
    // Each call hands out the same object, which holds no state: obtaining and releasing do
    // nothing but report success, as a single thread never has to wait.
    static tx_semaphore semaphore;
    return &semaphore;
}
tx_status fskit_semaphore_obtain(tx_semaphore *, std::uint32_t)
{
    return TX_SUCCESS;
}
tx_status fskit_semaphore_release(tx_semaphore *)
{
    return TX_SUCCESS;
}
static int last_error;
void fskit_error_set(int code)
{
    last_error = code;
}
int fskit_error_get()
{
    return last_error;
}
// Noon of 1 January 2025.
void fskit_date_and_time(std::uint16_t *date, std::uint16_t *time)
{
    *date = 0x5A21;
    *time = 0x6000;
}

namespace {

constexpr std::uint32_t sectors = 120;

constexpr std::uint32_t drive_size = sectors * fskit_sector_size;

std::string drive_bytes(drive_size, '\0');

char *find_sectors(std::uint32_t sector, std::uint32_t count)
{
    // An access outside the drive ends the process, which the fuzzer reports as a crash. Where
    // std::size_t has 64 bits, sector 0xFFFFFFFF with a count of 1 can't wrap round to 0 and pass.
    if (std::size_t{sector} + count > sectors)
        std::abort();
    return drive_bytes.data() + sector * fskit_sector_size;
}

int read(void *, std::uint32_t sector, std::uint32_t count, void *buffer)
{
    std::memcpy(buffer, find_sectors(sector, count), count * fskit_sector_size);
    return 0;
}

int write(void *, std::uint32_t sector, std::uint32_t count, const void *data)
{
    std::memcpy(find_sectors(sector, count), data, count * fskit_sector_size);
    return 0;
}

constexpr fskit_drive drive{.name = "d", .sectors = sectors, .read = read, .write = write};
// The intact drive lacks "/d/dir/inner/c" and the name with U+00E4, so operations meet missing
// files too. The last path is the root itself.
constexpr const char *paths[] = {
    "/d/A",         "/d/a long name of a file", "/d/dir",    "/d/dir/b",
    "/d/dir/inner", "/d/dir/inner/c",           "/d/\u00e4", "/d"};
constexpr unsigned path_count = std::size(paths);

const std::string &intact_drive()
{
    // Runs once in the process. It also registers the drive, so it has to come before the first
    // mount in the test; later runs only copy the finished bytes.
    static const std::string made = [] {
        fskit_start_fat();
        fskit_add_fat_volume(drive);
        fskit_format("d");
        fskit_mount("d");
        fskit_mkdir("/d/dir", 0777);
        fskit_mkdir("/d/dir/inner", 0777);
        for (const char *name : {"/d/A", "/d/a long name of a file", "/d/dir/b"}) {
            int file = fskit_open(name, fskit_write_only | fskit_create, 0777);
            fskit_write_file(file, std::string(5000, 'x').data(), 5000);
            fskit_close(file);
        }
        fskit_unmount("d");
        return drive_bytes;
    }();
    return made;
}

// Makes the volume one with entries of 32 bits, with an empty root directory.
void widen_table()
{
    auto *boot = reinterpret_cast<std::uint8_t *>(drive_bytes.data());
    std::uint32_t table_sectors = get16(boot + boot_table_sectors_16);
    std::uint32_t table_start = get16(boot + boot_reserved);
    put16(boot + boot_root_entries, 0);
    put16(boot + boot_table_sectors_16, 0);
    put32(boot + boot_table_sectors_32, table_sectors);
    put32(boot + boot_root_cluster, fat_geometry::first_cluster);
    std::uint8_t *table = boot + fskit_sector_size * table_start;
    // Clears every copy of the table, since entries of the old width mean nothing in the new one.
    // The end mark then goes into the first copy alone, the one fat_table reads.
    std::memset(table, 0, table_sectors * boot[boot_tables] * fskit_sector_size);
    // Ends the root directory's chain.
    put32(table + fat_geometry::first_cluster * sizeof(std::uint32_t), 0x0FFFFFFF);
}

// Damage can make a directory contain itself, so the walk is bounded twice: 50 entries in a
// directory, and depths 0 to 3. Each entry is tried as a directory, and a null result ends that
// branch.
void walk(const std::string &path, int depth)
{
    fskit_directory *directory = fskit_opendir(path.c_str());
    if (!directory)
        return;
    for (int i = 0; i < 50; ++i) {
        const fskit_entry *entry = fskit_readdir(directory);
        if (!entry)
            break;
        std::string inner = path + "/" + entry->name;
        fskit_status status;
        fskit_stat(inner.c_str(), &status);
        if (depth < 3)
            walk(inner, depth + 1);
    }
    fskit_closedir(directory);
}

// Opens, reads and writes a file. The length also decides whether it is then resized or removed.
void work_on(const char *path, int flags, std::int32_t place, std::uint32_t length)
{
    static char buffer[3000];
    int file = fskit_open(path, flags, 0777);
    fskit_seek(file, place, SEEK_SET);
    fskit_read_file(file, buffer, std::min<std::uint32_t>(length, sizeof(buffer)));
    fskit_write_file(file, buffer, std::min<std::uint32_t>(length, sizeof(buffer)));
    // A length of 15 divides by both 3 and 5, so the file is resized and then removed while it is
    // still open.
    if (length % 3 == 0)
        fskit_set_length(file, length);
    if (length % 5 == 0)
        fskit_unlink(path);
    fskit_close(file);
}

}  // namespace

// The input: whether the table gets entries of 32 bits (bit 0 of a byte), the number of changes (a
// byte), the changes to the drive (place and new value, 16 bits each), then the operations to run
// (the kind, a name and a 16-bit number).
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    if (size < 2)
        return 0;
    drive_bytes = intact_drive();
    if (data[0] & 1)
        widen_table();
    // Keeps the changes within the input: with 11 bytes and 200 changes asked for, (11 - 2) / 4
    // allows 2, and the byte left over is too short for an operation.
    std::size_t changes = std::min<std::size_t>(data[1], (size - 2) / 4);
    data += 2;
    size -= 2;
    // The remainder is at most the drive's size less 2, so both bytes of the value land inside the
    // buffer.
    for (; changes > 0; --changes, data += 4, size -= 4)
        put16(reinterpret_cast<std::uint8_t *>(drive_bytes.data()) +
                  get16(data) % (drive_bytes.size() - 1),
              get16(data + 2));

    if (fskit_mount("d") != 0)
        return 0;
    walk("/d", 0);
    for (; size >= 4; data += 4, size -= 4) {
        const char *path = paths[data[1] % path_count];
        std::uint32_t number = get16(data + 2);
        switch (data[0] % 6) {
        case 0:
            fskit_mkdir(path, 0777);
            break;
        case 1:
            fskit_rmdir(path);
            break;
        case 2:
            fskit_unlink(path);
            break;
        case 3:
            fskit_rename(path, paths[number % path_count]);
            break;
        // Kinds 4 and 5. One byte gives both the kind and the flags: 10 is kind 4 with flags 0x0A.
        // Places reach 196605, far behind the end of the files made above.
        default:
            // Any of the flags from fskit_read_write to fskit_truncate.
            work_on(path, data[0] & 0x3E, static_cast<std::int32_t>(number * 3), number);
        }
    }
    walk("/d", 0);
    fskit_volume_info info;
    fskit_volume_statistics("/d", &info);
    // walk() and work_on() close what they open, so no handle is left to hold the volume here.
    if (fskit_unmount("d") != 0)
        std::abort();
    return 0;
}
