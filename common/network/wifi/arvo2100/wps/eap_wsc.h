// eap_wsc.h: carries the messages of Wi-Fi Protected Setup in EAP packets.
//
//     EAP:  code (1) | identifier (1) | length (2) | 254 | vendor (3) | type (4) | WSC
//     WSC:  op code (1) | flags (1) | length of the whole message (2), if the flags say so | bytes
#pragma once

#include "common/network/wifi/arvo2100/wps/wps_session.h"

enum eap_wsc_state : std::uint8_t {
    EAP_WSC_WAIT_START,
    EAP_WSC_MESG,
    EAP_WSC_WAIT_FRAG_ACK,
    EAP_WSC_FAIL,  // the dialogue is over, well or not
};

// The enrollee's side.
struct eap_wsc_data {
    wps_session session;
    eap_wsc_state state = EAP_WSC_WAIT_START;

    std::vector<std::uint8_t> incoming{};  // the fragments so far
    std::size_t incoming_length = 0;       // of the whole message; 0: it isn't in fragments
    wps_op_code incoming_op = WSC_OP_MSG;

    wps_outgoing outgoing{};
    std::size_t sent = 0;

    // A request that comes again gets the same answer again.
    std::vector<std::uint8_t> last_request{}, last_answer{};
};

// The answer to a request, or nothing. Both are whole EAP packets.
std::vector<std::uint8_t> eap_wsc_answer(eap_wsc_data &data, byte_span request);

enum eap_code : std::uint8_t { EAP_REQUEST = 1, EAP_RESPONSE = 2, EAP_FAILURE = 4 };
// What follows an EAP packet's header. Nothing when it is no WSC packet.
byte_span eap_hdr_validate(byte_span packet);
std::vector<std::uint8_t> eap_wsc_packet(eap_code code, std::uint8_t identifier,
                                         wps_op_code op_code, byte_span message = {});
