// wsm.h: requests to the ARVO2100's firmware.
//
//     length (2) | id (2) | payload
//
// Bits 6 to 9 of the id are the interface, and bits 13 to 15 a counter (see
// ../transport/transport.h). wsm_message_mask has those that name the message.
//
// One request is on its way at a time, and each has one answer. The functions that send a
// request wait for it, so the bottom half must not call them. They return 0 or an error, such as
// ARVO_EINVAL for a refusal.
#pragma once

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/arvo2100/messages/message_ids.h"
#include "common/network/wifi/arvo2100/system/driver.h"

constexpr int ARVO_EINVAL = -22;
constexpr int ARVO_ENOLINK = -3;    // the module has gone, or was given up
constexpr int ARVO_ENOMEM = -12;    // the payload is too long
constexpr int ARVO_ENOTSUPP = -95;  // a key of an unknown kind or link, or one too many

// The largest payload.
constexpr std::size_t wsm_max_payload = 1620;

// Sends a request and waits for its answer: 40 s at most, then the module is given up. `answer`
// gets what follows the status.
int wsm_cmd_send(wsm_id id, byte_span payload, unsigned if_id,
                 std::vector<std::uint8_t> *answer = nullptr);

// Writes the payload with `write(byte_writer &)`.
template <typename Write>
int wsm_request(wsm_id id, unsigned if_id, Write write)
{
    std::array<std::uint8_t, wsm_max_payload> payload;
    byte_writer out{payload};
    write(out);
    return out.failed() ? ARVO_ENOMEM : wsm_cmd_send(id, out.written(), if_id);
}

// --- settings of the firmware

// MIB_100E of an interface that is in a network. It is 0 otherwise.
constexpr std::uint32_t mib_100e_in_network = 63;
// MIB_1025 of a station that is associated. It is 0 otherwise.
constexpr std::uint32_t mib_1025_in_network = 4;

int wsm_write_mib(wsm_mib id, byte_span data, unsigned if_id);
int wsm_write_mib_u32(wsm_mib id, std::uint32_t value, unsigned if_id);
// Returns the bytes copied, or an error.
int wsm_read_mib(wsm_mib id, std::span<std::uint8_t> data, unsigned if_id);

// `rate` is the one at which the module sends the frame, an index of wsm_rates.
int wsm_set_template(wsm_template type, byte_span frame, unsigned if_id, std::uint8_t rate = 0);

// Whether the module may doze.
int wsm_set_doze(bool allowed, unsigned if_id);
// Ends what the interface does: its network, or its part in one.
int wsm_reset(unsigned if_id);

enum wsm_channel_type : std::uint32_t {
    CHANNEL_WITHOUT_HT = 0,
    CHANNEL_HT20 = 1,       // 802.11n with 20 MHz
    CHANNEL_HT40_PLUS = 3,  // with 40 MHz, from the channel upwards
};
enum wsm_channel_use : std::uint8_t { CHANNEL_FOR_NETWORKS = 0, CHANNEL_FOR_RADIO_TEST = 0x80 };
// Moves the interface to the channel.
int wsm_set_channel_type(unsigned channel, wsm_channel_type type, unsigned if_id,
                         wsm_channel_use use = CHANNEL_FOR_NETWORKS);

// --- rates

// In 100 kbit/s, by the module's number for the rate. 0: there is none with this number.
constexpr std::uint16_t wsm_rates[] = {10,  20,  55, 110, 0,   0,   60,  90,  120, 180, 240, 360,
                                       480, 540, 65, 130, 195, 260, 390, 520, 585, 650, 0};
constexpr unsigned wsm_first_ht_rate = 14;  // those of 802.11n begin here

// --- keys. The module keeps them, and enciphers what asks for it. `vif.pending_key` says what to
// install. `link_id` is 0 for a station, and 1 to 8 on an access point.

// The link id to name for an access point's group key.
constexpr std::uint8_t arvo_group_key_link = 1;

int arvowifi_set_key(arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id);
void arvowifi_del_key(arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id);
// The cipher suite of the key that is in, or 0. Any thread may ask.
std::uint32_t arvowifi_key_suite(const arvowifi_vif &vif, bool is_pairwise, std::uint8_t link_id);
// `cipher` is WIFI_CIPHER_WEP40, WIFI_CIPHER_WEP104 or WIFI_CIPHER_NONE. Returns -1 for another,
// and else 0, even if the module refuses the key.
int arvowifi_set_wep_key(arvowifi_vif &vif, const char *key, std::uint32_t cipher,
                         std::uint8_t key_index, std::uint8_t link_id);
// Has the module send with the WEP key that was set last.
int arvowifi_set_wep_default_key(arvowifi_vif &vif);
// Forgets what was installed, for a new module, which has no keys.
void arvo_forget_keys();

// --- for the transport, in the bottom half

struct wsm_command {
    byte_span payload;  // until the answer has come
    std::uint16_t id;   // with the interface's bits
};
// The request that is to go out, or null.
const wsm_command *wsm_get_command();
void wsm_command_sent();
// A whole message from the module. Returns 0, or an error that means that the module is confused.
int wsm_handle_rx(byte_span message);

// --- for the driver's start and end

void wsm_init();
// Empties the state for a new module.
void wsm_start_session();
// Whoever waits for an answer gets ARVO_ENOLINK.
void wsm_fail_pending();
// Waits for the firmware's first message. False when it doesn't come, or says that this driver
// can't work with it.
bool wsm_wait_for_startup();
// "label version.build"
const char *wsm_firmware_version();

// The module no longer answers, or has reported a fault of its own: has it switched off and on,
// once a minute at most.
void wsm_recovery();
