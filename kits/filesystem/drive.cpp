#include "kits/filesystem/drive.h"

#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/hooks.h"
#include "kits/filesystem/little_endian.h"

namespace {

// The partition table, in the drive's first sector.
constexpr unsigned first_entry = 446;
constexpr unsigned entry_size = 16;
constexpr unsigned entries = 4;

// Where the fields of an entry begin.
enum partition_field : unsigned {
    partition_active = 0,  // 0x80: a computer may start from it, else 0
    partition_kind = 4,    // 0: the entry isn't used
    partition_first_sector = 8,
    partition_sectors = 12,
};

int control_drive(const fskit_drive *drive, int code)
{
    if (reinterpret_cast<std::uintptr_t>(drive) % 4 != 0 ||
        drive->marker != fskit_drive::good_marker) {
        fskit_error_set(fskit_invalid);
        return -1;
    }
    return drive->control ? drive->control(drive->user_data, code) : 0;
}

}  // namespace

int fskit_partitions(const fskit_drive &drive, fskit_partition *table, int count)
{
    std::uint8_t sector[fskit_sector_size];
    if (drive.read(drive.user_data, 0, 1, sector) != 0 ||
        get16(sector + fskit_signature_place) != fskit_signature)
        return 0;
    int found = 0;
    for (unsigned i = 0; i < entries && found < count; ++i) {
        const std::uint8_t *entry = sector + first_entry + i * entry_size;
        // Without a partition table, these bytes are boot code.
        if (entry[partition_active] != 0x00 && entry[partition_active] != 0x80)
            return 0;
        fskit_partition partition{get32(entry + partition_first_sector),
                                  get32(entry + partition_sectors)};
        if (entry[partition_kind] != 0 && partition.first_sector != 0 && partition.sectors != 0)
            table[found++] = partition;
    }
    return found;
}

int fskit_flush_drive(const fskit_drive *drive)
{
    return control_drive(drive, fskit_drive_flush);
}

int fskit_eject_drive(const fskit_drive *drive)
{
    return control_drive(drive, fskit_drive_eject);
}
