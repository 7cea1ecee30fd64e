// uap_text_config.cpp: configures the printer's own network from a text:
//
//     ASCII_CMD=AP_CFG,SSID=home,SEC=wpa2-psk,KEY=home-network,CHANNEL=11,MAX_SCB=4,END
//
// "/," stands for a comma, "/=" for an equals sign in a value, which would end it, and "////" for a
// slash, since a value is unescaped twice: up to its comma, and then up to an equals sign. Of two
// items with one name the first counts.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "common/base/text/str.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/access_point/uap_private.h"
#include "common/network/wifi/w5j2/ioctls/text_fields.h"

namespace {

using config_rec = dlan_uap_bss_config_rec;

int set_ssid(config_rec &config, std::string_view value)
{
    if (value.size() > sizeof config.ssid.bytes)
        return -EFAULT;
    config.ssid = {static_cast<std::uint32_t>(value.size()), {}};
    std::ranges::copy(value, config.ssid.bytes);
    return 0;
}

constexpr struct security_mode {
    std::string_view name;
    std::uint16_t protocol, key_management;
    std::uint8_t wpa_ciphers, wpa2_ciphers, group_cipher;
} security_modes[] = {
    {"open", UAP_OPEN, UAP_NO_KEY_MANAGEMENT, 0, 0, 0},
    {"wpa2-psk", UAP_WPA2, UAP_PSK, UAP_CCMP, UAP_CCMP, UAP_CCMP},
    {"wpa-psk", UAP_WPA, UAP_PSK, UAP_TKIP, 0, UAP_TKIP},
    {"wep128", UAP_WEP, UAP_NO_KEY_MANAGEMENT, 0, 0, 0},
};

int set_security(config_rec &config, std::string_view value)
{
    auto mode = std::ranges::find_if(security_modes, [&](const security_mode &each) {
        return str_equal_nocase(each.name, value);
    });
    if (mode == std::end(security_modes))
        return -EFAULT;
    config.auth_mode = DLAN_AUTH_OPEN;
    config.protocol = mode->protocol;
    config.key_management = mode->key_management;
    config.wpa_ciphers = mode->wpa_ciphers;
    config.wpa2_ciphers = mode->wpa2_ciphers;
    config.group_cipher = mode->group_cipher;
    if (mode->key_management != UAP_PSK)
        config.passphrase_length = 0;
    return 0;
}

int set_wep_key(config_rec &config, std::string_view value)
{
    if (value.size() != dlan_wep104_key_size)
        return -EFAULT;
    config.wep_keys[0] = {.is_default = 1, .length = dlan_wep104_key_size};
    std::ranges::copy(value, config.wep_keys[0].bytes);
    return 0;
}

int set_passphrase(config_rec &config, std::string_view value)
{
    constexpr std::size_t shortest = 8;
    if (value.size() < shortest || value.size() > sizeof config.passphrase)
        return -EINVAL;
    config.passphrase_length = static_cast<std::uint32_t>(value.size());
    std::ranges::copy(value, config.passphrase);
    return 0;
}

// A number from 1 to `largest`, or nothing.
std::optional<std::uint32_t> parse_up_to(std::string_view value, std::uint32_t largest)
{
    auto number = parse_number(value);
    return number && *number >= 1 && *number <= largest ? number : std::nullopt;
}

int set_channel(config_rec &config, std::string_view value)
{
    auto channel = parse_up_to(value, UAP_LAST_CHANNEL);
    if (channel)
        config.channel = static_cast<std::uint8_t>(*channel);
    return channel ? 0 : -EINVAL;
}

int set_most_stations(config_rec &config, std::string_view value)
{
    auto count = parse_up_to(value, UAP_MOST_STATIONS);
    if (count)
        config.max_stations = static_cast<std::uint16_t>(*count);
    return count ? 0 : -EINVAL;
}

int ignore_preamble(config_rec &, std::string_view value)
{
    return parse_number(value) ? 0 : -EINVAL;
}

int check_command(config_rec &, std::string_view value)
{
    return value.starts_with("AP_CFG") ? 0 : -EFAULT;
}

enum item : std::uint8_t { ASCII_CMD, SSID, SEC, KEY, CHANNEL, PREAMBLE, MAX_SCB, ITEMS };
constexpr struct {
    std::string_view name;
    int (*set)(config_rec &, std::string_view value);
} items[ITEMS] = {{"ASCII_CMD", check_command},  {"SSID", set_ssid},
                  {"SEC", set_security},         {"KEY", nullptr},  // depends on SEC
                  {"CHANNEL", set_channel},      {"PREAMBLE", ignore_preamble},
                  {"MAX_SCB", set_most_stations}};

// For the security that the text has set before. Without that, it is taken for a passphrase.
int set_key(config_rec &config, bool has_security, std::string_view value)
{
    if (has_security && config.protocol == UAP_OPEN)
        return 0;
    return has_security && config.protocol == UAP_WEP ? set_wep_key(config, value)
                                                      : set_passphrase(config, value);
}

// Changes the fields that the text names. Returns 0 or a negative error number.
int wosl_uap_parse_ap_cfg(config_rec &config, std::string_view text)
{
    bool seen[ITEMS] = {};
    while (auto field = take_field(text, ',')) {
        std::string_view rest = *field;
        auto name = take_field(rest, '=');
        if (name && name->starts_with("END"))
            return config.ssid.length != 0 ? 0 : -EINVAL;
        auto value = take_field(rest, '=');
        auto known = std::ranges::find_if(
            items, [&](const auto &each) { return name && name->starts_with(each.name); });
        if (known == std::end(items) || !value || value->empty())
            return -EINVAL;
        auto which = known - items;
        if (seen[ASCII_CMD] && !seen[SSID] && which != SSID)
            return -EINVAL;  // the name follows the command at once
        if (seen[which])
            continue;
        seen[which] = true;
        int result = known->set ? known->set(config, *value) : set_key(config, seen[SEC], *value);
        if (result != 0)
            return result;
    }
    return 0;
}

// 802.11n isn't allowed with WEP and TKIP, so those networks announce no rates of it.
void wosl_uap_set_ht_mcs(config_rec &config)
{
    bool allowed = config.protocol != UAP_WEP && config.protocol != UAP_WPA;
    bool has_rates = config.mcs_set[0] != 0 || config.mcs_set[4] != 0;
    if (allowed != has_rates) {
        config.mcs_set[0] = allowed ? UAP_MCS_0_TO_7 : 0;
        config.mcs_set[4] = allowed ? UAP_MCS_32 : 0;
    }
}

}  // namespace

int wosl_uap_set_ap_cfg(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t shortest = 18, longest = 255;
    constexpr std::uint8_t channel_unless_given = 6;
    if (request.data.length < shortest || request.data.length > longest)
        return -EINVAL;
    const auto *text = static_cast<const char *>(request.data.pointer);
    config_rec config{};
    wosl_uap_get_config(iface, config);
    config.channel = channel_unless_given;
    if (int result = wosl_uap_parse_ap_cfg(config, {text, strnlen(text, request.data.length)});
        result != 0)
        return result;

    bool was_started = iface.bss_started;
    if (was_started)
        if (int result = wosl_uap_bss_ctrl(iface, UAP_STOP); result != 0)
            return result;
    wosl_uap_set_ht_mcs(config);
    if (wosl_uap_set_config(iface, config) != 0)
        return -EFAULT;
    return was_started ? wosl_uap_bss_ctrl(iface, UAP_START) : 0;
}
