// regions.h: the channels that each region allows, and the rates that the W5J2 knows.
//
// A band set has bits of wlan_band. Channels are in the order in which they are scanned.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/bss_entry.h"

constexpr std::uint8_t WLAN_BANDS_2GHZ = WLAN_BAND_B | WLAN_BAND_G | WLAN_BAND_GN;
constexpr std::uint8_t WLAN_BANDS_5GHZ = WLAN_BAND_A | WLAN_BAND_AN;
constexpr std::uint8_t WLAN_BANDS_HT = WLAN_BAND_GN | WLAN_BAND_AN;  // with 802.11n

struct wlan_channel {
    std::uint8_t channel;
    std::uint8_t max_power;   // in dBm
    bool radar;               // others' radar must be looked for
    std::uint16_t frequency;  // in MHz
};

// The channels in force on one band.
struct wlan_band_channels {
    std::uint8_t region = 0;
    std::uint8_t band = 0;  // WLAN_BAND_B, _G or _A; 0: not in use
    std::vector<wlan_channel> channels;

    // Whether the bands are this table's. They must all be of 2.4 GHz, or all of 5 GHz.
    bool serves(std::uint8_t band_set) const;
};
using wlan_channel_tables = std::array<wlan_band_channels, 2>;

// Parts of the 5 GHz band, by their channels. WLAN_REQ_BAND_REGIONS takes them in place of a
// region.
enum wlan_5ghz_part : std::uint8_t {
    WLAN_5GHZ_36_TO_48 = 1,
    WLAN_5GHZ_52_TO_64 = 2,
    WLAN_5GHZ_100_TO_140 = 3,
    WLAN_5GHZ_149_TO_165 = 4,
    WLAN_5GHZ_WITHOUT_RADAR = 5,  // the first and the last of these
};

// Whether it is one of wifi_region_codes.
bool wlan_region_is_known(std::uint32_t code);

// The tables of a region for these bands. Returns 0, or -1 and no tables when it has none for one
// of them.
int wlan_region_setup_tables(wlan_channel_tables &tables, std::uint8_t region,
                             std::uint8_t band_set);
// The channels that some region allows: all may be used while a network's own list is followed.
wlan_channel_tables wlan_region_universal_tables(std::uint8_t band_set);

// Find a channel in the table that serves these bands. With wlan_any_channel, its first one.
constexpr unsigned wlan_any_channel = 0xFF;
std::optional<wlan_channel> wlan_region_find_channel(const wlan_channel_tables &tables,
                                                     std::uint8_t band_set, unsigned channel);
std::optional<wlan_channel> wlan_region_find_frequency(const wlan_channel_tables &tables,
                                                       std::uint8_t band_set, unsigned frequency);
// The lowest limit of all regions in dBm, or 0 when none has the channel.
std::uint8_t wlan_region_max_power(unsigned channel);

// For ad hoc networks, unless another one is wanted.
constexpr std::uint8_t wlan_usual_2ghz_channel = 6, wlan_usual_5ghz_channel = 36;

// --- rates, in units of 500 kbit/s

enum wlan_rate_flag : std::uint8_t {
    WLAN_RATE_HT = 0x01,
    WLAN_RATE_40_MHZ = 0x02,
    WLAN_RATE_SHORT_GUARD = 0x04,
};
// `index` is the W5J2's number of a rate, or with WLAN_RATE_HT in the flags the MCS.
std::uint16_t wlan_rate_from_index(std::uint8_t index, std::uint8_t flags);
// The W5J2's number of a rate. For an unknown one 0, which is the number of 1 Mbit/s.
std::uint8_t wlan_rate_to_index(std::uint16_t rate);

// As in the element "supported rates". Nothing for a band set without rates of its own.
byte_span wlan_rates_supported(bool is_infrastructure, std::uint8_t band_set);
