// tlvs.h: the TLVs that the W5J2's commands, answers and events carry: type (2), length (2), value.
#pragma once

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "machine/radio/frames.h"

namespace machine {

// Types that wlan_tlv doesn't name. Those up to 255 are elements.
enum tlv_type : std::uint16_t {
    tlv_ht_capabilities = 0x002D,
    tlv_wanted_name = 0x0112,  // of a scan
    tlv_band_and_channel = 0x012A,
    tlv_address = 0x012B,
    tlv_beacon_interval = 0x012C,
    tlv_dtim_period = 0x012D,
    tlv_shows_name = 0x0130,
    tlv_antenna = 0x0132,
    tlv_forwarding = 0x0136,
    tlv_filter = 0x0138,
    tlv_silence = 0x0139,
    tlv_wep_key = 0x013B,
    tlv_rekey_time = 0x0147,
    tlv_most_stations = 0x0155,
    tlv_request = 0x0168,
    tlv_elements = 0x0169,
    tlv_wanted_frames = 0x0170,
    tlv_handshake_time = 0x0175,
    tlv_handshake_repetitions = 0x0176,
    tlv_pairwise = 0x0191,
    tlv_group = 0x0192,
    tlv_station = 0x0199,
};

inline void append_tlv(bytes &to, std::uint16_t type, frame_view value)
{
    append_le16(to, type);
    append_le16(to, value.size());
    append(to, value);
}

}  // namespace machine
