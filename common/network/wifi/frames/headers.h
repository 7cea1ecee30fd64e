// headers.h: the headers of 802.11 frames.
//
//     frame control (2) | duration (2) | address 1 to 3 (6 each) | sequence control (2)
//         | address 4 (6), between access points only | QoS control (2), in QoS data only
//         | HT control (4), in QoS data with WIFI_ORDER only | body
//
// A PS-Poll ends after address 2. Numbers have their least significant byte first.
#pragma once

#include <array>
#include <optional>

#include "common/base/bytes/byte_reader.h"

using wifi_address = std::array<std::uint8_t, 6>;
constexpr wifi_address wifi_broadcast{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};

constexpr bool wifi_is_group(const wifi_address &address)
{
    return address[0] & 1;
}

// Type and subtype, as they stand in a frame's first byte.
enum wifi_frame_kind : std::uint8_t {
    WIFI_ASSOC_REQUEST = 0x00,
    WIFI_ASSOC_RESPONSE = 0x10,
    WIFI_REASSOC_REQUEST = 0x20,
    WIFI_REASSOC_RESPONSE = 0x30,
    WIFI_PROBE_REQUEST = 0x40,
    WIFI_PROBE_RESPONSE = 0x50,
    WIFI_BEACON = 0x80,
    WIFI_DISASSOC = 0xA0,
    WIFI_AUTH = 0xB0,
    WIFI_DEAUTH = 0xC0,
    WIFI_ACTION = 0xD0,
    WIFI_PS_POLL = 0xA4,
    WIFI_DATA = 0x08,
    WIFI_NULL = 0x48,
    WIFI_QOS_DATA = 0x88,
    WIFI_QOS_NULL = 0xC8,
};
// The parts of that byte: the type, and of data frames' subtypes two bits.
enum wifi_frame_type : std::uint8_t {
    WIFI_TYPE_MANAGEMENT = 0x00,
    WIFI_TYPE_CONTROL = 0x04,
    WIFI_TYPE_DATA = 0x08,
    WIFI_TYPE_MASK = 0x0C,
    WIFI_DATA_WITHOUT_PAYLOAD = 0x40,
    WIFI_DATA_WITH_QOS = 0x80,
};

// The second byte.
enum wifi_frame_flag : std::uint8_t {
    WIFI_TO_DS = 0x01,
    WIFI_FROM_DS = 0x02,
    WIFI_RETRY = 0x08,
    WIFI_POWER_SAVE = 0x10,
    WIFI_MORE_DATA = 0x20,
    WIFI_PROTECTED = 0x40,
    WIFI_ORDER = 0x80,
};

// A management frame's header has neither address 4 nor QoS control.
constexpr std::size_t wifi_mgmt_header_size = 24;

// Bits of the field "capability" in beacons, and in frames that answer a probe or associate.
enum wifi_capability : std::uint16_t {
    WIFI_CAPABILITY_ESS = 0x0001,   // a network with access points
    WIFI_CAPABILITY_IBSS = 0x0002,  // an ad hoc network
    WIFI_CAPABILITY_PRIVACY = 0x0010,
    WIFI_CAPABILITY_SHORT_PREAMBLE = 0x0020,
    WIFI_CAPABILITY_SPECTRUM = 0x0100,
    WIFI_CAPABILITY_SHORT_SLOT = 0x0400,
};

// The answer to somebody who wants to authenticate, to associate, or to have a session of block
// acknowledgement.
enum wifi_status_code : std::uint16_t {
    WIFI_STATUS_SUCCESS = 0,
    WIFI_STATUS_UNSPECIFIED = 1,
    WIFI_STATUS_WRONG_ALGORITHM = 13,
    WIFI_STATUS_WRONG_TRANSACTION = 14,
    WIFI_STATUS_CHALLENGE_FAILED = 15,
    WIFI_STATUS_FULL = 17,
    WIFI_STATUS_DECLINED = 37,
    WIFI_STATUS_INVALID_ELEMENT = 40,
};

enum wifi_deauth_reason : std::uint16_t {
    WIFI_REASON_AUTH_EXPIRED = 2,
    WIFI_REASON_LEAVING = 3,
    WIFI_REASON_INACTIVE = 4,
    WIFI_REASON_AP_BUSY = 5,
    WIFI_REASON_NOT_ASSOCIATED = 7,
    WIFI_REASON_STATION_LEFT = 8,
};

struct wifi_header {
    std::uint8_t kind;   // a wifi_frame_kind, or another
    std::uint8_t flags;  // of wifi_frame_flag
    wifi_address receiver, transmitter, third;
    std::uint16_t sequence_control = 0;
    std::uint8_t tid = 0;  // of QoS data
    bool is_amsdu = false;
    std::size_t length = 0;  // 16 to 36; what comes from here on is the body

    bool is_management() const { return (kind & WIFI_TYPE_MASK) == WIFI_TYPE_MANAGEMENT; }
    bool is_control() const { return (kind & WIFI_TYPE_MASK) == WIFI_TYPE_CONTROL; }
    bool is_data() const { return (kind & WIFI_TYPE_MASK) == WIFI_TYPE_DATA; }
    bool has_payload() const { return is_data() && !(kind & WIFI_DATA_WITHOUT_PAYLOAD); }
    bool is_qos() const { return is_data() && kind & WIFI_DATA_WITH_QOS; }

    // Where a data frame goes in the end, and where it comes from. (Between access points, the
    // source would be address 4, which isn't read.)
    const wifi_address &destination() const { return flags & WIFI_TO_DS ? third : receiver; }
    const wifi_address &source() const { return flags & WIFI_FROM_DS ? third : transmitter; }
};

// Reads an address, or zeros when there are fewer than six bytes.
wifi_address wifi_read_address(byte_reader &in);

// How long the header is that begins with this frame control: a wifi_frame_kind or another, and its
// flags.
std::size_t wifi_header_length(std::uint8_t kind, std::uint8_t flags);

// Nothing for a frame that is shorter than its header, and for a control frame other than PS-Poll.
std::optional<wifi_header> wifi_read_header(byte_span frame);

// The channels of the 2.4 GHz band are numbered from 1 to this one.
constexpr int wifi_last_channel = 14;
// The centre of such a channel in MHz, or 0 for another number.
unsigned wifi_channel_to_frequency(unsigned channel);
