// wifi_report_cmd.cpp: what the commands "wifi" show of the interfaces, the radio and the networks
// around.
#include <algorithm>
#include <memory>

#include "common/base/text/printable.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_cmd.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/interface/uap_channel.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/system/uuid/uuid.h"

namespace {

constexpr unsigned scan_polls = 300;
constexpr std::uint32_t scan_poll_ticks = 10;

void print_mac(const char *before, const std::uint8_t *mac, const char *after)
{
    cmd_printf("%s%02x:%02x:%02x:%02x:%02x:%02x%s", before, mac[0], mac[1], mac[2], mac[3], mac[4],
               mac[5], after);
}

const char *wep_auth_name(std::uint8_t mode, bool is_station)
{
    if (mode == WIFI_WEP_OPEN)
        return "Open";
    if (mode == WIFI_WEP_SHARED)
        return "Shared";
    return mode == WIFI_WEP_AUTO && is_station ? "Auto" : "Unknown";
}

void print_security(const wifi_intf_info_t &info, bool is_station)
{
    if (info.sec_mode == WIFI_SEC_WEP)
        cmd_printf("    Security: WEP (%s Auth using key %d)\n",
                   wep_auth_name(info.wep_auth_mode, is_station), info.wep_cur_key);
    else if (info.sec_mode == WIFI_SEC_WPA || info.sec_mode == WIFI_SEC_WPA2 ||
             info.sec_mode == WIFI_SEC_WPA_OR_WPA2)
        cmd_printf("    Security: WPA/WPA2 \n");
    else
        cmd_printf("    Security: Open Access\n");
}

void print_stations()
{
    wifi_uap_station_list list{};
    if (wifi_chip_call(&wifi_chip::get_stations, &list) != 0) {
        cmd_printf("    (Error) Could not retrieve station list\n");
        return;
    }
    cmd_printf("    Attached Stations\n");
    for (unsigned i = 0; i < std::min<unsigned>(list.count, std::size(list.stations)); ++i) {
        print_mac("      ", list.stations[i].mac_addr, "");
        cmd_printf("    RSSI: %d\n", list.stations[i].rssi);
    }
    if (list.count == 0)
        cmd_printf("      (none)\n");
}

void print_access_point(std::uint8_t iface, const wifi_intf_info_t &info)
{
    static constexpr const char *modes[] = {"Disabled", "Whitelist", "Blacklist"};
    cmd_printf("    MAC Filter mode: %s\n",
               info.mac_filter_mode < std::size(modes) ? modes[info.mac_filter_mode] : "");
    if (WlanIsRadioOn() && info.is_enabled && iface == wifi_uap_get_active_config()) {
        cmd_printf("    Current Channel: %d\n    Default Channel: %d\n", info.channel,
                   wifi_uap_fallback_channel);
        print_stations();
    }
    cmd_printf("    MAC Filter List:\n");
    for (const auto &entry : info.mac_filter_list)
        if (std::ranges::any_of(entry, [](auto byte) { return byte != 0; }))
            print_mac("      ", entry, "\n");
}

void wireless_cmd_print_intf_info(std::uint8_t iface)
{
    // By wifi_intf_id_t. There is no report of Wi-Fi Direct.
    static constexpr const char *headings[] = {"Station", "Micro-AP", "", "Micro-AP Pri0"};
    bool is_station = iface == WIFI_INTF_STA;
    wifi_intf_info_t info = wifi_intf_get_info(iface);
    cmd_printf("\n  %s:\n    Currently: %s\n", headings[iface],
               info.is_enabled ? "Enabled" : "Disabled");
    cmd_printf("    SSID: %s%s\n", is_station ? "" : info.ssid_prefix,
               info.ssid[0] ? info.ssid : "[Unconfigured]");
    if (is_station) {
        cmd_printf("    Mode: %s\n", info.comm_mode == WIFI_AD_HOC ? "Ad Hoc" : "Infrastructure");
        if (std::int32_t dbm; wifi_get_sta_rssi(&dbm) == 0)
            cmd_printf("    Signal[1-5]: %d    (dbm: %ld)\n", wifi_rssi_to_bars(dbm), dbm);
    }
    print_security(info, is_station);
    if (!is_station)
        print_access_point(iface, info);
}

void print_region()
{
    static constexpr struct {
        std::uint8_t code;
        const char *name;
    } names[] = {
        {wifi_region_canada, "Canada"}, {wifi_region_europe, "Europe"},
        {wifi_region_spain, "Spain"},   {wifi_region_france, "France"},
        {wifi_region_japan, "Japan"},
    };
    auto region =
        std::ranges::find(names, wifi_intf_get_var_locale(), [](auto &n) { return n.code; });
    cmd_printf("  Region code :  %s\n", region == std::end(names) ? "US" : region->name);
}

void print_network(const scan_entry &entry)
{
    static constexpr const char *securities[] = {
        "None", "WEP", "WPA", "WPA2", "WPA Enterprise", "WPA2 Enterprise"};
    const std::uint8_t *mac = entry.bssid;
    cmd_printf(" SSID ..      %s \n", str_printable(entry.ssid).c_str());
    cmd_printf(" BSSID ..     [%02x%02x%02x%02x%02x%02x] \n", mac[0], mac[1], mac[2], mac[3],
               mac[4], mac[5]);
    cmd_printf(" type:        %s \n",
               entry.mode == WIFI_INFRASTRUCTURE ? "INFRASTRUCTURE" : "AD HOC");
    cmd_printf(" encryption:  %s\n",
               securities[entry.sec_mode < std::size(securities) ? entry.sec_mode : 0]);
    cmd_printf(" dbm:         %d \n signal[1-5]: %d \n channel:     %d \n", entry.signal_dbm,
               entry.signal_bars, entry.channel);
    cmd_printf(" WPS support? %s%s%s\n\n", entry.wps_flags & WIFI_WPS_SUPPORTED ? "PIN " : "",
               entry.wps_flags & WIFI_WPS_PUSH_BUTTON ? "PBC " : "",
               entry.wps_flags & WIFI_WPS_BUTTON_PRESSED ? "PBC IS ACTIVE" : "");
}

bool wait_for_scan()
{
    for (unsigned poll = 0; wifi_intf_get_scan_state(); ++poll) {
        if (poll == scan_polls || !cmd_sleep(scan_poll_ticks)) {
            cmd_printf("Wireless Scan Timeout!!\n");
            return false;
        }
    }
    return true;
}

void wireless_cmd_print_scan_results()
{
    auto found = std::make_unique<scan_info>();
    wifi_intf_get_var_scan_info(found.get());
    cmd_printf("Scan Results\nNumber SSIDs: %d\n", found->count);
    std::for_each_n(found->entries, found->count, print_network);
}

}  // namespace

int run_wifi_intf_info(int argc, char **argv)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    wireless_cmd_print_intf_info(wifi_cmd_iface(argv[0]));
    return CMD_OK;
}

int run_wifi_info(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("\nWifi status:\n\n");
    if (!WlanIsRadioOn())
        cmd_printf("  WARNING: WIRELESS BOARD IS NOT ENUMERATED\n");
    cmd_printf("  Radio is %s (power is %s)\n",
               wifi_intf_get_var_hw_enable() ? "Enabled" : "Disabled",
               WlanIsRadioOn() ? "on" : "off");
    print_region();
    cmd_printf("  World Wide Safe (WWS) :  %s\n", wifi_intf_get_var_wws() ? "Enabled" : "Disabled");
    print_mac("\n  STA MAC: ", wifi_intf_get_info(WIFI_INTF_STA).mac_addr, "\n");
    wireless_cmd_print_intf_info(WIFI_INTF_STA);
    cmd_printf("\n  Currently active uAP configuration:  %s\n",
               wifi_uap_get_active_config() == WIFI_INTF_UAP ? "uAP" : "uAP_Pri0");
    print_mac("\n  UAP MAC: ", wifi_intf_get_info(WIFI_INTF_UAP).mac_addr, "\n");
    wireless_cmd_print_intf_info(WIFI_INTF_UAP);
    print_mac("\n  UAP Pri0 MAC: ", wifi_intf_get_info(WIFI_INTF_UAP_PRI0).mac_addr, "\n");
    wireless_cmd_print_intf_info(WIFI_INTF_UAP_PRI0);
    char uuid[uuid_text_size] = {};
    uuid_to_string(uuid, sizeof uuid);
    cmd_printf("\nUUID: %s\n\n", uuid);
    return CMD_OK;
}

int run_wifi_scan(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    const unsigned scans_before = wifi_config_scan_count();
    wifi_intf_start_scan(argc == 2 ? argv[1] : nullptr);
    if (!wait_for_scan())
        return CMD_ERROR;
    if (wifi_config_scan_count() == scans_before) {
        cmd_printf("Wireless Scan Failed!!\n");
        return CMD_ERROR;
    }
    wireless_cmd_print_scan_results();
    return CMD_OK;
}

int run_wifi_storedscan(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Stored ");
    if (!wait_for_scan())
        return CMD_ERROR;
    wireless_cmd_print_scan_results();
    return CMD_OK;
}

int run_wifi_mac_filter_count(int, char **argv)
{
    std::uint8_t iface = wifi_cmd_iface(argv[0]);
    cmd_printf("Count for the %s MAC filter list is %d\n",
               iface == WIFI_INTF_UAP ? "uAP" : "uAP Pri0", wifi_intf_get_mac_filter_count(iface));
    return CMD_OK;
}
