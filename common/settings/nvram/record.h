// record.h: a variable block as it is stored.
//
//     0   label, 4 characters
//     4   VARBLOCK_HEADER_t
//     16  body, filled up with zeros to a multiple of 4
//     ..  crc32_msb() of all that
//
// Words are little-endian. A length of 0 says that the block was deleted.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

#include "common/base/memory/memory.h"

struct VARBLOCK_HEADER_t {
    std::uint32_t checksum;  // inet_checksum() of the body
    std::uint32_t length;
    std::uint32_t version;
};
static_assert(sizeof(VARBLOCK_HEADER_t) == 12);

struct nv_record_t {
    char label[4];
    VARBLOCK_HEADER_t header;

    std::byte *body() { return reinterpret_cast<std::byte *>(this + 1); }
    const std::byte *body() const { return reinterpret_cast<const std::byte *>(this + 1); }
};

inline bool nv_same_label(const char *one, const char *other)
{
    return std::memcmp(one, other, sizeof nv_record_t::label) == 0;
}

using nv_record_owner = mem_owner<nv_record_t>;

// Sizes of whole records, with the CRC: of one without a body, and of one with `length` bytes.
constexpr std::uint32_t nv_record_overhead = sizeof(nv_record_t) + sizeof(std::uint32_t);
constexpr std::uint64_t nv_record_size(std::uint64_t length)
{
    return (length + 3) / 4 * 4 + nv_record_overhead;
}
inline std::span<const std::byte> nv_record_bytes(const nv_record_t &record)
{
    return {reinterpret_cast<const std::byte *>(&record), nv_record_size(record.header.length)};
}

// Makes a record of a block's content. A null body stands for zeros. Returns null when memory is
// short.
nv_record_owner nv_record_make(const char *label, std::uint32_t version, const void *body,
                               std::uint32_t length);

// Sets the checksum and the CRC for what the record holds now.
void nv_record_seal(nv_record_t &record);

// Makes room for a record of this size, to be read from a memory. Returns null when memory is
// short.
nv_record_owner nv_record_allocate(std::size_t size);
// Whether the record that was read has this size, and its checksum and CRC are right.
bool nv_record_is_whole(const nv_record_t &record, std::size_t size);
