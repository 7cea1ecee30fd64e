#include "common/network/wifi/arvo2100/apply/arvo_apply.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "common/network/link/net_link.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/network_search.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint32_t station_poll_ticks = 50;
constexpr unsigned station_polls = 10;

bool is_up(std::uint8_t vif)
{
    wifi_chip_use chip;
    return chip->is_up && chip->is_up(vif);
}

// Returns false when the module doesn't follow, or has gone.
bool switch_vif(std::uint8_t vif, bool on)
{
    if (is_up(vif) == on || wifi_chip_switch(vif, on))
        return true;
    WIFI_LOG(LOG_ERR, "WLAN: interface %d doesn't go %s\n", vif, on ? "on" : "off");
    return false;
}

void set_key(wifi_credentials &credentials, std::string_view key)
{
    std::ranges::copy(key, credentials.key);
    credentials.key_length = static_cast<std::uint8_t>(key.size());
}

// Any mode but "open" and WEP stands for a network with WPA: an open one of the same name isn't the
// user's. Empty when the WEP key can't be one.
std::optional<wifi_credentials> credentials_of(const wifi_intf_info_t &info)
{
    wifi_credentials credentials{.key_management = ARVO_KEYS_WEP_OR_NONE};
    if (info.sec_mode == WIFI_SEC_OPEN)
        return credentials;
    if (info.sec_mode != WIFI_SEC_WEP) {
        credentials.key_management = info.sec_mode == WIFI_SEC_WPA    ? ARVO_KEYS_WPA
                                     : info.sec_mode == WIFI_SEC_WPA2 ? ARVO_KEYS_WPA2
                                                                      : ARVO_KEYS_WPA_OR_WPA2;
        set_key(credentials, info.wpa_passphrase);
        return credentials;
    }
    credentials.authentication =
        info.wep_auth_mode == WIFI_WEP_SHARED ? ARVO_AUTH_WEP_SHARED : ARVO_AUTH_WEP_OPEN;
    const std::string text = wifi_entered_key(info);
    std::string key = wifi_read_wep_key(text);
    if (key.empty() && !(text.empty() && info.wep_auth_mode == WIFI_WEP_OPEN)) {
        WIFI_LOG(LOG_ERR, "%s keylen error!need len = 5 or 13 in ASCII, 10 or 26 in hex !!!\n",
                 __func__);
        return std::nullopt;
    }
    set_key(credentials, key);
    return credentials;
}

// The module forgets its network too.
void stay_off(wifi_sta_state_t reason)
{
    switch_vif(WIFI_INTF_STA, false);
    wifi_sta_set(reason);
}

void join(const wifi_intf_info_t &info)
{
    // In UTF-8 the name is too long for the air. Had the search found a network that has it in GBK
    // (settings/network_names.h), that shorter name would be stored now.
    if (std::strlen(info.ssid) > wifi_max_ssid) {
        stay_off(WLAN_SSID_NO_FOUND);
        wifi_config_retry_station();
        return;
    }
    std::optional<wifi_credentials> credentials = credentials_of(info);
    if (!credentials) {
        wifi_sta_set_bad_wep_key(true);
        stay_off(WLAN_BAD_KEY_ERROR);
        return;
    }
    wifi_sta_set(WLAN_ASSOCIATING);
    WIFI_LOG(LOG_INFO, "%s 7-sta on\n", __func__);
    if (switch_vif(WIFI_INTF_STA, true)) {
        wifi_chip_use chip;
        if (chip->join)
            chip->join(info.ssid, *credentials);
    }
}

// Gives the printer's own network the station's channel, and returns it, or 0 when the driver may
// choose. A module has only one channel: if the station is connecting, this waits for it.
std::uint8_t take_station_channel()
{
    for (unsigned poll = 0; poll < station_polls; ++poll) {
        if (wlan_sta_is_connected() || wifi_intf_get_sta_link_status() != Link_Connecting)
            break;
        tx_thread_sleep(station_poll_ticks);
    }
    std::uint8_t channel = wifi_intf_get_var(WIFI_INTF_STA, WIFI_CHANNEL);
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_CHANNEL, channel);
    return channel;
}

}  // namespace

void arvo_wConfigApplyStaSettings()
{
    WIFI_LOG(LOG_INFO, "%s 1===>\n", __func__);
    if (wifi_intf_is_wps_running()) {
        WIFI_LOG(LOG_INFO, "%s <=== WPS is running.  Wait for it to finish.\n", __func__);
        return;
    }
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
    wirelessEnsureValidStaSSID();
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    bool may_join = wifi_intf_get_var_hw_enable() && info.is_enabled && info.ssid[0] != 0 &&
                    !net_link_get_ethernet_state() && !wifi_sta_is_disabled_by_wired_link();
    if (!may_join) {
        WIFI_LOG(LOG_INFO, "%s 4-not do anything\n", __func__);
        stay_off(WLAN_INACTIVE);
    } else if (info.comm_mode != WIFI_INFRASTRUCTURE) {
        WIFI_LOG(LOG_WARNING, "%s 4-target SSID is not found & communicationMode invalid %d\n",
                 __func__, info.comm_mode);
        stay_off(WLAN_INACTIVE);
    } else {
        // The driver goes on searching for a network that isn't there now.
        if (!wifi_search_ap_before_connect(info.ssid))
            WIFI_LOG(LOG_INFO, "%s the network isn't there yet\n", __func__);
        join(wifi_intf_get_info(WIFI_INTF_STA));
    }
    WIFI_LOG(LOG_INFO, "%s 10<===\n", __func__);
}

void arvo_wConfigApplyUapSettings()
{
    WIFI_LOG(LOG_INFO, "%s ===>\n", __func__);
    wifi_intf_info_t info = wifi_uap_get_settings();
    wifi_intf_uap_set_link_status(false);
    bool is_off = switch_vif(WIFI_INTF_UAP, false);
    if (!wifi_uap_may_start(info) || !is_off) {
        WIFI_LOG(LOG_INFO, "%s uAP is disabled.\n", __func__);
        return;
    }
    WIFI_LOG(LOG_INFO, "%s uAP is enabled -- configure and start.\n", __func__);
    std::string name = wifi_network_name(info.ssid_prefix, info.ssid);
    std::uint8_t channel = take_station_channel();
    if (!switch_vif(WIFI_INTF_UAP, true))
        return;
    const wifi_credentials credentials = *credentials_of(info);  // wifi_uap_may_start() wants a key
    wifi_chip_use chip;
    if (chip->create_access_point &&
        chip->create_access_point(name.c_str(), credentials, channel, false) == 0)
        wifi_intf_uap_set_link_status(true);
    WIFI_LOG(LOG_INFO, "%s <===\n", __func__);
}
