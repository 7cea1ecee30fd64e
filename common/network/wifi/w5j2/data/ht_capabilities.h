// ht_capabilities.h: the bits of ht_cap_chip, ht_cap_user_bg and ht_cap_user_a in dlan_adapter:
// what the module can do of 802.11n, and what is used of it on 2.4 and on 5 GHz.
#pragma once

#include <cstdint>

enum dlan_ht_capability : std::uint32_t {
    DLAN_HT_40_MHZ_INTOLERANT = 1 << 8,  // may be set whatever the module can do
    DLAN_HT_40_MHZ = 1 << 17,
    DLAN_HT_DELAYED_BLOCK_ACK = 1 << 20,
    DLAN_HT_DELAYED_BLOCK_ACK_TOO = 1 << 21,  // either bit will do
    DLAN_HT_LDPC = 1 << 22,
    DLAN_HT_SHORT_GUARD_20_MHZ = 1 << 23,
    DLAN_HT_SHORT_GUARD_40_MHZ = 1 << 24,
    DLAN_HT_SENDS_STBC = 1 << 25,
    DLAN_HT_RECEIVES_STBC = 1 << 26,
    DLAN_HT_GREENFIELD = 1 << 29,
};

// For which bands a request reads or sets what is used of 802.11n.
enum dlan_ht_bands : std::uint32_t { DLAN_HT_BOTH_BANDS, DLAN_HT_2GHZ, DLAN_HT_5GHZ };
