// uap_settings.cpp: configures and starts the printer's own network as the settings want it.
#include <algorithm>
#include <string>

#include "common/base/text/str.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/uap_channel.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_log.h"

namespace {

dlan_uap_bss_config_rec uap_default_bss_config()
{
    constexpr std::uint8_t usual_channels[] = {1, 6, 11};
    // OUI, type, subtype, version
    constexpr std::uint8_t wmm_header[] = {0x00, 0x50, 0xF2, 2, 1, 1};
    dlan_uap_bss_config_rec config{};
    config.ssid_broadcast = 1;
    config.dtim_period = 1;
    config.beacon_period = 100;
    config.tx_power_dbm = 13;
    config.packet_forwarding = 1;  // by the module
    config.max_stations = wifi_uap_get_active_config() == WIFI_INTF_UAP_PRI0 ? 1 : 8;
    config.station_age_out = 1800;
    config.ps_station_age_out = 400;
    config.rts_threshold = dlan_largest_rts;
    config.fragmentation_threshold = dlan_largest_fragment;
    config.retry_limit = 7;
    config.pairwise_timeout = config.group_timeout = 250;
    config.pairwise_retries = config.group_retries = 3;
    config.protocol = UAP_OPEN;
    config.group_rekey_seconds = 86399;  // the longest that the module takes
    // 802.11n: SM power save off, greenfield, one STBC stream, DSSS with 40 MHz
    config.ht_capabilities = 0x111C;
    config.ampdu_parameters = 3;  // aggregates of up to 64 KB
    config.mcs_set[0] = UAP_MCS_0_TO_7;
    config.mcs_set[4] = UAP_MCS_32;
    config.mgmt_forwarding_mask = dlan_frame_bit(WIFI_PROBE_REQUEST);
    for (std::uint8_t channel : usual_channels)
        config.channels[config.channel_count++].number = channel;
    std::ranges::copy(wmm_header, config.wmm_header);
    config.qos_info = UAP_UAPSD;
    // AIFSN and category, smallest and largest contention window, longest transmission
    config.access_categories[0] = {0x03, 0xA4, 0};
    config.access_categories[1] = {0x27, 0xA4, 0};
    config.access_categories[2] = {0x42, 0x43, 94};
    config.access_categories[3] = {0x62, 0x32, 47};
    return config;
}

void set_name(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    // One byte less than there may be: guests know the network by the name that is cut there.
    constexpr std::size_t longest = wifi_max_ssid - 1;
    std::string name = std::string{settings.ssid_prefix} + settings.ssid;
    name.resize(std::min(name.size(), longest));
    config.ssid.length = static_cast<std::uint32_t>(name.size());
    std::ranges::copy(name, config.ssid.bytes);
}

// The module is on one channel at a time, so the network follows the station: to its channel, or to
// the one where it looks for its network. Stores that channel.
std::uint8_t choose_channel(const wifi_intf_info_t &settings)
{
    if (!wifi_intf_get_var(WIFI_INTF_STA, WIFI_IS_ENABLED))
        return settings.channel != 0 ? settings.channel : wifi_uap_fallback_channel;
    constexpr int no_channel = 255;  // like 0, and the -1 of a failure
    int channel = WlanGetChannel();
    if (channel < 1 || channel >= no_channel)
        channel = w5j2_take_sta_target_channel();
    if (channel == 0)
        channel = wifi_uap_fallback_channel;
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_CHANNEL, static_cast<std::uint8_t>(channel));
    return static_cast<std::uint8_t>(channel);
}

void set_channel(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    // In 500 kbit/s; bit 7 marks those that each station must have.
    constexpr std::uint8_t rates_2ghz[] = {0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12,
                                           0x18, 0x24, 0x30, 0x48, 0x60, 0x6C},
                           rates_5ghz[] = {0x8C, 0x98, 0xB0, 0x12, 0x24, 0x48, 0x60, 0x6C};
    config.channel = choose_channel(settings);
    WIFI_LOG(LOG_DEBUG, "BSS: channel %d\n", config.channel);
    if (config.channel < first_5ghz_channel) {
        std::ranges::copy(rates_2ghz, config.rates);
    } else {
        config.band_config = UAP_5GHZ;
        std::ranges::copy(rates_5ghz, config.rates);
    }
    WIFI_LOG(LOG_DEBUG, "BSS: band_cfg %d\n", config.band_config);
}

// --- security

void set_wep(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    // "Open" and "shared" have the same numbers. For "auto" the module keeps its own mode.
    config.auth_mode = settings.wep_auth_mode;
    config.protocol = UAP_WEP;
    config.key_management = UAP_NO_KEY_MANAGEMENT;
    for (std::uint8_t i = 0; i < wifi_wep_keys; ++i) {
        std::string key = wifi_read_wep_key(settings.wep_key[i]);
        if (key.empty())
            continue;
        config.wep_keys[i] = {.index = i,
                              .is_default = i == settings.wep_cur_key,
                              .length = static_cast<std::uint16_t>(key.size())};
        std::ranges::copy(key, config.wep_keys[i].bytes);
    }
}

void set_wpa(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    constexpr std::uint8_t both = UAP_TKIP | UAP_CCMP;
    // By wifi_enc_mode_t. The ciphers are those of WPA, of WPA2 and of groups.
    constexpr struct {
        uap_protocol protocol;
        std::uint8_t wpa, wpa2, group;
    } modes[] = {{UAP_WPA, UAP_TKIP, 0, UAP_TKIP},
                 {UAP_WPA2, 0, UAP_CCMP, UAP_CCMP},
                 {UAP_WPA_AND_WPA2, both, both, UAP_TKIP}};

    const auto &mode = modes[std::min<unsigned>(settings.wpa_encr_mode, WIFI_ENC_BOTH)];
    config.protocol = mode.protocol;
    config.wpa_ciphers = mode.wpa;
    config.wpa2_ciphers = mode.wpa2;
    config.group_cipher = mode.group;
    config.key_management = UAP_PSK;
    config.rsn_replay_protection = 1;
    std::string_view passphrase{settings.wpa_passphrase};
    config.passphrase_length = static_cast<std::uint32_t>(passphrase.size());
    std::ranges::copy(passphrase, config.passphrase);
}

void set_security(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    if (settings.sec_mode == WIFI_SEC_WEP)
        set_wep(config, settings);
    else if (settings.sec_mode >= WIFI_SEC_WPA)
        set_wpa(config, settings);
    else
        config.key_management = UAP_NO_KEY_MANAGEMENT;
}

void set_filter(dlan_uap_bss_config_rec &config, const wifi_intf_info_t &settings)
{
    config.filter_mode = settings.mac_filter_mode;
    for (const auto &address : settings.mac_filter_list)
        if (settings.mac_filter_mode != WIFI_FILTER_OFF && !utils_is_all_zero(address, 6))
            std::ranges::copy(address, config.filter[config.filter_count++].begin());
}

}  // namespace

int bss_configure(const wifi_intf_info_t &settings)
{
    dlan_interface &iface = dlan_uap_interface();
    dlan_uap_bss_config_rec config = uap_default_bss_config();
    config.mac_addr = iface.mac_addr;
    set_name(config, settings);
    set_channel(config, settings);
    set_security(config, settings);
    set_filter(config, settings);
    int status = wosl_uap_set_config(iface, config);
    if (status != 0)
        WIFI_LOG(LOG_DEBUG, "ERR: send_bss_config failure for %s\n", iface.name);
    return status;
}

int send_bss_ctl_ioctl(uap_order order)
{
    int status = wosl_uap_bss_ctrl(dlan_uap_interface(), order);
    if (status != 0)
        WIFI_LOG(LOG_DEBUG, "ERR: send_bss_ctl_ioctl failure\n");
    return status == 0 ? 0 : -1;
}
