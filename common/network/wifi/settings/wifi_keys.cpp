// wifi_keys.cpp: which texts are passphrases and WEP keys.
#include <cstring>

#include "common/base/bytes/byte_reader.h"
#include "common/base/text/str.h"
#include "common/network/wifi/settings/wifi_settings.h"

bool wifi_is_passphrase(std::string_view text)
{
    constexpr std::size_t shortest = 8;
    std::uint8_t key[32];
    if (text.size() < 2 * sizeof key)
        return text.size() >= shortest;
    return text.size() == 2 * sizeof key &&
           hex_to_bytes(std::string{text}.c_str(), key, sizeof key) == sizeof key;
}

std::string wifi_read_wep_key(std::string_view text)
{
    constexpr std::size_t short_key = 5, long_key = 13;
    if (text.size() == short_key || text.size() == long_key)
        return std::string{text};
    std::uint8_t key[long_key];
    auto size = static_cast<std::size_t>(
        hex_to_bytes(std::string{text}.c_str(), key, static_cast<int>(sizeof key)));
    bool is_key = (size == short_key || size == long_key) && text.size() == 2 * size;
    return is_key ? std::string{as_text({key, size})} : "";
}

std::string wifi_entered_key(const wifi_intf_info_t &info)
{
    if (info.sec_mode == WIFI_SEC_OPEN)
        return {};
    return info.sec_mode == WIFI_SEC_WEP ? info.wep_key[info.wep_cur_key % wifi_wep_keys]
                                         : info.wpa_passphrase;
}

bool wifi_has_key(const wifi_intf_info_t &info)
{
    if (info.sec_mode == WIFI_SEC_OPEN)
        return true;
    const std::string key = wifi_entered_key(info);
    return info.sec_mode == WIFI_SEC_WEP ? !wifi_read_wep_key(key).empty()
                                         : wifi_is_passphrase(key);
}
