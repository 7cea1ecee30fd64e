#include "common/network/wps/eap_wsc.h"

#include <algorithm>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint32_t vendor_type = 1;
constexpr std::size_t header_size = 12;  // up to the op code
constexpr std::size_t identity_header = 5;
constexpr std::size_t wsc_header = 2, length_field = 2;  // the op code and the flags; the length
constexpr std::size_t longest_wsc = 1400;                // with both

void set_state(eap_wsc_data &data, eap_wsc_state state)
{
    constexpr const char *names[] = {"WAIT_START", "MESG", "WAIT_FRAG_ACK", "ARVO_WPS_FAIL"};
    WIFI_LOG(LOG_INFO, "EAP-WSC State: %s -> %s\n", names[data.state], names[state]);
    data.state = state;
}

eap_packet build_packet(eap_code code, std::uint8_t identifier, wps_op_code op_code,
                        std::uint8_t flags, std::size_t whole_length, byte_span part)
{
    eap_packet packet(header_size + wsc_header + (flags & EAP_WSC_HAS_LENGTH ? length_field : 0) +
                      part.size());
    byte_writer out{packet};
    out.u8(code);
    out.u8(identifier);
    out.be16(static_cast<std::uint16_t>(packet.size()));
    out.u8(EAP_EXPANDED);
    out.be24(wps_wfa_vendor);
    out.be32(vendor_type);
    out.u8(op_code);
    out.u8(flags);
    if (flags & EAP_WSC_HAS_LENGTH)
        out.be16(static_cast<std::uint16_t>(whole_length));
    out.bytes(part);
    return packet;
}

// The next part of the outgoing message.
eap_packet eap_wsc_build_msg(eap_wsc_data &data, std::uint8_t identifier)
{
    byte_span whole = data.outgoing.message.bytes(), rest = whole.subspan(data.sent);
    std::uint8_t flags = 0;
    if (rest.size() + wsc_header > longest_wsc) {
        flags =
            data.sent == 0 ? EAP_WSC_MORE_FRAGMENTS | EAP_WSC_HAS_LENGTH : EAP_WSC_MORE_FRAGMENTS;
        rest = rest.first(longest_wsc - wsc_header - (data.sent == 0 ? length_field : 0));
    }
    wps_op_code op_code = data.outgoing.op_code;
    eap_packet packet = build_packet(EAP_RESPONSE, identifier, op_code, flags, whole.size(), rest);
    data.sent += rest.size();
    if (data.sent < whole.size()) {
        set_state(data, EAP_WSC_WAIT_FRAG_ACK);
        return packet;
    }
    data.outgoing = {};
    data.sent = 0;
    bool is_last = op_code == WSC_OP_NACK || op_code == WSC_OP_DONE;
    if (is_last)  // the log calls a good end a failure, too
        WIFI_LOG(LOG_INFO, "EAP-WSC: building msg failed.\n");
    set_state(data, is_last ? EAP_WSC_ENDED : EAP_WSC_MESG);
    return packet;
}

eap_packet answer_with_next_message(eap_wsc_data &data, std::uint8_t identifier)
{
    data.outgoing = wps_enrollee_next_message(data.session);
    data.sent = 0;
    if (data.outgoing.message.empty()) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Failed to receive message from WPS\n");
        return {};
    }
    return eap_wsc_build_msg(data, identifier);
}

// What one packet holds of a message.
struct wsc_part {
    wps_op_code op_code;
    bool has_more;
    std::size_t whole_length;  // 0: not told
    byte_span bytes;
};

std::optional<wsc_part> read_part(byte_span payload)
{
    byte_reader in{payload};
    auto op_code = static_cast<wps_op_code>(in.u8());
    std::uint8_t flags = in.u8();
    std::size_t whole_length = flags & EAP_WSC_HAS_LENGTH ? in.be16() : 0;
    if (in.failed()) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Message underflow\n");
        return std::nullopt;
    }
    if (flags & EAP_WSC_HAS_LENGTH && whole_length < in.left()) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Invalid Message Length\n");
        return std::nullopt;
    }
    return wsc_part{op_code, (flags & EAP_WSC_MORE_FRAGMENTS) != 0, whole_length, in.rest()};
}

enum class assembly : std::uint8_t { complete, incomplete, unexpected, too_long };

// When the message is complete, `part` holds all of it.
assembly collect(eap_wsc_fragments &incoming, wsc_part &part)
{
    if (incoming.whole_length == 0) {
        if (!part.has_more)
            return assembly::complete;
        if (part.whole_length == 0 || part.whole_length > eap_wsc_longest_message) {
            WIFI_LOG(LOG_INFO, "EAP-WSC: No Message Length field in a fragmented packet\n");
            return assembly::unexpected;
        }
        incoming = {.whole_length = part.whole_length, .op_code = part.op_code};
    }
    if (part.op_code != incoming.op_code) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Unexpected Op-Code %d in fragment (expected %d)\n",
                 part.op_code, incoming.op_code);
        return assembly::unexpected;
    }
    if (part.bytes.size() > incoming.whole_length - incoming.message.size()) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Fragment overflow\n");
        return assembly::too_long;
    }
    incoming.message.insert(incoming.message.end(), part.bytes.begin(), part.bytes.end());
    if (part.has_more)
        return assembly::incomplete;
    incoming.whole_length = 0;
    part.bytes = incoming.message;
    return assembly::complete;
}

eap_packet process_message(eap_wsc_data &data, std::uint8_t identifier, wps_op_code op_code,
                           byte_span message)
{
    if (wps_enrollee_handle_message(data.session, op_code, message) == WPS_RESULT_CONTINUE)
        return answer_with_next_message(data, identifier);
    WIFI_LOG(LOG_INFO, "EAP-WSC: WPS processing failed\n");
    return {};
}

eap_packet process_request(eap_wsc_data &data, std::uint8_t identifier, wsc_part part)
{
    if (data.state == EAP_WSC_WAIT_FRAG_ACK) {
        if (part.op_code == WSC_OP_FRAG_ACK)
            return eap_wsc_build_msg(data, identifier);
        WIFI_LOG(LOG_INFO, "EAP-WSC: Unexpected Op-Code %d in WAIT_FRAG_ACK state\n", part.op_code);
        return {};
    }
    bool is_start = part.op_code == WSC_OP_START, is_awaited = data.state == EAP_WSC_WAIT_START;
    if (is_start != is_awaited || part.op_code < WSC_OP_START || part.op_code > WSC_OP_DONE) {
        WIFI_LOG(LOG_INFO, "EAP-WSC: Unexpected Op-Code %d%s\n", part.op_code,
                 is_awaited ? " in WAIT_START state" : "");
        return {};
    }
    if (is_start) {
        set_state(data, EAP_WSC_MESG);
        return answer_with_next_message(data, identifier);
    }
    switch (collect(data.incoming, part)) {
    case assembly::complete:
        return process_message(data, identifier, part.op_code, part.bytes);
    case assembly::incomplete:
        return eap_wsc_packet(EAP_RESPONSE, identifier, WSC_OP_FRAG_ACK);
    case assembly::too_long:
        set_state(data, EAP_WSC_ENDED);
        return {};
    default:
        return {};
    }
}

eap_wsc_turn serve_message(eap_wsc_registrar &registrar, wps_op_code op_code, byte_span message)
{
    wps_session &session = registrar.session;
    bool is_first = session.state == WPS_R_WAIT_M1;
    wps_result result = wps_registrar_handle_message(session, op_code, message);
    bool has_given_up = op_code != WSC_OP_MSG && session.state == WPS_SEND_NACK;
    if (result == WPS_RESULT_DONE || has_given_up) {
        auto outcome = has_given_up ? eap_wsc_outcome::gave_up : eap_wsc_outcome::registered;
        return {outcome, eap_failure_packet(++registrar.identifier)};
    }
    // A message that can't be understood changes nothing.
    if (result == WPS_RESULT_FAILURE)
        return {};
    wps_outgoing next = wps_registrar_next_message(session);
    if (next.message.empty())
        return {};
    return {
        is_first ? eap_wsc_outcome::introduced : eap_wsc_outcome::goes_on,
        eap_wsc_packet(EAP_REQUEST, ++registrar.identifier, next.op_code, next.message.bytes())};
}

}  // namespace

eap_packet eap_wsc_answer(eap_wsc_data &data, byte_span request)
{
    byte_span payload = eap_hdr_validate(request);
    if (payload.empty())
        return {};
    if (std::ranges::equal(request, data.last_request))
        return data.last_answer;
    if (data.state == EAP_WSC_ENDED)
        return {};
    std::optional<wsc_part> part = read_part(payload);
    if (!part)
        return {};
    eap_packet answer = process_request(data, request[eap_identifier_at], *part);
    if (!answer.empty()) {
        data.last_request.assign(request.begin(), request.end());
        data.last_answer = answer;
    }
    return answer;
}

byte_span eap_hdr_validate(byte_span packet)
{
    byte_reader in{packet};
    in.skip(2);
    std::uint16_t length = in.be16();
    bool is_wsc =
        in.u8() == EAP_EXPANDED && in.be24() == wps_wfa_vendor && in.be32() == vendor_type;
    if (in.failed() || !is_wsc || length < header_size || length > packet.size())
        return {};
    return packet.first(length).subspan(header_size);
}

eap_packet eap_wsc_packet(eap_code code, std::uint8_t identifier, wps_op_code op_code,
                          byte_span message)
{
    return build_packet(code, identifier, op_code, 0, 0, message);  // no flags, and so no length
}

eap_packet eap_identity_packet(eap_code code, std::uint8_t identifier, std::string_view name)
{
    eap_packet packet(identity_header + name.size());
    byte_writer out{packet};
    out.u8(code);
    out.u8(identifier);
    out.be16(static_cast<std::uint16_t>(packet.size()));
    out.u8(EAP_IDENTITY);
    out.text(name);
    return packet;
}

std::optional<std::string_view> eap_read_identity(byte_span packet)
{
    byte_reader in{packet};
    std::uint8_t code = in.u8();
    in.skip(1);
    std::uint16_t length = in.be16();
    std::uint8_t type = in.u8();
    if (in.failed() || code != EAP_RESPONSE || type != EAP_IDENTITY || length < identity_header ||
        length > packet.size())
        return std::nullopt;
    return as_text(packet.first(length).subspan(identity_header));
}

// --- the registrar's side

eap_packet eap_wsc_begin(eap_wsc_registrar &registrar)
{
    return eap_wsc_packet(EAP_REQUEST, ++registrar.identifier, WSC_OP_START);
}

eap_wsc_turn eap_wsc_serve(eap_wsc_registrar &registrar, byte_span answer)
{
    byte_span payload = eap_hdr_validate(answer);
    // A repeated answer has an old identifier.
    if (payload.empty() || answer[eap_code_at] != EAP_RESPONSE ||
        answer[eap_identifier_at] != registrar.identifier)
        return {};
    std::optional<wsc_part> part = read_part(payload);
    if (!part || part->op_code < WSC_OP_ACK || part->op_code > WSC_OP_DONE)
        return {};
    switch (collect(registrar.incoming, *part)) {
    case assembly::complete:
        return serve_message(registrar, part->op_code, part->bytes);
    case assembly::incomplete:
        return {eap_wsc_outcome::goes_on,
                eap_wsc_packet(EAP_REQUEST, ++registrar.identifier, WSC_OP_FRAG_ACK)};
    default:
        return {};
    }
}
