// security_commands.cpp: keys, what the module's own supplicant knows, and measurements of radar.
//
// Keys and credentials stand in lists of: type (2) | length (2) | value.
#include <algorithm>

#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

constexpr std::uint16_t tlv_bssid = 0x0123, tlv_pmk = 0x0144;

// --- keys

constexpr std::size_t key_header_size = 6;

void write_key_header(byte_writer &body, wlan_key_kind kind, std::uint16_t usage,
                      std::size_t length)
{
    body.le16(kind);
    body.le16(usage);
    body.le16(static_cast<std::uint16_t>(length));
}

// All that the interface has. Returns false when one has a wrong length.
bool write_wep_keys(const dlan_priv_rec &priv, byte_writer &body)
{
    constexpr std::uint16_t all_usages = WLAN_KEY_GROUP | WLAN_KEY_PAIRWISE | WLAN_KEY_ENABLED;
    for (std::uint8_t slot = 0; slot < std::size(priv.sec_wep_slots); ++slot) {
        const dlan_wep_key &key = priv.sec_wep_slots[slot];
        if (key.length == 0)
            continue;
        if (key.length != dlan_wep40_key_size && key.length != dlan_wep104_key_size)
            return false;
        body.le16(wlan_key_tlv);
        body.le16(static_cast<std::uint16_t>(key_header_size + 2 + key.length));
        write_key_header(body, WLAN_KEY_WEP, all_usages, key.length);
        body.u8(slot);
        body.u8(slot == priv.sec_wep_tx_index);
        body.bytes(std::span{key.bytes}.first(key.length));
    }
    return true;
}

void write_wapi_key(dlan_priv_rec &priv, const dlan_key &key, std::uint16_t enabled,
                    byte_writer &body)
{
    // Index (1), 1 until a group key was sent (1), keys for data and for its check, packet number
    constexpr std::size_t length = 2 + sizeof key.bytes + sizeof key.wapi_packet_number;
    bool is_pairwise = key.peer != wifi_broadcast;
    body.le16(wlan_key_tlv);
    body.le16(key_header_size + length);
    write_key_header(body, WLAN_KEY_WAPI,
                     enabled | (is_pairwise ? WLAN_KEY_PAIRWISE : WLAN_KEY_GROUP), length);
    body.u8(static_cast<std::uint8_t>(key.index));
    body.u8(!priv.group_key_installed);
    body.bytes(key.bytes);
    body.bytes(key.wapi_packet_number);
    priv.group_key_installed = priv.group_key_installed || !is_pairwise;
}

// Action (2), TLVs. The order's data is a dlan_key, or nothing for the WEP keys of the interface.
// With a sub_id of 1 the key is in use at once. A TKIP key always is.
bool build_keys(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    if (order.action == dlan_action_get)
        return true;
    if (order.data.size() < sizeof(dlan_key))
        return write_wep_keys(priv, body);
    dlan_key key;
    std::copy_n(order.data.begin(), sizeof key, reinterpret_cast<std::uint8_t *>(&key));
    std::uint16_t enabled = order.sub_id == 1 ? WLAN_KEY_ENABLED : 0;
    if (key.is_wapi) {
        write_wapi_key(priv, key, enabled, body);
        return true;
    }
    constexpr std::uint32_t ccmp_length = 16, tkip_length = 32;
    if (key.length != ccmp_length && key.length != tkip_length)
        return false;
    bool is_tkip = key.length == tkip_length;
    std::uint16_t usage = is_tkip ? std::uint16_t{WLAN_KEY_ENABLED} : enabled;
    body.le16(wlan_key_tlv);
    body.le16(static_cast<std::uint16_t>(key_header_size + key.length));
    write_key_header(body, is_tkip ? WLAN_KEY_TKIP : WLAN_KEY_CCMP,
                     usage | (key.index & dlan_pairwise_key ? WLAN_KEY_PAIRWISE : WLAN_KEY_GROUP),
                     key.length);
    body.bytes(std::span{key.bytes}.first(key.length));
    return true;
}

// Once the module has the group key, data may pass.
bool answer_keys(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    std::uint16_t action = body.le16();
    body.skip(6);  // up to the usage of the first key
    if (action == dlan_action_set && body.le16() & WLAN_KEY_GROUP)
        wlan_handshake_done(priv);
    return true;
}

// --- credentials of the module's own supplicant

using namespace dlan_credential;

// Action (2), 0 (2), TLVs. The order's data is the request's payload from `ssid_length_at` on:
// records.h has its places.
bool build_credentials(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    byte_reader in{order.data};
    std::size_t ssid_length = in.le32();
    byte_span ssid = in.bytes(ssid_size);
    ssid = ssid.first(std::min(ssid_length, ssid.size()));
    byte_span bssid = in.bytes(sizeof(wifi_address));
    std::uint16_t kind = in.le16();
    bool has_bssid = std::ranges::any_of(bssid, [](std::uint8_t b) { return b != 0; });
    body.le16(order.action);
    body.le16(0);
    if (!ssid.empty())
        wlan_append_tlv(body, WLAN_TLV_SSID, ssid);
    if (has_bssid)
        wlan_append_tlv(body, tlv_bssid, bssid);
    if (kind == DLAN_CREDENTIAL_PASSPHRASE)
        wlan_append_tlv(body, WLAN_TLV_PASSPHRASE,
                        in.bytes(std::min<std::size_t>(in.le32(), passphrase_size)));
    else if (kind == DLAN_CREDENTIAL_PMK)
        wlan_append_tlv(body, tlv_pmk, in.bytes(pmk_size));
    else if (order.action == dlan_action_set && (!ssid.empty() || has_bssid))
        return false;
    return !in.failed();
}

void reply_credentials(byte_reader tlvs, dlan_request_rec &request)
{
    while (tlvs.left() >= 4) {
        std::uint16_t type = tlvs.le16();
        byte_span value = tlvs.bytes(tlvs.le16());
        auto put = [&](std::size_t at, std::size_t most) {
            std::span<std::uint8_t> room = request.bytes(at, std::min(value.size(), most));
            std::copy_n(value.begin(), room.size(), room.begin());
        };
        if (type == WLAN_TLV_SSID) {
            request.set(ssid_length_at,
                        static_cast<std::uint32_t>(std::min(value.size(), ssid_size)));
            put(ssid_at, ssid_size);
        } else if (type == tlv_bssid) {
            put(bssid_at, sizeof(wifi_address));
        } else if (type == WLAN_TLV_PASSPHRASE) {
            request.set(kind_at, DLAN_CREDENTIAL_PASSPHRASE, 2);
            request.set(passphrase_length_at, static_cast<std::uint32_t>(value.size()));
            put(passphrase_at, passphrase_size);
        } else if (type == tlv_pmk) {
            request.set(kind_at, DLAN_CREDENTIAL_PMK, 2);
            put(pmk_at, pmk_size);
        } else {
            return;  // another type ends the list
        }
    }
}

bool wlan_resp_pmk(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t action = body.le16();
    body.skip(2);
    if (action == dlan_action_set)
        priv.sec_chip_psk_on = true;
    else if (action == dlan_action_get && request)
        reply_credentials(body, *request);
    return true;
}

bool build_supplicant_profile(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(0);
    return true;
}

// Protocols and ciphers are sets, as the module numbers them.
bool answer_supplicant_profile(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::uint16_t tlv_ciphers = 0x0142;
    constexpr std::size_t protocols_at = 4, first_ciphers_at = 8, second_ciphers_at = 12;
    body.skip(4);
    while (request && body.left() >= wlan_tlv_header_size) {
        std::uint16_t type = body.le16();
        byte_reader value = body.nested(body.le16());
        if (type == WLAN_TLV_PROTOCOL) {
            request->set(protocols_at, value.le16());
        } else if (type == tlv_ciphers) {
            request->set(first_ciphers_at, value.u8());
            request->set(second_ciphers_at, value.u8());
        }
    }
    return true;
}

// --- radar

constexpr std::size_t report_size = 28, token_at = 6;

struct {
    std::uint8_t last_token = 0, pending_token = 0;  // 0: none
    std::array<std::uint8_t, report_size> report{};
} measurement;

// A dlan_measurement, whole.
bool build_report_request(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data);
    return order.data.size() == sizeof(dlan_measurement);
}

bool build_report_query(dlan_priv_rec &priv, const dlan_command_order &, byte_writer &body)
{
    body.bytes(priv.mac_addr);
    body.fill(report_size - priv.mac_addr.size());
    return true;
}

// Keeps the report, if it is the one that was asked for last.
bool answer_report(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    byte_span report = body.bytes(report_size);
    if (body.failed() || measurement.pending_token == 0 ||
        report[token_at] != measurement.pending_token)
        return true;
    measurement.pending_token = 0;
    std::ranges::copy(report, measurement.report.begin());
    wlan_raise_os_event(priv, DLAN_EVENT_REPORT_READY);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_KEY_MATERIAL, build_keys, answer_keys},
    {WLAN_CMD_PMK_CONFIG, build_credentials, wlan_resp_pmk},
    {WLAN_CMD_SUPPLICANT_PROFILE, build_supplicant_profile, answer_supplicant_profile},
    {WLAN_CMD_REPORT_REQUEST, build_report_request, nullptr},
    {WLAN_CMD_REPORT_QUERY, build_report_query, answer_report},
};

}  // namespace

std::span<const dlan_command_row> wlan_security_commands()
{
    return rows;
}

int wlan_send_report_request(dlan_priv_rec &priv, dlan_measurement wanted,
                             dlan_request_rec *request)
{
    if (wanted.token == 0) {
        measurement.last_token =
            measurement.last_token == UINT8_MAX ? 1 : measurement.last_token + 1;
        wanted.token = measurement.last_token;
    }
    measurement.pending_token = wanted.token;
    return wlan_issue_command(
        priv,
        {.code = WLAN_CMD_REPORT_REQUEST, .action = dlan_action_set, .data = dlan_bytes_of(wanted)},
        request);
}

byte_span wlan_measurement_report()
{
    return measurement.report;
}
