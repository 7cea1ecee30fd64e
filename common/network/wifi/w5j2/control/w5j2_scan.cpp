// w5j2_scan.cpp: scans channel by channel, and reads the driver's table of networks.
//
// The table comes in pages. Each is asked for by the number of its first entry, from 1, and begins
// with the number of its entries, each of them
//
//     le32 length F of the fixed fields    le32 length B of the beacon
//     F bytes: BSSID (6), channel, signal below 0 dBm, ...
//     B bytes: time stamp (8), interval (2), capabilities (2), elements
#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/base/text/str.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/network/wifi/w5j2/commands/bss_entry.h"
#include "common/network/wifi/w5j2/commands/records.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/attributes.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t pause_ticks = 10;  // between two channels
// Has room for the longest beacon, which comes in an answer of at most 2048 bytes. A network that
// doesn't fit would hide all after it.
constexpr std::size_t page_size = 2100;

// --- the scan

std::uint8_t wlan_scan_max_channel()
{
    switch (oid_number(OID_PLATFORM_COUNTRY_CODE)) {
    case country_like_japan:  // Japan itself has 13 here, unlike with an ARVO2100
        return 14;
    case country_canada:
    case country_like_canada:
    case country_taiwan:
    case country_united_states:
        return 11;
    default:
        return 13;
    }
}

// --- the table

constexpr std::uint8_t akm_802_1x = 1;  // a key management: keys come from an 802.1X server

// What the elements RSN and WPA have in common: version (2), group suite (4), count (2) and
// pairwise suites (4 each), count (2) and key managements (4 each).
bool is_enterprise(byte_reader suites)
{
    suites.skip(2 + 4);
    suites.skip(4 * suites.le16());
    unsigned count = suites.le16();
    for (unsigned i = 0; i < count && !suites.failed(); ++i) {
        suites.skip(3);
        if (suites.u8() == akm_802_1x && !suites.failed())
            return true;
    }
    return false;
}

std::uint8_t wps_flags(byte_reader attributes)
{
    constexpr std::uint16_t any_method = 0xFFFF;
    std::uint8_t flags = WIFI_WPS_SUPPORTED;
    while (attributes.left() >= 4 && !attributes.failed()) {
        std::uint16_t type = attributes.be16();
        byte_reader value = attributes.nested(attributes.be16());
        std::uint16_t number = value.left() >= 2 ? value.be16() : 0;
        if (type == WPS_SELECTED_CONFIG_METHODS &&
            (number == any_method || number & WPS_METHOD_BUTTON))
            flags |= WIFI_WPS_PUSH_BUTTON;
        if (type == WPS_DEV_PASSWORD_ID && number == WPS_PASSWORD_BUTTON)
            flags |= WIFI_WPS_PUSH_BUTTON | WIFI_WPS_BUTTON_PRESSED;
    }
    return flags;
}

void read_element(std::uint8_t id, byte_reader element, scan_entry &entry)
{
    if (id == WIFI_ELEMENT_SSID && element.left() >= 1 && element.left() <= wifi_max_ssid) {
        std::ranges::copy(element.bytes(element.left()), entry.ssid);
    } else if (id == WIFI_ELEMENT_RSN) {
        entry.sec_mode = is_enterprise(element) ? WIFI_SEC_WPA2_ENTERPRISE : WIFI_SEC_WPA2;
    } else if (id == WIFI_ELEMENT_VENDOR && element.left() >= 4) {
        std::uint32_t vendor = element.be32();
        if (vendor == WIFI_VENDOR_WPA)
            entry.sec_mode = is_enterprise(element) ? WIFI_SEC_WPA_ENTERPRISE : WIFI_SEC_WPA;
        else if (vendor == WIFI_VENDOR_WPS && entry.wps_flags == 0)
            entry.wps_flags = wps_flags(element);
    }
}

struct entry_head {
    wifi_address bssid;
    std::uint8_t channel;
    std::uint8_t signal_weakness;  // in dB below 0 dBm
    std::uint16_t capabilities;
};

// What stands before the elements, where `beacon` is afterwards. Nothing for an entry that is too
// short.
std::optional<entry_head> read_head(byte_reader fixed, byte_reader &beacon)
{
    beacon.skip(8 + 2);
    entry_head head{.bssid = wifi_read_address(fixed),
                    .channel = fixed.u8(),
                    .signal_weakness = fixed.u8(),
                    .capabilities = beacon.le16()};
    return fixed.failed() || beacon.failed() ? std::nullopt : std::optional{head};
}

// Nothing for a hidden network, and for an ad hoc one.
std::optional<scan_entry> read_entry(byte_reader fixed, byte_reader beacon)
{
    std::optional<entry_head> head = read_head(fixed, beacon);
    if (!head || head->capabilities & WIFI_CAPABILITY_IBSS)
        return std::nullopt;
    scan_entry entry{.mode = WIFI_INFRASTRUCTURE};
    std::ranges::copy(head->bssid, entry.bssid);
    entry.channel = head->channel;
    entry.signal_dbm = static_cast<std::int8_t>(-std::min<int>(head->signal_weakness, 100));
    entry.sec_mode = head->capabilities & WIFI_CAPABILITY_PRIVACY ? WIFI_SEC_WEP : WIFI_SEC_OPEN;
    while (beacon.left() >= 2) {
        std::uint8_t id = beacon.u8();
        read_element(id, beacon.nested(beacon.u8()), entry);
    }
    bool has_name = std::ranges::any_of(entry.ssid, [](char c) { return c != 0 && c != ' '; });
    return has_name ? std::optional{entry} : std::nullopt;
}

// Calls `visit(fixed, beacon)` for each network, until it returns false. Returns -1 when the driver
// refuses the table, else 0.
template <typename Visit>
int visit_scan_table(Visit visit)
{
    std::vector<std::uint8_t> page(page_size);
    for (std::uint32_t next = 1;;) {
        std::ranges::fill(page, 0);
        byte_writer{page}.le32(next);
        if (w5j2_station_command("getscantable", page.data(), page_size) < 0)
            return -1;
        byte_reader in{page};
        std::uint32_t count = in.le32();
        if (count == 0)
            return 0;
        for (std::uint32_t i = 0; i < count && !in.failed(); ++i) {
            std::uint32_t fixed = in.le32(), beacon = in.le32();
            byte_reader fixed_fields = in.nested(fixed);
            byte_reader beacon_fields = in.nested(beacon);
            if (in.failed())
                break;
            if (!visit(fixed_fields, beacon_fields))
                return 0;
        }
        next += count;
    }
}

int WlanGetScanTable(scan_info &found)
{
    return visit_scan_table([&](byte_reader fixed, byte_reader beacon) {
        if (auto entry = read_entry(fixed, beacon))
            found.entries[found.count++] = *entry;
        return found.count < MAX_SSID_NAMES;
    });
}

}  // namespace

tx_mutex &wlan_scan_lock()
{
    static tx_mutex lock;
    if (!lock.name)
        tx_mutex_create(lock, "wlan_scan_mutex", false);
    return lock;
}

// Scans each channel twice: first for what answers, then for what only sends beacons. A network
// that is looked for by name is asked twice.
int WlanSetUserScan(const char *ssid, bool (*is_cancelled)())
{
    mutex_guard guard{wlan_scan_lock()};
    int result = 0;
    user_scan_config plan{};
    if (ssid)
        str_copy(plan.ssids[0].text, sizeof plan.ssids[0].text, ssid);
    auto only_channel = static_cast<std::uint8_t>(wifi_uap_scan_channel_lock());
    std::uint8_t last_channel = only_channel ? only_channel : wlan_scan_max_channel();
    for (std::uint8_t channel = only_channel ? only_channel : 1; channel <= last_channel;
         ++channel) {
        for (std::uint8_t type : {WLAN_SCAN_ACTIVE, ssid ? WLAN_SCAN_ACTIVE : WLAN_SCAN_PASSIVE}) {
            plan.channels[0].number = channel;
            plan.channels[0].scan_type = type;
            if (w5j2_station_command("setuserscan", &plan, sizeof plan) < 0) {
                WIFI_LOG(LOG_WARNING, "WlanSetUserScan: IOCTL failed!!\n");
                result = -1;
            }
            if (is_cancelled())
                return -1;
            plan.keep_previous = 1;
            tx_thread_sleep(pause_ticks);
        }
    }
    return result;
}

int WlanGetScanList(std::vector<w5j2_network> &found)
{
    constexpr std::size_t most_networks = 128;
    return visit_scan_table([&](byte_reader fixed, byte_reader beacon) {
        if (std::optional<entry_head> head = read_head(fixed, beacon)) {
            w5j2_network network{};
            network.bssid = head->bssid;
            network.channel = head->channel;
            network.signal_weakness = head->signal_weakness;
            network.is_ad_hoc = head->capabilities & WIFI_CAPABILITY_IBSS;
            network.elements.assign(beacon.rest().begin(), beacon.rest().end());
            byte_span name = wifi_find_element(network.elements, WIFI_ELEMENT_SSID);
            if (!name.empty())
                network.ssid = as_text(name.subspan(2));
            found.push_back(std::move(network));
        }
        return found.size() < most_networks;
    });
}

int w5j2_scan(const char *ssid, scan_info &found)
{
    mutex_guard guard{wlan_scan_lock()};
    int scanned = WlanSetUserScan(ssid);
    return WlanGetScanTable(found) == 0 ? scanned : -1;
}

// The table keeps the station's own network, though nobody else is in it any more. So the station
// leaves that when it has found another, and the second scan forgets it.
bool w5j2_finds_ad_hoc(const char *ssid)
{
    w5j2_station own{};
    w5j2_current_driver().get_station(own);
    mutex_guard guard{wlan_scan_lock()};
    std::vector<w5j2_network> found;
    if (WlanSetUserScan(ssid) != 0 || WlanGetScanList(found) != 0 ||
        std::ranges::none_of(found, [&](const w5j2_network &network) {
            return network.is_ad_hoc && network.ssid == ssid &&
                   !std::ranges::equal(network.bssid, own.bssid);
        }))
        return false;
    return WlanSetMode(WIFI_AD_HOC) == 0 && WlanSetUserScan(ssid) == 0;
}
