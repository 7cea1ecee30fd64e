// security.cpp: keys, and the elements that tell a network how the station wants to be protected.
#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::uint16_t wep_filter = 0x0008;  // in rx_filter_bits
constexpr std::size_t longest_element = 2 + 0xFF, longest_assoc_elements = 256;
constexpr std::uint32_t longest_key = 32, ccmp_key_length = 16;

// --- elements

// Returns 0, or -1 for an element that is too long.
int store(std::vector<std::uint8_t> &kept, byte_span element)
{
    if (element.size() > longest_element)
        return -1;
    kept.assign(element.begin(), element.end());
    return 0;
}

}  // namespace

int wlan_store_wpa_elem(dlan_priv_rec &priv, byte_span element)
{
    if (store(priv.sec_wpa_elem, element) != 0)
        return -1;
    priv.sec_wpa_on = !element.empty() && element[0] == WIFI_ELEMENT_VENDOR;
    priv.sec_rsn_on = !element.empty() && element[0] == WIFI_ELEMENT_RSN;
    return 0;
}

namespace {

int wlan_store_wapi_elem(dlan_priv_rec &priv, byte_span element)
{
    if (store(priv.sec_wapi_elem, element) != 0)
        return -1;
    priv.sec_wapi_on = !element.empty() && element[0] == WIFI_ELEMENT_WAPI;
    return 0;
}

// 0 for an element that isn't a vendor's.
std::uint32_t vendor_of(byte_span element)
{
    byte_reader in{element};
    if (in.u8() != WIFI_ELEMENT_VENDOR)
        return 0;
    in.skip(1);
    return in.be32();
}

// --- WEP keys

std::size_t slot_of(const dlan_priv_rec &priv, std::uint32_t index)
{
    return index == dlan_current_wep_key ? priv.sec_wep_tx_index : index;
}

// WLAN_CMD_KEY_MATERIAL carries all WEP keys when its order names none. They go first while WEP is
// off; only the module knows why.
int send_wep_settings(dlan_priv_rec &priv, bool keys_first, dlan_request_rec &request)
{
    dlan_command_order keys{.code = WLAN_CMD_KEY_MATERIAL, .action = dlan_action_set};
    dlan_command_order filter{.code = WLAN_CMD_PACKET_FILTER,
                              .action = dlan_action_set,
                              .data = dlan_bytes_of(priv.rx_filter_bits)};
    if (wlan_issue_command(priv, keys_first ? keys : filter) == DLAN_FAILED)
        return request.fail(DLAN_COMMAND_NOT_SENT);
    return wlan_issue_command(priv, keys_first ? filter : keys, &request);
}

int set_wep_key(dlan_priv_rec &priv, const dlan_key &key, dlan_request_rec &request)
{
    bool is_in_ad_hoc = priv.link_up && priv.net_mode == WLAN_IBSS;
    bool is_on = priv.sec_wep_state == WEP_ON;
    std::size_t slot = slot_of(priv, key.index);
    if (slot >= std::size(priv.sec_wep_slots))
        return request.fail(DLAN_BAD_ARGUMENT);
    dlan_wep_key &kept = priv.sec_wep_slots[slot];
    if (key.disable || key.remove) {
        if (is_on && is_in_ad_hoc)
            return request.fail(DLAN_COMMAND_FAILED);
        priv.sec_wep_state = WEP_OFF;
        if (key.remove)
            kept = {};
    } else {
        if (key.length != 0) {
            kept = {.length = key.length};
            std::copy_n(key.bytes, key.length, kept.bytes);
            // In a WPA network it is the group's key, and WEP itself stays off.
            if (!is_on && !priv.sec_wpa_on && !priv.sec_rsn_on)
                priv.sec_wep_state = WEP_KEY_CHANGED;
        }
        if (key.make_current) {
            if ((!is_on && is_in_ad_hoc) || kept.length == 0)
                return request.fail(DLAN_COMMAND_FAILED);
            priv.sec_wep_tx_index = static_cast<std::uint8_t>(slot);
            priv.sec_wep_state = WEP_ON;
        }
    }
    priv.rx_filter_bits &= static_cast<std::uint16_t>(~wep_filter);
    if (priv.sec_wep_state == WEP_ON)
        priv.rx_filter_bits |= wep_filter;
    if (kept.length == 0)
        return wlan_issue_command(priv,
                                  {.code = WLAN_CMD_PACKET_FILTER,
                                   .action = dlan_action_set,
                                   .data = dlan_bytes_of(priv.rx_filter_bits)},
                                  &request);
    return send_wep_settings(priv, priv.sec_wep_state != WEP_ON, request);
}

// --- keys of WPA and WPA2

// Without `enabled` the module takes the key out of use.
int send_key(dlan_priv_rec &priv, const dlan_key &key, bool enabled,
             dlan_request_rec *request = nullptr)
{
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_KEY_MATERIAL,
                               .action = dlan_action_set,
                               .sub_id = enabled,
                               .data = dlan_bytes_of(key)},
                              request);
}

int set_key(dlan_priv_rec &priv, dlan_key key, dlan_request_rec &request)
{
    if (key.length > longest_key)
        return request.fail(DLAN_BAD_ARGUMENT);
    bool is_ad_hoc = priv.net_mode == WLAN_IBSS, is_enabled = true;
    // Without an access point, WPA has one key for all frames, which the module wants for each use.
    if (is_ad_hoc && priv.sec_wpa_on) {
        key.index = dlan_pairwise_key;
        send_key(priv, key, true);
        key.index = 0;
    }
    if (key.length == ccmp_key_length) {
        bool is_removal = is_ad_hoc && key.index & dlan_pairwise_key &&
                          std::all_of(key.bytes, key.bytes + ccmp_key_length,
                                      [](std::uint8_t byte) { return byte == 0; });
        is_enabled = !is_removal;
        std::copy_n(key.bytes, ccmp_key_length, priv.ibss_aes_key);
        priv.ibss_aes_key_len = is_ad_hoc && !is_removal ? ccmp_key_length : 0;
    }
    if (key.peer != wifi_broadcast)
        key.index = dlan_pairwise_key;
    return send_key(priv, key, is_enabled, &request);
}

// Reads the key in a WEP slot, or else that for ad hoc networks. Without either, `disable` comes
// back as 1, unless the station uses WPA or WAPI.
int get_key(dlan_priv_rec &priv, dlan_request_rec &request)
{
    auto key = request.read<dlan_key>();
    bool wants_ad_hoc = key.index == dlan_pairwise_key && key.length == ccmp_key_length;
    bool has_ad_hoc = priv.ibss_aes_key_len != 0;
    std::size_t slot = slot_of(priv, key.index);
    if (wants_ad_hoc && !has_ad_hoc)
        return request.fail(DLAN_BAD_ARGUMENT);
    bool is_wpa = priv.sec_wpa_on || priv.sec_rsn_on || priv.sec_chip_psk_on || priv.sec_wapi_on;
    bool has_wep = slot < std::size(priv.sec_wep_slots) && priv.sec_wep_slots[slot].length != 0 &&
                   (key.index != dlan_current_wep_key || priv.sec_wep_state == WEP_ON);
    if (!wants_ad_hoc && has_wep) {
        const dlan_wep_key &kept = priv.sec_wep_slots[slot];
        key.disable = 0;
        key.index = static_cast<std::uint32_t>(slot);
        key.length = kept.length;
        std::copy_n(kept.bytes, std::size(kept.bytes), key.bytes);
    } else {
        key.disable = !is_wpa && !has_ad_hoc;
        key.length = has_ad_hoc ? ccmp_key_length : 0;
        std::copy_n(priv.ibss_aes_key, key.length, key.bytes);
    }
    request.write(key);
    return DLAN_DONE;
}

// A dlan_key. Those of WEP are shorter than all others.
int key_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return get_key(priv, request);
    auto key = request.read<dlan_key>();
    if (key.is_wapi)
        return send_key(priv, key, true, &request);
    return key.length <= dlan_wep104_key_size ? set_wep_key(priv, key, request)
                                              : set_key(priv, key, request);
}

// --- the other requests. Comments give the values that follow a request's number, with their
// length in bytes.

// A dlan_auth_mode (4).
int auth_mode_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET && request.get(dlan_first_value) == DLAN_AUTH_NETWORK_EAP)
        wlan_store_wpa_elem(priv, {});
    return wlan_value_request(priv.sec_auth_mode, request);
}

// Whether there is an element WPA or RSN (4). In a set, 0 removes it.
int wpa_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    bool is_on = priv.sec_wpa_on || priv.sec_rsn_on;
    if (request.op == DLAN_GET)
        return wlan_value_request(is_on, request);
    if (request.get(dlan_first_value) == 0)
        wlan_store_wpa_elem(priv, {});
    priv.ibss_aes_key_len = 0;
    return DLAN_DONE;
}

// The same for the element WAPI.
int wapi_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return wlan_value_request(priv.sec_wapi_on, request);
    if (request.get(dlan_first_value) == 0)
        wlan_store_wapi_elem(priv, {});
    return DLAN_DONE;
}

// What dlan_credential (../commands/records.h) describes.
int passphrase_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_credential;
    constexpr std::uint16_t remove_action = 4;
    std::uint32_t kind = request.get(kind_at, 2);
    auto network = request.read<dlan_network>();
    if (request.op == DLAN_GET && kind == DLAN_CREDENTIAL_UNKNOWN && network.ssid.length == 0) {
        if (const bss_entry *found = wlan_find_by_bssid(priv, network.bssid, WLAN_ANY_MODE)) {
            request.set(ssid_length_at, static_cast<std::uint32_t>(found->ssid.size()));
            std::ranges::copy(found->ssid, request.bytes(ssid_at, found->ssid.size()).begin());
        }
        std::ranges::fill(request.bytes(bssid_at, network.bssid.size()), 0);
    }
    std::uint16_t set_action = kind == DLAN_CREDENTIAL_NONE ? remove_action : dlan_action_set;
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_PMK_CONFIG,
                               .action = request.op == DLAN_SET ? set_action : dlan_action_get,
                               .data = request.bytes(ssid_length_at, request.payload.size())},
                              &request);
}

// What the module's own supplicant uses: protocols (4), and two sets of ciphers (4 each).
int profile_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::uint16_t get_both = 3;
    if (!priv.link_up)
        return request.fail(DLAN_UNSUPPORTED);
    return wlan_issue_command(priv, {.code = WLAN_CMD_SUPPLICANT_PROFILE, .action = get_both},
                              &request);
}

// Whether only the handshake may pass until the keys are there (4).
int port_control_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return wlan_value_request(priv.eapol_port_ctrl, request);
    bool on = request.get(dlan_first_value);
    if (on)
        priv.eapol_port_open = false;
    else if (priv.eapol_port_ctrl)
        wlan_bypass_flush();
    priv.eapol_port_ctrl = on;
    return DLAN_DONE;
}

constexpr struct {
    wlan_request sub_id;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
} requests[] = {
    {WLAN_REQ_AUTH_MODE, auth_mode_request},
    {WLAN_REQ_ENCRYPT_MODE,
     [](dlan_priv_rec &priv, dlan_request_rec &request) {
         return wlan_value_request(priv.sec_encrypt_mode, request);
     }},
    {WLAN_REQ_WPA_ENABLED, wpa_request},
    {WLAN_REQ_KEY, key_request},
    {WLAN_REQ_PASSPHRASE, passphrase_request},
    {WLAN_REQ_CHIP_PSK,
     [](dlan_priv_rec &priv, dlan_request_rec &request) {
         return wlan_value_request(priv.sec_chip_psk_on, request);
     }},
    {WLAN_REQ_SUPPLICANT_PROFILE, profile_request},
    {WLAN_REQ_WAPI_ENABLED, wapi_request},
    {WLAN_REQ_PORT_CONTROL, port_control_request},
};

}  // namespace

int wlan_security_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    for (const auto &row : requests)
        if (row.sub_id == request.sub_id())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}

// 1 begins a session of Wi-Fi Protected Setup (4). wlan_set_assoc_elem() ends it.
int wlan_wps_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.sub_id() != WLAN_REQ_WPS_SESSION)
        return request.fail(DLAN_UNSUPPORTED);
    if (request.op == DLAN_GET)
        return wlan_value_request(priv.wps_active, request);
    priv.wps_active = priv.wps_active || request.get(dlan_first_value) == 1;
    return DLAN_DONE;
}

int wlan_set_assoc_elem(dlan_priv_rec &priv, byte_span element)
{
    constexpr std::size_t least_wps = 7;  // a shorter element only removes the stored one
    if (element.empty()) {
        priv.assoc_ie_buf.clear();
        priv.wps_active = false;
        return wlan_store_wpa_elem(priv, {});
    }
    if (element[0] == WIFI_ELEMENT_RSN || vendor_of(element) == WIFI_VENDOR_WPA) {
        priv.wps_active = false;
        return wlan_store_wpa_elem(priv, element);
    }
    if (element[0] == WIFI_ELEMENT_WAPI)
        return wlan_store_wapi_elem(priv, element);
    if (vendor_of(element) == WIFI_VENDOR_WPS && !priv.wps_active)
        return store(priv.wps_elem_saved, element.size() < least_wps ? byte_span{} : element);
    if (priv.assoc_ie_buf.size() + element.size() >= longest_assoc_elements)
        return -1;
    priv.assoc_ie_buf.insert(priv.assoc_ie_buf.end(), element.begin(), element.end());
    return 0;
}

void wlan_reinstall_ibss_key(dlan_priv_rec &priv)
{
    if (priv.ibss_aes_key_len == 0)
        return;
    dlan_key key{.index = dlan_pairwise_key, .length = ccmp_key_length, .peer = wifi_broadcast};
    std::copy_n(priv.ibss_aes_key, ccmp_key_length, key.bytes);
    send_key(priv, key, true);
    key.index = 0;
    send_key(priv, key, true);
}
