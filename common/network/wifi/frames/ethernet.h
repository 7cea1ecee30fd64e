// ethernet.h: turns Ethernet frames into 802.11 data frames and back.
//
// 802.11 has no Ethernet type: a frame's body begins with a six-byte SNAP header, and then the
// type.
#pragma once

#include <array>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/frames/headers.h"

constexpr std::size_t wifi_ethernet_header = 14;
constexpr std::uint16_t wifi_eapol_type = 0x888E;
constexpr std::array<std::uint8_t, 6> wifi_snap_header{0xAA, 0xAA, 0x03, 0, 0, 0};

// The parts of one Ethernet frame, in the memory of the frame that brought it.
struct wifi_msdu {
    wifi_address destination, source;
    std::uint16_t type;  // or length, when the body begins with a header that must stay
    byte_span body;

    std::size_t ethernet_size() const { return wifi_ethernet_header + body.size(); }
    void write(byte_writer &out) const;
};

// The Ethernet frames in a deciphered data frame, without its IV: one, or those of an A-MSDU. Empty
// when any of them is malformed. `body` is what follows the header.
std::vector<wifi_msdu> wifi_read_data(const wifi_header &header, byte_span body);

// The Ethernet frames in the body of an A-MSDU, up to the first malformed one. `is_whole` tells
// whether there was none.
std::vector<wifi_msdu> wifi_read_amsdu(byte_span body, bool &is_whole);
// Reads a frame with Ethernet's addresses and a length, behind which the type follows in a SNAP
// header. One without that header stays as it is. `frame` must have its 14 bytes.
wifi_msdu wifi_read_802_3(byte_span frame);

struct wifi_data_options {
    wifi_address bssid;
    std::uint8_t way;           // WIFI_TO_DS from a station, WIFI_FROM_DS from an access point
    bool with_qos = false;      // the receiver knows WMM
    std::uint8_t priority = 0;  // 0 to 7
    std::size_t iv_room = 0;    // left free behind the header
};
// Writes the frame without sequence number. `ethernet` must have its header.
void wifi_write_data(byte_writer &out, byte_span ethernet, const wifi_data_options &options);

// The type of an Ethernet frame, or 0 when it is too short for one.
std::uint16_t wifi_ethernet_type(byte_span ethernet);
