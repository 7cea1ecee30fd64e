// gpio_cmd.cpp: the "gpio" command, which shows how pins are set up and what they read.
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/gpio/gpio_banks.h"
#include "kits/board/bus.h"

namespace {

// Reads the registers at the moment of the call, so it works for pins that aren't open, too. The
// raw level ignores the logic setting: an active-low pin that shows 1 here is inactive.
void dump_pin(const gpio_bank_t &bank, const gpio_pin_t &pin)
{
    cmd_printf("GPIO: Pin %2d Bank %c - %8s: ", pin.number, 'A' + bank.config->bank,
               pin.is_open ? "Open" : "Not Open");
    cmd_printf("Logic Setting: %11s, Raw Data: %d, ISR - 0x%x, CFG - 0x%x\n",
               pin.logic_setting == GPIO_LOGIC_SETTING_ACTIVE_LOW ? "Active Low" : "Active High",
               gpio_read_register(bank, DataIn) >> pin.number & 1, bus_address(pin.isr_callback),
               bus_read32(pin.cfg_reg));
}

void dump_all()
{
    for (const gpio_bank_t &bank : gpio_banks()) {
        for (std::uint32_t number = 0; number < bank.config->number_of_pins; ++number)
            dump_pin(bank, bank.pin_list[number]);
    }
}

// Both texts must be numbers, with bank 0 for A: "3 7" is pin 7 of bank D. An unknown bank or pin
// prints nothing here and returns an error, which makes run_gpio() show the usage.
int dump_one(const char *bank_text, const char *pin_text)
{
    std::uint32_t id, number;
    if (str_to_u32(bank_text, &id) != 0 || str_to_u32(pin_text, &number) != 0)
        return CMD_ERROR;
    const gpio_bank_t *bank = gpio_find_bank(id);
    // The number indexes pin_list below, so it is checked against this bank's own count.
    if (!bank || number >= bank->config->number_of_pins)
        return CMD_ERROR;
    dump_pin(*bank, bank->pin_list[number]);
    return CMD_OK;
}

int show_usage()
{
    cmd_printf("GPIO: - Serial Callback Command Center -\n");
    cmd_printf("GPIO: Supported Commands:\n");
    cmd_printf("GPIO: gpio dump <bank-num> <pin>\n");
    cmd_printf("GPIO: gpio dump all\n");
    return CMD_ERROR;
}

// argc counts the command's own name, so "gpio dump all" has 3 words and "gpio dump 3 7" has 4.
// What matches neither form falls through to the usage and returns an error.
int run_gpio(int argc, char **argv)
{
    if (argc < 3 || std::strcmp(argv[1], "dump") != 0)
        return show_usage();
    if (argc == 3 && std::strcmp(argv[2], "all") == 0) {
        dump_all();
        return CMD_OK;
    }
    if (argc == 4 && dump_one(argv[2], argv[3]) == CMD_OK)
        return CMD_OK;
    return show_usage();
}

}  // namespace

void gpio_cmd_init()
{
    int i_res = cmd_register("gpio", "Show how pins are set up and what they read", nullptr,
                             nullptr, run_gpio);
    DBG_ASSERT_VALUE(CMD_OK == i_res, i_res);
}
