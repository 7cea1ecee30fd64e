// w5j2_apply.cpp: applies the settings to a W5J2, in the thread "twconfig", and keeps the elements
// that the console adds to the frames of the printer's own network.
#include <algorithm>
#include <array>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/network_search.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/records.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"

namespace {

struct custom_ie_slot_t {
    std::uint16_t mask = 0;  // a bit for each kind of frame that has the element; 0: a free slot
    std::vector<std::uint8_t> bytes;
};
std::array<custom_ie_slot_t, wifi_custom_ies> custom_ies;

// Sends a custom_ie_list with one entry.
int send_custom_ie(std::uint8_t index, const custom_ie_slot_t &slot)
{
    std::vector<std::uint8_t> buffer(sizeof(custom_ie_list));
    byte_writer out{buffer};
    dlan_begin_custom_ies(out, DLAN_CUSTOM_IE_HDR_SIZE + slot.bytes.size());
    dlan_append_custom_ie(out, index, slot.mask, slot.bytes);
    return w5j2_command(uap_interface, custom_ie_command, 0, buffer.data(), 0) < 0 ? -1 : 0;
}

void join(const wifi_intf_info_t &info)
{
    bool is_infrastructure = info.comm_mode == WIFI_INFRASTRUCTURE;
    WlanSetMode(is_infrastructure ? WIFI_INFRASTRUCTURE : WIFI_AD_HOC);
    if (is_infrastructure)
        wifi_sta_set(WLAN_ASSOCIATING);
    else
        WlanSetChannel(info.channel);
    if (WlanSetEncryption(info) != 0)
        WIFI_LOG(LOG_WARNING, "WLAN: wConfigApplyStaSettings Returned Error to Set ENCRYPTION\n");
    WlanSetReassocCtrl(false);
    if (is_infrastructure && info.sec_mode >= WIFI_SEC_WPA)
        return;  // the supplicant joins
    if (WlanSetEssid(info.ssid, false) == 0) {
        WlanSetReassocCtrl(is_infrastructure);
    } else if (is_infrastructure) {
        WIFI_LOG(LOG_WARNING, "WLAN: wConfigApplyStaSettings Returned Error to Set Essid\n");
        wifi_config_retry_station();
    }
}

// The settings are applied when it has ended.
bool has_to_wait_for_wps()
{
    bool is_running = wifi_intf_is_wps_running();
    if (is_running)
        WIFI_LOG(LOG_INFO, "WLAN: <== wConfigApplyStaSettings - WPS is running.  Wait for it to "
                           "finish.\n");
    return is_running;
}

}  // namespace

void wConfigApplyStaSettings()
{
    WIFI_LOG(LOG_INFO, "WLAN: ==> wConfigApplyStaSettings\n");
    if (has_to_wait_for_wps())
        return;
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
    wirelessEnsureValidStaSSID();
    WlanShimCDeauth();
    WlanDisableEncryption();
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_STA);
    if (!wifi_intf_get_var_hw_enable() || !info.is_enabled || info.ssid[0] == 0 ||
        wifi_sta_is_disabled_by_wired_link()) {
        wifi_sta_set(WLAN_INACTIVE);
    } else if (info.comm_mode == WIFI_AD_HOC || wifi_search_ap_before_connect(info.ssid)) {
        if (!has_to_wait_for_wps())  // it may have begun during the search
            join(wifi_intf_get_info(WIFI_INTF_STA));
    } else if (wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID) == info.ssid) {
        // The name is still the one that was searched for. A new one is searched for in a moment.
        WIFI_LOG(LOG_INFO, "WLAN: wConfigApplyStaSettings target SSID is not found.\n");
        wifi_sta_set(WLAN_SSID_NO_FOUND);
        wifi_config_retry_station();
    }
    WIFI_LOG(LOG_INFO, "WLAN: <== wConfigApplyStaSettings\n");
}

void wConfigApplyUapSettings()
{
    WIFI_LOG(LOG_INFO, "WLAN: ==>  wConfigApplyUapSettings\n");
    wifi_intf_info_t info = wifi_uap_get_settings();
    const w5j2_driver &driver = w5j2_current_driver();
    driver.switch_access_point(false);
    wifi_intf_uap_set_link_status(false);
    if (!wifi_uap_may_start(info)) {
        WIFI_LOG(LOG_INFO, "WLAN: uAP is disabled.\n");
        return;
    }
    WIFI_LOG(LOG_INFO, "WLAN: uAP is enabled -- configure and start.\n");
    driver.configure_access_point(info);
    for (std::uint8_t index = 0; index < custom_ies.size(); ++index)
        if (custom_ies[index].mask != 0)
            send_custom_ie(index, custom_ies[index]);
    if (driver.switch_access_point(true) == 0)
        wifi_intf_uap_set_link_status(true);
    else
        WIFI_LOG(LOG_ERR, "WLAN: FAILED to start uAP\n");
}

int wifi_intf_set_custom_ie(std::uint8_t index, std::uint16_t mask, const std::uint8_t *bytes,
                            std::uint16_t length)
{
    if (index >= custom_ies.size() || length == 0 || length > sizeof custom_ie_entry::ie_bytes) {
        WIFI_LOG(LOG_WARNING, "%s: Invalid CUSTOM IE length %d\n", __func__, length);
        return -1;
    }
    custom_ies[index] = {mask, {bytes, bytes + length}};
    return send_custom_ie(index, custom_ies[index]);
}

int wifi_intf_get_custom_ie(std::uint8_t index, std::uint16_t *mask, std::uint16_t *length)
{
    if (index >= custom_ies.size() || custom_ies[index].mask == 0)
        return -1;
    *mask = custom_ies[index].mask;
    *length = static_cast<std::uint16_t>(custom_ies[index].bytes.size());
    return 0;
}
