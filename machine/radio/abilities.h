// abilities.h: what the access points and stations here can do, and the elements that say so.
#pragma once

#include "machine/radio/frames.h"

namespace machine {

// In 100 kbit/s, as in air_frame.
constexpr unsigned management_rate = 10, data_rate = 650, data_rate_without_11n = 540;

// Bits of the capabilities in management frames.
constexpr std::uint16_t capability_network = 0x0001, capability_privacy = 0x0010,
                        capability_short_slot = 0x0400;

// Two bits that are set beside an association id.
constexpr std::uint16_t association_id_marks = 0xC000;

// In 500 kbit/s: 1 to 11 Mbit/s, and 6 to 54 of 802.11g. The highest bit marks basic rates, which
// every station must know.
constexpr std::uint8_t usual_rates[] = {0x82, 0x84, 0x8B, 0x96, 12, 18, 24, 36};
constexpr std::uint8_t more_rates[] = {48, 72, 96, 108};

inline void append_rates(bytes &to)
{
    append_element(to, element_rates, usual_rates);
    append_element(to, element_more_rates, more_rates);
}

// The element of 802.11n: 20 MHz, one stream with MCS 0 to 7, no power save of its own.
constexpr std::uint8_t ht_capabilities[26] = {0x0C, 0x00, 0x00, 0xFF};

// WMM: subtype, version, flags. A station says no more; an access point adds a reserved byte, and
// the usual parameters of the four queues, 4 bytes each.
constexpr std::uint8_t wmm_information[] = {0, 1, 0};
constexpr std::uint8_t wmm_parameters[] = {1, 1, 0,    0,    0x03, 0xA4, 0,    0,    0x27, 0xA4,
                                           0, 0, 0x42, 0x43, 0x5E, 0,    0x62, 0x32, 0x2F, 0};

}  // namespace machine
