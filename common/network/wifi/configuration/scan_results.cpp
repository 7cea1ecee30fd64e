// scan_results.cpp: scans, and the search for the station's network among their results.
#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>
#include <span>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/network_search.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/settings/network_names.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr unsigned search_rounds = 2;
constexpr int weakest_dbm = -100;

unsigned scan_count;

// Looks for a network in the last scan, and stores what it finds in the station's settings.
// `stored` is the name that they have, and `wanted` that or another spelling.
bool find_ssid(const char *stored, const char *wanted)
{
    auto found = std::make_unique<scan_info>();
    wifi_intf_get_var_scan_info(found.get());
    std::span networks{found->entries, found->count};
    auto network = std::ranges::find_if(
        networks, [=](const scan_entry &entry) { return std::strcmp(entry.ssid, wanted) == 0; });
    if (network == networks.end())
        return false;
    wifi_intf_set_found_network(stored, network->ssid, network->sec_mode);
    WIFI_LOG(LOG_INFO, "@@@ Security=%d\n", network->sec_mode);
    return true;
}

// A hidden network answers only to its name.
bool search_hidden(const char *stored, const std::string &wanted)
{
    return wanted.size() <= wifi_max_ssid && scan_ap(wanted.c_str()) &&
           find_ssid(stored, wanted.c_str());
}

bool search(const char *ssid)
{
    const std::string converted = wifi_ssid_convert_for_match(ssid);
    if (scan_ap(nullptr) && (find_ssid(ssid, ssid) || find_ssid(ssid, converted.c_str())))
        return true;
    if (search_hidden(ssid, ssid))
        return true;
    return converted != ssid && search_hidden(ssid, converted);
}

}  // namespace

void wifi_sort_scan_info(scan_info &found)
{
    found.count = std::min<std::uint8_t>(found.count, MAX_SSID_NAMES);
    std::span networks{found.entries, found.count};
    std::ranges::stable_sort(networks, std::greater{},
                             [](const scan_entry &entry) { return int{entry.signal_dbm}; });
    for (std::uint8_t rank = 1; scan_entry &entry : networks) {
        entry.signal_dbm =
            static_cast<std::int8_t>(std::clamp<int>(entry.signal_dbm, weakest_dbm, 0));
        entry.signal_bars = wifi_rssi_to_bars(entry.signal_dbm);
        entry.rank = rank++;
    }
}

bool scan_ap(const char *ssid)
{
    wifi_intf_set_scan_state(true);
    std::uint32_t start = tx_time_get();
    auto found = std::make_unique<scan_info>();
    bool is_done = wifi_chip_call(&wifi_chip::scan, ssid, std::ref(*found)) == 0;
    if (is_done) {
        wifi_sort_scan_info(*found);
        wifi_intf_set_var_scan_info(*found);
        ++scan_count;
    }
    wifi_intf_set_scan_state(false);
    WIFI_LOG(LOG_INFO, "scan ap in %d seconds.\n", (tx_time_get() - start) / TX_TICKS_PER_SECOND);
    return is_done;
}

unsigned wifi_config_scan_count()
{
    return scan_count;
}

bool wifi_search_ap_before_connect(const char *ssid)
{
    bool found = false;
    for (unsigned round = 0; round < search_rounds && !found && WlanIsRadioOn(); ++round)
        found = search(ssid);
    set_ssid_exist_wifi(found);
    return found;
}

// The name is the model's number with the capitals around it, and half the MAC address, such as
// "KS4150-0A1B2C".
void wirelessEnsureValidStaSSID()
{
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    if (info.ssid[0] != 0 || info.comm_mode != WIFI_AD_HOC)
        return;
    const char *name;
    plat_get_model_name(&name);
    std::string_view model = name;
    std::size_t digit = std::min(model.find_first_of("0123456789"), model.size());
    std::size_t blank = model.rfind(' ', digit);
    std::string_view word = model.substr(blank == model.npos ? 0 : blank + 1);
    std::size_t end = word.find_first_of(" abcdefghijklmnopqrstuvwxyz");
    char ssid[wifi_ssid_field];
    dbg_snprintf(ssid, sizeof ssid, "%s-%02X%02X%02X", std::string{word.substr(0, end)}.c_str(),
                 info.mac_addr[3], info.mac_addr[4], info.mac_addr[5]);
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, ssid);
}

bool wifi_config_scan_and_wait()
{
    constexpr std::uint32_t limit_ticks = 40 * TX_TICKS_PER_SECOND, poll_ticks = 10;
    const unsigned scans_before = scan_count;
    wifi_intf_start_scan(nullptr);
    for (std::uint32_t waited = 0; wifi_intf_get_scan_state(); waited += poll_ticks) {
        if (waited >= limit_ticks) {
            dbg_printf("Wifi Config:wifi scaned time out\n");
            return false;
        }
        tx_thread_sleep(poll_ticks);
    }
    dbg_printf("Wifi Config:wifi scaned done\n");
    return scan_count != scans_before;
}
