// fat_format.cpp: the boot sector: what a volume looks like, and how an empty one is made.
#include <algorithm>
#include <cstring>

#include "kits/filesystem/fat_names.h"
#include "kits/filesystem/fat_table.h"
#include "kits/filesystem/filesystem.h"
#include "kits/filesystem/little_endian.h"

namespace {

// Where the fields of the boot sector's extension stand in it.
enum extension_field : unsigned {
    extension_drive = 0,
    extension_mark = 2,  // 0x29: serial number, label and kind follow
    extension_label = 7,
    extension_kind = 18,
};

// How a volume of a certain size is laid out.
struct layout {
    // The largest volume that uses this row.
    std::uint32_t most_sectors;
    unsigned entry_bits;
    std::uint32_t cluster_sectors;
};
// Sorted by size, as fat_format() takes the first row that is large enough. The last row fits any
// 32-bit number, so the search can't fail. Cluster sizes must be powers of 2, or
// fat_read_geometry() refuses the volume.
constexpr layout layouts[] = {
    {8192, 12, 4},   {65536, 16, 1},    {131072, 16, 2},   {262144, 16, 4},
    {524288, 16, 8}, {1048576, 16, 16}, {67108864, 32, 8}, {0xFFFFFFFF, 32, 64},
};
constexpr std::uint32_t fewest_sectors = 64;
constexpr std::uint32_t tables = 2;
// With 16 records to a sector, these fill 32 sectors.
constexpr std::uint32_t root_entries = 512;
constexpr std::uint32_t reserved_sectors_32 = 32;  // the next two are numbers of such sectors
constexpr std::uint32_t info_sector = 1;
constexpr std::uint32_t copy_sector = 6;  // has a copy of the boot sector
constexpr std::uint8_t fixed_medium = 0xF8;
constexpr std::uint8_t first_fixed_drive = 0x80;

void write_extension(std::uint8_t *extension, const char *kind)
{
    extension[extension_drive] = first_fixed_drive;
    extension[extension_mark] = 0x29;
    // Label and kind are padded with spaces to 11 and 8 bytes, without a terminating zero.
    std::memcpy(extension + extension_label, "NO NAME    ", fat_short_size);
    std::memcpy(extension + extension_kind, kind, 8);
}

// Expects a cleared sector, because fields that aren't written must be 0. That matters for the
// 16-bit sector count and, with 32-bit entries, for the 16-bit table size: fat_read_geometry()
// looks at the 32-bit fields only when those are 0.
void write_boot_sector(std::uint8_t *boot, const fskit_drive &drive, const layout &chosen,
                       std::uint32_t reserved, std::uint32_t table_sectors)
{
    bool is_32 = chosen.entry_bits == 32;
    std::memcpy(boot + boot_jump, "\xEB\xFE\x90", 3);  // to itself: no computer can start from here
    std::memcpy(boot + boot_name, "PRINTER ", 8);
    put16(boot + boot_sector_bytes, fskit_sector_size);
    boot[boot_cluster_sectors] = static_cast<std::uint8_t>(chosen.cluster_sectors);
    put16(boot + boot_reserved, reserved);
    boot[boot_tables] = tables;
    // With 32-bit entries the root is an ordinary chain of clusters, without a fixed size.
    put16(boot + boot_root_entries, is_32 ? 0 : root_entries);
    boot[boot_medium] = fixed_medium;
    put32(boot + boot_hidden_sectors, drive.first_sector);
    put32(boot + boot_sectors_32, drive.sectors);
    if (is_32) {
        put32(boot + boot_table_sectors_32, table_sectors);
        put32(boot + boot_root_cluster, fat_geometry::first_cluster);
        put16(boot + boot_info_sector, info_sector);
        put16(boot + boot_copy_sector, copy_sector);
        write_extension(boot + boot_extension_32, "FAT32   ");
    } else {
        put16(boot + boot_table_sectors_16, table_sectors);
        write_extension(boot + boot_extension, chosen.entry_bits == 12 ? "FAT12   " : "FAT16   ");
    }
    put16(boot + fskit_signature_place, fskit_signature);
}

// Marks the number of free clusters as unknown.
void write_info_sector(std::uint8_t *info)
{
    constexpr std::uint32_t unknown = 0xFFFFFFFF;
    put32(info, 0x41615252);        // "RRaA"
    put32(info + 484, 0x61417272);  // "rrAa"
    put32(info + 488, unknown);     // how many clusters are free
    put32(info + 492, unknown);     // the one that was taken last
    put16(info + fskit_signature_place, fskit_signature);
}

// The first two entries belong to no cluster: one holds the medium's byte, below set bits, the
// other an end mark. With 32 bits, the third ends the chain of the root directory.
void write_first_entries(std::uint8_t *table, unsigned entry_bits)
{
    std::uint32_t end_mark = fat_geometry{.entry_bits = entry_bits}.end_mark();
    // The lowest byte is the medium's, the rest stays set: an end mark of 0xFFF gives 0xFF8.
    std::uint32_t medium = (end_mark & ~0xFFu) | fixed_medium;
    if (entry_bits == 32) {
        put32(table, medium);
        put32(table + 4, end_mark);
        put32(table + 8, end_mark);
    } else {
        // Both entries fit into one word. With 12 bits they take 24, and the zeros above them
        // leave the next entry free.
        put32(table, end_mark << entry_bits | medium);
    }
}

}  // namespace

// Reads and checks a boot sector, for a volume that may take up at most `sectors`. `geometry`
// changes only when the result is true.
bool fat_read_geometry(const std::uint8_t *boot, std::uint32_t sectors, fat_geometry &geometry)
{
    std::uint32_t cluster_sectors = boot[boot_cluster_sectors];
    // A power of 2 has a single bit set, so taking 1 away leaves no bit in common: 8 & 7 is 0, but
    // 6 & 5 is 4.
    bool is_power_of_2 = cluster_sectors != 0 && (cluster_sectors & (cluster_sectors - 1)) == 0;
    std::uint32_t table_sectors = get16(boot + boot_table_sectors_16);
    // The 16-bit field for the table's size is 0 just where the 32-bit one is used, which tells
    // the two forms apart.
    bool is_32 = table_sectors == 0;
    if (is_32)
        table_sectors = get32(boot + boot_table_sectors_32);
    std::uint32_t used = get16(boot + boot_sectors_16);
    if (used == 0)
        used = get32(boot + boot_sectors_32);
    if (get16(boot + fskit_signature_place) != fskit_signature ||
        get16(boot + boot_sector_bytes) != fskit_sector_size || !is_power_of_2 || used > sectors ||
        get16(boot + boot_reserved) == 0 || boot[boot_tables] == 0 || table_sectors == 0)
        return false;

    fat_geometry found;
    found.table_start = get16(boot + boot_reserved);
    found.table_sectors = table_sectors;
    found.tables = boot[boot_tables];
    // In 64 bits, because a damaged boot sector can give a product that doesn't fit 32.
    std::uint64_t root_start = found.table_start + std::uint64_t{table_sectors} * found.tables;
    // Rounded up to whole sectors: 513 entries need 33.
    found.root_sectors =
        (get16(boot + boot_root_entries) + fat_records_per_sector - 1) / fat_records_per_sector;
    // At least one cluster must fit. Past this check the start is below `used`, so the cast to 32
    // bits loses nothing, and the subtraction further down can't wrap.
    if (root_start + found.root_sectors + cluster_sectors > used)
        return false;
    found.root_start = static_cast<std::uint32_t>(root_start);
    found.data_start = found.root_start + found.root_sectors;
    found.cluster_sectors = cluster_sectors;
    // Sectors at the end that don't fill a cluster are left out.
    found.clusters = (used - found.data_start) / cluster_sectors;
    constexpr std::uint32_t most_clusters_12 = 4084;
    constexpr std::uint32_t most_clusters = 0x0FFFFFF5;
    // The boot sector's numbers don't state the width: between 12 and 16 bits the count of
    // clusters decides, so 4084 means 12 and 4085 means 16.
    found.entry_bits = is_32 ? 32 : found.clusters <= most_clusters_12 ? 12 : 16;
    found.root_cluster = is_32 ? get32(boot + boot_root_cluster) : 0;
    std::uint64_t table_bits = std::uint64_t{table_sectors} * fskit_sector_size * 8;
    // The table must have an entry for each cluster and for the two numbers before the first: 4084
    // clusters of 12 bits need 49056 bits, or 12 sectors. The root must exist too, as a valid
    // cluster or as fixed sectors.
    if (found.clusters > most_clusters ||
        (std::uint64_t{found.clusters} + fat_geometry::first_cluster) * found.entry_bits >
            table_bits ||
        (is_32 ? !found.holds(found.root_cluster) : found.root_sectors == 0))
        return false;
    geometry = found;
    return true;
}

int fat_format(const fskit_drive &drive)
{
    if (drive.sectors < fewest_sectors)
        return -fskit_no_space;
    const layout &chosen = *std::ranges::find_if(
        layouts, [&](const layout &candidate) { return drive.sectors <= candidate.most_sectors; });
    bool is_32 = chosen.entry_bits == 32;
    std::uint32_t reserved = is_32 ? reserved_sectors_32 : 1;
    // Counts the whole volume as clusters, though the tables take part of it, so the tables come
    // out slightly too long but never too short. For 65536 sectors, 65538 entries of 16 bits need
    // 257 sectors.
    std::uint64_t clusters = drive.sectors / chosen.cluster_sectors + fat_geometry::first_cluster;
    constexpr std::uint32_t sector_bits = fskit_sector_size * 8;
    auto table_sectors =
        static_cast<std::uint32_t>((clusters * chosen.entry_bits + sector_bits - 1) / sector_bits);
    // In that example the root starts at sector 1 + 2 * 257 = 515.
    std::uint32_t root_start = reserved + tables * table_sectors;
    // With 32-bit entries the root's first cluster comes right behind the tables, so clearing it
    // here makes an empty directory.
    std::uint32_t root_sectors =
        is_32 ? chosen.cluster_sectors : root_entries / fat_records_per_sector;

    // The boot sector comes last: without it there is no volume.
    fat_sector sector{drive};
    // Clears the reserved sectors, both tables and the root, so that all clusters begin as free
    // and the root without entries. The data area keeps its old contents.
    for (std::uint32_t number = 1; number < root_start + root_sectors; ++number) {
        sector.clear(number);
        // The first sector of each of the two tables.
        if (number == reserved || number == reserved + table_sectors)
            write_first_entries(sector.at(0), chosen.entry_bits);
        if (is_32 && number == info_sector)
            write_info_sector(sector.at(0));
        if (is_32 && number == copy_sector)
            write_boot_sector(sector.at(0), drive, chosen, reserved, table_sectors);
        if (int error = sector.store(); error < 0)
            return error;
    }
    sector.clear(0);
    write_boot_sector(sector.at(0), drive, chosen, reserved, table_sectors);
    return sector.store();
}
