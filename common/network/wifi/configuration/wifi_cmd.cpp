// wifi_cmd.cpp: the commands "wifi" for the radio and the module, and for Wi-Fi Protected Setup.
#include <algorithm>

#include "common/base/text/str.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/configuration/wifi_cmd.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"

namespace {

// --- the radio

constexpr wifi_word regions[] = {{"US", wifi_region_us},      {"CAN", wifi_region_canada},
                                 {"EUR", wifi_region_europe}, {"ESP", wifi_region_spain},
                                 {"FRA", wifi_region_france}, {"JPN", wifi_region_japan}};

int run_region(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 2) {
        std::uint32_t code;
        if (auto named = wifi_cmd_value(regions, argv[1]))
            code = *named;
        else if (str_to_u32(argv[1], &code) != 0 || code > 0xFF)
            return CMD_USAGE_ERROR;
        wifi_intf_set_var_locale(static_cast<std::uint8_t>(code));
    }
    std::uint8_t region = wifi_intf_get_var_locale();
    if (const char *name = wifi_cmd_word(regions, region))
        cmd_append_result("%s", name);
    else
        cmd_append_result("%d", region);
    return CMD_OK;
}

template <bool on>
int run_radio(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wifi_intf_set_var_hw_enable(on);
    return CMD_OK;
}

int run_defaults(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wifi_intf_var_oem_restore_wireless_defaults();
    return CMD_OK;
}

// Until the script is stopped.
void switch_power_for_ever(std::uint32_t period_ms)
{
    std::uint8_t is_on;
    do {
        wifi_module_power_state(&is_on);
        if (is_on) {
            cmd_printf("  Turn off radio \n");
            wifi_module_power_off();
        } else {
            cmd_printf("  Turn on radio \n");
            wifi_module_power_on();
        }
    } while (cmd_sleep(std::max(period_ms / TX_MSEC_PER_TICK, 1u)));
}

int run_power(int argc, char **argv)
{
    if (std::uint32_t period;
        argc == 3 && std::string_view{argv[1]} == "test" && str_to_u32(argv[2], &period) == 0) {
        switch_power_for_ever(period);
        return CMD_OK;
    }
    std::string_view order = argc == 2 ? argv[1] : "";
    if (argc > 2 || (argc == 2 && order != "on" && order != "off"))
        return CMD_USAGE_ERROR;
    if (order == "on")
        wifi_module_power_on();
    else if (order == "off")
        wifi_module_power_off();
    std::uint8_t is_on;
    wifi_module_power_state(&is_on);
    cmd_append_result(is_on ? "on" : "off");
    return CMD_OK;
}

int run_wws(int argc, char **argv)
{
    std::string_view order = argc == 2 ? argv[1] : "";
    if (order == "enable" || order == "disable")
        wifi_intf_set_var_wws(order == "enable");
    cmd_printf("World Wide Safe - %s\n", wifi_intf_get_var_wws() ? "Enabled" : "Disabled");
    return CMD_OK;
}

int run_uap_active_config(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 2) {
        bool second = std::string_view{argv[1]} == "1";
        wifi_uap_set_active_config(second ? WIFI_INTF_UAP_PRI0 : WIFI_INTF_UAP);
        startApplyUapTimer();
    }
    cmd_printf(wifi_uap_get_active_config() == WIFI_INTF_UAP ? "uAP\n" : "uAP_Pri0\n");
    return CMD_OK;
}

int run_write_edmac(int argc, char **argv)
{
    if (argc == 3) {
        std::uint32_t lower, upper;
        if (str_to_u32(argv[1], &lower) != 0 || str_to_u32(argv[2], &upper) != 0 ||
            std::max(lower, upper) > 0xFF)
            return CMD_USAGE_ERROR;
        wifi_intf_set_var_ed_mac(WIFI_INTF_STA, static_cast<std::uint8_t>(lower),
                                 static_cast<std::uint8_t>(upper));
    }
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    cmd_printf("ED_Mac: lower = 0x%x, upper = 0x%x\n", info.ed_mac_lower, info.ed_mac_upper);
    return CMD_OK;
}

// --- Wi-Fi Protected Setup

int run_wps_cancel(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wifi_intf_stop_wps();
    return CMD_OK;
}

int run_wps_start(int argc, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    bool is_station = iface == WIFI_INTF_STA;
    const char *ssid = nullptr, *pin = nullptr;
    if (argc % 2 == 0)
        return CMD_USAGE_ERROR;
    for (int i = 1; i < argc; i += 2) {
        std::string_view name = argv[i];
        if (name == "pin")
            pin = argv[i + 1];
        else if (name == "ssid" && is_station)
            ssid = argv[i + 1];
        else
            return CMD_USAGE_ERROR;
    }
    wirelessStartWPS(iface, is_station ? WPS_ENROLLEE : WPS_REGISTRAR, ssid, pin);
    return CMD_OK;
}

int run_wps_genpin(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Generated WPS PIN is : %s\n", wps_generate_pin().c_str());
    return CMD_OK;
}

// --- the rest

int run_echo(int argc, char **argv)
{
    for (int i = 0; i < argc; ++i)
        cmd_printf("argv[%lu] (%2d bytes): %s\n", i, std::string_view{argv[i]}.size(), argv[i]);
    return CMD_OK;
}

int run_usbsuspend(int argc, char **)
{
    // Its 0 and -1 are CMD_OK and CMD_ERROR.
    return argc != 1 ? CMD_USAGE_ERROR : wlan_usb_suspend(nullptr);
}

int run_usbresume(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wlan_usb_resume();
    return CMD_OK;
}

int run_speed(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Link Speed: %d kbps\n", wifi_intf_get_link_speed_kbps());
    return CMD_OK;
}

int run_link(int, char **)
{
    static constexpr const char *names[] = {"Down", "Connected", "Connecting", "ERROR"};
    cmd_printf("\nWifi Current Link Status: %s\n", names[wifi_intf_get_sta_link_status()]);
    return CMD_OK;
}

constexpr char register_notes[] = " type - 1:MAC/SOC, 2:BPP, 3:RF, 5:CAU";

constexpr cmd_definition groups[] = {
    {"wifi", nullptr, nullptr, nullptr, nullptr},
    {"wifi sta", nullptr, nullptr, nullptr, nullptr},
    {"wifi uap", nullptr, nullptr, nullptr, nullptr},
};

constexpr cmd_definition commands[] = {
    {"wifi sta wps", nullptr, nullptr, nullptr, nullptr},
    {"wifi sta wps cancel", "Cancel WPS if it is running", nullptr, nullptr, run_wps_cancel},
    {"wifi sta wps start", "Run wps enrollee (optionally specify pin and ssid)",
     "[ssid <ssid>] [pin <pin>]", "<ssid> names with spaces must be escaped with a slash (\\)",
     run_wps_start},
    {"wifi sta wps genpin", "Generate WPS PIN", nullptr, nullptr, run_wps_genpin},
    {"wifi uap wps", nullptr, nullptr, nullptr, nullptr},
    {"wifi uap wps cancel", "Cancel WPS if it is running", nullptr, nullptr, run_wps_cancel},
    {"wifi uap wps start", "Run wps registrar", nullptr, nullptr, run_wps_start},
    {"wifi sta speed", "", nullptr, nullptr, run_speed, cmd_harmless},
    {"wifi sta link", "", nullptr, nullptr, run_link, cmd_harmless},
    {"wifi info", wifi_info_help, nullptr, nullptr, run_wifi_info, cmd_harmless},
    {"wifi enable", "Enable the radio", nullptr, nullptr, run_radio<true>},
    {"wifi disable", "Disable the radio", nullptr, nullptr, run_radio<false>},
    {"wifi customie", "Set CUSTOM IE", "<iface_id> <index> <mask> <buffer>",
     "iface_id : 1-> uAP, 2-> WFD", run_wifi_customie},
    {"wifi defaults", "Restore default settings", nullptr, nullptr, run_defaults},
    {"wifi power", "View/set the wifi board's power setting", "[on|off|test [ms]]", nullptr,
     run_power},
    {"wifi region", "View/set region", "[<region>]",
     "<region> may be one of US, CAN, EUR, ESP, FRA, JPN or a numeric value", run_region},
    {"wifi scan", "Scan to find available SSIDs", "[<ssid>]",
     "specifying <ssid> does a directed scan for that ssid", run_wifi_scan},
    {"wifi storedscan", "View results of most recent scan", nullptr, nullptr, run_wifi_storedscan,
     cmd_harmless},
    {"wifi echo", "Test command to echo argc/argv", "[<arg 1>] [<arg 2>] ...",
     "specify as many arguments as you would like", run_echo, cmd_harmless},
    {"wifi usbsuspend", "", nullptr, nullptr, run_usbsuspend},
    {"wifi usbresume", "", nullptr, nullptr, run_usbresume},
    {"wifi wws", "View/set World Wide Safe Configuration", "enable|disable", "", run_wws},
    {"wifi uap_active_config",
     "View/set the currently active uAP Configuratio, 0: uAP, 1: uAP_Pri0\n", "", "",
     run_uap_active_config},
    {"wifi pwrcfg", "Used to issue wifi pwr cfg commands", "get|<set region>", "", run_wifi_pwrcfg},
    {"wifi pwr", "Used to issue wifi pwr", "(Power)|(Power Fixed)|(Power Fixed Disabled)", "",
     run_wifi_pwr},
    {"wifi version", "Used to get wifi FW version", "", "", run_wifi_version, cmd_harmless},
    {"wifi readreg", "Used to read wlan register", "(type)|(offset)", register_notes,
     run_wifi_readreg},
    {"wifi writereg", "Used to write wlan register", "(type)|(offset)|(value)", register_notes,
     run_wifi_writereg},
    {"wifi write_edmac", "Used to write setup upper and lower value of ED_Mac",
     "wifi write_edmac <lower> <upper>", "Note: lower[0x0~0xFF], upper[0x0~0xFF]", run_write_edmac},
};

}  // namespace

void wireless_register_cmds()
{
    cmd_register_all(groups);
    wifi_register_interface_cmds();
    cmd_register_all(commands);
    iperf_register_cmd();
    wifi_oem_register_commands();
}
