// pipp_cmd.cpp: the debug command "pipp".
#include <optional>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"

namespace {

using words = std::span<char *>;

pipp_test_color test_color{};

// With or without "0x".
std::optional<std::uint32_t> hexadecimal(std::string_view word)
{
    if (word.starts_with("0x"))
        word.remove_prefix(2);
    return str_to_number<std::uint32_t>(word, 16);
}

void pipp_dump_regs()
{
    static constexpr char stars[] =
        "***************************************************************************\n";
    cmd_printf(stars);
    cmd_printf("**                           P I P P  R E G I S T E R S                  **\n");
    cmd_printf(stars);
    for (auto dump :
         {pipp_idma_dump, contone_pogo_dump, color_replace_dump, sc_csc_dump, sc_csc_dump_lut,
          text_merge_dump, color_reg_enhance_dump, depogo_dump, pipp_odma_dump})
        dump();
}

// Each option gets the words that follow it. It returns false, without doing anything, when one of
// them isn't the number that it should be.
bool print_help(words)
{
    cmd_printf("PIP Pogo command options:\n");
    cmd_printf("    dumpmem <addr> <len>  specify in hex\n");
    cmd_printf("    pipptest <n> - run PIPP test n\n");
    cmd_printf("    dumpregs all | cre - print hw registers\n");
    cmd_printf("    setrgb r g b - set values in hex for color space conversion test\n");
    return true;
}

bool run_test(words arguments)
{
    std::uint32_t number;
    if (str_to_u32(arguments[0], &number) != 0)
        return false;
    cmd_printf("pipp run test %ld\n", number);
    pipp_run_test(number, test_color);
    return true;
}

bool dump_registers(words arguments)
{
    std::string_view which = arguments[0];
    if (which.starts_with("all"))
        pipp_dump_regs();
    else if (which.starts_with("cre"))
        color_reg_enhance_dump();
    return true;
}

bool dump_memory(words arguments)
{
    constexpr std::uint32_t step = 16;
    const std::optional<std::uint32_t> address = hexadecimal(arguments[0]);
    std::uint32_t length;
    if (!address || str_to_u32(arguments[1], &length) != 0)
        return false;
    const std::uint32_t start = *address & ~3u;
    cmd_printf("dump memory 0x%lx %ld %ld\n", start, length, cpu_get_dcache_line_size());
    for (std::uint32_t at = start; at - start < length; at += step) {
        if (!board_is_memory(at, step)) {
            cmd_printf("0x%lx is no memory\n", at);
            break;
        }
        const auto *word = bus_pointer<std::uint32_t>(at);
        cmd_printf("0x%lx: 0x%08lx 0x%08lx 0x%08lx 0x%08lx\n", at, word[0], word[1], word[2],
                   word[3]);
    }
    return true;
}

bool set_test_color(words arguments)
{
    std::uint8_t levels[3];
    for (std::size_t i = 0; i < std::size(levels); ++i) {
        const std::optional<std::uint32_t> level = hexadecimal(arguments[i]);
        if (!level)
            return false;
        levels[i] = static_cast<std::uint8_t>(*level);
    }
    test_color = {levels[0], levels[1], levels[2]};
    cmd_printf("red 0x%x green 0x%x blue 0x%x\n", test_color.red, test_color.green,
               test_color.blue);
    return true;
}

constexpr struct {
    const char *name;
    bool (*carry_out)(words arguments);
    std::size_t argument_count;
    const char *when_refused;
} options[] = {
    {"help", print_help, 0, nullptr},
    {"pipptest", run_test, 1, "Must specify a test number!\n"},
    {"dumpregs", dump_registers, 1, "Must specify: all | cre \n"},
    {"dumpmem", dump_memory, 2, "Must specify an address in hex and length in decimal\n"},
    {"setrgb", set_test_color, 3, "Must specify R G B values in HEX!\n"},
};

int pipp_dbcallback(int argc, char **argv)
{
    std::string_view wanted = argc > 1 ? argv[1] : "help";
    words arguments = argc > 2 ? words{argv + 2, argv + argc} : words{};
    for (const auto &option : options) {
        if (!wanted.starts_with(option.name))
            continue;
        if (arguments.size() < option.argument_count || !option.carry_out(arguments))
            cmd_printf(option.when_refused);
    }
    return CMD_OK;
}

}  // namespace

void pipp_cmd_init()
{
    int result = cmd_register("pipp", nullptr, nullptr, nullptr, pipp_dbcallback);
    DBG_ASSERT(CMD_OK == result);
}
