// record_log.h: a log of records in a partition, which survives a power failure at any moment.
//
// The partition is a ring of areas, of which one is in force. Records are appended to it. When it
// is full, the live records move to the next area: it is erased, filled, and only then gets the
// header that puts it in force. Until then the old area is untouched.
//
// So the only thing that can be half written is the last record, which its CRC tells. Nothing is
// ever added behind a damaged record, nor where the memory isn't erased: the next record then moves
// the log to the next area.
//
// All areas are erased equally often.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "common/settings/nvram/memory.h"
#include "common/settings/nvram/record.h"

// What an area begins with.
struct nv_area_header_t {
    std::uint32_t signature;
    std::uint32_t crc;       // of what follows
    std::uint32_t sequence;  // the highest one is in force; it may wrap
    std::uint32_t area_size;
};
nv_area_header_t nv_area_header_make(std::uint32_t sequence, std::uint32_t area_size);

class record_log {
public:
    using record_receiver = std::function<void(nv_record_owner)>;

    // Calls `found` for each record, oldest first. An area's header takes a page of its own.
    // Returns false when the memory can't be read, or RAM is short. A partition that holds no log
    // counts as a log without records and without room: the first record needs a restart().
    bool open(const nv_partition_t &partition, std::uint32_t areas, std::uint32_t page_size,
              const record_receiver &found);

    // Returns false when the record can't be added here, and restart() must take it along.
    bool append(const nv_record_t &record);
    // Moves on to the next area, which begins with these records. Returns false, with all as it
    // was, when no area can be written.
    bool restart(std::span<const std::byte> records);

    // Whether the partition holds a log.
    bool exists() const { return exists_; }
    // How many bytes of records fit an area.
    std::uint32_t capacity() const { return area_size_ - page_size_; }

private:
    bool find_area();
    bool read_records(const record_receiver &found);
    bool write_area(std::uint32_t area, std::span<const std::byte> records);
    bool write(std::uint32_t address, std::span<const std::byte> bytes);
    std::uint32_t room() const { return area_size_ - end_; }
    std::uint32_t address_of(std::uint32_t area) const { return start_ + area * area_size_; }

    nv_memory *memory_ = nullptr;
    std::uint32_t start_ = 0;
    std::uint32_t areas_ = 0;
    std::uint32_t area_size_ = 0;
    std::uint32_t page_size_ = 0;

    bool exists_ = false;         // whether any area is in force
    std::uint32_t area_ = 0;      // the one in force
    std::uint32_t sequence_ = 0;  // the newest header's
    std::uint32_t end_ = 0;       // where the next record goes within the area; area_size_: nowhere
};
