// w5j2_security.cpp: keys of the station's network. The module takes WEP keys; the supplicant does
// WPA, and associates on its own.
#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "common/base/text/str.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint32_t set_encoding = 0x8B2A;
constexpr std::uint16_t no_encryption = 0x8800;
constexpr std::uint16_t auto_auth = 0x1000, open_auth = 0x2000, shared_auth = 0x4000;

using key_bytes = std::vector<std::uint8_t>;

int encode(std::uint16_t flags, key_bytes key, bool with_length)
{
    wireless_request request;
    str_copy(request.name, sizeof request.name, "dlan0");
    request.data = {key.data(), static_cast<std::uint16_t>(with_length ? key.size() : 0), flags};
    return w5j2_current_driver().request(set_encoding, request) == 0 ? 0 : -1;
}

// 5 or 13 characters, or else hexadecimal digits.
key_bytes read_key(const wifi_intf_info_t &info, unsigned index)
{
    std::string_view text = info.wep_key[index];
    if (text.size() == 5 || text.size() == 13)
        return {text.begin(), text.end()};
    key_bytes key;
    if (text.find_first_not_of("0123456789abcdefABCDEF") == text.npos)
        for (std::size_t i = 0; i + 1 < text.size(); i += 2)
            key.push_back(
                static_cast<std::uint8_t>(std::stoi(std::string{text.substr(i, 2)}, nullptr, 16)));
    return key;
}

int WlanSetWpa(const wifi_intf_info_t *info)
{
    w5j2_supplicant_config config{};
    if (info) {
        str_copy(config.ssid, sizeof config.ssid, info->ssid);
        str_copy(config.passphrase, sizeof config.passphrase, info->wpa_passphrase);
        config.encryption_mode = info->wpa_encr_mode;
        config.is_enabled = true;
    }
    return w5j2_current_driver().configure_supplicant(config);
}

int set_wep_keys(const wifi_intf_info_t &info)
{
    std::uint16_t auth = info.wep_auth_mode == WIFI_WEP_AUTO     ? auto_auth
                         : info.wep_auth_mode == WIFI_WEP_SHARED ? shared_auth
                                                                 : open_auth;
    for (unsigned index = 0; index < wifi_wep_keys; ++index) {
        key_bytes key = read_key(info, index);
        if (!key.empty() && encode(static_cast<std::uint16_t>((index + 1) | auth), key, true) != 0)
            return -1;
    }
    // Without a length it only selects the key.
    return encode(static_cast<std::uint16_t>((info.wep_cur_key + 1) | auth),
                  read_key(info, info.wep_cur_key % wifi_wep_keys), false);
}

}  // namespace

int WlanSetEncryption(const wifi_intf_info_t &info)
{
    if (info.sec_mode >= WIFI_SEC_WPA)
        return encode(no_encryption, {}, false) == 0 ? WlanSetWpa(&info) : -1;
    WlanSetWpa(nullptr);
    return info.sec_mode == WIFI_SEC_WEP ? set_wep_keys(info) : encode(no_encryption, {}, false);
}

int WlanDisableEncryption()
{
    WIFI_LOG(LOG_INFO, " SHIMC: ENCRYPTION DISABLED\n");
    WlanSetWpa(nullptr);
    return encode(no_encryption, {}, false);
}
