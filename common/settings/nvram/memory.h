// memory.h: the non-volatile memories and their partitions.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

constexpr std::byte nv_erased{0xFF};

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

// Opens the memories. A partition that doesn't fit its memory gets size 0.
void nv_open_memories();
const nv_partition_t &nv_partition(nv_partition_id_t id);
