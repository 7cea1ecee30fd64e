// registrar.cpp: somebody joins the printer's own network, and gets its passphrase.
#include <algorithm>

#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps_session.h"

namespace {

using bytes = std::vector<std::uint8_t>;

constexpr std::uint8_t network_index = 1;

// --- messages to the enrollee

// Where the registrar stands, and what it is.
void put_status(const wps_session &session, wps_message &message)
{
    wps_put_abilities(session, message);
    wps_build_device_attrs(*session.device, message);
    message.put_u8(WPS_RF_BANDS, wps_band_2_4_ghz);
    message.put_u16(WPS_ASSOC_STATE, session.device->association_state);
    message.put_u16(WPS_CONFIG_ERROR, session.config_error);
}

// Opens M2 and M2D alike. process_m1() must have stored the enrollee's nonce by now. The
// registrar's nonce is drawn afresh here, and has_right_nonces() holds every later message from
// the enrollee against it.
void begin_introduction(wps_session &session, wps_message &message, wps_msg_type type)
{
    crypto_random(session.exchange.registrar_nonce);
    wps_put_header(message, type);
    message.put(WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce);
    message.put(WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce);
    message.put(WPS_UUID_R, session.uuid);
}

// Sends our public key and derives the keys of the session from the one in M1. From M2 on, each
// message of the table ends with an authenticator made with these keys. If the derivation fails,
// nothing is sent and the state stays WPS_R_SEND_M2.
bool build_m2(wps_session &session, wps_message &message)
{
    begin_introduction(session, message, WPS_M2);
    message.put(WPS_PUBLIC_KEY, session.exchange.own_public_key);
    // Comes after begin_introduction(), because both nonces go into the derivation, and before the
    // caller's wps_put_authenticator(), which needs the result.
    if (wps_exchange_keys_from_dh(session.exchange) != 0)
        return false;
    put_status(session, message);
    // By now this is the id that the enrollee asked for in M1, not the one the session was started
    // with.
    message.put_u16(WPS_DEV_PASSWORD_ID, session.password_id);
    message.put_u32(WPS_OS_VERSION, session.device->os_version | wps_os_version_mark);
    return true;
}

void begin_answer(const wps_session &session, wps_message &message, wps_msg_type type)
{
    wps_put_header(message, type);
    message.put(WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce);
}

// Commits to both halves of the password with two hashes, but gives away only the first secret
// nonce. With it the enrollee can check our first half. The second nonce waits for M6, after M5
// has proved that the enrollee knows the first half too.
bool build_m4(wps_session &session, wps_message &message)
{
    // The hashes below are made from these two keys, one for each half of the password, so this
    // step has to come first.
    wps_device_password_psks(session.exchange, session.password);
    begin_answer(session, message, WPS_M4);
    wps_put_hashes(session.exchange, message);
    wps_message settings;
    settings.put(WPS_R_SNONCE1, session.exchange.snonce1);
    wps_seal_encrypted_settings(session.exchange, message, std::move(settings));
    return true;
}

// Gives away the second secret nonce, with which the enrollee can check the second half of our
// password.
bool build_m6(wps_session &session, wps_message &message)
{
    begin_answer(session, message, WPS_M6);
    wps_message settings;
    settings.put(WPS_R_SNONCE2, session.exchange.snonce2);
    // Stays set while the enrollee has our second half confirmed but has not yet proved its own.
    // check_half() clears it when M7 brings the right secret.
    session.is_pin_revealed = true;
    wps_seal_encrypted_settings(session.exchange, message, std::move(settings));
    return true;
}

// The best of a set of types, or 0.
std::uint16_t best_of(std::uint16_t types, std::initializer_list<std::uint16_t> order)
{
    // The order of the list decides, not the value of the bits: WPA and WPA2 together give WPA2 in
    // build_m8(), because it stands first there.
    for (std::uint16_t type : order) {
        if (types & type)
            return type;
    }
    return 0;
}

// Hands over the network. The session may allow several types of authentication and encryption,
// but a credential names one of each. They are chosen from what narrow() left after M1.
bool build_m8(wps_session &session, wps_message &message)
{
    const wps_credential &network = session.network;
    std::uint16_t auth_type =
        best_of(network.auth_type, {WPS_AUTH_WPA2, WPS_AUTH_WPA, WPS_AUTH_OPEN, WPS_AUTH_SHARED});
    // The encryption has to suit the authentication just chosen: AES or TKIP with WPA and WPA2,
    // WEP or none with the others. WPA2 with AES and WEP allowed gives AES; WPA2 with WEP alone
    // gives 0, and no M8 is built.
    std::uint16_t encr_type = auth_type & (WPS_AUTH_WPA | WPS_AUTH_WPA2)
                                  ? best_of(network.encr_type, {WPS_ENCR_AES, WPS_ENCR_TKIP})
                                  : best_of(network.encr_type, {WPS_ENCR_WEP, WPS_ENCR_NONE});
    if (auth_type == 0 || encr_type == 0)
        return false;
    wps_message credential;
    credential.put_u8(WPS_NETWORK_INDEX, network_index);
    credential.put(WPS_SSID, as_byte_span(network.ssid));
    credential.put_u16(WPS_AUTH_TYPE, auth_type);
    credential.put_u16(WPS_ENCR_TYPE, encr_type);
    // Version 2 of the protocol has dropped this attribute, so only older devices get it.
    if (!session.device->has_version2)
        credential.put_u8(WPS_NETWORK_KEY_INDEX, network.key_index);
    credential.put(WPS_NETWORK_KEY, as_byte_span(network.key));
    // The address from M1: the credential is made out to this enrollee.
    credential.put(WPS_MAC_ADDR, session.exchange.enrollee_mac);

    begin_answer(session, message, WPS_M8);
    wps_message settings;
    // The attributes of the credential become the value of a single attribute, which is then
    // encrypted with the rest of the settings.
    settings.put(WPS_CREDENTIAL, credential.bytes());
    wps_seal_encrypted_settings(session.exchange, message, std::move(settings));
    return true;
}

// The answer to an enrollee whose kind of password can't be served. No keys are derived for it, so
// it has neither a public key nor an authenticator, and it stays outside the table of steps. It
// therefore adds the version and sets the next state itself.
wps_outgoing build_m2d(wps_session &session)
{
    WIFI_LOG(LOG_INFO, "WPS: Building Message M2D\n");
    wps_outgoing out;
    begin_introduction(session, out.message, WPS_M2D);
    put_status(session, out.message);
    out.message.put_u32(WPS_OS_VERSION, session.device->os_version | wps_os_version_mark);
    wps_put_version2(session, out.message);
    session.state = WPS_R_WAIT_M2D_ACK;
    return out;
}

// --- messages from the enrollee. A function that returns a bool says whether all is well.

struct needed_attribute {
    wps_attribute id;
    const char *name;
};

// Stops at the first attribute that is missing, so the log names just that one. Callers run it
// before they copy anything into the session.
bool has_all(const wps_parse_attr &attributes, std::span<const needed_attribute> needed)
{
    for (const auto &[id, name] : needed) {
        if (!attributes.has(id)) {
            WIFI_LOG(LOG_INFO, "WPS: No %s received\n", name);
            return false;
        }
    }
    return true;
}

// wps_parse_msg() has checked the lengths.
template <std::size_t Size>
void take(const wps_parse_attr &attributes, wps_attribute id, std::array<std::uint8_t, Size> &to)
{
    std::ranges::copy(attributes[id], to.begin());
}

// What both sides can do. Some enrollees don't tell all that they can.
void narrow(std::uint16_t &own, std::uint32_t received, const char *what)
{
    // With own 0x22 and received 0x21, own becomes 0x20. With own 0x20 and received 0x01 nothing
    // is shared, so own stays 0x20 and M8 will offer it all the same. Without this exception own
    // would become 0, and build_m8() would find no type to send.
    if (own & received) {
        own &= static_cast<std::uint16_t>(received);
        return;
    }
    WIFI_LOG(LOG_INFO, "WPS: No match in supported %s types (own 0x%x Enrollee 0x%x)\n", what, own,
             received);
    WIFI_LOG(LOG_INFO,
             "WPS: Workaround - assume Enrollee does not advertise supported %s types correctly\n",
             what);
}

// Only the button depends on how the session was started: somebody must have chosen it here as
// well. Other ids are accepted if they are in the list or are 16 and above. The rest get M2D
// instead of M2.
bool can_serve(const wps_session &session, std::uint16_t password_id)
{
    constexpr std::uint16_t first_own_id = 16;  // from here on, each password has a random id
    constexpr std::uint16_t served[] = {WPS_PASSWORD_PIN, WPS_PASSWORD_USER, WPS_PASSWORD_MACHINE,
                                        WPS_PASSWORD_REGISTRAR};
    if (password_id == WPS_PASSWORD_BUTTON)
        return session.password_id == WPS_PASSWORD_BUTTON;
    return password_id >= first_own_id || std::ranges::count(served, password_id) != 0;
}

// Checks the state and the presence of the attributes before it stores anything, so a failure
// leaves the session as it was. A password id that can't be served is no failure: the dialogue
// continues, with M2D as the next message.
wps_result process_m1(wps_session &session, const wps_parse_attr &attributes)
{
    constexpr needed_attribute needed[] = {
        {WPS_UUID_E, "UUID-E"},
        {WPS_MAC_ADDR, "MAC Address"},
        {WPS_ENROLLEE_NONCE, "Enrollee Nonce"},
        {WPS_PUBLIC_KEY, "Public Key"},
        {WPS_AUTH_TYPE_FLAGS, "Authentication Type flags"},
        {WPS_ENCR_TYPE_FLAGS, "Encryption Type flags"},
        {WPS_CONN_TYPE_FLAGS, "Connection Type flags"},
        {WPS_CONFIG_METHODS, "Config Methods"},
        {WPS_STATE, "Wi-Fi Protected Setup State"},
        {WPS_ASSOC_STATE, "Association State"},
        {WPS_DEV_PASSWORD_ID, "Device Password ID"},
        {WPS_CONFIG_ERROR, "Configuration Error"},
    };
    WIFI_LOG(LOG_INFO, "WPS: Received M1\n");
    if (session.state != WPS_R_WAIT_M1) {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected state (%d) for receiving M1\n", session.state);
        return WPS_RESULT_FAILURE;
    }
    if (!has_all(attributes, needed))
        return WPS_RESULT_FAILURE;
    wps_exchange &exchange = session.exchange;
    byte_span public_key = attributes[WPS_PUBLIC_KEY];
    take(attributes, WPS_MAC_ADDR, exchange.enrollee_mac);
    take(attributes, WPS_ENROLLEE_NONCE, exchange.enrollee_nonce);
    exchange.pke.assign(public_key.begin(), public_key.end());
    take(attributes, WPS_UUID_E, session.enrollee_uuid);
    // The name is not among the needed attributes, so an M1 without it is accepted.
    session.enrollee_name = as_text(attributes[WPS_DEV_NAME]);
    // Narrows the session's own copy of the types, from which build_m8() later chooses.
    narrow(session.network.auth_type, attributes.number(WPS_AUTH_TYPE_FLAGS), "authentication");
    narrow(session.network.encr_type, attributes.number(WPS_ENCR_TYPE_FLAGS), "encryption");
    auto password_id = static_cast<std::uint16_t>(attributes.number(WPS_DEV_PASSWORD_ID));
    bool is_served = can_serve(session, password_id);
    if (!is_served)
        WIFI_LOG(LOG_INFO, "WPS: Unsupported Device Password ID %d\n", password_id);
    // Replaces the id that can_serve() compares with, so the check above must come before this
    // line.
    session.password_id = password_id;
    session.state = is_served ? WPS_R_SEND_M2 : WPS_R_SEND_M2D;
    return WPS_RESULT_CONTINUE;
}

// Only stores the two hashes. They can't be checked until the secret nonces behind them arrive, in
// M5 and M7, and by then the enrollee can no longer change its mind.
bool process_m3(wps_session &session, const wps_parse_attr &attributes)
{
    constexpr needed_attribute needed[] = {{WPS_E_HASH1, "E-Hash1"}, {WPS_E_HASH2, "E-Hash2"}};
    if (!has_all(attributes, needed))
        return false;
    take(attributes, WPS_E_HASH1, session.exchange.hash1);
    take(attributes, WPS_E_HASH2, session.exchange.hash2);
    return true;
}

// The enrollee proves that it knows one half of the PIN.
bool check_half(wps_session &session, const wps_parse_attr &attributes, unsigned half)
{
    // Holds the decrypted bytes that the parsed settings refer to, so it has to live as long as
    // they are read.
    bytes storage;
    wps_parse_attr settings;
    if (wps_open_encrypted_settings(session.exchange, attributes[WPS_ENCR_SETTINGS], storage,
                                    settings) != 0) {
        WIFI_LOG(LOG_INFO, "WPS: Failed to decrypt Encrypted Settings attribute\n");
        return false;
    }
    byte_span secret = settings[half == 1 ? WPS_E_SNONCE1 : WPS_E_SNONCE2];
    // A secret that is missing and one that is empty are refused alike.
    if (secret.empty()) {
        WIFI_LOG(LOG_INFO, "WPS: No E-SNonce%u received\n", half);
        return false;
    }
    if (wps_check_secret(session.exchange, half, secret) == 0) {
        session.is_pin_revealed = false;
        return true;
    }
    WIFI_LOG(LOG_INFO,
             "WPS: E-Hash%u derived from E-S%u does not match with the pre-committed value\n", half,
             half);
    // Set only when the secret doesn't match its hash, which means a wrong password. Settings that
    // can't be decrypted, or that have no secret, leave the error as it was.
    session.config_error = WPS_ERROR_PASSWORD;
    return false;
}

// The dialogue from message 2 on: what is sent in which state, and which answer is awaited then.
struct step {
    // wps_registrar_next_message() looks for the row with this state.
    wps_protocol_state send;
    const char *name;
    bool (*build)(wps_session &session, wps_message &message);

    // The state after sending. The answer is accepted in this state only.
    wps_protocol_state wait;
    // process_msg() looks for the row with this type.
    wps_msg_type answer;
    const char *answer_name;
    // Runs only after the authenticator has been found right. Null means that process_msg() must
    // refuse the type.
    bool (*process)(wps_session &session, const wps_parse_attr &attributes);
    // The state after a good answer; a bad one leads to WPS_SEND_NACK.
    wps_protocol_state next;
};
// Each row leads to the one below it: M2 is sent and the state becomes WPS_R_WAIT_M3, then a good
// M3 makes it WPS_R_SEND_M4, which selects the second row. A new step has to keep this chain
// whole.
constexpr step steps[] = {
    {WPS_R_SEND_M2, "M2", build_m2, WPS_R_WAIT_M3, WPS_M3, "M3", process_m3, WPS_R_SEND_M4},
    {WPS_R_SEND_M4, "M4", build_m4, WPS_R_WAIT_M5, WPS_M5, "M5",
     [](wps_session &s, const wps_parse_attr &a) { return check_half(s, a, 1); }, WPS_R_SEND_M6},
    {WPS_R_SEND_M6, "M6", build_m6, WPS_R_WAIT_M7, WPS_M7, "M7",
     [](wps_session &s, const wps_parse_attr &a) { return check_half(s, a, 2); }, WPS_R_SEND_M8},
    // WSC_Done answers message 8. It has an op code of its own, so process_done() takes it, and no
    // state of its own for the wait.
    {WPS_R_SEND_M8, "M8", build_m8, WPS_R_SEND_M8, WPS_WSC_DONE, "WSC_Done", nullptr, WPS_R_DONE},
};

// WPS_RESULT_FAILURE: a bad message 1, or one of an unknown type, which changes nothing. After a
// later message that is bad the dialogue goes on, to WPS_SEND_NACK.
wps_result process_msg(wps_session &session, const wps_parse_attr &attributes, byte_span message)
{
    WIFI_LOG(LOG_INFO, "WPS: Received WSC_MSG\n");
    auto type = static_cast<wps_msg_type>(attributes.number(WPS_MSG_TYPE));
    if (type == WPS_M1) {
        wps_result result = process_m1(session, attributes);
        // The authenticator of M2 covers M1 as well, so the exact bytes received are kept. A
        // refused M1 must not take their place.
        if (result == WPS_RESULT_CONTINUE)
            wps_keep_last_message(session, message);
        return result;
    }
    const step *known = std::ranges::find(steps, type, &step::answer);
    // The second test catches a WSC_Done type that comes with the op code of an ordinary message:
    // it has a row, but no function to call.
    if (known == std::end(steps) || !known->process) {
        WIFI_LOG(LOG_INFO, "WPS: Unsupported Message Type %d\n", type);
        return WPS_RESULT_FAILURE;
    }
    WIFI_LOG(LOG_INFO, "WPS: Received %s\n", known->answer_name);
    if (session.state != known->wait) {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected state (%d) for receiving %s\n", session.state,
                 known->answer_name);
        session.state = WPS_SEND_NACK;
        return WPS_RESULT_CONTINUE;
    }
    // The order matters: the authenticator is checked first, so the contents of a forged or
    // damaged message never reach the session.
    bool is_good = wps_process_authenticator(session.exchange, attributes, message) == 0 &&
                   known->process(session, attributes);
    session.state = is_good ? known->next : WPS_SEND_NACK;
    // Only now, because the check above still needed our own last message. The next one we send is
    // authenticated together with this one.
    wps_keep_last_message(session, message);
    return WPS_RESULT_CONTINUE;
}

// Accepted only once M8 is due or sent, since that step has a single state. The caller has
// compared both nonces before.
wps_result process_done(wps_session &session)
{
    WIFI_LOG(LOG_INFO, "WPS: Received WSC_Done\n");
    if (session.state != WPS_R_SEND_M8) {
        WIFI_LOG(LOG_INFO, "WPS: Unexpected state (%d) for receiving WSC_Done\n", session.state);
        return WPS_RESULT_FAILURE;
    }
    session.state = WPS_R_DONE;
    return WPS_RESULT_DONE;
}

// Messages 3, 5 and 7 have only the registrar's nonce, the other answers have both.
bool has_right_nonces(const wps_session &session, const wps_parse_attr &attributes, bool both)
{
    if (!wps_matches(attributes, WPS_REGISTRAR_NONCE, session.exchange.registrar_nonce)) {
        WIFI_LOG(LOG_INFO, "WPS: Mismatch in registrar nonce\n");
        return false;
    }
    if (both && !wps_matches(attributes, WPS_ENROLLEE_NONCE, session.exchange.enrollee_nonce)) {
        WIFI_LOG(LOG_INFO, "WPS: Mismatch in enrollee nonce\n");
        return false;
    }
    return true;
}

}  // namespace

// Builds whatever the state calls for and moves on to waiting for the answer. An empty message
// means that there is nothing to send, because the state awaits something or the building failed.
// In both cases the state is unchanged.
wps_outgoing wps_registrar_next_message(wps_session &session)
{
    if (session.state == WPS_SEND_NACK)
        return wps_build_nack_msg(session);
    if (session.state == WPS_R_SEND_M2D)
        return build_m2d(session);
    wps_outgoing out;
    const step *known = std::ranges::find(steps, session.state, &step::send);
    if (known == std::end(steps)) {
        WIFI_LOG(LOG_INFO, "WPS: Unsupported state %d for building a message\n", session.state);
        return out;
    }
    WIFI_LOG(LOG_INFO, "WPS: Building Message %s\n", known->name);
    if (!known->build(session, out.message))
        return {};
    wps_put_version2(session, out.message);
    // Has to be the last attribute, since it covers all those before it, together with the last
    // message received. Anything added after it would not be covered.
    wps_put_authenticator(session.exchange, out.message);
    session.state = known->wait;
    // The whole message, authenticator included, is what the enrollee's next authenticator covers.
    // Keeping it earlier would overwrite the message that our own authenticator needs.
    wps_keep_last_message(session, out.message.bytes());
    return out;
}

// Takes any message of the enrollee, and the op code decides who handles it. WPS_RESULT_CONTINUE
// means that wps_registrar_next_message() should be asked for the next one, even if that is a
// refusal.
wps_result wps_registrar_handle_message(wps_session &session, wps_op_code op_code,
                                        byte_span message)
{
    wps_parse_attr attributes;
    if (wps_parse_msg(message, attributes) != 0)
        return WPS_RESULT_FAILURE;
    if (!attributes.has(WPS_MSG_TYPE)) {
        WIFI_LOG(LOG_INFO, "WPS: No Message Type attribute\n");
        return WPS_RESULT_FAILURE;
    }
    // M1 can't have our nonce yet, as it is drawn only for the reply. All other messages must
    // repeat it.
    bool is_first = op_code == WSC_OP_MSG && attributes.number(WPS_MSG_TYPE) == WPS_M1;
    if (!is_first && !has_right_nonces(session, attributes, op_code != WSC_OP_MSG))
        return WPS_RESULT_FAILURE;
    switch (op_code) {
    case WSC_OP_MSG:
        return process_msg(session, attributes, message);
    case WSC_OP_DONE:
        return process_done(session);
    case WSC_OP_ACK:
        WIFI_LOG(LOG_INFO, "WPS: Received WSC_ACK\n");
        if (session.state == WPS_R_WAIT_M2D_ACK)
            WIFI_LOG(LOG_INFO, "WPS: No more registrars available - terminate negotiation\n");
        // Even the awaited acknowledgement of M2D ends the dialogue, for no registration can
        // follow from it. The states differ only in what is logged.
        session.state = WPS_SEND_NACK;
        return WPS_RESULT_FAILURE;
    case WSC_OP_NACK:
        session.state = WPS_SEND_NACK;
        return WPS_RESULT_FAILURE;
    default:
        return WPS_RESULT_FAILURE;
    }
}
