#include "common/settings/nvram/memory.h"

#include <algorithm>

#include "common/devices/bootspi/bootspi.h"
#include "common/devices/eeprom/eeprom.h"
#include "kits/board/cpu.h"

namespace {

class flash_memory : public nv_memory {
public:
    // Returns the chip's size, or 0.
    std::uint32_t open()
    {
        if (!chip_ && bspi_open(MEM_SPI0, &chip_) != 0)
            return 0;
        return chip_->BlockSize * chip_->BlockCount;
    }
    std::uint32_t erase_size() const { return chip_->BlockSize; }

    bool read(std::uint32_t address, std::span<std::byte> data) override
    {
        return bspi_read(chip_, data.data(), address, size_of(data)) >= 0;
    }

    bool write(std::uint32_t address, std::span<const std::byte> data) override
    {
        return bspi_write(chip_, data.data(), address, size_of(data)) >= 0;
    }

    bool erase(std::uint32_t address, std::uint32_t length) override
    {
        std::uint32_t end = (address + length) / erase_size();
        for (std::uint32_t block = address / erase_size(); block < end; ++block) {
            if (bspi_erase_sector(chip_, block) != 0)
                return false;
        }
        return true;
    }

private:
    static std::uint32_t size_of(std::span<const std::byte> data)
    {
        return static_cast<std::uint32_t>(data.size());
    }

    bspi_handle_t *chip_ = nullptr;
};

class eeprom_memory : public nv_memory {
public:
    // Returns the memory's size, or 0 when it doesn't answer.
    std::uint32_t open()
    {
        std::uint32_t word;
        memory_device_report_t report;
        if (!chip_ && eeprom_open(MEM_I2C, &chip_) != 0)
            return 0;
        if (eeprom_read(chip_, &word, 0, sizeof word) != sizeof word)
            return 0;
        eeprom_report(chip_, &report);
        return report.block_size * report.number_of_blocks;
    }

    bool read(std::uint32_t address, std::span<std::byte> data) override
    {
        // Whole cache lines, since the DMA may fill them.
        alignas(cpu_cache_line_size) std::byte piece[2 * cpu_cache_line_size];
        while (!data.empty()) {
            std::size_t length = std::min(data.size(), sizeof piece);
            if (eeprom_read(chip_, piece, address, static_cast<std::uint32_t>(length)) !=
                static_cast<int>(length))
                return false;
            std::copy_n(piece, length, data.begin());
            address += static_cast<std::uint32_t>(length);
            data = data.subspan(length);
        }
        return true;
    }

    bool write(std::uint32_t address, std::span<const std::byte> data) override
    {
        auto length = static_cast<std::uint32_t>(data.size());
        return eeprom_write(chip_, data.data(), address, length) == static_cast<int>(length);
    }

    // The EEPROM needs no erase, but the log finds its end by the erased bytes.
    bool erase(std::uint32_t address, std::uint32_t length) override
    {
        std::byte erased[64];
        std::ranges::fill(erased, nv_erased);
        for (std::uint32_t done = 0; done < length; done += sizeof erased) {
            std::size_t size = std::min<std::size_t>(length - done, sizeof erased);
            if (!write(address + done, {erased, size}))
                return false;
        }
        return true;
    }

private:
    eeprom_handle_t *chip_ = nullptr;
};

flash_memory flash;
eeprom_memory eeprom;

// The settings lie at the end of the flash, whatever its size.
constexpr std::uint32_t boot_size = 0x10000;
constexpr std::uint32_t container_size = 0x100000;
constexpr std::uint32_t backup_log_size = 0x20000;
constexpr std::uint32_t least_firmware_size = 0x100000;

nv_partition_t partitions[NV_PARTITIONS] = {
    {"boot"}, {"firmware"}, {"container"}, {"backup log"}, {"eeprom"},
};

void place(nv_partition_id_t id, nv_memory &memory, std::uint32_t start, std::uint32_t size)
{
    partitions[id].memory = &memory;
    partitions[id].start = start;
    partitions[id].size = size;
}

}  // namespace

void nv_open_memories()
{
    place(NV_EEPROM, eeprom, 0, eeprom.open());

    std::uint32_t size = flash.open();
    if (size < boot_size + least_firmware_size + container_size + backup_log_size ||
        nv_longest_erase_size % flash.erase_size() != 0)
        return;
    std::uint32_t backup_log = size - backup_log_size;
    std::uint32_t container = backup_log - container_size;
    place(NV_BOOT, flash, 0, boot_size);
    place(NV_FIRMWARE, flash, boot_size, container - boot_size);
    place(NV_CONTAINER, flash, container, container_size);
    place(NV_BACKUP_LOG, flash, backup_log, backup_log_size);
}

const nv_partition_t &nv_partition(nv_partition_id_t id)
{
    return partitions[id];
}
