// wifi_restore.cpp: the defaults of the interfaces, in groups.
#include <algorithm>
#include <cstring>

#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_store.h"
#include "common/network/wifi/wifi_log.h"

namespace {

enum owners : std::uint8_t { all, station, access_points };

// Interfaces whose networks have a passphrase by default, since the printer offers them from the
// first start on.
bool is_secured(std::uint8_t iface)
{
    return iface == WIFI_INTF_UAP || iface == WIFI_INTF_WFD;
}

void restore_passphrase(wifi_intf_info_t &info, std::uint8_t iface)
{
    std::memset(info.wpa_passphrase, 0, sizeof info.wpa_passphrase);
    if (!is_secured(iface))
        return;
    std::strncpy(info.wpa_passphrase, wifi_oem_default_passphrase(),
                 sizeof info.wpa_passphrase - 1);
    if (info.sec_mode != WIFI_SEC_WPA)
        info.sec_mode = WIFI_SEC_WPA2;
}

constexpr struct group_defaults {
    wifi_settings_group group;
    owners owner;
    void (*restore)(wifi_intf_info_t &info, std::uint8_t iface);
} groups[] = {
    // The second configuration of the printer's own network is off until somebody switches it on.
    {wifi_is_enabled_group, all,
     [](auto &info, auto n) { info.is_enabled = n != WIFI_INTF_UAP_PRI0; }},
    {wifi_ssid_group, all, [](auto &info, auto) { std::memset(info.ssid, 0, sizeof info.ssid); }},
    {wifi_sec_mode_group, all,
     [](auto &info, auto n) { info.sec_mode = is_secured(n) ? WIFI_SEC_WPA2 : WIFI_SEC_OPEN; }},
    {wifi_enc_mode_group, all,
     [](auto &info, auto n) {
         info.wpa_encr_mode = n == WIFI_INTF_WFD ? WIFI_ENC_AES : WIFI_ENC_BOTH;
     }},
    {wifi_passphrase_group, all, restore_passphrase},
    {wifi_wep_auth_mode_group, all, [](auto &info, auto) { info.wep_auth_mode = WIFI_WEP_AUTO; }},
    {wifi_wep_key_len_group, all, [](auto &info, auto) { info.wep_key_len = 0; }},
    {wifi_wep_keys_group, all,
     [](auto &info, auto) { std::memset(info.wep_key, 0, sizeof info.wep_key); }},
    // Why Wi-Fi Direct has another key isn't known.
    {wifi_wep_cur_key_group, all,
     [](auto &info, auto n) { info.wep_cur_key = n == WIFI_INTF_WFD ? 1 : 0; }},
    {wifi_channel_group, all, [](auto &info, auto) { info.channel = 7; }},
    {wifi_comm_mode_group, station, [](auto &info, auto) { info.comm_mode = WIFI_INFRASTRUCTURE; }},
    {wifi_ssid_prefix_group, access_points,
     [](auto &info, auto) { std::memset(info.ssid_prefix, 0, sizeof info.ssid_prefix); }},
    {wifi_mac_filter_mode_group, access_points,
     [](auto &info, auto) { info.mac_filter_mode = WIFI_FILTER_OFF; }},
    {wifi_mac_filter_list_group, access_points,
     [](auto &info, auto) { std::memset(info.mac_filter_list, 0, sizeof info.mac_filter_list); }},
    {wifi_enabled_before_low_power_group, all,
     [](auto &info, auto) { info.is_enabled_before_low_power = 1; }},
    {wifi_wfd_enabled_group, all, [](auto &info, auto) { info.wfd_enabled = 0; }},
    {wifi_wps_pin_enabled_group, all, [](auto &info, auto) { info.wps_pin_enabled = 0; }},
    {wifi_ed_mac_group, all,
     [](auto &info, auto) {
         info.ed_mac_lower = 0;
         info.ed_mac_upper = 5;
     }},
};

bool has_group(std::uint8_t iface, const group_defaults &group)
{
    return group.owner == all || (group.owner == station) == (iface == WIFI_INTF_STA);
}

}  // namespace

wifi_intf_info_t wifi_intf_defaults(std::uint8_t iface, const std::uint8_t *mac_addr)
{
    wifi_intf_info_t info{};
    std::copy_n(mac_addr, sizeof info.mac_addr, info.mac_addr);
    for (const group_defaults &group : groups)
        if (has_group(iface, group))
            group.restore(info, iface);
    return info;
}

int wifi_intf_var_restore_defaults(std::uint8_t iface, std::uint8_t group)
{
    WIFI_LOG(LOG_INFO, "%s if id = %d\n", __func__, iface);
    if (iface >= WIFI_INTF_NUM)
        return WIFI_VAR_ERROR;
    int result = 0;
    auto known = std::ranges::find(groups, group, &group_defaults::group);
    if (group == wifi_all_groups) {
        wifi_store[iface].change(
            [=](wifi_intf_info_t &info) { info = wifi_intf_defaults(iface, info.mac_addr); });
    } else if (known != std::end(groups) && has_group(iface, *known)) {
        wifi_store[iface].change([=](wifi_intf_info_t &info) { known->restore(info, iface); });
    } else if (known != std::end(groups)) {
        result = WIFI_VAR_NOT_HERE;
    }
    // Wi-Fi Direct's defaults alone don't make the radio start.
    if (result == 0 && iface != WIFI_INTF_WFD)
        wifi_intf_apply(iface);
    wifi_oem_restore_hook(iface, group);
    return result;
}

void wifi_intf_var_oem_restore_wireless_defaults()
{
    WIFI_LOG(LOG_INFO, "%s \n", __func__);
    wifi_intf_hw_var_restore_defaults(wifi_all_hw_groups);
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface)
        wifi_intf_var_restore_defaults(iface, wifi_all_groups);
}
