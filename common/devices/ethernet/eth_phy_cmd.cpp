// eth_phy_cmd.cpp: the command "ethphy": loopback tests and the PHY's registers.
#include <span>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/ethernet/eth_phy_vnd.h"

namespace {

using words = std::span<char *>;

constexpr std::uint16_t control2_class_a = 1 << 0;
constexpr std::uint16_t control2_line_loopback = 1 << 4;

// A failed read is returned as 0, so the callers can't tell it from a register that holds 0.
std::uint16_t read(std::uint8_t reg)
{
    return eth_phy_vnd_port().read(reg).value_or(0);
}

// The unused parameter gives this the signature that the table of actions needs; the default lets
// the other actions call it directly.
void reset(words = {})
{
    int eth_phy_rcode = eth_phy_vnd_sw_reset();
    DBG_ASSERT(eth_phy_rcode == ETH_PHY_OK);
}

// Which of two keywords the first word begins with: true for `yes`.
std::optional<bool> choice(words arguments, std::string_view yes, std::string_view no)
{
    // A missing argument becomes an empty word, which begins with neither keyword and so yields no
    // choice.
    std::string_view word = arguments.empty() ? "" : arguments[0];
    if (!word.starts_with(yes) && !word.starts_with(no))
        return std::nullopt;
    return word.starts_with(yes);
}

// Does nothing without a valid choice or if the bit is already as wanted. The texts are passed as
// format strings, so they must not contain a percent sign.
void switch_control2(std::uint16_t bit, std::optional<bool> on, const char *on_text,
                     const char *off_text)
{
    std::uint16_t control2 = read(REG_PHY_SPECIFIC_CONTROL2);
    if (!on || *on == ((control2 & bit) != 0))
        return;
    cmd_printf(*on ? on_text : off_text);
    cmd_printf("REG_PHY_SPECIFIC_CONTROL2=0x%04x)\n", control2);
    // The bit is known to differ from the wanted state here, so flipping it is enough: 0x0001 with
    // bit 0x0010 becomes 0x0011, and the other bits are kept.
    eth_phy_vnd_port().write(REG_PHY_SPECIFIC_CONTROL2, control2 ^ bit);
    reset();
    cmd_printf("REG_PHY_SPECIFIC_CONTROL2=0x%04x)\n", read(REG_PHY_SPECIFIC_CONTROL2));
}

void line_loopback(words arguments)
{
    switch_control2(control2_line_loopback, choice(arguments, "on", "off"),
                    "*** line loopback test ON\n", "*** line loopback test OFF\n");
}

void select_class(words arguments)
{
    switch_control2(control2_class_a, choice(arguments, "a", "b"), "*** PHY Class A selected\n",
                    "*** PHY Class B selected\n");
}

// The loopback needs a fixed speed. Afterwards the PHY is configured as it was.
void mac_loopback(words arguments)
{
    // Static, to last from the "on" command to the "off" command. The initial value serves an
    // "off" when the loopback bit was set by other means, such as the "set" command.
    static std::uint16_t control_before = phy_autoneg;
    std::optional<bool> on = choice(arguments, "on", "off");
    std::uint16_t control = read(ETH_PHY_REG_CONTROL);
    if (!on || *on == ((control & phy_loopback) != 0))
        return;
    // Reached only when the state changes, so a repeated "on" can't replace the saved value with
    // one that has the loopback bit. Control 0x3100 is saved and becomes 0x6100; "off" writes
    // 0x3100 back.
    if (*on)
        control_before = control;
    std::uint16_t changed = *on ? (control & ~phy_autoneg) | phy_loopback : control_before;
    cmd_printf(*on ? "*** MAC interface loopback test ON\n"
                   : "*** MAC interface loopback test OFF\n");
    cmd_printf("ETH_PHY_REG_CONTROL=0x%04x (0x%04x)\n", control, changed);
    eth_phy_vnd_port().write(ETH_PHY_REG_CONTROL, changed);
    reset();
    cmd_printf("ETH_PHY_REG_CONTROL=0x%04x)\n", read(ETH_PHY_REG_CONTROL));
}

std::optional<std::uint8_t> register_number(const char *text)
{
    std::uint32_t number;
    // The limit of 31 also makes the narrowing to eight bits lossless.
    if (str_to_u32(text, &number) == 0 && number <= ETH_PHY_REG_LAST)
        return number;
    cmd_printf("*** PHY reg %s is invalid\n", text);
    return std::nullopt;
}

// Reading can have an effect: the interrupt status register, 19, is cleared by it, so events shown
// here don't reach serve_interrupt().
void get_register(words arguments)
{
    if (arguments.empty())
        cmd_printf("ERROR: must specify reg num\n");
    else if (auto reg = register_number(arguments[0]))
        cmd_printf("*** PHY reg %d = 0x%04x\n", *reg, read(*reg));
}

void set_register(words arguments)
{
    if (arguments.size() < 2) {
        cmd_printf("ERROR: must specify reg num and 16-bit val\n");
        return;
    }
    auto reg = register_number(arguments[0]);
    if (!reg)
        return;
    std::uint32_t value;
    if (str_to_u32_in_base(arguments[1], str_c_notation, &value) != 0) {
        cmd_printf("*** val %s is invalid\n", arguments[1]);
        return;
    }
    // The value is parsed into 32 bits so that an excess is noticed: 0x10000 is refused here,
    // where narrowing would have turned it into 0.
    if (value > UINT16_MAX) {
        cmd_printf("*** val 0x%08x too large!\n", value);
        return;
    }
    cmd_printf("*** writing 0x%04x\n", value);
    eth_phy_vnd_port().write(*reg, static_cast<std::uint16_t>(value));
}

// The first entry whose keyword begins the typed word is run. A new keyword that starts with an
// existing one, such as "setup" with "set", must therefore stand before it. The usage texts are
// format strings too.
constexpr struct {
    std::string_view keyword;
    const char *usage;
    void (*run)(words arguments);
} actions[] = {
    {"linelb", "\tlinelb <on, off> - turn line loopback test on/off\n", line_loopback},
    {"maclb", "\tmaclb <on, off> - turn MAC interface loopback test on/off\n", mac_loopback},
    {"class", "\tclass <a, b> - set class A or B\n", select_class},
    {"get", "\tget <reg_num> - read contents of PHY register\n", get_register},
    {"set", "\tset <reg_num> <16-bit val> - set contents of PHY register (no SW reset)\n",
     set_register},
    {"reset", "\treset - perform a SW reset\n", reset},
};

int run_ethphy(int argc, char **argv)
{
    // The command is registered before the PHY is opened. Until eth_phy_vnd_open() has stored the
    // port, its bus functions are null and mustn't be called.
    if (!eth_phy_vnd_port().mdio.read)
        return CMD_ERROR;  // the PHY couldn't be opened
    std::string_view word = argc > 1 ? argv[1] : "";
    for (const auto &action : actions) {
        if (word.starts_with(action.keyword)) {
            // A match implies that argv[1] exists, so argc is at least 2 and the range is valid;
            // it is empty if nothing follows the keyword.
            action.run({argv + 2, argv + argc});
            return CMD_OK;
        }
    }
    cmd_printf("Available ethphy commands:\n");
    for (const auto &action : actions)
        cmd_printf(action.usage);
    return CMD_OK;
}

}  // namespace

void eth_phy_register_command()
{
    int retcode = cmd_register("ethphy", "Ethernet PHY tests and registers", "<command> ...",
                               "Without a command, lists them.", run_ethphy);
    DBG_ASSERT(retcode == 0);
}
