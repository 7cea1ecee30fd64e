// wifi_cmd.cpp: the commands "wifi" that show and change settings. Those of the station, of the
// printer's own network and of its second configuration differ by the interface's number only.
#include "common/network/wifi/configuration/wifi_cmd.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/text/str.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"

namespace {

// --- settings with named values

struct word {
    const char *text;
    std::uint32_t value;
};

constexpr word securities[] = {{"open", 0}, {"wep", 1}, {"wpa", 2}, {"wpa2", 3}};
constexpr word wep_auth_modes[] = {{"open", 0}, {"shared", 1}, {"auto", 2}};
constexpr word enc_modes[] = {{"tkip", 0}, {"aes", 1}, {"both", 2}, {"ccmp", 1}};
constexpr word comm_modes[] = {{"infrastructure", 2}, {"adhoc", 1}};
constexpr word filter_modes[] = {{"disable", 0}, {"whitelist", 1}, {"blacklist", 2}};
constexpr word regions[] = {{"US", 0x10},  {"CAN", 0x20}, {"EUR", 0x30},
                            {"ESP", 0x31}, {"FRA", 0x32}, {"JPN", 0xFF}};

std::optional<std::uint8_t> value_of(std::span<const word> words, std::string_view text)
{
    for (const word &w : words)
        if (text == w.text)
            return static_cast<std::uint8_t>(w.value);
    return std::nullopt;
}

void show_word(std::span<const word> words, std::uint32_t value)
{
    for (const word &w : words) {
        if (w.value == value) {
            cmd_append_result("%s", w.text);
            return;
        }
    }
    cmd_append_result("error (%d)", value);
}

// Shows the setting, after storing the given word.
template <wifi_number number, const auto &words>
int run_word(int argc, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    auto value = argc == 2 ? value_of(words, argv[1]) : std::nullopt;
    if (argc > 2 || (argc == 2 && !value))
        return CMD_USAGE_ERROR;
    if (value)
        wifi_intf_set_var(iface, number, *value);
    show_word(words, wifi_intf_get_var(iface, number));
    return CMD_OK;
}

int run_mac_filter_mode(int argc, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    auto value = argc == 2 ? value_of(filter_modes, argv[1]) : std::nullopt;
    if (argc > 2 || (argc == 2 && !value))
        return CMD_USAGE_ERROR;
    if (value)
        wifi_intf_set_var_mac_filter_mode(iface, *value);
    show_word(filter_modes, wifi_intf_get_info(iface).mac_filter_mode);
    return CMD_OK;
}

int run_region(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 2) {
        std::uint32_t code;
        if (auto named = value_of(regions, argv[1]))
            code = *named;
        else if (str_to_u32(argv[1], &code) != 0 || code > 0xFF)
            return CMD_USAGE_ERROR;
        wifi_intf_set_var_locale(static_cast<std::uint8_t>(code));
    }
    std::uint8_t region = wifi_intf_get_var_locale();
    for (const word &w : regions) {
        if (w.value == region) {
            cmd_append_result("%s", w.text);
            return CMD_OK;
        }
    }
    cmd_append_result("%d", region);
    return CMD_OK;
}

// --- texts and keys. Secrets are never shown.

template <wifi_text text>
int run_text(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    if (argc == 2)
        wifi_intf_set_text(iface, text, argv[1]);
    cmd_append_result("%s", wifi_intf_get_text(iface, text).c_str());
    return CMD_OK;
}

int run_wpa_passphrase(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    if (argc == 1)
        return CMD_OK;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    wifi_intf_set_text(iface, WIFI_WPA_PASSPHRASE, argv[1]);
    std::uint8_t mode = wifi_intf_get_var(iface, WIFI_SEC_MODE);
    if (!argv[1][0])
        wifi_intf_set_var(iface, WIFI_SEC_MODE, WIFI_SEC_OPEN);
    else if (mode != WIFI_SEC_WPA)
        wifi_intf_set_var(iface, WIFI_SEC_MODE, WIFI_SEC_WPA2);
    return CMD_OK;
}

std::optional<std::uint8_t> read_key_index(const char *text)
{
    std::uint32_t index;
    if (str_to_u32(text, &index) != 0 || index >= wifi_wep_keys)
        return std::nullopt;
    return static_cast<std::uint8_t>(index);
}

int run_wep_key(int argc, char **argv)
{
    auto index = argc == 2 || argc == 3 ? read_key_index(argv[1]) : std::nullopt;
    if (!index)
        return CMD_USAGE_ERROR;
    if (argc == 3) {
        std::uint8_t iface = wifi_cmd_iface(argv[0]);
        std::string_view key = argv[2];
        wifi_intf_set_var(iface, WIFI_SEC_MODE, key.empty() ? WIFI_SEC_OPEN : WIFI_SEC_WEP);
        wifi_intf_set_var_wep_key(iface, *index, key);
        wifi_intf_set_var(iface, WIFI_WEP_KEY_LEN, static_cast<std::uint8_t>(key.size()));
    }
    cmd_append_result("%u", *index);
    return CMD_OK;
}

int run_wep_cur_key(int argc, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    auto index = argc == 2 ? read_key_index(argv[1]) : std::nullopt;
    if (argc > 2 || (argc == 2 && !index))
        return CMD_USAGE_ERROR;
    if (index)
        wifi_intf_set_var_wep_cur_key(iface, *index);
    cmd_append_result("%u", wifi_intf_get_info(iface).wep_cur_key);
    return CMD_OK;
}

int run_channel(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    if (argc == 2) {
        wifi_intf_set_var(iface, WIFI_CHANNEL, static_cast<std::uint8_t>(std::atoi(argv[1])));
        startApplyUapTimer();
    }
    cmd_printf(iface == WIFI_INTF_UAP ? "Current uAP channel is set to %d\n"
                                      : "Current uAP Pri0 channel is set to %d\n",
               wifi_intf_get_var(iface, WIFI_CHANNEL));
    return CMD_OK;
}

int run_mac_filter_add(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    return wifi_intf_add_mac_filter(wifi_cmd_iface(argv[0]), argv[1]) == 0 ? CMD_OK : CMD_ERROR;
}

int run_mac_filter_remove(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    wifi_intf_remove_mac_filter(wifi_cmd_iface(argv[0]), argv[1]);
    return CMD_OK;
}

int run_mac_filter_flush(int, char **argv)
{
    wifi_intf_flush_mac_filter(wifi_cmd_iface(argv[0]));
    cmd_printf("Flushed the uAP MAC filter list.\n");
    return CMD_OK;
}

// --- on and off

template <bool on>
int run_enable(int argc, char **argv)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    wifi_intf_set_var(iface, WIFI_IS_ENABLED, on);
    if (iface == WIFI_INTF_STA)
        cmd_printf("WiFi STA: %s\n", on ? "Enabled" : "Disabled");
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

int run_defaults(int argc, char **argv)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    if (std::string_view{argv[0]} != "wifi defaults") {
        wifi_intf_var_restore_defaults(wifi_cmd_iface(argv[0]), wifi_all_groups);
        return CMD_OK;
    }
    wifi_intf_hw_var_restore_defaults(wifi_all_hw_groups);
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface)
        wifi_intf_var_restore_defaults(iface, wifi_all_groups);
    return CMD_OK;
}

// Until the script is stopped.
void switch_power_for_ever(std::uint32_t period_ms)
{
    std::uint8_t is_on;
    do {
        wifi_module_power_state(&is_on);
        cmd_printf(is_on ? "  Turn off radio \n" : "  Turn on radio \n");
        is_on ? wifi_module_power_off() : wifi_module_power_on();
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
    if (argc == 3)
        wifi_intf_set_var_ed_mac(WIFI_INTF_STA, static_cast<std::uint8_t>(std::atoi(argv[1])),
                                 static_cast<std::uint8_t>(std::atoi(argv[2])));
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    cmd_printf("ED_Mac: lower = 0x%x, upper = 0x%x\n", info.ed_mac_lower, info.ed_mac_upper);
    return CMD_OK;
}

// --- Wi-Fi Protected Setup

int run_wps_cancel(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wifi_intf_wait_for_wps_end();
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

constexpr char info_help[] = "Print current values of assorted configuration info";
constexpr char ssid_help[] = "Set (or view) the current SSID";
constexpr char prefix_usage[] = "[<ssid_prefix>]";
constexpr char security_usage[] = "[open|wep|wpa|wpa2]";
constexpr char wep_key_usage[] = "<index> [<key value>]";
constexpr char wep_key_notes[] = "<index> valid range is 0-3";
constexpr char cur_key_notes[] = "<index> is optional, allowable values are 0-3";
constexpr char passphrase_notes[] = "This command automatically sets the security mode to WPA/WPA2 "
                                    "if it is not already set and you "
                                    "give a supply a <new passphrase>";
constexpr char enc_help[] = "Set (or view) the wpa encryption mode";
constexpr char enc_notes[] = "both means tkip and aes. aes may also be known as ccmp";
constexpr char filter_usage[] = "[disable|whitelist|blacklist]";
constexpr char register_notes[] = " type - 1:MAC/SOC, 2:BPP, 3:RF, 5:CAU";

// The same commands for the station and for the printer's own network, under "wifi sta ", "wifi uap
// " and "wifi uap_pri0_".
enum forms : std::uint8_t { sta = 1, uap = 2, pri0 = 4, every = 7, access_points = 6 };
struct intf_command {
    forms where;
    cmd_definition command;
};
constexpr intf_command intf_commands[] = {
    {every, {"enable", "enable this interface", nullptr, nullptr, run_enable<true>}},
    {every, {"disable", "disable this interface", nullptr, nullptr, run_enable<false>}},
    {every, {"defaults", "Restore the default settings", nullptr, nullptr, run_defaults}},
    {every, {"info", info_help, nullptr, nullptr, run_wifi_intf_info, cmd_harmless}},
    {every, {"ssid", ssid_help, "[<ssid>]", nullptr, run_text<WIFI_SSID>}},
    {access_points,
     {"ssid_prefix", "Set (or view) the SSID prefix", prefix_usage, nullptr,
      run_text<WIFI_SSID_PREFIX>}},
    {every,
     {"security", "Set (or view) the security mode", security_usage, nullptr,
      run_word<WIFI_SEC_MODE, securities>}},
    {every,
     {"wep_auth_mode", "Set (or view) the wep auth mode", "[shared|open|auto]", nullptr,
      run_word<WIFI_WEP_AUTH_MODE, wep_auth_modes>}},
    {every, {"wep_key", "Set (or view) wep key", wep_key_usage, wep_key_notes, run_wep_key}},
    {every,
     {"wep_cur_key", "Set (or view) index of active wep key", "[<index>]", cur_key_notes,
      run_wep_cur_key}},
    {every,
     {"wpa_passphrase", "Set (or view) the wpa passphrase", "[<new passphrase>]", passphrase_notes,
      run_wpa_passphrase}},
    {sta,
     {"comm_mode", "Set (or view) communication mode", "[infrastructure|adhoc]", nullptr,
      run_word<WIFI_COMM_MODE, comm_modes>}},
    {access_points,
     {"wpa_enc_mode", enc_help, "[tkip|aes|both]", enc_notes, run_word<WIFI_ENC_MODE, enc_modes>}},
    {access_points,
     {"channel", "Set (or view) the current uAP channel", "wifi uap channel <channel_number>",
      nullptr, run_channel}},
    {access_points,
     {"mac_filter_mode", "Set (or view) the uAP MAC filter mode", filter_usage, nullptr,
      run_mac_filter_mode}},
    {access_points,
     {"mac_filter_add", "Add entry into the uAP MAC filter list",
      "command followed by MAC address to be added", nullptr, run_mac_filter_add}},
    {access_points,
     {"mac_filter_remove", "Remove entry into the uAP MAC filter list",
      "command followed by MAC address to be removed", nullptr, run_mac_filter_remove}},
    {access_points,
     {"mac_filter_count", "Count for uAP MAC filter list", nullptr, nullptr,
      run_wifi_mac_filter_count, cmd_harmless}},
    {access_points,
     {"mac_filter_flush", "Flush for uAP MAC filter list", nullptr, nullptr, run_mac_filter_flush}},
};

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
    {"wifi info", info_help, nullptr, nullptr, run_wifi_info, cmd_harmless},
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

constexpr struct {
    forms form;
    std::string_view prefix;
    std::uint8_t iface;
} prefixes[] = {
    {sta, "wifi sta ", WIFI_INTF_STA},
    {uap, "wifi uap ", WIFI_INTF_UAP},
    {pri0, "wifi uap_pri0_", WIFI_INTF_UAP_PRI0},
};

void register_command(const cmd_definition &command)
{
    int result = cmd_register(command);
    DBG_ASSERT(CMD_OK == result);
}

}  // namespace

std::uint8_t wifi_cmd_iface(const char *path)
{
    for (auto [form, prefix, iface] : prefixes)
        if (std::string_view{path}.starts_with(prefix))
            return iface;
    return WIFI_INTF_STA;
}

void wireless_register_cmds()
{
    for (const cmd_definition &group : groups)
        register_command(group);
    for (const intf_command &each : intf_commands) {
        for (auto [form, prefix, iface] : prefixes) {
            if (!(each.where & form))
                continue;
            cmd_definition command = each.command;
            std::string path = std::string{prefix} + command.path;
            command.path = path.c_str();
            register_command(command);
        }
    }
    for (const cmd_definition &command : commands)
        register_command(command);
    iperf_register_cmd();
    wifi_oem_register_commands();
}
