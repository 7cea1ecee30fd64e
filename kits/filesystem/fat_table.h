// fat_table.h: the lay-out of a FAT volume, and the table that chains its clusters.
//
// Everything that is read from the medium may be damaged: a number that leads out of the volume is
// an error. Results are 0 or more, or a negated fskit_error.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "kits/filesystem/drive.h"

// One sector in memory, which is read when it is needed and written at once.
class fat_sector {
public:
    explicit fat_sector(const fskit_drive &drive) : drive_{drive} {}

    int load(std::uint32_t number);
    // Makes this sector `number`, filled with zeros. The medium has them after store().
    void clear(std::uint32_t number);
    // Writes the sector to its place, or to another one.
    int store() { return store_copy(number_); }
    int store_copy(std::uint32_t number);
    // Invalidates the copy, after the sector was written by another path.
    void forget() { number_ = none; }

    std::uint8_t *at(std::size_t offset) { return bytes_ + offset; }

private:
    static constexpr std::uint32_t none = 0xFFFFFFFF;

    const fskit_drive &drive_;
    std::uint32_t number_ = none;
    std::uint8_t bytes_[fskit_sector_size];
};

// Sector numbers count from the start of the volume.
struct fat_geometry {
    unsigned entry_bits = 0;  // 12, 16 or 32
    std::uint32_t table_start = 0, table_sectors = 0, tables = 0;
    std::uint32_t root_start = 0, root_sectors = 0;  // of a fixed root directory: not with 32 bits
    std::uint32_t root_cluster = 0;                  // with 32 bits
    std::uint32_t data_start = 0, cluster_sectors = 0, clusters = 0;

    std::uint32_t cluster_bytes() const { return cluster_sectors * fskit_sector_size; }
    std::uint32_t sector_of(std::uint32_t cluster) const
    {
        return data_start + (cluster - first_cluster) * cluster_sectors;
    }
    bool holds(std::uint32_t cluster) const
    {
        return cluster >= first_cluster && cluster - first_cluster < clusters;
    }
    // An entry with all its bits set. The upper 4 bits of 32 are reserved.
    std::uint32_t end_mark() const
    {
        return entry_bits == 32 ? 0x0FFFFFFF : (1u << entry_bits) - 1;
    }

    static constexpr std::uint32_t first_cluster = 2;
};

// Where the fields of the boot sector stand. Where a number has two fields, the one of 32 bits
// counts when that of 16 is 0.
enum boot_field : unsigned {
    boot_jump = 0,
    boot_name = 3,
    boot_sector_bytes = 11,
    boot_cluster_sectors = 13,
    boot_reserved = 14,
    boot_tables = 16,
    boot_root_entries = 17,
    boot_sectors_16 = 19,
    boot_medium = 21,
    boot_table_sectors_16 = 22,
    boot_hidden_sectors = 28,
    boot_sectors_32 = 32,
    boot_table_sectors_32 = 36,
    boot_root_cluster = 44,
    boot_info_sector = 48,
    boot_copy_sector = 50,
    boot_extension = 36,     // with tables of 12 and 16 bits
    boot_extension_32 = 64,  // with a table of 32 bits
};

// Parses a boot sector. Returns false when it describes no volume of that many sectors.
bool fat_read_geometry(const std::uint8_t *boot_sector, std::uint32_t sectors,
                       fat_geometry &geometry);

// Writes an empty volume over the whole of the drive's part.
int fat_format(const fskit_drive &drive);

class fat_table {
public:
    explicit fat_table(const fskit_drive &drive) : sector_{drive} {}
    void attach(const fat_geometry &geometry);

    // The cluster that follows in the chain, or 0 at its end.
    int next(std::uint32_t cluster);
    // Takes a free cluster, as a chain of its own, and returns it.
    int allocate();
    int append(std::uint32_t last, std::uint32_t cluster) { return write(last, cluster); }
    // Frees a chain from this cluster on.
    int release(std::uint32_t cluster);
    // Ends the chain at this cluster.
    int end_at(std::uint32_t cluster) { return write(cluster, geometry_.end_mark()); }

    std::uint32_t free_clusters();

private:
    // Returns an entry, and with a `value` changes it.
    int access(std::uint32_t cluster, const std::uint32_t *value);
    int read(std::uint32_t cluster) { return access(cluster, nullptr); }
    int write(std::uint32_t cluster, std::uint32_t value)
    {
        return std::min(access(cluster, &value), 0);
    }
    int store();

    fat_geometry geometry_;
    fat_sector sector_;
    std::uint32_t sector_in_table_ = 0;
    std::uint32_t last_taken_ = 0;  // counts from the first cluster
    std::int64_t free_ = -1;        // not counted yet
};
