// bootspi_cmd.cpp: the "bspi" command: reads, writes, erases and measures the boot flash. It
// reports its changes to the settings' log in the flash.
#include <algorithm>
#include <cctype>
#include <cstddef>
#include <cstring>
#include <strings.h>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/bootspi/bootspi.h"
#include "common/devices/bootspi/bootspi_chip.h"
#include "common/settings/nvram/nvram.h"

namespace {

constexpr std::uint32_t last_chip = 3;  // the command knows chips 0 to 3

// The arguments after the sub-command. A missing one reads as a bad number.
class arguments {
public:
    arguments(int argc, char **argv) : count_{argc - 2}, words_{argv + 2} {}

    bool has(int index) const { return index < count_; }
    const char *word(int index) const { return has(index) ? words_[index] : ""; }
    bool number(int index, const char *what, std::uint32_t *value) const
    {
        if (str_to_u32(word(index), value) == 0)
            return true;
        complain(index, what);
        return false;
    }
    void complain(int index, const char *what) const
    {
        cmd_printf("bad integer %s\"%s\"\n", what, word(index));
    }

private:
    int count_;
    char **words_;
};

struct closer {
    void operator()(bspi_handle_t *spi) const { bspi_close(spi); }
};
using open_chip = std::unique_ptr<bspi_handle_t, closer>;

// Null when there is no such chip.
open_chip open(std::uint32_t chip)
{
    bspi_handle_t *spi = nullptr;
    if (chip <= last_chip)
        bspi_open(static_cast<memory_device_id_t>(MEM_SPI0 + chip), &spi);
    return open_chip{spi};
}

bool is_within(const bspi_handle_t &spi, std::uint32_t offset, std::uint32_t length)
{
    std::uint64_t size = std::uint64_t{spi.BlockCount} * spi.BlockSize;
    return std::uint64_t{offset} + length <= size;
}

mem_owner<std::uint8_t> allocate(std::uint32_t length)
{
    auto *DataPtr = static_cast<std::uint8_t *>(mem_malloc(std::max(length, 1u)));
    DBG_ASSERT(DataPtr != NULL);
    return mem_owner<std::uint8_t>{DataPtr};
}

void print_characters(const std::uint8_t *bytes, std::uint32_t count)
{
    for (std::uint32_t i = 0; i < count; ++i)
        cmd_printf("%c", std::isprint(bytes[i]) ? bytes[i] : '.');
}

void dump(const std::uint8_t *bytes, std::uint32_t offset, std::uint32_t length)
{
    for (std::uint32_t i = 0; i < length; ++i) {
        if (i % 16 == 0) {
            if (i > 0)
                print_characters(bytes + i - 16, 16);
            cmd_printf("\n%4.4x ", offset + i);
        }
        if (i % 8 == 0)
            cmd_printf("- ");
        cmd_printf("%2.2x ", bytes[i]);
    }
    cmd_printf("\n");
}

// Without arguments and for a chip that doesn't exist, read() and write() do nothing and succeed,
// unlike erase() and report().
int read(const arguments &given)
{
    std::uint32_t chip, offset, length;
    if (!given.has(0))
        return CMD_OK;
    if (!given.number(0, "", &chip) || !given.number(1, "offset ", &offset) ||
        !given.number(2, "length ", &length))
        return CMD_ERROR;
    open_chip spi = open(chip);
    if (!spi)
        return CMD_OK;
    if (!is_within(*spi, offset, length)) {
        given.complain(2, "length ");
        return CMD_ERROR;
    }
    mem_owner<std::uint8_t> bytes = allocate(length);
    bspi_read(spi.get(), bytes.get(), offset, length);
    dump(bytes.get(), offset, length);
    return CMD_OK;
}

int write(const arguments &given)
{
    std::uint32_t chip, offset, length, value;
    if (!given.has(1))
        return CMD_OK;
    if (!given.number(0, "chip ", &chip) || !given.number(1, "offset ", &offset) ||
        !given.number(2, "length ", &length) || !given.number(3, "value ", &value))
        return CMD_ERROR;
    open_chip spi = open(chip);
    if (!spi)
        return CMD_OK;
    if (!is_within(*spi, offset, length)) {
        given.complain(2, "length ");
        return CMD_ERROR;
    }
    mem_owner<std::uint8_t> bytes = allocate(length);
    std::memset(bytes.get(), static_cast<int>(value), length);
    nvram_backup_log_printf("spi CMD to write offset=0x%x length=%d", offset, length);
    if (bspi_write(spi.get(), bytes.get(), offset, length) < 0)
        return CMD_ERROR;
    cmd_printf("Write bspi complete\n");
    return CMD_OK;
}

int erase(const arguments &given)
{
    std::uint32_t chip, address, count = 1;
    if (!given.number(0, "chip ", &chip))
        return CMD_ERROR;
    open_chip spi = open(chip);
    if (!spi)
        return CMD_ERROR;
    if (!given.has(1))
        return CMD_OK;
    if (std::strncmp(given.word(1), "all", 3) == 0) {
        nvram_backup_log_printf("spi CMD to erase all");
        return bspi_erase_all(spi.get()) == 0 ? CMD_OK : CMD_ERROR;
    }
    if (!given.number(1, "offset ", &address) ||
        (given.has(2) && !given.number(2, "NumSectors ", &count)))
        return CMD_ERROR;
    std::uint32_t first = std::min(address / spi->BlockSize, spi->BlockCount);
    count = std::min(count, spi->BlockCount - first);
    for (std::uint32_t block = first; block < first + count; ++block) {
        if (bspi_erase_sector(spi.get(), block) != 0)
            return CMD_ERROR;
        nvram_backup_log_printf("spi CMD to erase %d", block);
    }
    return CMD_OK;
}

int report(const arguments &given)
{
    std::uint32_t chip;
    if (!given.number(0, "chip ", &chip))
        return CMD_ERROR;
    open_chip spi = open(chip);
    if (!spi)
        return CMD_ERROR;
    cmd_printf("\tSPI Block Size 0x%x\n\tNumBlocks 0x%x\n\tSize %d\n", spi->BlockSize,
               spi->BlockCount, spi->BlockSize * spi->BlockCount);
    return CMD_OK;
}

// Sets the driver's verbosity. Of several levels, the last one counts.
int debug(const arguments &given)
{
    static constexpr struct {
        const char *name;
        std::uint32_t level;
    } levels[] = {{"alert", LOG_CRIT},      {"critical", LOG_CRIT}, {"error", LOG_ERR},
                  {"warning", LOG_WARNING}, {"notice", LOG_NOTICE}, {"info", LOG_INFO},
                  {"debug", LOG_DEBUG}};
    if (strcasecmp(given.word(0), "clear") == 0) {
        logger_clear_module(LOG_DEVICES);
        return CMD_OK;
    }
    if (!given.has(0))
        return CMD_ERROR;
    std::uint32_t chosen = 0;
    for (int i = 0; given.has(i); ++i) {
        auto found = std::ranges::find_if(
            levels, [&](auto &each) { return strcasecmp(each.name, given.word(i)) == 0; });
        if (found == std::end(levels))
            return CMD_ERROR;
        chosen = found->level;
    }
    logger_set_module_level(LOG_DEVICES, logger_submodule_bit(bspi_submodule) | chosen);
    return CMD_OK;
}

constexpr struct {
    const char *name;
    int (*compare)(const char *, const char *, std::size_t);
    int (*carry_out)(const arguments &given);
} actions[] = {{"read", std::strncmp, read},
               {"write", std::strncmp, write},
               {"erase", std::strncmp, erase},
               {"report", std::strncmp, report},
               {"debug", strncasecmp, debug}};

int run_bspi(int argc, char **argv)
{
    for (const auto &[name, compare, carry_out] : actions) {
        if (argc > 1 && compare(argv[1], name, std::strlen(name)) == 0)
            return carry_out({argc, argv});
    }
    cmd_printf("Supported cmds:\n\tread <chip> <offset> <length>\n"
               "\twrite <chip> <offset> <length> <value>\n"
               "\terase <chip> <byte address> <opt NumBlocks or all for everything>\n"
               "\treport <chip>\n"
               "\t debug <clear,critical, error, notice, info, alert, warning, debug\n");
    return CMD_OK;
}

}  // namespace

void bspi_cmd_init()
{
    int i_res =
        cmd_register("bspi", "Read, write and erase the boot flash", nullptr, nullptr, run_bspi);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
