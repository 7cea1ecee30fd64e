/*
 * Builds records in RAM, seals them with a checksum and a CRC, and tells whether one that was read
 * back is intact. The length must be set before sealing, since both checks take their range from
 * it.
 */
#include "common/settings/nvram/record.h"

#include <cstring>

#include "common/base/digest/checksum.h"
#include "common/base/digest/crc32.h"

nv_record_owner nv_record_allocate(std::size_t size)
{
    // Zeroed memory gives the padding, and a null body, their content.
    return nv_record_owner{
        static_cast<nv_record_t *>(mem_calloc(1, static_cast<std::uint32_t>(size)))};
}

nv_record_owner nv_record_make(const char *label, std::uint32_t version, const void *body,
                               std::uint32_t length)
{
    nv_record_owner record = nv_record_allocate(nv_record_size(length));
    if (!record)
        return nullptr;
    std::memcpy(record->label, label, sizeof record->label);
    if (body)
        std::memcpy(record->body(), body, length);
    record->header.length = length;
    record->header.version = version;
    nv_record_seal(*record);
    return record;
}

void nv_record_seal(nv_record_t &record)
{
    record.header.checksum =
        static_cast<std::uint32_t>(inet_checksum(record.body(), record.header.length));
    // With a length of 5 the body takes 8 bytes, so the CRC covers 16 + 8 = 24 bytes, the new
    // checksum among them, and lies at offset 24 of 28.
    std::size_t covered = nv_record_size(record.header.length) - sizeof(std::uint32_t);
    std::uint32_t crc = crc32_msb(&record, covered);
    std::memcpy(reinterpret_cast<std::byte *>(&record) + covered, &crc, sizeof crc);
}

bool nv_record_is_whole(const nv_record_t &record, std::size_t size)
{
    // Comes first, since the ranges below follow the stored length and could otherwise run past
    // the memory that was read.
    if (nv_record_size(record.header.length) != size)
        return false;
    std::span covered = nv_record_bytes(record);
    std::uint32_t crc;
    covered = covered.first(covered.size() - sizeof crc);
    std::memcpy(&crc, covered.data() + covered.size(), sizeof crc);
    // Zeros have the CRC 0, but no label is empty.
    return record.label[0] != 0 && crc == crc32_msb(covered.data(), covered.size()) &&
           record.header.checksum ==
               static_cast<std::uint32_t>(inet_checksum(record.body(), record.header.length));
}
