// w5j2_security.cpp: keys of the station's network. The module takes WEP keys; the supplicant does
// WPA, and associates on its own.
#include <string>

#include <linux/wireless.h>

#include "common/base/text/str.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint16_t no_encryption = IW_ENCODE_DISABLED | IW_ENCODE_NOKEY;
// Beside IW_ENCODE_OPEN and IW_ENCODE_RESTRICTED: the driver authenticates as before, which is
// automatically at first.
constexpr std::uint16_t auto_auth = 0x1000;

// `flags` say how to authenticate, and which key it is, counted from 1. Without `key`, the stored
// one is selected.
int set_encoding(std::uint16_t flags, std::string key = {})
{
    wireless_request request;
    request.data = {key.data(), static_cast<std::uint16_t>(key.size()), flags};
    return w5j2_send_request(SIOCSIWENCODE, request);
}

// Hands the network to the supplicant; null stops it.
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
                         : info.wep_auth_mode == WIFI_WEP_SHARED ? IW_ENCODE_RESTRICTED
                                                                 : IW_ENCODE_OPEN;
    for (unsigned index = 0; index < wifi_wep_keys; ++index) {
        std::string key = wifi_read_wep_key(info.wep_key[index]);
        if (!key.empty() && set_encoding(static_cast<std::uint16_t>((index + 1) | auth), key) != 0)
            return -1;
    }
    return set_encoding(static_cast<std::uint16_t>((info.wep_cur_key + 1) | auth));
}

}  // namespace

int WlanSetEncryption(const wifi_intf_info_t &info)
{
    if (info.sec_mode >= WIFI_SEC_WPA)
        return set_encoding(no_encryption) == 0 ? WlanSetWpa(&info) : -1;
    WlanSetWpa(nullptr);
    return info.sec_mode == WIFI_SEC_WEP ? set_wep_keys(info) : set_encoding(no_encryption);
}

int WlanDisableEncryption()
{
    WIFI_LOG(LOG_INFO, " SHIMC: ENCRYPTION DISABLED\n");
    WlanSetWpa(nullptr);
    return set_encoding(no_encryption);
}
