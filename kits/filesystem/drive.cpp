#include "kits/filesystem/drive.h"

#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/hooks.h"
#include "kits/filesystem/little_endian.h"

namespace {

constexpr unsigned first_entry = 446;
constexpr unsigned entry_size = 16;
constexpr unsigned entries = 4;
constexpr unsigned signature_place = 510;
constexpr std::uint32_t signature = 0xAA55;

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
    if (drive.transfer(drive.user_data, false, 0, 1, sector) != 0 ||
        get16(sector + signature_place) != signature)
        return 0;
    int found = 0;
    for (unsigned i = 0; i < entries && found < count; ++i) {
        const std::uint8_t *entry = sector + first_entry + i * entry_size;
        // Without a partition table, these bytes are boot code.
        if (entry[0] != 0x00 && entry[0] != 0x80)
            return 0;
        fskit_partition partition{get32(entry + 8), get32(entry + 12)};
        if (entry[4] != 0 && partition.first_sector != 0 && partition.sectors != 0)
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
