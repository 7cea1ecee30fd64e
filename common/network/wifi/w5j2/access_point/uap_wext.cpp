#include "common/network/wifi/w5j2/access_point/uap_wext.h"

#include <algorithm>
#include <optional>

#include "common/base/text/str.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"

namespace {

using config_rec = dlan_uap_bss_config_rec;

int set_config(dlan_interface &iface, const config_rec &config)
{
    return wosl_uap_set_config(iface, config) == 0 ? 0 : -EFAULT;
}

std::optional<config_rec> read_config(dlan_interface &iface)
{
    config_rec config{};
    return wosl_uap_get_config(iface, config) == 0 ? std::optional{config} : std::nullopt;
}

// --- the network runs while it has an address

int set_address(dlan_interface &iface, wireless_request &request)
{
    if (request.address.family != wext_ethernet)
        return -EINVAL;
    bool wanted = !utils_is_all_zero(request.address.bytes, sizeof(wifi_address));
    return wanted == iface.bss_started ? 0
                                       : wosl_uap_bss_ctrl(iface, wanted ? UAP_START : UAP_STOP);
}

int get_address(dlan_interface &iface, wireless_request &request)
{
    request.address = {.family = wext_ethernet};
    if (iface.bss_started)
        std::ranges::copy(iface.mac_addr, request.address.bytes);
    return 0;
}

// --- channel and mode

bool is_5ghz(const config_rec &config)
{
    return config.band_config & UAP_5GHZ;
}

// With the exponent 1 the mantissa is a frequency of the 2.4 GHz band, otherwise a channel.
int set_frequency(dlan_interface &iface, wireless_request &request)
{
    constexpr std::int32_t mhz_of_channel_1 = 2412, last_channel = 164;
    const auto &wanted = request.frequency;
    std::int32_t channel = wanted.exponent == 1
                               ? (wanted.mantissa / wext_mhz - mhz_of_channel_1) / 5 + 1
                               : wanted.mantissa;
    if (channel < 1 || channel > last_channel)
        return -EINVAL;
    auto current = read_config(iface);
    if (!current)
        return -EFAULT;
    auto channels = std::span{current->channels}.first(current->channel_count);
    if (std::ranges::none_of(channels, [&](const auto &each) { return each.number == channel; }))
        return -EINVAL;
    config_rec config = wosl_uap_cfg_init();
    config.channel = static_cast<std::uint8_t>(channel);
    return set_config(iface, config);
}

int get_frequency(dlan_interface &iface, wireless_request &request)
{
    auto config = read_config(iface);
    if (!config)
        return -EFAULT;
    std::uint32_t frequency = wosl_uap_channel_to_freq(config->channel, is_5ghz(*config));
    request.frequency = {.mantissa = static_cast<std::int32_t>(frequency) * wext_mhz,
                         .exponent = 1,
                         .index = config->channel,
                         .flags = 0};
    return 0;
}

int set_mode(dlan_interface &, wireless_request &request)
{
    return request.mode == IW_MODE_AUTO || request.mode == IW_MODE_MASTER ? 0 : -EINVAL;
}

int get_mode(dlan_interface &, wireless_request &request)
{
    request.mode = IW_MODE_MASTER;
    return 0;
}

int get_range(dlan_interface &iface, wireless_request &request)
{
    auto config = read_config(iface);
    if (!config)
        return -EFAULT;
    std::vector<iw_freq> channels;
    for (const auto &channel : std::span{config->channels}.first(config->channel_count)) {
        std::uint32_t mhz = wosl_uap_channel_to_freq(channel.number, channel.flags & UAP_5GHZ);
        channels.push_back(
            {.m = static_cast<std::int32_t>(mhz) * wext_mhz, .e = 1, .i = channel.number});
    }
    auto &range = *static_cast<iw_range *>(request.data.pointer);
    range = {};
    wext_fill_range(range, {config->rates, std::ranges::find(config->rates, 0)}, channels);
    std::uint8_t ciphers = config->wpa_ciphers | config->wpa2_ciphers | config->group_cipher;
    range.enc_capa = (config->protocol & UAP_WPA ? IW_ENC_CAPA_WPA : 0) |
                     (config->protocol & UAP_WPA2 ? IW_ENC_CAPA_WPA2 : 0) |
                     (ciphers & UAP_TKIP ? IW_ENC_CAPA_CIPHER_TKIP : 0) |
                     (ciphers & UAP_CCMP ? IW_ENC_CAPA_CIPHER_CCMP : 0);
    request.data.length = sizeof range;
    return 0;
}

// --- the name

int set_essid(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t longest = wifi_max_ssid + 1;  // with a zero at the end
    const auto *name = static_cast<const std::uint8_t *>(request.data.pointer);
    if (request.data.length > longest)
        return -E2BIG;
    if (request.data.length == 0 || name[0] < ' ')
        return -EINVAL;
    config_rec config = wosl_uap_cfg_init();
    config.ssid.length = std::min<std::uint32_t>(request.data.length, sizeof config.ssid.bytes);
    std::copy_n(name, config.ssid.length, config.ssid.bytes);
    return set_config(iface, config);
}

// Empty while the network is off.
int get_essid(dlan_interface &iface, wireless_request &request)
{
    auto config = read_config(iface);
    if (!config)
        return -EFAULT;
    byte_span name = iface.bss_started ? config->ssid.name() : byte_span{};
    name = name.first(std::min<std::size_t>(name.size(), request.data.length));
    std::ranges::copy(name, static_cast<std::uint8_t *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(name.size());
    request.data.flags = 1;  // not any network, but this one
    return 0;
}

// --- stations

int deauthenticate(dlan_interface &iface, const wifi_address &station, std::uint16_t reason)
{
    constexpr std::size_t address_at = 4, reason_at = 10;
    dlan_request_rec order{WLAN_REQ_UAP_DEAUTHENTICATE, DLAN_SET};
    order.write(station, address_at);
    order.set(reason_at, reason, 2);
    return wosl_request_ioctl(iface, order) == 0 ? 0 : -EFAULT;
}

// The broadcast address stands for all stations.
int set_mlme(dlan_interface &iface, wireless_request &request)
{
    const auto &order = *static_cast<const iw_mlme *>(request.data.pointer);
    if (order.cmd != IW_MLME_DEAUTH && order.cmd != IW_MLME_DISASSOC)
        return 0;
    wifi_address station;
    std::copy_n(order.addr.sa_data, station.size(), station.begin());
    if (station != wifi_broadcast)
        return deauthenticate(iface, station, order.reason_code);

    dlan_request_rec question{WLAN_REQ_UAP_STATIONS, DLAN_GET};
    if (wosl_request_ioctl(iface, question) != 0)
        return -EFAULT;
    auto list = question.read<wifi_uap_station_list>();
    std::size_t count = std::min<std::size_t>(list.count, std::size(list.stations));
    for (const wifi_uap_station &each : std::span{list.stations}.first(count)) {
        std::ranges::copy(each.mac_addr, station.begin());
        if (int result = deauthenticate(iface, station, order.reason_code); result != 0)
            return result;
    }
    return 0;
}

// --- WEP keys

auto find_default_key(auto &config)
{
    return std::ranges::find_if(config.wep_keys, [](const auto &key) { return key.is_default; });
}

int set_encode(dlan_interface &iface, wireless_request &request)
{
    const auto &given = request.data;
    unsigned number = given.flags & IW_ENCODE_INDEX;
    if (number > wifi_wep_keys)
        return -EINVAL;
    auto current = read_config(iface);
    if (!current)
        return -EFAULT;
    config_rec config = wosl_uap_cfg_init();
    for (std::uint8_t i = 0; i < wifi_wep_keys; ++i)
        config.wep_keys[i].index = i;

    if (!(given.flags & IW_ENCODE_NOKEY) && given.length != 0) {
        if (given.length > dlan_wep104_key_size)
            return -E2BIG;
        auto default_key = find_default_key(*current);
        if (number == 0 && default_key == std::end(current->wep_keys))
            return -EINVAL;
        std::ptrdiff_t slot = number != 0 ? number - 1 : default_key - current->wep_keys;
        auto &key = config.wep_keys[slot];
        config.protocol = UAP_WEP;
        key.is_default = 1;
        key.length =
            given.length <= dlan_wep40_key_size ? dlan_wep40_key_size : dlan_wep104_key_size;
        std::copy_n(static_cast<const std::uint8_t *>(given.pointer), given.length, key.bytes);
    } else if (given.flags & IW_ENCODE_DISABLED) {
        config.protocol = UAP_OPEN;
    } else if (number != 0) {
        config.wep_keys[number - 1] = current->wep_keys[number - 1];
        config.wep_keys[number - 1].is_default = 1;
    }
    std::uint16_t mode = given.flags & IW_ENCODE_MODE;
    if (mode == IW_ENCODE_OPEN || mode == IW_ENCODE_RESTRICTED)
        config.auth_mode = mode == IW_ENCODE_RESTRICTED ? DLAN_AUTH_SHARED_KEY : DLAN_AUTH_OPEN;
    return set_config(iface, config);
}

int get_encode(dlan_interface &iface, wireless_request &request)
{
    auto &answer = request.data;
    if ((answer.flags & IW_ENCODE_INDEX) > wifi_wep_keys)
        return -EINVAL;
    auto config = read_config(iface);
    if (!config)
        return -EFAULT;
    answer.flags =
        config->auth_mode == DLAN_AUTH_SHARED_KEY || config->auth_mode == DLAN_AUTH_NETWORK_EAP
            ? IW_ENCODE_RESTRICTED
            : IW_ENCODE_OPEN;
    byte_span key;
    if (config->protocol == UAP_WEP) {
        auto used = find_default_key(*config);
        if (used == std::end(config->wep_keys))
            return -EFAULT;
        key = {used->bytes, used->length};
        answer.flags |= static_cast<std::uint16_t>(used->index + 1);
    } else if (config->protocol & UAP_WPA_AND_WPA2) {
        constexpr std::uint16_t passphrase_key_number = 1;
        key = as_byte_span({config->passphrase, config->passphrase_length});
        answer.flags |= passphrase_key_number;
    }
    if (config->protocol == UAP_OPEN)
        answer.flags |= IW_ENCODE_DISABLED;
    answer.flags |= IW_ENCODE_NOKEY;
    if (!key.empty()) {
        std::ranges::copy(key, static_cast<std::uint8_t *>(answer.pointer));
        answer.length = static_cast<std::uint16_t>(key.size());
    }
    return 0;
}

// --- WPA. Its parameters come one at a time, and are complete with the elements. The wireless
// extensions number ciphers and key managements as the module does: see uap_config.h.

struct {
    std::uint8_t pairwise_cipher = 0, group_cipher = 0;
    std::uint16_t protocol = 0, key_management = 0;
    std::vector<std::uint8_t> elements;  // as they are in the network's frames
} wpa;

bool is_cipher(std::uint32_t value)
{
    return value == UAP_TKIP || value == UAP_CCMP || value == (UAP_TKIP | UAP_CCMP);
}

void fill_key_management(config_rec &config)
{
    constexpr std::uint16_t option_psk = 1, option_802_1x = 3;  // as the module numbers them
    if (config.key_management == 0)
        config.key_management = wpa.key_management;
    if (config.key_management & IW_AUTH_KEY_MGMT_PSK)
        config.key_management_option |= option_psk;
    if (config.key_management & IW_AUTH_KEY_MGMT_802_1X)
        config.key_management_option |= option_802_1x;
}

// The elements WPA and RSN, with which the parameters go to the module. None takes them away.
int set_genie(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t longest = 256;
    constexpr std::uint16_t frames =
        dlan_frame_bit(WIFI_ASSOC_RESPONSE) | dlan_frame_bit(WIFI_REASSOC_RESPONSE) |
        dlan_frame_bit(WIFI_PROBE_RESPONSE) | dlan_frame_bit(WIFI_BEACON);
    byte_span elements{static_cast<const std::uint8_t *>(request.data.pointer),
                       request.data.length};
    config_rec config = wosl_uap_cfg_init();
    wifi_visit_elements(elements, [&](std::uint8_t id, byte_span element) {
        if (id != WIFI_ELEMENT_VENDOR && id != WIFI_ELEMENT_RSN)
            return;
        bool is_wpa = id == WIFI_ELEMENT_VENDOR;
        config.protocol |= is_wpa ? UAP_WPA : UAP_WPA2;
        (is_wpa ? config.wpa_ciphers : config.wpa2_ciphers) = wpa.pairwise_cipher;
        config.group_cipher = wpa.group_cipher;
        if (wpa.elements.size() + element.size() <= longest)
            wpa.elements.insert(wpa.elements.end(), element.begin(), element.end());
    });
    if (config.protocol == 0) {
        if (!elements.empty())
            return 0;
        wpa.elements.clear();
        return wosl_req_mgmt_ie(iface, 0, {});
    }
    fill_key_management(config);
    if (int result = set_config(iface, config); result != 0)
        return result;
    wpa.pairwise_cipher = wpa.group_cipher = 0;
    return wosl_req_mgmt_ie(iface, frames, wpa.elements);
}

// A cipher without a key management means a passphrase.
void choose_key_management()
{
    if (wpa.key_management == 0)
        wpa.key_management = UAP_PSK;
}

// A set of uap_protocol; 0 for unknown versions, which leaves the module's.
std::uint16_t protocol_of(std::uint32_t versions)
{
    switch (versions) {
    case IW_AUTH_WPA_VERSION_DISABLED:
        return UAP_OPEN;
    case IW_AUTH_WPA_VERSION_WPA:
        return UAP_WPA;
    case IW_AUTH_WPA_VERSION_WPA2:
        return UAP_WPA2;
    case IW_AUTH_WPA_VERSION_WPA | IW_AUTH_WPA_VERSION_WPA2:
        return UAP_WPA_AND_WPA2;
    default:
        return 0;
    }
}

int set_auth(dlan_interface &iface, wireless_request &request)
{
    auto value = static_cast<std::uint32_t>(request.parameter.value);
    config_rec config = wosl_uap_cfg_init();
    switch (request.parameter.flags & IW_AUTH_INDEX) {
    case IW_AUTH_WPA_VERSION:
        wpa.protocol = protocol_of(value);
        break;
    case IW_AUTH_CIPHER_PAIRWISE:
        if (is_cipher(value)) {
            config.wpa_ciphers = config.wpa2_ciphers = wpa.pairwise_cipher =
                static_cast<std::uint8_t>(value);
            choose_key_management();
        }
        break;
    case IW_AUTH_CIPHER_GROUP:
        if (is_cipher(value)) {
            config.group_cipher = wpa.group_cipher = value & UAP_TKIP ? UAP_TKIP : UAP_CCMP;
            choose_key_management();
        }
        break;
    case IW_AUTH_KEY_MGMT:
        wpa.key_management |= value & (IW_AUTH_KEY_MGMT_802_1X | IW_AUTH_KEY_MGMT_PSK);
        break;
    case IW_AUTH_80211_AUTH_ALG:
        if (value == IW_AUTH_ALG_OPEN_SYSTEM || value == IW_AUTH_ALG_SHARED_KEY)
            config.auth_mode =
                value == IW_AUTH_ALG_SHARED_KEY ? DLAN_AUTH_SHARED_KEY : DLAN_AUTH_OPEN;
        break;
    default:
        return -EOPNOTSUPP;
    }
    config.protocol = wpa.protocol;
    fill_key_management(config);
    return set_config(iface, config);
}

int get_auth(dlan_interface &iface, wireless_request &request)
{
    auto config = read_config(iface);
    if (!config)
        return -EFAULT;
    auto cipher = [](std::uint8_t ciphers) {
        return ciphers & UAP_TKIP   ? IW_AUTH_CIPHER_TKIP
               : ciphers & UAP_CCMP ? IW_AUTH_CIPHER_CCMP
                                    : IW_AUTH_CIPHER_NONE;
    };
    std::int32_t &answer = request.parameter.value;
    switch (request.parameter.flags & IW_AUTH_INDEX) {
    case IW_AUTH_CIPHER_PAIRWISE:
        answer = cipher(config->wpa_ciphers | config->wpa2_ciphers);
        return 0;
    case IW_AUTH_CIPHER_GROUP:
        answer = cipher(config->group_cipher);
        return 0;
    case IW_AUTH_KEY_MGMT:
        // The caller's other bits stay.
        answer |= config->key_management & (IW_AUTH_KEY_MGMT_802_1X | IW_AUTH_KEY_MGMT_PSK);
        return 0;
    case IW_AUTH_80211_AUTH_ALG:
        answer = config->auth_mode == DLAN_AUTH_SHARED_KEY    ? IW_AUTH_ALG_SHARED_KEY
                 : config->auth_mode == DLAN_AUTH_NETWORK_EAP ? IW_AUTH_ALG_LEAP
                                                              : IW_AUTH_ALG_OPEN_SYSTEM;
        return 0;
    case IW_AUTH_WPA_ENABLED:
        answer = (config->protocol & UAP_WPA_AND_WPA2) != 0;
        return 0;
    default:
        return -EOPNOTSUPP;
    }
}

// The module makes WPA's keys itself, so this is for WEP, and for other authenticators.
int set_encode_ext(dlan_interface &iface, wireless_request &request)
{
    const auto &given = *static_cast<const iw_encode_ext *>(request.data.pointer);
    unsigned number = request.data.flags & IW_ENCODE_INDEX;
    if (number < 1 || number > wifi_wep_keys || request.data.length < sizeof given + given.key_len)
        return -EINVAL;
    config_rec config = wosl_uap_cfg_init();
    if (given.key_len == 0 && request.data.flags & IW_ENCODE_DISABLED) {
        config.protocol = UAP_OPEN;
        return set_config(iface, config);
    }
    if (given.alg == IW_ENCODE_ALG_WEP) {
        auto &key = config.wep_keys[number - 1];
        if (given.key_len > sizeof key.bytes)
            return -EINVAL;
        config.protocol = UAP_WEP;
        key = {.index = static_cast<std::uint8_t>(number - 1),
               .is_default = 1,
               .length = given.key_len,
               .bytes = {}};
        std::copy_n(given.key, given.key_len, key.bytes);
        return set_config(iface, config);
    }
    dlan_key key{.index = number - 1, .length = given.key_len};
    if (given.key_len > sizeof key.bytes)
        return -EINVAL;
    std::copy_n(given.key, given.key_len, key.bytes);
    std::copy_n(given.addr.sa_data, key.peer.size(), key.peer.begin());
    dlan_request_rec install{WLAN_REQ_KEY, DLAN_SET};
    install.write(key);
    if (wosl_request_ioctl(iface, install) != 0)
        return -EFAULT;
    // With these, the next set_genie() leaves the module the ciphers that it has.
    wpa.pairwise_cipher = wpa.group_cipher = 0;
    return 0;
}

constexpr wext_row rows[] = {
    {SIOCSIWCOMMIT, wext_accept},    {SIOCGIWNAME, wext_get_name},
    {SIOCSIWFREQ, set_frequency},    {SIOCGIWFREQ, get_frequency},
    {SIOCSIWMODE, set_mode},         {SIOCGIWMODE, get_mode},
    {SIOCGIWRANGE, get_range},       {SIOCSIWPRIV, wext_refuse},
    {SIOCSIWAP, set_address},        {SIOCGIWAP, get_address},
    {SIOCSIWMLME, set_mlme},         {SIOCSIWESSID, set_essid},
    {SIOCGIWESSID, get_essid},       {SIOCSIWENCODE, set_encode},
    {SIOCGIWENCODE, get_encode},     {SIOCSIWGENIE, set_genie},
    {SIOCGIWGENIE, wext_refuse},     {SIOCSIWAUTH, set_auth},
    {SIOCGIWAUTH, get_auth},         {SIOCSIWENCODEEXT, set_encode_ext},
    {SIOCGIWENCODEEXT, wext_refuse},
};

}  // namespace

std::span<const wext_row> wosl_uap_wext_rows()
{
    return rows;
}

std::uint32_t wosl_uap_channel_to_freq(unsigned channel, bool is_5ghz)
{
    constexpr std::uint8_t channels_5ghz[] = {183, 184, 185, 187, 188, 189, 192, 196, 7,   8,   9,
                                              11,  12,  16,  34,  36,  38,  40,  42,  44,  46,  48,
                                              52,  56,  60,  64,  100, 104, 108, 112, 116, 120, 124,
                                              128, 132, 136, 140, 149, 153, 157, 161, 165};
    constexpr unsigned first_of_4900 = 183;
    if (!is_5ghz)
        return wifi_channel_to_frequency(channel);
    if (std::ranges::find(channels_5ghz, channel) == std::end(channels_5ghz))
        return 0;
    return (channel >= first_of_4900 ? 4000 : 5000) + 5 * channel;
}
