/*
 * Writes the message parts that an enrollee and a registrar have in common, and compares and keeps
 * what they receive. The acknowledgement and the refusal are built whole, from a shared start with
 * header and nonces; the other writers append to a message that the caller has begun, so the order
 * of calls is the order of attributes. Only the keeping of the last message changes the session.
 */
#include "common/network/wps/wps_session.h"

#include <algorithm>

#include "common/network/wifi/wifi_log.h"

namespace {

wps_outgoing short_message(const wps_session &session, wps_op_code op_code, wps_msg_type type)
{
    wps_outgoing out{.op_code = op_code};
    wps_put_header(out.message, type);
    out.message.put(WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce);
    out.message.put(WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce);
    return out;
}

}  // namespace

void wps_put_header(wps_message &message, wps_msg_type type)
{
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_MSG_TYPE, type);
}

void wps_put_abilities(const wps_session &session, wps_message &message)
{
    constexpr std::uint8_t ess = 1;  // networks with an access point
    message.put_u16(WPS_AUTH_TYPE_FLAGS, session.device->auth_types);
    message.put_u16(WPS_ENCR_TYPE_FLAGS, session.device->encr_types);
    message.put_u8(WPS_CONN_TYPE_FLAGS, ess);
    message.put_u16(WPS_CONFIG_METHODS, session.device->config_methods);
}

void wps_put_version2(const wps_session &session, wps_message &message)
{
    if (session.device->has_version2)
        message.put_wfa_ext();
}

wps_outgoing wps_build_ack_msg(const wps_session &session)
{
    wps_outgoing out = short_message(session, WSC_OP_ACK, WPS_WSC_ACK);
    wps_put_version2(session, out.message);
    return out;
}

wps_outgoing wps_build_nack_msg(const wps_session &session)
{
    WIFI_LOG(LOG_INFO, "WPS: Building Message WSC_NACK\n");
    wps_outgoing out = short_message(session, WSC_OP_NACK, WPS_WSC_NACK);
    // The reason comes from the session, so config_error has to be set before this call; until
    // then it is WPS_ERROR_NONE.
    out.message.put_u16(WPS_CONFIG_ERROR, session.config_error);
    wps_put_version2(session, out.message);
    return out;
}

void wps_build_device_attrs(const wps_device_data &device, wps_message &message)
{
    message.put_text(WPS_MANUFACTURER, device.manufacturer);
    message.put_text(WPS_MODEL_NAME, device.model_name);
    message.put_text(WPS_MODEL_NUMBER, device.model_number);
    message.put_text(WPS_SERIAL_NUMBER, device.serial_number);
    message.put(WPS_PRIMARY_DEV_TYPE, device.type);
    message.put_text(WPS_DEV_NAME, device.device_name);
}

bool wps_matches(const wps_parse_attr &attributes, wps_attribute id, byte_span value)
{
    // The lengths must agree too: a value that merely begins with the wanted bytes doesn't match.
    return std::ranges::equal(attributes[id], value);
}

void wps_keep_last_message(wps_session &session, byte_span message)
{
    // Replaces the message kept before, so just the latest one counts. The bytes are copied, and
    // the caller may reuse its buffer.
    session.exchange.last_message.assign(message.begin(), message.end());
}
