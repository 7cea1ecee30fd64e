/*
 * Finds the newest valid area, replays its records and adds new ones behind them. open() leaves
 * the next free offset in end_, and append() advances it. Setting end_ to the area's size closes
 * the area: room() is then 0, and append() fails until restart() has filled another one. What is
 * written is read back before it counts.
 */
#include "common/settings/nvram/record_log.h"

#include <algorithm>

#include "common/base/digest/crc32.h"

namespace {

constexpr std::uint32_t area_signature = 0x5241564E;  // "NVAR"

std::uint32_t crc_of(const nv_area_header_t &header)
{
    // Covers the last 8 of the 16 bytes, so the signature and the CRC itself stay out.
    return crc32_msb(&header.sequence, sizeof header - offsetof(nv_area_header_t, sequence));
}

bool is_newer(std::uint32_t sequence, std::uint32_t than)
{
    // The signed difference survives a wrap: 0 against 0xFFFFFFFF gives 1, so 0 is newer. This
    // holds while the two are less than 2^31 apart.
    return static_cast<std::int32_t>(sequence - than) > 0;
}

// Whether the memory can be read there, and is erased.
bool is_erased(nv_memory &memory, std::uint32_t address, std::size_t length)
{
    std::byte piece[256];
    while (length > 0) {
        std::span read{piece, std::min(length, sizeof piece)};
        if (!memory.read(address, read) || !nv_is_erased(read))
            return false;
        address += static_cast<std::uint32_t>(read.size());
        length -= read.size();
    }
    return true;
}

// Whether the memory can be read there, and holds these bytes.
bool holds(nv_memory &memory, std::uint32_t address, std::span<const std::byte> bytes)
{
    std::byte piece[256];
    while (!bytes.empty()) {
        std::span read{piece, std::min(bytes.size(), sizeof piece)};
        if (!memory.read(address, read) || !std::ranges::equal(read, bytes.first(read.size())))
            return false;
        address += static_cast<std::uint32_t>(read.size());
        bytes = bytes.subspan(read.size());
    }
    return true;
}

}  // namespace

nv_area_header_t nv_area_header_make(std::uint32_t sequence, std::uint32_t area_size)
{
    nv_area_header_t header = {area_signature, 0, sequence, area_size};
    header.crc = crc_of(header);
    return header;
}

bool record_log::open(const nv_partition_t &partition, std::uint32_t areas, std::uint32_t page_size,
                      const record_receiver &found)
{
    memory_ = partition.memory;
    start_ = partition.start;
    areas_ = areas;
    area_size_ = partition.size / areas;
    page_size_ = page_size;
    exists_ = false;
    area_ = areas_ - 1;  // so restart() begins with the first
    end_ = area_size_;
    return find_area() && (!exists_ || read_records(found));
}

bool record_log::find_area()
{
    for (std::uint32_t area = 0; area < areas_; ++area) {
        nv_area_header_t header;
        if (!memory_->read(address_of(area), std::as_writable_bytes(std::span{&header, 1})))
            return false;
        // The size check turns away headers from a partition that was divided differently.
        bool valid = header.signature == area_signature && header.crc == crc_of(header) &&
                     header.area_size == area_size_;
        if (valid && (!exists_ || is_newer(header.sequence, sequence_))) {
            exists_ = true;
            area_ = area;
            sequence_ = header.sequence;
        }
    }
    return true;
}

bool record_log::read_records(const record_receiver &found)
{
    bool damaged = false;
    end_ = page_size_;
    while (room() >= nv_record_overhead) {
        std::uint32_t address = address_of(area_) + end_;
        nv_record_t head;
        if (!memory_->read(address, std::as_writable_bytes(std::span{&head, 1})))
            return false;
        // Erased memory reads as an impossible length.
        std::uint64_t size = nv_record_size(head.header.length);
        // The size is computed in 64 bits: a length of 0xFFFFFFFF gives 0x100000014, where 32 bits
        // would wrap to 20 and pass.
        if (size > room())
            break;
        nv_record_owner record = nv_record_allocate(size);
        if (!record || !memory_->read(address, {reinterpret_cast<std::byte *>(record.get()), size}))
            return false;
        if (nv_record_is_whole(*record, size))
            found(std::move(record));
        else
            damaged = true;
        // A damaged record is stepped over by its stated length, so whole records behind it can
        // still be found.
        end_ += static_cast<std::uint32_t>(size);
    }
    if (damaged)
        end_ = area_size_;
    return true;
}

bool record_log::append(const nv_record_t &record)
{
    const std::span bytes = nv_record_bytes(record);
    const std::uint32_t address = address_of(area_) + end_;
    // The next start finds the log's end by an erased head. Where cells have lost their content,
    // older records may follow, which must not come back.
    const std::size_t with_next_head =
        std::min<std::size_t>(bytes.size() + sizeof(nv_record_t), room());
    // In a closed area the first test fails, so the memory isn't touched.
    if (bytes.size() <= room() && is_erased(*memory_, address, with_next_head) &&
        write(address, bytes)) {
        end_ += static_cast<std::uint32_t>(bytes.size());
        return true;
    }
    // Closes the area even if the record was merely too long, so a shorter one can't follow
    // either.
    end_ = area_size_;
    return false;
}

bool record_log::restart(std::span<const std::byte> records)
{
    // The area in force is left out, so a single area that holds a log can't restart. Without a
    // log the first step leads from the last area to area 0.
    std::uint32_t candidates = exists_ ? areas_ - 1 : areas_;
    for (std::uint32_t step = 1; step <= candidates; ++step) {
        std::uint32_t area = (area_ + step) % areas_;
        // A failed try uses up its number. Should its header have reached the memory after all,
        // the next one is still newer.
        ++sequence_;
        if (!write_area(area, records))
            continue;
        exists_ = true;
        area_ = area;
        end_ = page_size_ + static_cast<std::uint32_t>(records.size());
        return true;
    }
    return false;
}

bool record_log::write_area(std::uint32_t area, std::span<const std::byte> records)
{
    std::uint32_t address = address_of(area);
    nv_area_header_t header = nv_area_header_make(sequence_, area_size_);
    // The order matters: a list that is too long fails before anything is erased, and the header
    // goes last, so an interrupted move leaves an area that find_area() ignores.
    return records.size() <= capacity() && memory_->erase(address, area_size_) &&
           write(address + page_size_, records) &&
           write(address, std::as_bytes(std::span{&header, 1}));
}

// Verifies by reading back.
bool record_log::write(std::uint32_t address, std::span<const std::byte> bytes)
{
    return bytes.empty() || (memory_->write(address, bytes) && holds(*memory_, address, bytes));
}
