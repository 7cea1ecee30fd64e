// eap_wsc.h: carries the messages of Wi-Fi Protected Setup in EAP packets.
//
//     EAP:  code (1) | identifier (1) | length (2) | 1 | a name
//     EAP:  code (1) | identifier (1) | length (2) | 254 | vendor (3) | type (4) | WSC
//     WSC:  op code (1) | flags (1) | length of the whole message (2), if the flags say so | bytes
#pragma once

#include "common/network/wps/wps_session.h"

using eap_packet = std::vector<std::uint8_t>;

enum eap_wsc_state : std::uint8_t {
    EAP_WSC_WAIT_START,     // for the registrar's first request
    EAP_WSC_MESG,           // the registrar's next message is awaited
    EAP_WSC_WAIT_FRAG_ACK,  // the registrar has to ask for the next part of `outgoing`
    EAP_WSC_ENDED,          // well or not
};

// The flags in the WSC part of a packet.
enum eap_wsc_flag : std::uint8_t { EAP_WSC_MORE_FRAGMENTS = 1, EAP_WSC_HAS_LENGTH = 2 };

constexpr std::size_t eap_wsc_longest_message = 10240;

// A message that comes in several packets.
struct eap_wsc_fragments {
    std::vector<std::uint8_t> message{};  // as far as it has come
    std::size_t whole_length = 0;         // 0: none is coming
    wps_op_code op_code = WSC_OP_MSG;
};

// The enrollee's side.
struct eap_wsc_data {
    wps_session session;
    eap_wsc_state state = EAP_WSC_WAIT_START;

    eap_wsc_fragments incoming{};

    wps_outgoing outgoing{};
    std::size_t sent = 0;  // bytes of `outgoing`

    // A request that comes again gets the same answer again.
    eap_packet last_request{}, last_answer{};
};

// The answer to a registrar's request. Empty when the request is ignored.
eap_packet eap_wsc_answer(eap_wsc_data &data, byte_span request);

// The registrar's side, with one guest.
struct eap_wsc_registrar {
    wps_session session;
    std::uint8_t identifier = 0;  // of the last request
    eap_wsc_fragments incoming{};
};

enum class eap_wsc_outcome : std::uint8_t {
    ignored,     // repeated, damaged or out of order
    introduced,  // the guest has said who it is
    goes_on,
    registered,  // the guest has the network's settings
    gave_up,     // the dialogue has ended without that
};
struct eap_wsc_turn {
    eap_wsc_outcome outcome = eap_wsc_outcome::ignored;
    eap_packet request{};  // to send next, unless the answer was ignored
};

// Returns the first request, for a guest whose identity was eap_enrollee_identity.
eap_packet eap_wsc_begin(eap_wsc_registrar &registrar);
eap_wsc_turn eap_wsc_serve(eap_wsc_registrar &registrar, byte_span answer);

// --- packets

// Places in a packet.
constexpr std::size_t eap_code_at = 0, eap_identifier_at = 1, eap_type_at = 4;
enum eap_code : std::uint8_t { EAP_REQUEST = 1, EAP_RESPONSE = 2, EAP_FAILURE = 4 };
enum eap_type : std::uint8_t { EAP_IDENTITY = 1, EAP_EXPANDED = 254 };

constexpr std::string_view eap_enrollee_identity = "WFA-SimpleConfig-Enrollee-1-0";
constexpr std::string_view eap_registrar_identity = "WFA-SimpleConfig-Registrar-1-0";

eap_packet eap_identity_packet(eap_code code, std::uint8_t identifier, std::string_view name = {});
// The name in a guest's answer. Nothing when it is another packet.
std::optional<std::string_view> eap_read_identity(byte_span packet);

// The WSC part of a packet, from its op code on. Empty when it is another packet.
byte_span eap_hdr_validate(byte_span packet);
// A packet with a whole message.
eap_packet eap_wsc_packet(eap_code code, std::uint8_t identifier, wps_op_code op_code,
                          byte_span message = {});
// Ends every dialogue, also a successful one: the guest then joins the network with its passphrase.
inline eap_packet eap_failure_packet(std::uint8_t identifier)
{
    constexpr std::uint8_t length = 4;
    return {EAP_FAILURE, identifier, 0, length};
}
