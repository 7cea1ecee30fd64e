#include "common/panel/system_interface/ui_sys_wireless.h"

#include <algorithm>
#include <string_view>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/sys_status.h"

namespace {

std::uint8_t get(std::uint8_t iface, wifi_number number)
{
    return wifi_intf_get_var(iface, number);
}

void set(std::uint8_t iface, wifi_number number, std::uint8_t value)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "In %s set %d: %d\n", iface == WIFI_INTF_STA ? "Sta" : "uAP",
             number, value);
    wifi_intf_set_var(iface, number, value);
}

// How WPS ends is told once, and only after it has begun.
void log_wps(wps_state_t event, std::uint32_t seconds_left)
{
    // In the order of wps_state_t.
    constexpr const char *lines[] = {
        "From the WPS Event Observer CB: Got WPS Not Yet Run Event.\n",
        "From the WPS Event Observer CB: Got WPS Processing Event with time : %d seconds\n",
        "From the WPS Event Observer CB: Got WPS Connecting Event\n",
        "From the WPS Event Observer CB: Got WPS Success Event\n",
        "From the WPS Event Observer CB: Got WPS Timeout Event\n",
        "From the WPS Event Observer CB: Got WPS Session Overlap Event\n",
        "From the WPS Event Observer CB: Got WPS Unknown Failure Event\n",
        "From the WPS Event Observer CB: Got WPS Cancel Event\n",
        "From the WPS Event Observer CB: Got WPS Known PIN Event\n",
    };
    static bool is_running = false;
    const bool is_end = event >= WPS_STATE_SUCCESS;
    if (!is_end || is_running)
        LOG_LINE(panel_log_id, LOG_NOTICE, lines[event], seconds_left);
    is_running = event == WPS_STATE_PROCESSING || event == WPS_STATE_CONNECTING;
}

// Returns 1 for an answer that has a meaning now, else 0.
int ui_sys_wps_response(const char *answer)
{
    std::string_view text{answer};
    if (text == "cancel" && wifi_intf_is_wps_running()) {
        wifi_intf_stop_wps();
        return 1;
    }
    return text == "ok";
}

}  // namespace

bool ui_sys_wireless_station_get_enabled()
{
    return get(WIFI_INTF_STA, WIFI_IS_ENABLED) != 0;
}

void ui_sys_wireless_station_set_enabled(bool enabled)
{
    set(WIFI_INTF_STA, WIFI_IS_ENABLED, enabled);
}

std::string ui_sys_wireless_station_get_ssid()
{
    return wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID);
}

std::uint8_t ui_sys_wireless_station_get_channel()
{
    return get(WIFI_INTF_STA, WIFI_CHANNEL);
}

bool ui_sys_wireless_microap_get_enabled()
{
    return get(WIFI_INTF_UAP, WIFI_IS_ENABLED) != 0;
}

void ui_sys_wireless_microap_set_enabled(bool enabled)
{
    set(WIFI_INTF_UAP, WIFI_IS_ENABLED, enabled);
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
    wifi_intf_var_oem_restore_wireless_defaults();
}

// --- the connection

wifi_link_status_t ui_sys_wireless_station_get_link_status()
{
    return wifi_intf_get_sta_link_status();
}

bool ui_sys_wireless_station_has_bad_passphrase()
{
    return wifi_sta_get_bad_passphrase() || wifi_sta_get_bad_wep_key();
}

void ui_sys_wireless_station_get_mac(std::uint8_t (&address)[6])
{
    std::ranges::copy(wifi_intf_get_info(WIFI_INTF_STA).mac_addr, address);
}

// --- Wi-Fi Protected Setup

void ui_sys_wireless_station_start_wps(const char *pin)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s:started WPS with PIN\n", __func__);
    wirelessStartWPS(WIFI_INTF_STA, WPS_ENROLLEE, nullptr, pin);
}

void ui_sys_wireless_station_refresh_wps()
{
    wirelessStartWPS(WIFI_INTF_STA, WPS_ENROLLEE, nullptr, nullptr);
}

void ui_sys_wireless_station_stop_WPS()
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: user Stopping WPS!\n", __func__);
    wifi_intf_stop_wps();
}

void ui_sys_wireless_microap_start_wps()
{
    wirelessStartWPS(WIFI_INTF_UAP, WPS_REGISTRAR, nullptr, nullptr);
}

void ui_sys_wireless_init()
{
    ui_sys_status_register_module("wireless", "ready", nullptr);
    ui_sys_status_register_module("wps", "idle", ui_sys_wps_response);
    static Observer_t observer = {
        .update = [](Observer_t *,
                     Subject_t *wps) { log_wps(wps_get_event(wps), wps_get_event_value(wps)); },
        .subject_observer_oid_key = WPS_EVENT_ID};
    wps_attach_observer(&observer);
}
