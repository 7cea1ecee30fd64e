#include "common/devices/bootspi/bootspi.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/bootspi/bootspi_chip.h"
#include "common/devices/config/hwconfig.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/gpio/gpio.h"
#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint64_t U64MASK = 0xFFFFFFFF00000000;  // bits that no address has
constexpr unsigned protect_pin = 22;                   // of bank A; low protects the flash

// Where the settings would lie on a chip of 16 MB. The log shows the first bytes of what is written
// there as letters. The board's chip has 8 MB.
constexpr std::uint32_t settings_begin = 0xEE0000;
constexpr std::uint32_t settings_end = 0xFDFFFF;

bool fBSInitialized = false;
bspi_chip_t *chips = nullptr;
std::uint32_t number_of_chips = 0;
tx_mutex SPIMutex;
gpio_handle_t handle_hw_protect = nullptr;

class bus_lock {
public:
    bus_lock() : taken_{tx_mutex_get(SPIMutex, TX_WAIT_FOREVER) == TX_SUCCESS} {}
    ~bus_lock()
    {
        if (taken_)
            tx_mutex_put(SPIMutex);
    }
    bus_lock(const bus_lock &) = delete;
    bus_lock &operator=(const bus_lock &) = delete;
    explicit operator bool() const { return taken_; }

private:
    bool taken_;
};

// Lifts the board's write protection for its lifetime.
class unprotected {
public:
    unprotected() { gpio_write(handle_hw_protect, 1); }
    ~unprotected() { gpio_write(handle_hw_protect, 0); }
    unprotected(const unprotected &) = delete;
    unprotected &operator=(const unprotected &) = delete;
};

// Invalidates the cached part of the chip's window after a change.
void forget_window(std::uint32_t address, std::uint32_t length)
{
    std::uint32_t line = cpu_get_dcache_line_size();
    cpu_maintain_cache((length + address % line + line) / line * line);
}

void check_range(const bspi_handle_t *spi, std::uint64_t Address, std::uint32_t Length)
{
    DBG_ASSERT((Address & U64MASK) == 0);
    DBG_ASSERT_TEXT("(uint32_t) Address + Length <= (spi->BlockCount*spi->BlockSize)",
                    Address + Length <=
                        static_cast<std::uint64_t>(spi->BlockCount) * spi->BlockSize);
}

void writeSPIBytes(std::uint32_t chip, std::uint32_t address, std::span<const std::uint8_t> bytes)
{
    std::uint32_t page_size = chips[chip].page_size;
    while (!bytes.empty()) {
        auto length = std::min<std::size_t>(bytes.size(), page_size - address % page_size);
        LOG_LINE(bspi_log_id, LOG_INFO,
                 "bspi_main: BSPI:writeSPIBytes WriteAddress = %08X, byteCount= %08X, "
                 "wBuffer =%x\n",
                 address, length, bytes.data());
        bspi_write_page(chip, address, bytes.first(length));
        address += length;
        bytes = bytes.subspan(length);
    }
}

// Writes block by block, and logs each.
void write_buffer(std::uint32_t chip, std::uint32_t address, std::span<const std::uint8_t> bytes)
{
    std::uint32_t BlockSize = chips[chip].BlockSize;
    while (!bytes.empty()) {
        std::uint32_t offset = address % BlockSize;
        auto length = std::min<std::size_t>(bytes.size(), BlockSize - offset);
        LOG_LINE(bspi_log_id, LOG_INFO,
                 "bspi_main: BSPI:writeBuffer sector = %d, byteOffset = %08X, byteCount= %08X\n",
                 address / BlockSize, offset, length);
        writeSPIBytes(chip, address, bytes.first(length));
        address += length;
        bytes = bytes.subspan(length);
    }
}

void log_write(std::uint32_t address, const std::uint8_t *bytes, std::uint32_t length)
{
    std::uint8_t first[4] = {};
    std::copy_n(bytes, std::min<std::size_t>(length, sizeof first), first);
    if (address > settings_begin && address <= settings_end)
        LOG_LINE(bspi_log_id, LOG_NOTICE,
                 "bspi_main: bspi_write address 0x%x, %c%c%c%c Length %d\n", address, first[0],
                 first[1], first[2], first[3], length);
    else
        LOG_LINE(bspi_log_id, LOG_NOTICE,
                 "bspi_main: bspi_write address 0x%x, 0x%x%x%x%x Length %d\n", address, first[0],
                 first[1], first[2], first[3], length);
}

void create_chip(std::uint32_t index, const bootspi_config_t &config)
{
    bspi_chip_t &chip = chips[index];
    chip = {.BlockSize = config.block_size,
            .window_base = config.window_base,
            .page_size = config.page_size,
            .BlockCount = config.total_size / config.block_size};
    bspi_identify(index, chip);
    LOG_LINE(bspi_log_id, LOG_INFO,
             "bspi_main: BSPI: - chip %d ;PageSize:0x%x; BlockSize:0x%x; BlockCount:0x%x\n, "
             "InitVal=0x%x",
             index, chip.page_size, chip.BlockSize, chip.BlockCount, config.idle_control);
}

}  // namespace

std::span<bspi_chip_t> bspi_chips()
{
    return {chips, number_of_chips};
}

int InitBootSpiAPI()
{
    logger_register_submodule(LOG_DEVICES, bspi_submodule, "nvram");
    if (fBSInitialized)
        return OK;
    tx_status result = tx_mutex_create(SPIMutex, "SPIMutex", true);
    if (result != TX_SUCCESS)
        return static_cast<int>(result);
    bootspi_config_t config;
    bootspi_config(&config);
    number_of_chips = config.number_of_chips;
    chips = static_cast<bspi_chip_t *>(mem_calloc(number_of_chips, sizeof(bspi_chip_t)));
    DBG_ASSERT(chips != NULL);
    bspi_controller_init(config);
    for (std::uint32_t index = 0; index < number_of_chips; ++index)
        create_chip(index, config);
    fBSInitialized = true;
    DBG_ASSERT(OK == gpio_open(&handle_hw_protect, GPIO_BANK_A, protect_pin, GPIO_DIRECTION_OUTPUT,
                               GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0));
    bspi_cmd_init();
    return OK;
}

int bspi_open(memory_device_id_t Device, bspi_handle_t **handle)
{
    DBG_ASSERT(fBSInitialized == true);
    DBG_ASSERT_TEXT("MEM_SPI0 == Device", Device >= MEM_SPI0 && Device <= MEM_SPI4);
    std::uint32_t index = Device - MEM_SPI0;
    if (index >= number_of_chips)
        return -1;
    const bspi_chip_t &chip = chips[index];
    auto *spi = new (mem_system) bspi_handle_t{.device = Device,
                                               .chip = index,
                                               .window_base = chip.window_base,
                                               .BlockSize = chip.BlockSize,
                                               .BlockCount = chip.BlockCount};
    if (!spi)
        return -1;
    *handle = spi;
    return OK;
}

int bspi_close(bspi_handle_t *spi)
{
    DBG_ASSERT(spi != NULL);
    mem_delete(spi);
    return OK;
}

int bspi_report(const bspi_handle_t *spi, memory_device_report_t *devConfig)
{
    DBG_ASSERT(spi != NULL);
    DBG_ASSERT(devConfig != NULL);
    LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: bspi_report\n");
    *devConfig = {};
    if (spi->device < MEM_SPI0 || spi->device > MEM_SPI4)
        return -1;
    *devConfig = {.page_size = chips[spi->chip].page_size,
                  .block_size = spi->BlockSize,
                  .number_of_blocks = spi->BlockCount,
                  .reserved = 0};
    return OK;
}

int bspi_read(const bspi_handle_t *spi, void *Dest, std::uint64_t Address, std::uint32_t Length)
{
    DBG_ASSERT((spi != NULL) && (Dest != NULL));
    check_range(spi, Address, Length);
    auto offset = static_cast<std::uint32_t>(Address);
    LOG_LINE(bspi_log_id, LOG_INFO,
             "bspi_main: bspi_read address 0x%x, dest address 0x%x, amount %d\n", offset, Dest,
             Length);
    bus_lock lock;
    if (!lock)
        return -1;
    bspi_read_bytes(spi->chip, offset, {static_cast<std::uint8_t *>(Dest), Length});
    return static_cast<int>(Length);
}

int bspi_write(const bspi_handle_t *spi, const void *Src, std::uint64_t Address,
               std::uint32_t Length)
{
    DBG_ASSERT((spi != NULL) && (Src != NULL));
    check_range(spi, Address, Length);
    auto offset = static_cast<std::uint32_t>(Address);
    auto *bytes = static_cast<const std::uint8_t *>(Src);
    log_write(offset, bytes, Length);
    bus_lock lock;
    if (!lock)
        return -1;
    unprotected by_board;
    bspi_protect(spi->chip, false);
    write_buffer(spi->chip, offset, {bytes, Length});
    bspi_protect(spi->chip, true);
    forget_window(offset, Length);
    return static_cast<int>(Length);
}

int bspi_erase_sector(const bspi_handle_t *spi, std::uint32_t block)
{
    DBG_ASSERT(spi != NULL);
    DBG_ASSERT(block < spi->BlockCount);
    LOG_LINE(bspi_log_id, LOG_NOTICE, "bspi_main: bspi_erase_sector Sector %d\n", block);
    bus_lock lock;
    if (!lock)
        return -1;
    unprotected by_board;
    std::uint32_t address = block * spi->BlockSize;
    LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: Erase sector %d address 0x%x\n", block,
             address);
    if (block == 0)
        LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: Erase sector Might be bootcode\n");
    bspi_protect(spi->chip, false);
    bspi_erase_block(spi->chip, address);
    forget_window(address, spi->BlockSize);
    return OK;
}

int bspi_erase_all(const bspi_handle_t *spi)
{
    DBG_ASSERT(spi != NULL);
    bus_lock lock;
    if (!lock)
        return -1;
    // Unlike writes and the erase of a block, this leaves the board's write protection on. The
    // simulated board has none.
    bspi_protect(spi->chip, false);
    bspi_erase_chip(spi->chip);
    forget_window(0, spi->BlockSize * spi->BlockCount);
    return OK;
}

int bspi_blank_check(const bspi_handle_t *spi, std::uint32_t block)
{
    DBG_ASSERT(spi != NULL);
    std::uint8_t bytes[256];
    std::uint32_t begin = block * spi->BlockSize;
    for (std::uint32_t offset = 0; offset < spi->BlockSize; offset += sizeof bytes) {
        if (bspi_read(spi, bytes, begin + offset, sizeof bytes) < 0 ||
            std::ranges::any_of(bytes, [](std::uint8_t byte) { return byte != 0xFF; }))
            return -1;
    }
    return OK;
}

int bspi_verify(const bspi_handle_t *spi, const std::uint32_t *expected, std::uint64_t Address,
                std::uint32_t word_count)
{
    DBG_ASSERT(spi != NULL);
    std::uint32_t words[64];
    while (word_count > 0) {
        std::uint32_t count = std::min<std::uint32_t>(word_count, std::size(words));
        std::uint32_t length = count * sizeof *words;
        if (bspi_read(spi, words, Address, length) < 0 || std::memcmp(words, expected, length) != 0)
            return -1;
        Address += length;
        expected += count;
        word_count -= count;
    }
    return OK;
}
