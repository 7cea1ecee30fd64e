// abilities.h: what the access points and stations here can do, and the elements that say so.
#pragma once

#include "machine/radio/frames.h"

namespace machine {

// In 100 kbit/s, as in air_frame.
constexpr unsigned management_rate = 10, data_rate = 650, data_rate_without_11n = 540;

constexpr std::uint16_t capability_network = 0x0001, capability_privacy = 0x0010,
                        capability_short_slot = 0x0400;

// Two bits that are set beside an association id.
constexpr std::uint16_t association_id_marks = 0xC000;

// 1 to 11 Mbit/s are basic rates; 802.11g adds 6 to 54.
constexpr std::uint8_t usual_rates[] = {0x82, 0x84, 0x8B, 0x96, 12, 18, 24, 36};
constexpr std::uint8_t more_rates[] = {48, 72, 96, 108};

inline void append_rates(bytes &to)
{
    append_element(to, element_rates, usual_rates);
    append_element(to, element_more_rates, more_rates);
}

// 20 MHz, one stream, MCS 0 to 7.
constexpr std::uint8_t ht_capabilities[26] = {0x0C, 0x00, 0x00, 0xFF};

// WMM: a station only says that it has it; an access point adds the usual parameters of the four
// queues.
constexpr std::uint8_t wmm_information[] = {0, 1, 0};
constexpr std::uint8_t wmm_parameters[] = {1, 1, 0,    0,    0x03, 0xA4, 0,    0,    0x27, 0xA4,
                                           0, 0, 0x42, 0x43, 0x5E, 0,    0x62, 0x32, 0x2F, 0};

}  // namespace machine
