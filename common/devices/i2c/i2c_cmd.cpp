// i2c_cmd.cpp: the "i2c" command, which looks into the EEPROM. It answers on the debug console.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/i2c/i2c_controller.h"

namespace {

// Names the bad argument on the console, so callers need only return CMD_ERROR.
bool parse(const char *what, const char *text, std::uint32_t *value)
{
    if (str_to_u32(text, value) == 0)
        return true;
    LOG_ANSWER("bad integer %s \"%s\"\n", what, text);
    return false;
}

// Whole cache lines, as reading needs them, and at least one.
mem_owner<std::uint8_t> allocate(std::uint32_t length)
{
    std::uint32_t line = cpu_get_dcache_line_size();
    // Rounds up in 64 bits: with lines of 32 bytes, 12 gives 32, and 64 gives 96, one line more
    // than needed. A length of 0xFFFFFFFF gives 0x100000000, which no longer fits the allocator's
    // argument and counts as no memory.
    std::uint64_t size = (std::uint64_t{length / line} + 1) * line;
    void *buffer = size > UINT32_MAX
                       ? nullptr
                       : mem_malloc_for_dma(mem_system, static_cast<std::uint32_t>(size));
    if (!buffer)
        LOG_ANSWER("no memory for %d bytes\n", length);
    return mem_owner<std::uint8_t>{static_cast<std::uint8_t *>(buffer)};
}

void dump(const std::uint8_t *bytes, std::uint32_t offset, std::uint32_t length)
{
    // A row starts at every 16th byte counted from the offset, not at round addresses: offset 0x1F
    // gives rows 001f and 002f.
    for (std::uint32_t i = 0; i < length; ++i) {
        if (i % 16 == 0)
            LOG_ANSWER("\n%04.4x ", offset + i);
        if (i % 8 == 0)
            LOG_ANSWER("- ");
        LOG_ANSWER("%02.2x ", bytes[i]);
    }
    LOG_ANSWER("\n");
}

// Carries out `use` with the open EEPROM and a buffer of that length.
template <typename Use>
int with_eeprom(std::uint32_t length, Use use)
{
    mem_owner<std::uint8_t> buffer = allocate(length);
    eeprom_handle_t *eeprom = nullptr;
    // Without a buffer the EEPROM isn't opened at all. The buffer frees itself on each return,
    // whereas the EEPROM is closed by hand after `use`.
    if (!buffer || eeprom_open(MEM_I2C, &eeprom) != 0)
        return CMD_ERROR;
    int result = use(eeprom, buffer.get());
    eeprom_close(eeprom);
    return result;
}

int read(char **arguments)
{
    std::uint32_t offset, length;
    // Stops at the first bad argument, so one message appears at most.
    if (!parse("offset", arguments[0], &offset) || !parse("length", arguments[1], &length))
        return CMD_ERROR;
    return with_eeprom(length, [&](eeprom_handle_t *eeprom, std::uint8_t *buffer) {
        if (eeprom_read(eeprom, buffer, offset, length) < 0)
            return CMD_ERROR;
        dump(buffer, offset, length);
        return CMD_OK;
    });
}

int write(char **arguments)
{
    std::uint32_t offset, length, value;
    if (!parse("offset", arguments[0], &offset) || !parse("length", arguments[1], &length) ||
        !parse("value", arguments[2], &value))
        return CMD_ERROR;
    return with_eeprom(length, [&](eeprom_handle_t *eeprom, std::uint8_t *buffer) {
        // memset() keeps the low byte only: 0x1A5 fills the buffer with 0xA5.
        std::memset(buffer, static_cast<int>(value), length);
        if (eeprom_write(eeprom, buffer, offset, length) < 0)
            return CMD_ERROR;
        LOG_ANSWER("Write i2c complete\n");
        return CMD_OK;
    });
}

int report(char **)
{
    // Length 0 still allocates one cache line, so the check for a buffer in with_eeprom() holds
    // here too.
    return with_eeprom(0, [](eeprom_handle_t *eeprom, std::uint8_t *) {
        memory_device_report_t about;
        eeprom_report(eeprom, &about);
        LOG_ANSWER("i2c Part Block Size %d Part Size %d\n", about.page_size,
                   about.block_size * about.number_of_blocks);
        return CMD_OK;
    });
}

constexpr struct {
    const char *name;
    int argument_count;  // with another nothing happens; -1: any
    int (*carry_out)(char **arguments);
} actions[] = {{"read", 2, read}, {"write", 3, write}, {"report", -1, report}};

int run_i2c(int argc, char **argv)
{
    // The word only has to begin with the name: "readx" reads, too.
    for (const auto &[name, argument_count, carry_out] : actions) {
        // argc counts "i2c" and the action as well: "i2c read 0 16" has argc 4, which leaves 2
        // arguments, and argv + 2 points at the first of them. The first matching name decides.
        if (argc > 1 && std::strncmp(argv[1], name, std::strlen(name)) == 0)
            return argument_count < 0 || argument_count == argc - 2 ? carry_out(argv + 2) : CMD_OK;
    }
    // Reached without an action or with an unknown one; both count as success.
    LOG_ANSWER("Supported cmds:\n\tread <offset> <length>\n\twrite <offset> <length> <value>\n"
               "\treport\n");
    return CMD_OK;
}

}  // namespace

void i2c_cmd_init()
{
    // Called by i2cInit(), which runs its body once, so the command is registered once.
    int i_res = cmd_register("i2c", "Read and write the EEPROM", nullptr, nullptr, run_i2c);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
