/*
 * Buffers single sectors and keeps the cluster chains of a FAT volume on top of that. Each look at
 * an entry and each change goes through access(), which reads the first copy of the table and
 * writes to all of them. attach() has to come first, as it supplies the geometry and drops what
 * was remembered of another volume. The number of free clusters is counted on demand, and from
 * then on allocate() and release() keep it up.
 */
#include "kits/filesystem/fat_table.h"

#include <cstring>

#include "kits/filesystem/filesystem.h"

// --- sectors

int fat_sector::load(std::uint32_t number)
{
    if (number == number_)
        return 0;
    // A failed read may leave the buffer half overwritten, so it belongs to no sector until the
    // read succeeds.
    number_ = none;
    if (number >= drive_.sectors ||
        drive_.read(drive_.user_data, drive_.first_sector + number, 1, bytes_) != 0)
        return -fskit_io_error;
    number_ = number;
    return 0;
}

void fat_sector::clear(std::uint32_t number)
{
    number_ = number;
    std::memset(bytes_, 0, sizeof(bytes_));
}

int fat_sector::store_copy(std::uint32_t number)
{
    // The buffer keeps its number on success, so fat_table::store() can write it to each copy
    // while it still counts as a sector of the first.
    if (number < drive_.sectors &&
        drive_.write(drive_.user_data, drive_.first_sector + number, 1, bytes_) == 0)
        return 0;
    number_ = none;  // what the medium holds now is unknown
    return -fskit_io_error;
}

// --- the table

void fat_table::attach(const fat_geometry &geometry)
{
    geometry_ = geometry;
    sector_.forget();
    last_taken_ = 0;
    free_ = -1;
}

// Goes byte by byte, since an entry of 12 bits may begin in one sector and end in the next.
int fat_table::access(std::uint32_t cluster, const std::uint32_t *value)
{
    // With 12 bits, cluster 5 begins at bit 60: byte 7 with a shift of 4, and the loop covers
    // bytes 7 and 8. The product needs 64 bits, as 32-bit entries pass 32 bits from cluster
    // 0x8000000 on.
    std::uint64_t bit = std::uint64_t{cluster} * geometry_.entry_bits;
    unsigned shift = bit % 8;
    std::uint32_t mask = geometry_.end_mark();
    std::uint32_t found = 0;
    for (unsigned i = 0; i * 8 < shift + geometry_.entry_bits; ++i) {
        auto offset = static_cast<std::uint32_t>(bit / 8 + i);
        sector_in_table_ = offset / fskit_sector_size;
        if (int error = sector_.load(geometry_.table_start + sector_in_table_); error < 0)
            return error;
        std::uint8_t &byte = *sector_.at(offset % fskit_sector_size);
        found |= std::uint32_t{byte} << (i * 8);
        if (!value)
            continue;
        // Only bits under the mask change. The rest belong to the neighbouring entry of 12 bits,
        // or are the reserved upper 4 of 32.
        std::uint32_t changed = (found & ~(mask << shift)) | (*value & mask) << shift;
        byte = static_cast<std::uint8_t>(changed >> (i * 8));
        bool is_last = (i + 1) * 8 >= shift + geometry_.entry_bits;
        // Loading the next sector would discard the changed byte, so a sector is stored before the
        // entry crosses into another.
        if (is_last || (offset + 1) % fskit_sector_size == 0) {
            if (int error = store(); error < 0)
                return error;
        }
    }
    return static_cast<int>(found >> shift & mask);
}

// Writes the sector to every copy of the table.
int fat_table::store()
{
    for (std::uint32_t copy = 0; copy < geometry_.tables; ++copy) {
        int error = sector_.store_copy(geometry_.table_start + copy * geometry_.table_sectors +
                                       sector_in_table_);
        if (error < 0)
            return error;
    }
    return 0;
}

int fat_table::next(std::uint32_t cluster)
{
    int entry = read(cluster);
    if (entry < 0 || geometry_.holds(static_cast<std::uint32_t>(entry)))
        return entry;
    constexpr std::uint32_t end_marks = 8;  // the highest values, which all end a chain
    // With 12 bits, 0xFF8 to 0xFFF end the chain. Anything else outside the volume, such as 0, 1
    // or 0xFF7, is an error.
    return static_cast<std::uint32_t>(entry) > geometry_.end_mark() - end_marks ? 0
                                                                                : -fskit_io_error;
}

int fat_table::allocate()
{
    // Goes on behind the cluster taken last and wraps round, so each cluster is tried once at
    // most. A count of 0 skips the search; -1 means uncounted and doesn't.
    for (std::uint32_t tried = 0; tried < geometry_.clusters && free_ != 0; ++tried) {
        last_taken_ = (last_taken_ + 1) % geometry_.clusters;
        std::uint32_t cluster = fat_geometry::first_cluster + last_taken_;
        int entry = read(cluster);
        if (entry < 0)
            return entry;
        if (entry != 0)
            continue;
        if (int error = end_at(cluster); error < 0)
            return error;
        if (free_ > 0)
            --free_;
        return static_cast<int>(cluster);
    }
    return -fskit_no_space;
}

int fat_table::release(std::uint32_t cluster)
{
    // A circular chain ends at an entry that was already freed.
    while (geometry_.holds(cluster)) {
        // The link is read before it is erased. In a chain 5, 6, 5 the second visit to 5 finds 0
        // and stops. Cluster 0, of an empty file, never enters the loop.
        int following = read(cluster);
        if (following <= 0)
            return following;
        if (int error = write(cluster, 0); error < 0)
            return error;
        if (free_ >= 0)
            ++free_;
        cluster = static_cast<std::uint32_t>(following);
    }
    return 0;
}

std::uint32_t fat_table::free_clusters()
{
    if (free_ < 0) {
        free_ = 0;
        for (std::uint32_t i = 0; i < geometry_.clusters; ++i) {
            // An entry that can't be read counts as used.
            if (read(fat_geometry::first_cluster + i) == 0)
                ++free_;
        }
    }
    return static_cast<std::uint32_t>(free_);
}
