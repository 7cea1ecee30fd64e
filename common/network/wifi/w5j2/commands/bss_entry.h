// bss_entry.h: a network, as a scan has found it. It keeps its beacon or probe response whole, and
// its elements are read from there.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/frames/headers.h"

enum wlan_band : std::uint8_t {
    WLAN_BAND_B = 0x01,
    WLAN_BAND_G = 0x02,
    WLAN_BAND_A = 0x04,
    WLAN_BAND_GN = 0x08,  // 802.11n on 2.4 GHz
    WLAN_BAND_AN = 0x10,  // 802.11n on 5 GHz
};

enum wlan_bss_mode : std::uint32_t {
    WLAN_INFRASTRUCTURE = 1,
    WLAN_IBSS = 2,
    WLAN_ANY_MODE = 3,
};

constexpr std::size_t wlan_max_rates = 14;
// As in elements: in 500 kbit/s, and the highest bit marks a rate that all stations must know.
using wlan_rates = std::vector<std::uint8_t>;
constexpr std::uint8_t wlan_rate_without_mark = 0x7F;
constexpr std::int32_t wlan_rate_unit = 500'000;  // in bit/s

struct bss_entry {
    wifi_address bssid{};
    std::string ssid;
    std::uint8_t signal_weakness = 0;  // in dB below 0 dBm
    std::uint8_t channel = 0;
    std::uint8_t band = WLAN_BAND_G;  // or WLAN_BAND_A
    std::uint16_t frequency = 0;      // in MHz; 0 for a channel that the region hasn't
    std::uint16_t beacon_period = 0, atim_window = 0;
    std::uint16_t capability = 0;        // of wifi_capability
    std::uint64_t beacon_timestamp = 0;  // the network's clock
    std::uint64_t tsf = 0;               // the module's clock at the same moment
    wlan_rates rates;
    std::vector<std::uint8_t> beacon;  // time stamp (8), period (2), capability (2), elements

    byte_span elements() const
    {
        return byte_span{beacon}.subspan(std::min<std::size_t>(12, beacon.size()));
    }
    // The first element with this id, with id and length; empty when there is none.
    byte_span element(std::uint8_t id) const { return wifi_find_element(elements(), id); }
    // `vendor` is its OUI and type, such as WIFI_VENDOR_WPA.
    byte_span vendor_element(std::uint32_t vendor) const
    {
        return wifi_find_vendor_element(elements(), vendor);
    }
    wlan_bss_mode mode() const
    {
        return capability & WIFI_CAPABILITY_IBSS ? WLAN_IBSS : WLAN_INFRASTRUCTURE;
    }
    bool has_privacy() const { return capability & WIFI_CAPABILITY_PRIVACY; }
    bool is_5ghz() const { return band == WLAN_BAND_A; }
    bool has_ht() const { return wifi_has(wifi_read_elements(elements()).ht_capabilities); }
};
