// drive.h: what a FAT volume needs to know of its drive.
#pragma once

#include <cstdint>

constexpr std::uint32_t fskit_sector_size = 512;

// What ends the first sector of a drive with partitions, and of a volume.
constexpr unsigned fskit_signature_place = 510;
constexpr std::uint32_t fskit_signature = 0xAA55;

// What a driver is asked for or told through `control`.
enum fskit_drive_code : int {
    fskit_drive_flush = 5,
    fskit_drive_eject = 10,
    // A directory was made, or an entry removed, renamed or given other permissions. New files
    // aren't announced.
    fskit_directory_changed = 69,
};

struct fskit_drive {
    static constexpr std::uint32_t good_marker = 0x43218765;

    std::uint32_t marker = good_marker;  // by which flush and eject know a valid record
    const char *name = nullptr;          // of the volume
    std::uint32_t first_sector = 0;      // where the volume lies on the drive
    std::uint32_t sectors = 0;           // of the volume
    void *user_data = nullptr;
    // Transfer whole sectors, which count from the start of the drive; 0 when that worked.
    int (*read)(void *user_data, std::uint32_t sector, std::uint32_t count, void *buffer) = nullptr;
    int (*write)(void *user_data, std::uint32_t sector, std::uint32_t count,
                 const void *data) = nullptr;
    // Gets an fskit_drive_code. May be null.
    int (*control)(void *user_data, int code) = nullptr;
};

struct fskit_partition {
    std::uint32_t first_sector;
    std::uint32_t sectors;
};
// Fills the table with the drive's partitions, at most `count` of them. Returns how many it filled:
// 0 when the drive isn't divided, or can't be read.
int fskit_partitions(const fskit_drive &drive, fskit_partition *table, int count);

// Flush the driver's buffers, and release the medium. Return what `control` answers, 0 without one,
// or -1 for an invalid record.
int fskit_flush_drive(const fskit_drive *drive);
int fskit_eject_drive(const fskit_drive *drive);
