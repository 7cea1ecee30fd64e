/*
 * Translates between the station and a registrar: it stores the network that a registrar has told,
 * and builds the elements that announce the station. For storing, wps_store_network() looks up the
 * authentication type in a table and the encryption type in cipher_of(), and writes settings only
 * after both and the key have been accepted. The two builders collect attributes in a wps_message
 * and wrap its bytes into an element. They share no state with the storing, and what they add for
 * has_version2 depends on the device data alone.
 */
#include "common/network/wps/station_network.h"

#include <algorithm>
#include <optional>

#include "common/base/text/printable.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/tcpip/address.h"

namespace {

// The answer is that of wifi_is_passphrase() alone. The length only chooses the log line, so a key
// of 64 characters that fails there is refused like any other.
bool is_passphrase(std::string_view key)
{
    constexpr std::size_t psk_digits = 64;
    if (wifi_is_passphrase(key))
        return true;
    if (key.size() == psk_digits)
        WIFI_LOG(LOG_INFO, "WPS: Invalid Network Key \n");
    else
        WIFI_LOG(LOG_INFO, "WPS: Invalid Network Key length %lu \n", key.size());
    return false;
}

// has_passphrase decides two things in wps_store_network(): whether the key is checked, and
// whether it or an empty text is stored.
struct security_choice {
    std::uint16_t auth_type;
    wifi_sec_mode_t sec_mode;
    bool has_passphrase;
};
// cipher_of() refuses WPS_ENCR_WEP. WPS_AUTH_SHARED has a row all the same, so that the log names
// WEP then, and not an unsupported authentication type. With WPS_ENCR_NONE such a network is stored
// as WIFI_SEC_WEP, and the WEP keys in the settings stay as they are.
constexpr security_choice securities[] = {
    {WPS_AUTH_OPEN, WIFI_SEC_OPEN, false},
    {WPS_AUTH_WPA, WIFI_SEC_WPA, true},
    {WPS_AUTH_SHARED, WIFI_SEC_WEP, false},
    {WPS_AUTH_WPA2, WIFI_SEC_WPA2, true},
    {WPS_AUTH_WPA | WPS_AUTH_WPA2, WIFI_SEC_WPA2, true},
};

// Compares the whole value, not single bits: a combination without a case of its own gives
// nullopt, and then wps_store_network() returns -1.
std::optional<std::uint8_t> cipher_of(std::uint16_t encr_type)
{
    switch (encr_type) {
    case WPS_ENCR_TKIP:
        return WIFI_ENC_TKIP;
    case WPS_ENCR_AES:
    // Where the network offers both ciphers, the station takes AES.
    case WPS_ENCR_AES | WPS_ENCR_TKIP:
        return WIFI_ENC_AES;
    case WPS_ENCR_NONE:
        return WIFI_ENC_BOTH;  // the default, which an open network doesn't use
    default:
        return std::nullopt;
    }
}

}  // namespace

int wps_store_network(const wps_credential &credential)
{
    WIFI_LOG(LOG_INFO, "WPS: cred, SSID %s len %d \n", str_printable(credential.ssid).c_str(),
             static_cast<int>(credential.ssid.size()));
    WIFI_LOG(LOG_INFO, "WPS: cred, Authentication Type 0x%x \n", credential.auth_type);
    WIFI_LOG(LOG_INFO, "WPS: cred, Encryption Type 0x%x \n", credential.encr_type);
    WIFI_LOG(LOG_INFO, "WPS: cred, MAC Address %s \n",
             mac_addr_to_text(credential.mac_addr).c_str());
    // The whole value must match here too, which is why WPA together with WPA2 has its own row.
    // Without a match this points past the table, so it may be used only after the comparison with
    // std::end().
    const security_choice *security =
        std::ranges::find(securities, credential.auth_type, &security_choice::auth_type);
    std::optional<std::uint8_t> cipher = cipher_of(credential.encr_type);
    if (security == std::end(securities)) {
        WIFI_LOG(LOG_INFO, "WPS: Ignored credentials for unsupported authentication type 0x%x \n",
                 credential.auth_type);
        return -1;
    }
    // Only explains the refusal in the log. The cipher is already empty for WEP, and the next
    // condition returns.
    if (credential.encr_type == WPS_ENCR_WEP)
        WIFI_LOG(LOG_INFO, "WPS: is not support wep \n");
    // The last check before the first write, so that a refused network leaves no half-changed
    // settings. The key of an open network isn't looked at.
    if (!cipher || (security->has_passphrase && !is_passphrase(credential.key)))
        return -1;
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_IS_ENABLED, 1);
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, credential.ssid);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_COMM_MODE, WIFI_INFRASTRUCTURE);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_SEC_MODE, security->sec_mode);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_ENC_MODE, *cipher);
    // Written for networks without a passphrase too, or else that of the previous network would
    // stay in the settings.
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_WPA_PASSPHRASE,
                       security->has_passphrase ? credential.key : "");
    return 0;
}

std::vector<std::uint8_t> wps_build_probe_request_ie(const wps_device_data &device,
                                                     const wps_uuid &uuid,
                                                     std::uint16_t password_id)
{
    wps_message message;
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_REQUEST_TYPE, wps_enrollee_request);
    message.put_u16(WPS_CONFIG_METHODS, device.config_methods);
    message.put(WPS_UUID_E, uuid);
    message.put(WPS_PRIMARY_DEV_TYPE, device.type);
    message.put_u8(WPS_RF_BANDS, wps_band_2_4_ghz);
    message.put_u16(WPS_ASSOC_STATE, wps_not_associated);
    message.put_u16(WPS_CONFIG_ERROR, WPS_ERROR_NONE);
    message.put_u16(WPS_DEV_PASSWORD_ID, password_id);
    // Maker and model go only into the requests of a device with has_version2. The device name
    // below is always sent.
    if (device.has_version2) {
        message.put_text(WPS_MANUFACTURER, device.manufacturer);
        message.put_text(WPS_MODEL_NAME, device.model_name);
        message.put_text(WPS_MODEL_NUMBER, device.model_number);
    }
    message.put_text(WPS_DEV_NAME, device.device_name);
    if (device.has_version2)
        message.put_wfa_ext(wps_request_to_enroll);
    return wps_ie_wrap(message.bytes());
}

// Much shorter than the probe request: version and request type, and with has_version2 an
// extension that, unlike the one there, carries no request to enroll.
std::vector<std::uint8_t> wps_build_assoc_request_ie(const wps_device_data &device)
{
    wps_message message;
    message.put_u8(WPS_VERSION, wps_version);
    message.put_u8(WPS_REQUEST_TYPE, wps_enrollee_request);
    if (device.has_version2)
        message.put_wfa_ext();
    return wps_ie_wrap(message.bytes());
}
