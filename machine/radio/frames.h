// frames.h: reads and writes 802.11 frames and the elements in them, and turns Ethernet frames into
// 802.11 and back.
//
//     frame control (2) | duration (2) | address 1 to 3 (6 each) | sequence control (2)
//         | address 4 (6), between access points only | QoS control (2), in QoS data only | body
//
// Numbers in 802.11 have their least significant byte first.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "machine/network/packets.h"

namespace machine {

// Type and subtype, as they stand in a frame's first byte.
enum class frame_kind : std::uint8_t {
    association_request = 0x00,
    association_response = 0x10,
    reassociation_request = 0x20,
    reassociation_response = 0x30,
    probe_request = 0x40,
    probe_response = 0x50,
    beacon = 0x80,
    disassociation = 0xA0,
    authentication = 0xB0,
    deauthentication = 0xC0,
    action = 0xD0,
    ps_poll = 0xA4,
    data = 0x08,
    null = 0x48,
    qos_data = 0x88,
    qos_null = 0xC8,
};

// The bits of a frame's second byte.
enum frame_flag : std::uint8_t {
    flag_to_network = 0x01,    // "To DS"
    flag_from_network = 0x02,  // "From DS"
    flag_more_fragments = 0x04,
    flag_retry = 0x08,
    flag_power_save = 0x10,
    flag_more_data = 0x20,
    flag_protected = 0x40,
};

struct mpdu_header {
    frame_kind kind;
    std::uint8_t flags = 0;
    mac_address receiver{}, transmitter{}, third{};  // address 1 to 3
    std::uint16_t sequence = 0;                      // 0 to 4095
    std::uint8_t tid = 0;                            // in QoS data only
};

// Where data go: from a station to its access point, back, or between two stations.
enum class data_way : std::uint8_t {
    to_network = flag_to_network,
    from_network = flag_from_network,
    ad_hoc = 0,
};

// Answers to authentication, association, and requests for a session of block acknowledgement.
enum status_code : std::uint16_t {
    status_good = 0,
    status_refused = 1,
    status_unknown_algorithm = 13,
    status_wrong_challenge = 15,
    status_full = 17,
    status_declined = 37,
    status_bad_element = 40,
    status_bad_group_cipher = 41,
    status_bad_pairwise_cipher = 42,
    status_bad_key_management = 43,
};

// Why a station was thrown out, or has left.
enum reason_code : std::uint16_t {
    reason_not_heard = 0,  // never sent: the station notes that its access point has gone
    reason_unspecified = 1,
    reason_leaving = 3,
    reason_inactive = 4,
    reason_not_associated = 7,
    reason_handshake_timeout = 15,
    reason_group_timeout = 16,
};

// The first two bytes of action frames that begin and end a session of block acknowledgement.
constexpr std::uint8_t category_block_acknowledgement = 3;
constexpr std::uint8_t action_request = 0, action_response = 1, action_end = 2;

// --- whole frames

// 24 to 32, or 0 when the frame is shorter than its header. 0 for control frames, too.
std::size_t header_size(frame_view mpdu);
// Nothing for a control frame (but a PS-Poll), and for one that is cut off.
std::optional<mpdu_header> read_header(frame_view mpdu);
bytes write_header(const mpdu_header &header);
// Leaves a frame alone whose header_size() is 0.
void set_sequence(bytes &mpdu, std::uint16_t sequence);

bool is_data(frame_view mpdu);
bool is_management(frame_view mpdu);
bool is_qos(frame_kind kind);

// --- Ethernet

constexpr std::uint16_t type_eapol = 0x888E;
// In 802.11, an Ethernet frame's type and content come behind these bytes.
constexpr std::uint8_t llc_header[] = {0xAA, 0xAA, 0x03, 0, 0, 0};

// A data frame without sequence number and encryption. Empty when `ethernet` is shorter than its
// header of 14 bytes.
bytes write_data(frame_view ethernet, const mac_address &bssid, data_way way, bool with_qos);
// What a data frame carries in the clear: nothing, one Ethernet frame, or those of an A-MSDU.
std::vector<frame> read_data(frame_view mpdu);

// --- elements

enum element_id : std::uint8_t {
    element_name = 0,  // the SSID
    element_rates = 1,
    element_channel = 3,
    element_tim = 5,
    element_challenge = 16,
    element_erp = 42,
    element_ht_capabilities = 45,
    element_rsn = 48,
    element_more_rates = 50,
    element_ht_operation = 61,
    element_vendor = 221,
};

// Vendor elements begin with an OUI and a type.
constexpr std::uint32_t vendor_wpa = 0x0050F201;
constexpr std::uint32_t vendor_wmm = 0x0050F202;
constexpr std::uint32_t vendor_wps = 0x0050F204;

// What follows a management frame's fixed fields. Nothing for kinds of frames without elements.
frame_view elements_of(frame_view mpdu);
// The element's body, without id and length. Stops at an element that is cut off.
std::optional<frame_view> find_element(frame_view elements, std::uint8_t id);
// The body of the vendor element that begins with these four bytes, which it includes.
std::optional<frame_view> find_vendor_element(frame_view elements, std::uint32_t vendor);
// A body may have up to 255 bytes.
void append_element(bytes &to, std::uint8_t id, frame_view body);
// `rest` follows the four bytes of `vendor`.
void append_vendor_element(bytes &to, std::uint32_t vendor, frame_view rest);
// The network's name. Empty when there is none, or when it is hidden.
std::string name_in(frame_view elements);

void append_le16(bytes &to, std::size_t value);
void append_le32(bytes &to, std::uint32_t value);
void append_le64(bytes &to, std::uint64_t value);
frame_view view_of(std::string_view text);

// --- channels of the 2.4 GHz band, 1 to 14

unsigned frequency_of(unsigned channel);  // in MHz
unsigned channel_of(unsigned frequency);  // 0 when there is none

}  // namespace machine
