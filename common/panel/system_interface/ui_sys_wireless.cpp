#include "common/panel/system_interface/ui_sys_wireless.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "common/base/debug/logger.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/panel/status/sys_status.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_CNTRL_PANEL);
constexpr std::uint32_t scan_poll_ticks = 10;
constexpr std::size_t passphrase_length = 16;

// Values are logged, but for names and secrets.
std::uint8_t get(std::uint8_t iface, wifi_number number)
{
    return wifi_intf_get_var(iface, number);
}

void set(std::uint8_t iface, wifi_number number, std::uint8_t value)
{
    LOG_LINE(log_id, LOG_NOTICE, "In %s set %d: %d\n", iface == WIFI_INTF_STA ? "Sta" : "uAP",
             number, value);
    wifi_intf_set_var(iface, number, value);
}

void set_wep_key(std::uint8_t iface, std::uint8_t index, std::string_view key)
{
    if (wifi_intf_set_var_wep_key(iface, index, key) == 0)
        set(iface, WIFI_WEP_KEY_LEN, static_cast<std::uint8_t>(key.size()));
}

std::string get_wep_key(std::uint8_t iface, std::uint8_t index)
{
    return index < wifi_wep_keys ? wifi_intf_get_info(iface).wep_key[index] : "";
}

bool restore_defaults(std::uint8_t iface)
{
    LOG_LINE(log_id, LOG_NOTICE, "In %s Restoring Defaults\n",
             iface == WIFI_INTF_STA ? "Sta" : "uAP");
    return wifi_intf_var_restore_defaults(iface, wifi_all_groups) == 0;
}

int ui_sys_wps_response(const char *answer)
{
    std::string_view text{answer};
    if (text == "cancel" && wifi_intf_is_wps_running()) {
        wifi_intf_wait_for_wps_end();
        return 1;
    }
    return text == "ok";
}

}  // namespace

// clang-format off
#define WIFI_SETTINGS(vif, iface)                                                             \
    bool ui_sys_wireless_##vif##_get_enabled()                                                \
    { return get(iface, WIFI_IS_ENABLED) != 0; }                                              \
    void ui_sys_wireless_##vif##_set_enabled(bool enabled)                                    \
    { set(iface, WIFI_IS_ENABLED, enabled); }                                                 \
    std::string ui_sys_wireless_##vif##_get_ssid()                                            \
    { return wifi_intf_get_text(iface, WIFI_SSID); }                                          \
    void ui_sys_wireless_##vif##_set_ssid(const char *ssid)                                   \
    { wifi_intf_set_text(iface, WIFI_SSID, ssid); }                                           \
    std::uint8_t ui_sys_wireless_##vif##_get_sec_mode()                                       \
    { return get(iface, WIFI_SEC_MODE); }                                                     \
    void ui_sys_wireless_##vif##_set_sec_mode(std::uint8_t mode)                              \
    { set(iface, WIFI_SEC_MODE, mode); }                                                      \
    std::uint8_t ui_sys_wireless_##vif##_get_wep_auth_mode()                                  \
    { return get(iface, WIFI_WEP_AUTH_MODE); }                                                \
    void ui_sys_wireless_##vif##_set_wep_auth_mode(std::uint8_t mode)                         \
    { set(iface, WIFI_WEP_AUTH_MODE, mode); }                                                 \
    std::string ui_sys_wireless_##vif##_get_wep_key(std::uint8_t index)                       \
    { return get_wep_key(iface, index); }                                                     \
    void ui_sys_wireless_##vif##_set_wep_key(std::uint8_t index, const char *key)             \
    { set_wep_key(iface, index, key); }                                                       \
    std::uint8_t ui_sys_wireless_##vif##_get_wep_cur_key()                                    \
    { return wifi_intf_get_info(iface).wep_cur_key; }                                         \
    void ui_sys_wireless_##vif##_set_wep_cur_key(std::uint8_t index)                          \
    { wifi_intf_set_var_wep_cur_key(iface, index); }                                          \
    std::string ui_sys_wireless_##vif##_get_wpa_passphrase()                                  \
    { return wifi_intf_get_text(iface, WIFI_WPA_PASSPHRASE); }                                \
    void ui_sys_wireless_##vif##_set_wpa_passphrase(const char *passphrase)                   \
    { wifi_intf_set_text(iface, WIFI_WPA_PASSPHRASE, passphrase); }                           \
    bool ui_sys_wireless_##vif##_restore_defaults()                                           \
    { return restore_defaults(iface); }
WIFI_SETTINGS(station, WIFI_INTF_STA)
WIFI_SETTINGS(microap, WIFI_INTF_UAP)
// clang-format on

std::uint8_t ui_sys_wireless_station_get_channel()
{
    return get(WIFI_INTF_STA, WIFI_CHANNEL);
}

std::uint8_t ui_sys_wireless_station_get_comm_mode()
{
    return get(WIFI_INTF_STA, WIFI_COMM_MODE);
}

void ui_sys_wireless_station_set_comm_mode(std::uint8_t mode)
{
    set(WIFI_INTF_STA, WIFI_COMM_MODE, mode);
}

std::string ui_sys_wireless_microap_get_ssid_prefix()
{
    return wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX);
}

std::uint8_t ui_sys_wireless_microap_get_enc_mode()
{
    return get(WIFI_INTF_UAP, WIFI_ENC_MODE);
}

void ui_sys_wireless_microap_set_enc_mode(std::uint8_t mode)
{
    set(WIFI_INTF_UAP, WIFI_ENC_MODE, mode);
}

bool ui_sys_wireless_get_wifi_direct_enabled()
{
    return get(WIFI_INTF_STA, WIFI_WFD_ENABLED) != 0;
}

void ui_sys_wireless_set_wifi_direct_enabled(bool enabled)
{
    set(WIFI_INTF_STA, WIFI_WFD_ENABLED, enabled);
}

bool ui_sys_wireless_get_wps_pin_enabled()
{
    return get(WIFI_INTF_STA, WIFI_WPS_PIN_ENABLED) != 0;
}

void ui_sys_wireless_set_wps_pin_enabled(bool enabled)
{
    set(WIFI_INTF_STA, WIFI_WPS_PIN_ENABLED, enabled);
}

void ui_sys_wireless_restore_defaults()
{
    wifi_intf_hw_var_restore_defaults(wifi_all_hw_groups);
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface)
        restore_defaults(iface);
}

std::string ui_sys_wireless_generate_passphrase()
{
    char text[passphrase_length + 1];
    wifi_intf_random_alnum(text, sizeof text);
    return text;
}

// --- the connection

wifi_link_status_t ui_sys_wireless_station_get_link_status()
{
    return wifi_intf_get_sta_link_status();
}

void ui_sys_wireless_station_get_mac(std::uint8_t (&address)[6])
{
    std::ranges::copy(wifi_intf_get_info(WIFI_INTF_STA).mac_addr, address);
}

// --- Wi-Fi Protected Setup

void ui_sys_wireless_station_start_wps(const char *pin)
{
    LOG_LINE(log_id, LOG_NOTICE, "%s:started WPS with PIN\n", __func__);
    wirelessStartWPS(WIFI_INTF_STA, WPS_ENROLLEE, nullptr, pin);
}

void ui_sys_wireless_station_refresh_wps()
{
    wirelessStartWPS(WIFI_INTF_STA, WPS_ENROLLEE, nullptr, nullptr);
}

void ui_sys_wireless_station_stop_WPS()
{
    LOG_LINE(log_id, LOG_NOTICE, "%s: user Stopping WPS!\n", __func__);
    wifi_intf_wait_for_wps_end();
}

void ui_sys_wireless_microap_start_wps()
{
    wirelessStartWPS(WIFI_INTF_UAP, WPS_REGISTRAR, nullptr, nullptr);
}

// --- networks around

void ui_sys_wireless_start_scan(const char *ssid)
{
    LOG_LINE(log_id, LOG_NOTICE, "In Wifi StartScan\n");
    wifi_intf_start_scan(ssid);
}

bool ui_sys_wireless_scan_busy()
{
    return wifi_intf_get_scan_state();
}

void ui_sys_wireless_scan_sleep()
{
    tx_thread_sleep(scan_poll_ticks);
}

void ui_sys_wireless_get_scan_info(scan_info *found)
{
    wifi_intf_get_var_scan_info(found);
}

void ui_sys_wireless_init()
{
    ui_sys_status_register_module("wireless", "ready", nullptr);
    ui_sys_status_register_module("wps", "idle", ui_sys_wps_response);
}
