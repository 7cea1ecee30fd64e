// wifi_intf.cpp: what the rest of the printer asks of the Wi-Fi layer.
#include "common/network/wifi/wifi_intf.h"

#include <algorithm>
#include <utility>

#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/interface/wifi_intf_parts.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_log.h"
#include "common/system/router/router.h"

namespace {

constexpr unsigned wps_polls = 5;
constexpr std::uint32_t wps_poll_ticks = 5;

// In dBm. Each one that the signal reaches gives another bar.
constexpr std::int32_t bar_limits[] = {-70, -60, -50, -35};

struct {
    bool user_wifi_off = false;
    bool wps_running = false;
    std::uint8_t wps_vif = WIFI_INTF_STA;
} wifi;

}  // namespace

void wifi_intf_init()
{
    wifi_oem_init();
    wifi_events_init();
    wifi_intf_var_init();
    wifi_module_power_open();
    wifi_frames_init();
    wifi_config_init();
    wifi_oids_init();
}

// --- the station

bool wlan_sta_is_connected()
{
    wifi_chip_use chip;
    return chip->is_connected && chip->is_connected(WIFI_INTF_STA);
}

// `*dbm` is 0 when no signal could be read, which would pass for a very strong one: the result
// tells them apart.
int wifi_get_sta_rssi(std::int32_t *dbm)
{
    *dbm = 0;
    return wifi_chip_call(&wifi_chip::get_signal, dbm);
}

// Gives 1 to 5. At -55 dBm the limits -70 and -60 are reached, which makes 3 bars; anything weaker
// than -70 still gives 1.
std::uint8_t wifi_rssi_to_bars(std::int32_t dbm)
{
    std::uint8_t bars = 1;
    for (std::int32_t limit : bar_limits)
        if (dbm >= limit)
            ++bars;
    return bars;
}

int wifi_get_connected_bssid(std::uint8_t *six_bytes)
{
    std::fill_n(six_bytes, 6, 0);
    return wifi_chip_call(&wifi_chip::get_bssid, six_bytes);
}

std::uint32_t wifi_intf_get_link_speed_kbps()
{
    std::uint32_t bits_per_second = 0;
    return wifi_chip_call(&wifi_chip::get_rate, &bits_per_second) == 0 ? bits_per_second / 1000 : 0;
}

void wifi_intf_sta_ip_ready()
{
    // An address that arrives in another state, such as after an error or during setup, must not
    // turn that state into a connection.
    if (wifi_intf_get_sta_status() == WLAN_ASSOCIATED)
        wifi_sta_set(WLAN_CONNECTED);
}

void wifi_intf_set_user_wifi_off(bool off)
{
    wifi.user_wifi_off = off;
}

bool wifi_intf_get_user_wifi_off()
{
    return wifi.user_wifi_off;
}

void wifi_intf_ip_traffic_detected()
{
    WIFI_LOG(LOG_INFO, "FROM NET_WLAN: received IP traffic\n");
    wifi_sta_badwepkey_stop();
    // The flag holds back one report and is cleared by it, so the next call sets WLAN_CONNECTED.
    // Without it, a late frame would show the station as connected after the user has switched
    // Wi-Fi off.
    if (std::exchange(wifi.user_wifi_off, false))
        WIFI_LOG(LOG_INFO, "User has turn wifi off, don't set state to connected.\n");
    else
        wifi_sta_set(WLAN_CONNECTED);
}

// --- the printer's own network

int wifi_intf_get_uap_client_count()
{
    if (!wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED))
        return 0;
    wifi_uap_station_list list{};
    return wifi_chip_call(&wifi_chip::get_stations, &list) == 0 ? list.count : 0;
}

// --- Wi-Fi Protected Setup

bool wifi_intf_is_wps_running()
{
    return wifi.wps_running;
}

// `wps_vif` keeps its last value after setup ends, so it counts only together with `wps_running`.
bool wifi_intf_is_station_in_wps()
{
    return wifi.wps_running && wifi.wps_vif == WIFI_INTF_STA;
}

void wifi_intf_set_wps_running(std::uint8_t vif, bool running)
{
    wifi.wps_vif = vif;
    wifi.wps_running = running;
}

// Asks for the stop by message and blocks the caller for up to 5 sleeps of 5 ticks, 25 in all,
// until wifi_intf_set_wps_running() clears the flag. After that it gives up with a warning, so its
// return doesn't prove that setup has ended.
void wifi_intf_stop_wps()
{
    if (!wifi.wps_running)
        return;
    MESSAGE stop{.msgType = MSG_WPS_STOP};
    router_try_send_msg(WPSID, &stop);
    for (unsigned poll = 0; poll < wps_polls && wifi.wps_running; ++poll)
        tx_thread_sleep(wps_poll_ticks);
    if (wifi.wps_running)
        WIFI_LOG(LOG_WARNING, "WLAN: WPS hasn't stopped in time\n");
}

// --- the end

// The settings are stored already, and stay as they are: only the module goes.
int wifi_intf_shutdown()
{
    // Setup is stopped before the module is shut down. When the module is off already both steps
    // are skipped, but the USB suspend is done either way and gives the result.
    if (!WlanIsPoweredOff()) {
        wifi_intf_stop_wps();
        WlanShutdownAndWait();
    }
    return wlan_usb_suspend(nullptr);
}
