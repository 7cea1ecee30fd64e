// enrollee.cpp: the printer joins a network, and its registrar tells the passphrase.
#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps_session.h"
#include "kits/kernel/kernel.h"

namespace {

using bytes = std::vector<std::uint8_t>;

constexpr std::size_t longest_key = 64, shortest_passphrase = 8;

int now_ms()
{
    return static_cast<int>(tx_time_get() * TX_MSEC_PER_TICK);
}

// --- messages to the registrar

// Microsoft's extension: its vendor number, 0x000137, and then two attributes of its own. 0x1001
// says that the enrollee is a network device, too, and 0x1002 by which UUID it is found there.
void put_transport_uuid(const wps_uuid &uuid, wps_message &message)
{
    constexpr std::size_t before_uuid = 13;
    std::array<std::uint8_t, before_uuid + sizeof(wps_uuid)> extension{
        0x00, 0x01, 0x37, 0x10, 0x01, 0, 2, 1, 1, 0x10, 0x02, 0, sizeof(wps_uuid)};
    std::ranges::copy(uuid, extension.end() - uuid.size());
    message.put(WPS_VENDOR_EXT, extension);
}

void build_m1(wps_session &session, wps_message &message)
{
    wps_exchange &exchange = session.exchange;
    crypto_random(exchange.enrollee_nonce);
    dh5_init(exchange);
    wps_put_header(message, WPS_M1);
    message.put(WPS_UUID_E, session.uuid);
    message.put(WPS_MAC_ADDR, exchange.enrollee_mac);
    message.put(WPS_ENROLLEE_NONCE, exchange.enrollee_nonce);
    message.put(WPS_PUBLIC_KEY, exchange.own_public_key);
    wps_put_abilities(session, message);
    message.put_u8(WPS_STATE, wps_not_configured);
    wps_build_device_attrs(*session.device, message);
    message.put_u8(WPS_RF_BANDS, wps_band_2_4_ghz);
    message.put_u16(WPS_ASSOC_STATE, session.device->association_state);
    message.put_u16(WPS_DEV_PASSWORD_ID, session.password_id);
    message.put_u16(WPS_CONFIG_ERROR, WPS_ERROR_NONE);
    message.put_u32(WPS_OS_VERSION, session.device->os_version | wps_os_version_mark);
    wps_put_version2(session, message);
    if (session.device->has_transport_uuid)
        put_transport_uuid(session.uuid, message);
}

void begin_answer(const wps_session &session, wps_message &message, wps_msg_type type)
{
    wps_put_header(message, type);
    message.put(WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce);
}

void end_answer(const wps_session &session, wps_message &message)
{
    wps_put_version2(session, message);
    wps_put_authenticator(session.exchange, message);
}

void build_m3(wps_session &session, wps_message &message)
{
    wps_device_password_psks(session.exchange, session.password);
    begin_answer(session, message, WPS_M3);
    wps_put_hashes(session.exchange, message);
    end_answer(session, message);
}

// Messages 5 and 7 each tell the secret behind one half of the proof.
void build_m5(wps_session &session, wps_message &message)
{
    begin_answer(session, message, WPS_M5);
    wps_message settings;
    settings.put(WPS_E_SNONCE1, session.exchange.snonce1);
    wps_seal_encrypted_settings(session.exchange, message, std::move(settings));
    end_answer(session, message);
}

void build_m7(wps_session &session, wps_message &message)
{
    begin_answer(session, message, WPS_M7);
    wps_message settings;
    settings.put(WPS_E_SNONCE2, session.exchange.snonce2);
    wps_seal_encrypted_settings(session.exchange, message, std::move(settings));
    end_answer(session, message);
}

void build_done(const wps_session &session, wps_message &message)
{
    WIFI_LOG(LOG_INFO, "WPS: Building Message WSC_Done---%dms\n", now_ms());
    wps_put_header(message, WPS_WSC_DONE);
    message.put(WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce);
    message.put(WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce);
    wps_put_version2(session, message);
}

// --- messages from the registrar. Each returns whether all is well.

template <std::size_t Size>
bool take(const wps_parse_attr &attributes, wps_attribute id, std::array<std::uint8_t, Size> &to)
{
    byte_span value = attributes[id];
    if (value.size() != Size)
        return false;
    std::ranges::copy(value, to.begin());
    return true;
}

bool process_m2(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    wps_exchange &exchange = session.exchange;
    byte_span public_key = attributes[WPS_PUBLIC_KEY];
    exchange.pkr.assign(public_key.begin(), public_key.end());
    return take(attributes, WPS_REGISTRAR_NONCE, exchange.registrar_nonce) &&
           attributes.has(WPS_UUID_R) && wps_exchange_keys_from_dh(exchange) == 0 &&
           wps_process_authenticator(exchange, attributes, message) == 0;
}

bool open_settings(const wps_session &session, const wps_parse_attr &attributes, bytes &storage,
                   wps_parse_attr &settings)
{
    if (wps_open_encrypted_settings(session.exchange, attributes[WPS_ENCR_SETTINGS], storage,
                                    settings) == 0)
        return true;
    WIFI_LOG(LOG_INFO, "WPS: Failed to decrypted Encrypted Settings attribute\n");
    return false;
}

// The registrar proves that it knows one half of the PIN.
bool check_half(wps_session &session, const wps_parse_attr &attributes, unsigned half)
{
    bytes storage;
    wps_parse_attr settings;
    if (!open_settings(session, attributes, storage, settings))
        return false;
    byte_span secret = settings[half == 1 ? WPS_R_SNONCE1 : WPS_R_SNONCE2];
    if (wps_check_secret(session.exchange, half, secret) == 0)
        return true;
    session.config_error = WPS_ERROR_PASSWORD;
    return false;
}

bool process_m4(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    return wps_process_authenticator(session.exchange, attributes, message) == 0 &&
           take(attributes, WPS_R_HASH1, session.exchange.hash1) &&
           take(attributes, WPS_R_HASH2, session.exchange.hash2) &&
           check_half(session, attributes, 1);
}

bool process_m6(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    return wps_process_authenticator(session.exchange, attributes, message) == 0 &&
           check_half(session, attributes, 2);
}

bool has_needed_attributes(const wps_parse_attr &attributes)
{
    const struct {
        wps_attribute id;
        const char *name;
    } needed[] = {{WPS_NETWORK_INDEX, "Network Index"},
                  {WPS_SSID, "SSID"},
                  {WPS_AUTH_TYPE, "Authentication Type"},
                  {WPS_ENCR_TYPE, "Encryption Type"},
                  {WPS_MAC_ADDR, "MAC Address"}};
    for (const auto &[id, name] : needed) {
        if (!attributes.has(id)) {
            WIFI_LOG(LOG_INFO, "WPS: Credential did not include %s\n", name);
            return false;
        }
    }
    return true;
}

bool wps_process_cred(byte_span attribute, wps_credential &credential)
{
    wps_parse_attr attributes;
    if (wps_parse_msg(attribute, attributes) != 0 || !has_needed_attributes(attributes))
        return false;
    credential.ssid = as_text(attributes[WPS_SSID]);
    credential.ssid.erase(credential.ssid.find_last_not_of('\0') + 1);
    credential.key = as_text(attributes[WPS_NETWORK_KEY]);
    credential.auth_type = static_cast<std::uint16_t>(attributes.number(WPS_AUTH_TYPE));
    credential.encr_type = static_cast<std::uint16_t>(attributes.number(WPS_ENCR_TYPE));
    take(attributes, WPS_MAC_ADDR, credential.mac_addr);
    bool is_open = credential.auth_type == WPS_AUTH_OPEN && credential.encr_type == WPS_ENCR_NONE;
    if (!attributes.has(WPS_NETWORK_KEY) && is_open)
        WIFI_LOG(LOG_INFO, "WPS: Workaround - Allow missing mandatory Network Key attribute for "
                           "open network\n");
    // Some registrars count the zero after the passphrase.
    bool is_wpa = credential.auth_type & (WPS_AUTH_WPA | WPS_AUTH_WPA2);
    if (is_wpa && credential.key.size() > shortest_passphrase &&
        credential.key.size() < longest_key && credential.key.back() == '\0')
        credential.key.pop_back();
    return (attributes.has(WPS_NETWORK_KEY) || is_open) && !credential.ssid.empty() &&
           credential.ssid.size() <= wifi_max_ssid && credential.key.size() <= longest_key;
}

// The last one that the printer can use counts.
bool wps_process_creds(wps_session &session, const std::vector<byte_span> &attributes)
{
    if (attributes.empty())
        WIFI_LOG(LOG_INFO, "WPS: No Credential attributes received\n");
    for (byte_span attribute : attributes) {
        WIFI_LOG(LOG_INFO, "WPS: Received Credential\n");
        wps_credential credential;
        if (!wps_process_cred(attribute, credential))
            return false;
        if (credential.encr_type & (WPS_ENCR_NONE | WPS_ENCR_TKIP | WPS_ENCR_AES)) {
            session.network = credential;
            session.networks.push_back(credential);
        } else if (credential.encr_type & WPS_ENCR_WEP) {
            WIFI_LOG(LOG_INFO, "WPS: Reject Credential due to WEP configuration\n");
            WIFI_LOG(LOG_INFO, "WPS: WEP credential skipped\n");
        } else {
            WIFI_LOG(LOG_INFO, "WPS: Reject Credential due to invalid encr_type 0x%x\n",
                     credential.encr_type);
            return false;
        }
    }
    if (session.networks.empty() && !attributes.empty())
        WIFI_LOG(LOG_INFO, "WPS: No valid Credential attribute received\n");
    return !session.networks.empty();
}

bool process_m8(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    if (wps_process_authenticator(session.exchange, attributes, message) != 0) {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected authenticator\n");
        return false;
    }
    bytes storage;
    wps_parse_attr settings;
    return open_settings(session, attributes, storage, settings) &&
           wps_process_creds(session, settings.credentials());
}

// The dialogue: what is sent in which state, and which answer is awaited then.
struct step {
    wps_protocol_state send;
    const char *name;
    void (*build)(wps_session &session, wps_message &message);

    wps_protocol_state wait;
    wps_msg_type answer;
    const char *answer_name;
    bool (*process)(wps_session &session, const wps_parse_attr &attributes, byte_span message);
    wps_protocol_state next;
};
constexpr step steps[] = {
    {WPS_E_SEND_M1, "M1", build_m1, WPS_E_WAIT_M2, WPS_M2, "M2", process_m2, WPS_E_SEND_M3},
    {WPS_E_SEND_M3, "M3", build_m3, WPS_E_WAIT_M4, WPS_M4, "M4", process_m4, WPS_E_SEND_M5},
    {WPS_E_SEND_M5, "M5", build_m5, WPS_E_WAIT_M6, WPS_M6, "M6", process_m6, WPS_E_SEND_M7},
    {WPS_E_SEND_M7, "M7", build_m7, WPS_E_WAIT_M8, WPS_M8, "M8", process_m8, WPS_E_SEND_DONE},
};

// This registrar can't help; another one may.
wps_result process_m2d(wps_session &session, const wps_parse_attr &attributes)
{
    WIFI_LOG(LOG_INFO, "WPS: Received M2D---%dms\n", now_ms());
    if (session.state == WPS_E_WAIT_M2) {
        take(attributes, WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce);
        session.state = WPS_E_GOT_M2D;
    } else {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected state (%d) for receiving M2D\n", session.state);
        session.state = WPS_SEND_NACK;
    }
    return WPS_RESULT_CONTINUE;
}

wps_result process_msg(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    auto type = static_cast<wps_msg_type>(attributes.number(WPS_MSG_TYPE));
    if (!attributes.has(WPS_MSG_TYPE)) {
        WIFI_LOG(LOG_INFO, "WPS: No Message Type attribute\n");
        session.state = WPS_SEND_NACK;
        return WPS_RESULT_CONTINUE;
    }
    if (type == WPS_M2D)
        return process_m2d(session, attributes);
    const step *known = std::ranges::find(steps, type, &step::answer);
    if (known == std::end(steps)) {
        WIFI_LOG(LOG_INFO, "WPS: Unsupported Message Type %d\n", type);
        return WPS_RESULT_FAILURE;
    }
    WIFI_LOG(LOG_INFO, "WPS: Received %s---%dms\n", known->answer_name, now_ms());
    if (session.state != known->wait) {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected state (%d) for receiving %s\n", session.state,
                 known->answer_name);
        session.state = WPS_SEND_NACK;
    } else {
        session.state = known->process(session, attributes, message) ? known->next : WPS_SEND_NACK;
    }
    wps_keep_last_message(session, message);
    return WPS_RESULT_CONTINUE;
}

wps_result process_nack(wps_session &session, const wps_parse_attr &attributes)
{
    WIFI_LOG(LOG_INFO, "WPS: Received WSC_NACK\n");
    if (!wps_matches(attributes, WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce)) {
        WIFI_LOG(LOG_INFO, "WPS: Mismatch in registrar nonce\n");
        return WPS_RESULT_FAILURE;
    }
    if (!attributes.has(WPS_CONFIG_ERROR)) {
        WIFI_LOG(LOG_INFO, "WPS: No Configuration Error attribute in WSC_NACK\n");
        return WPS_RESULT_FAILURE;
    }
    session.state = WPS_SEND_NACK;
    return WPS_RESULT_CONTINUE;
}

}  // namespace

wps_outgoing wps_enrollee_next_message(wps_session &session)
{
    wps_outgoing out;
    if (session.state == WPS_SEND_NACK)
        return wps_build_nack_msg(session);
    if (session.state == WPS_E_GOT_M2D) {
        session.state = WPS_E_WAIT_M2;
        return wps_build_ack_msg(session);
    }
    if (session.state == WPS_E_SEND_DONE) {
        out.op_code = WSC_OP_DONE;
        build_done(session, out.message);
        session.state = WPS_E_FINISHED;
        return out;
    }
    const step *known = std::ranges::find(steps, session.state, &step::send);
    if (known == std::end(steps))
        return out;
    WIFI_LOG(LOG_INFO, "WPS: Building Message %s---%dms\n", known->name, now_ms());
    known->build(session, out.message);
    session.state = known->wait;
    wps_keep_last_message(session, out.message.bytes());
    return out;
}

wps_result wps_enrollee_handle_message(wps_session &session, wps_op_code op_code, byte_span message)
{
    wps_parse_attr attributes;
    if (wps_parse_msg(message, attributes) != 0)
        return WPS_RESULT_FAILURE;
    if (!wps_matches(attributes, WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce)) {
        WIFI_LOG(LOG_INFO, "WPS: Mismatch in enrollee nonce\n");
        return WPS_RESULT_FAILURE;
    }
    switch (op_code) {
    case WSC_OP_MSG:
        return process_msg(session, attributes, message);
    case WSC_OP_NACK:
        return process_nack(session, attributes);
    case WSC_OP_ACK:
        WIFI_LOG(LOG_INFO, "WPS: Received WSC_ACK\n");
        return WPS_RESULT_CONTINUE;
    default:
        WIFI_LOG(LOG_INFO, "WPS: Unsupported op_code %d\n", op_code);
        return WPS_RESULT_FAILURE;
    }
}
