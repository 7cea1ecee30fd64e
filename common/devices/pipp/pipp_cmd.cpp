// pipp_cmd.cpp: the debug command "pipp".
#include <cstdlib>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/pipp/pipp_driver.h"
#include "common/devices/pipp/stages.h"

namespace {

constexpr int decimal = 10;
constexpr int hexadecimal = 16;

using words = std::span<char *>;

pipp_test_color test_color{};

std::uint32_t number_of(const char *word, int base)
{
    return static_cast<std::uint32_t>(std::strtoul(word, nullptr, base));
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

void print_help(words)
{
    cmd_printf("PIP Pogo command options:\n");
    cmd_printf("    dumpmem <addr> <len>  specify in hex\n");
    cmd_printf("    pipptest <n> - run PIPP test n\n");
    cmd_printf("    dumpregs all | cre - print hw registers\n");
    cmd_printf("    setrgb r g b - set values in hex for color space conversion test\n");
}

void run_test(words arguments)
{
    std::uint32_t number = number_of(arguments[0], decimal);
    cmd_printf("pipp run test %ld\n", number);
    pipp_run_test(number, test_color);
}

void dump_registers(words arguments)
{
    std::string_view which = arguments[0];
    if (which.starts_with("all"))
        pipp_dump_regs();
    else if (which.starts_with("cre"))
        color_reg_enhance_dump();
}

void dump_memory(words arguments)
{
    constexpr std::uint32_t step = 16;
    std::uint32_t start = number_of(arguments[0], hexadecimal) & ~3u;
    std::uint32_t length = number_of(arguments[1], decimal);
    cmd_printf("dump memory 0x%lx %ld %ld\n", start, length, cpu_get_dcache_line_size());
    for (std::uint32_t at = start; at - start < length; at += step) {
        if (!board_is_ram(at, step)) {
            cmd_printf("0x%lx is no memory\n", at);
            return;
        }
        const auto *word = bus_pointer<std::uint32_t>(at);
        cmd_printf("0x%lx: 0x%08lx 0x%08lx 0x%08lx 0x%08lx\n", at, word[0], word[1], word[2],
                   word[3]);
    }
}

void set_test_color(words arguments)
{
    auto byte = [&](int i) {
        return static_cast<std::uint8_t>(number_of(arguments[i], hexadecimal));
    };
    test_color = {byte(0), byte(1), byte(2)};
    cmd_printf("red 0x%x green 0x%x blue 0x%x\n", test_color.red, test_color.green,
               test_color.blue);
}

constexpr struct {
    const char *name;
    void (*carry_out)(words arguments);
    std::size_t argument_count;
    const char *when_missing;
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
        if (arguments.size() < option.argument_count)
            cmd_printf(option.when_missing);
        else
            option.carry_out(arguments);
    }
    return CMD_OK;
}

}  // namespace

void pipp_cmd_init()
{
    int result = cmd_register("pipp", nullptr, nullptr, nullptr, pipp_dbcallback);
    DBG_ASSERT(CMD_OK == result);
}
