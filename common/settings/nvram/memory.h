// memory.h: the non-volatile memories and their partitions.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

constexpr std::byte nv_erased{0xFF};
inline bool nv_is_erased(std::span<const std::byte> bytes)
{
    return std::ranges::all_of(bytes, [](std::byte byte) { return byte == nv_erased; });
}

// The longest erase block of a flash chip; that of any other chip divides it. The partitions of the
// flash begin at its multiples.
constexpr std::uint32_t nv_longest_erase_size = 0x10000;

class nv_memory {
public:
    virtual ~nv_memory() = default;

    // Return whether all went well. Only erased bytes may be written, and only whole erase blocks
    // can be erased.
    virtual bool read(std::uint32_t address, std::span<std::byte> data) = 0;
    virtual bool write(std::uint32_t address, std::span<const std::byte> data) = 0;
    virtual bool erase(std::uint32_t address, std::uint32_t length) = 0;
};

// A part of a memory.
struct nv_partition_t {
    const char *name;
    nv_memory *memory;
    std::uint32_t start;
    std::uint32_t size;
};

// The flash, which the firmware's images share with the settings, and the EEPROM.
enum nv_partition_id_t {
    NV_BOOT,
    NV_FIRMWARE,
    NV_CONTAINER,  // the settings
    NV_BACKUP_LOG,
    NV_EEPROM,
    NV_PARTITIONS,  // how many there are
};

// The logs of settings in NV_CONTAINER and NV_EEPROM: see record_log.h. Fewer areas mean less
// copying; more areas mean a shorter log to read at the start.
constexpr std::uint32_t nv_container_areas = 4;
constexpr std::uint32_t nv_flash_page_size = 256;
constexpr std::uint32_t nv_eeprom_areas = 2;
constexpr std::uint32_t nv_eeprom_page_size = 16;

// Opens the memories. A partition that doesn't fit its memory gets size 0.
void nv_open_memories();
const nv_partition_t &nv_partition(nv_partition_id_t id);
