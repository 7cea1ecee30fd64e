// bootspi_identify.cpp: what a chip's identification says about its size. Many makers' chips
// describe themselves in a standard way; for the others there is a rule for each maker.
#include <algorithm>
#include <cstddef>

#include "common/base/debug/assert.h"
#include "common/devices/bootspi/bootspi_chip.h"

namespace {

constexpr std::uint32_t KiB = 1024;
constexpr std::uint32_t page_size = 256;

enum flash_maker : std::uint8_t {
    spansion = 0x01,
    atmel = 0x1F,
    st = 0x20,
    macronix = 0xC2,
    gigadevice = 0xC8,
    winbond = 0xEF,
};

struct identification {
    std::uint8_t maker, type;
    std::uint8_t capacity;  // mostly 0x10 + n for 64 KiB << n
    std::uint8_t more[2];   // only some makers use it
};

void set_blocks(bspi_chip_t &chip, std::uint32_t count, std::uint32_t block_size = 64 * KiB)
{
    chip.page_size = page_size;
    chip.BlockSize = block_size;
    chip.BlockCount = count;
}

// --- the standard description

constexpr std::size_t cfi_size = 61;
enum cfi_byte : std::size_t {
    cfi_mark = 16,
    cfi_total = 39,         // the chip's size, as a power of 2
    cfi_page = 42,          // that of a page, likewise
    cfi_region_count = 44,  // how many regions follow, each with blocks of its own size
    cfi_regions = 45,
};
constexpr std::size_t cfi_region_size = 4;  // the last two bytes are the block size, in 256 bytes

bool read_cfi(std::uint32_t index, bspi_chip_t &chip)
{
    std::uint8_t cfi[cfi_size];
    bspi_read_identification(index, cfi);
    LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: cfi check length = %d\n", cfi_size);
    constexpr char mark[] = {'Q', 'R', 'Y'};
    std::size_t regions_end = cfi_regions + cfi_region_size * cfi[cfi_region_count];
    if (!std::equal(std::begin(mark), std::end(mark), cfi + cfi_mark) ||
        cfi[cfi_region_count] == 0 || regions_end > cfi_size)
        return false;
    // Only the last region's blocks count.
    std::uint32_t block_size = 256 * (cfi[regions_end - 2] | cfi[regions_end - 1] << 8);
    if (block_size == 0 || cfi[cfi_total] >= 32 || cfi[cfi_page] >= 32)
        return false;
    chip.page_size = 1u << cfi[cfi_page];
    chip.BlockSize = block_size;
    chip.BlockCount = (1u << cfi[cfi_total]) / block_size;
    LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: valid cfi found, block size 0x%x\n",
             block_size);
    return true;
}

// --- the makers' rules

void identify_st(const identification &id, bspi_chip_t &chip)
{
    static constexpr std::uint32_t pages_per_block[] = {128, 128, 256, 256, 256,
                                                        256, 256, 256, 1024};
    std::uint32_t n = id.capacity & 0x0F;
    if (id.type != 0x20 || n >= std::size(pages_per_block))
        return;
    std::uint32_t memoryLen = 64 * KiB << n;
    std::uint32_t sectorSize = pages_per_block[n] * page_size;
    DBG_ASSERT((memoryLen % sectorSize) == 0);
    set_blocks(chip, memoryLen / sectorSize, sectorSize);
    LOG_LINE(bspi_log_id, LOG_INFO,
             "bspi_main: BSPI: InitBootSpiAPI() - Flash Memory Info: model = %02Xh, mem size = %d "
             "MB, page size = %d, pages per sect = %d, sect size = %d, num sectors = %d\n",
             id.type, memoryLen / KiB / KiB, page_size, pages_per_block[n], sectorSize,
             chip.BlockCount);
}

void identify_macronix(const identification &id, bspi_chip_t &chip)
{
    constexpr std::uint8_t code_of_8_mib = 0x17, code_of_32_mib = 0x19;
    if (id.type != 0x20 || id.capacity < code_of_8_mib || id.capacity > code_of_32_mib)
        return;
    set_blocks(chip, 128 << (id.capacity - code_of_8_mib));
}

// Chips of 4, 8 and 16 MiB. The last come with small blocks and with large ones.
void identify_spansion(const identification &id, bspi_chip_t &chip)
{
    if (id.type == 0x02 && id.capacity == 0x16)
        set_blocks(chip, 128);
    else if (id.type == 0x02 && id.capacity == 0x15)
        set_blocks(chip, 64);
    else if (id.type == 0x20 && id.capacity == 0x18 && id.more[1] != 0)
        set_blocks(chip, 256);
    else
        set_blocks(chip, 64, 256 * KiB);
}

void identify_by_capacity(const identification &id, bspi_chip_t &chip)
{
    set_blocks(chip, 1u << (id.capacity & 0x0F));
}

// The size stands in the type's lower bits.
void identify_atmel(const identification &id, bspi_chip_t &chip)
{
    std::uint64_t total = static_cast<std::uint64_t>(32 * KiB) << (id.type & 0x1F);
    set_blocks(chip, static_cast<std::uint32_t>(total / (64 * KiB)));
}

constexpr struct {
    flash_maker maker;
    const char *name;  // logged, for some
    bool may_have_cfi;
    void (*identify)(const identification &id, bspi_chip_t &chip);
} rules[] = {
    {st, nullptr, false, identify_st},
    {macronix, nullptr, true, identify_macronix},
    {spansion, nullptr, true, identify_spansion},
    {winbond, "Winbond", true, identify_by_capacity},
    {atmel, nullptr, true, identify_atmel},
    {gigadevice, "Gigadevice", true, identify_by_capacity},
};

}  // namespace

void bspi_identify(std::uint32_t index, bspi_chip_t &chip)
{
    std::uint8_t bytes[sizeof(identification)];
    bspi_read_identification(index, bytes);
    LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: InitBootSpiAPI() - read id %x %x %x %x %x\n",
             bytes[0], bytes[1], bytes[2], bytes[3], bytes[4]);
    const identification id = {bytes[0], bytes[1], bytes[2], {bytes[3], bytes[4]}};
    for (const auto &rule : rules) {
        if (rule.maker != id.maker)
            continue;
        if (rule.name)
            LOG_LINE(bspi_log_id, LOG_INFO, "bspi_main: BSPI: InitBootSpiAPI() - %s part\n",
                     rule.name);
        if (!rule.may_have_cfi || !read_cfi(index, chip))
            rule.identify(id, chip);
    }
}
