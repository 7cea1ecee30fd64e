// country.h: lists of channels as networks announce them in the element "country":
//
//     7, length | country (3) | first channel, number of channels, power in dBm | ...
//
// The channels that follow a first one are the next ones of wlan_region_universal_tables(): on
// 5 GHz, four from 36 on are 36, 40, 44 and 48.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "common/network/wifi/w5j2/station/regions.h"

struct wlan_learned_channel {
    std::uint8_t channel;
    std::uint8_t band;       // WLAN_BAND_G or WLAN_BAND_A
    std::uint8_t max_power;  // in dBm
    bool seen = false;       // a network was found there
};
// One entry for each channel of a band, 40 at most.
using wlan_learned_channels = std::vector<wlan_learned_channel>;

struct wlan_country_triplet {
    std::uint8_t first, count, max_power;
};
constexpr std::size_t wlan_max_triplets = 83;  // that wlan_domain_ioctl_set() accepts

// Two letters and a blank.
using wlan_country = std::array<char, 3>;

// Regions are numbered as in regions.h. An unknown country has none, and an unknown region is taken
// for the US.
std::optional<std::uint8_t> wlan_domain_country_to_region(const wlan_country &country);
wlan_country wlan_domain_region_to_country(std::uint8_t region);

// Takes the whole element, and the band on which it was heard: WLAN_BAND_G or WLAN_BAND_A. Nothing
// for an element without a country or without a triplet.
std::optional<wlan_learned_channels> wlan_domain_parse_country(byte_span element,
                                                               std::uint8_t band);
// Channels whose numbers differ by 1 and that have the same power become one triplet. So on 5 GHz
// each channel has its own.
std::vector<wlan_country_triplet> wlan_domain_compress(const wlan_learned_channels &channels);

// Notes that a network was found on this channel. Ignores a channel that no region allows.
void wlan_domain_note_bss_channel(wlan_learned_channels &learned, std::uint8_t channel,
                                  std::uint8_t band);
// Adds the channels that a network announces. Its power replaces what was learned before.
void wlan_domain_merge(wlan_learned_channels &learned, const wlan_learned_channels &announced);
// Lowers the power to what the network announces.
void wlan_domain_limit(wlan_learned_channels &channels, const wlan_learned_channels &announced);
