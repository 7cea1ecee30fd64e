// wifi_module_cmd.cpp: the commands "wifi" that reach into the module, for service.
#include <algorithm>
#include <array>
#include <memory>
#include <string_view>

#include "common/base/text/str.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_cmd.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"

namespace {

constexpr unsigned bytes_per_line = 28;

int say_result(int result)
{
    if (result < 0)
        cmd_printf("The module can't do that.\n");
    return CMD_OK;
}

void show_custom_ies()
{
    cmd_printf("\n\nGlobal Custom IE array contents are as follows:\n");
    for (std::uint8_t index = 0; index < wifi_custom_ies; ++index) {
        std::uint16_t mask, length;
        if (wifi_chip_call(&wifi_chip::get_custom_ie, index, &mask, &length) == 0)
            cmd_printf("IE Index: %x, Mask: %x, IE_length: %x\n\n", index, mask, length);
    }
}

// Only the configuration of the printer's own network that is in use can have elements.
bool takes_custom_ie(std::uint32_t iface)
{
    return iface == wifi_uap_get_active_config() &&
           wifi_intf_get_var(static_cast<std::uint8_t>(iface), WIFI_IS_ENABLED) != 0;
}

}  // namespace

int run_wifi_version(int, char **)
{
    for (bool extended : {false, true}) {
        char text[128] = {};
        if (wifi_chip_call(&wifi_chip::get_version, extended, static_cast<char *>(text),
                           sizeof text) == 0)
            cmd_printf(extended ? "VersionEx: %s\n" : "Version: %s\n", text);
        else
            cmd_printf(extended ? "Get VersionEx Failed\n" : "Get Version Failed\n");
    }
    return CMD_OK;
}

int run_wifi_readreg(int argc, char **argv)
{
    std::uint32_t type, offset, value = 0;
    if (argc != 3 || str_to_u32(argv[1], &type) != 0 || str_to_u32(argv[2], &offset) != 0)
        return CMD_USAGE_ERROR;
    int result = wifi_chip_call(&wifi_chip::read_register, type, offset, &value);
    if (result == 0)
        cmd_printf("Register value: 0x%X\n", value);
    return say_result(result);
}

int run_wifi_writereg(int argc, char **argv)
{
    std::uint32_t type, offset, value;
    if (argc != 4 || str_to_u32(argv[1], &type) != 0 || str_to_u32(argv[2], &offset) != 0 ||
        str_to_u32(argv[3], &value) != 0)
        return CMD_USAGE_ERROR;
    return say_result(wifi_chip_call(&wifi_chip::write_register, type, offset, value));
}

int run_wifi_pwr(int argc, char **argv)
{
    if (argc > 4) {
        cmd_printf("Too many arguments for Set Power\n");
        return CMD_OK;
    }
    if (argc == 1) {
        int dbm = wifi_chip_call(&wifi_chip::get_tx_power);
        if (dbm >= 0)
            cmd_printf("Current Power is %d dBm\n", dbm);
        return say_result(dbm);
    }
    // The power in dBm, whether it is fixed, and whether the radio is off.
    int values[] = {0, 1, 0};
    for (int i = 1; i < argc; ++i) {
        auto value = str_to_number<int>(argv[i]);
        if (!value)
            return CMD_USAGE_ERROR;
        values[i - 1] = *value;
    }
    auto [dbm, is_fixed, is_off] = values;
    return say_result(wifi_chip_call(&wifi_chip::set_tx_power, dbm, is_fixed, is_off));
}

int run_wifi_pwrcfg(int argc, char **argv)
{
    if (argc == 3 && std::string_view{argv[1]} == "set") {
        std::uint32_t region;
        if (str_to_u32(argv[2], &region) != 0 || region > 0xFF)
            return CMD_USAGE_ERROR;
        cmd_printf("Set Power limit configuration for region 0x%X\n", region);
        return say_result(
            wifi_chip_call(&wifi_chip::set_power_limits, static_cast<std::uint8_t>(region)));
    }
    if (argc > 2 || (argc == 2 && std::string_view{argv[1]} != "get"))
        return CMD_USAGE_ERROR;
    auto limits = std::make_unique<std::array<std::uint8_t, wifi_power_limits_size>>();
    int result = wifi_chip_call(&wifi_chip::get_power_limits, limits->data());
    if (result != 0)
        return say_result(result);
    cmd_printf("Power Limit Configuration\n");
    for (unsigned i = 0; i < limits->size(); ++i)
        cmd_printf(i % bytes_per_line == bytes_per_line - 1 ? " 0x%02X\n" : " 0x%02X",
                   (*limits)[i]);
    cmd_printf("\n\n");
    return CMD_OK;
}

int run_wifi_customie(int argc, char **argv)
{
    if (argc != 5) {
        show_custom_ies();
        return CMD_OK;
    }
    std::uint32_t iface, index, mask;
    std::array<std::uint8_t, 256> bytes{};
    std::string_view text = argv[4];
    if (str_to_u32(argv[1], &iface) != 0 || str_to_u32(argv[2], &index) != 0 ||
        str_to_u32(argv[3], &mask) != 0 || mask > UINT16_MAX || text.size() > 2 * bytes.size() ||
        hex_to_bytes(argv[4], bytes.data(), bytes.size()) * 2 != static_cast<int>(text.size()))
        return CMD_USAGE_ERROR;
    auto length = static_cast<std::uint16_t>(text.size() / 2);
    cmd_printf("Set Custom IE for index %d mask 0x%X length %d\n%s\n", index, mask, length,
               argv[4]);
    int result = -1;
    if (takes_custom_ie(iface)) {
        // An index that doesn't fit must not become a valid one.
        auto chip_index = static_cast<std::uint8_t>(std::min(index, 0xFFu));
        result = wifi_chip_call(&wifi_chip::set_custom_ie, chip_index,
                                static_cast<std::uint16_t>(mask), bytes.data(), length);
    }
    say_result(result);
    show_custom_ies();
    return CMD_OK;
}
