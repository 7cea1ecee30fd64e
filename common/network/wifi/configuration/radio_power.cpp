// radio_power.cpp: the power of the module, and what waits for it.
//
//   off ── power on ─→ powering_up ── the module has come ─→ on ── power off ─→ powering_down
//    ↑                      │ 30 s                            │                      │
//    └──────────────────────┴──────────── the module has gone ┴──────────────────────┘
//
// A module that was pulled out is found when it comes back, since its power stays on.
#include <cstring>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/config/wifi_config.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/threads/net_thread.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "common/network/wps/wps.h"
#include "common/system/router/router.h"

namespace {

constexpr std::uint32_t poll_ticks = 10;
constexpr std::uint32_t start_limit_ticks = 30 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t stop_limit_ticks = 5 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t off_time_ticks = 50;

enum wifi_power_state_t : std::uint8_t { off, powering_down, powering_up, on };

// Requests of the thread "wlanStartStop". With both, the radio stops first.
constexpr std::uint32_t start_flag = 1, stop_flag = 2;

struct {
    wifi_power_state_t state = off;
    tx_event_flags wlan_startup_shutdown_flags;
    tx_thread thread;

    // Waiting for the radio.
    bool wants_scan = false;
    char scan_ssid[wifi_ssid_field] = {};  // empty: all networks
    wps_request_t *wps = nullptr;

    bool has_scanned = false;  // the first module that comes scans at once
} radio;

void request(std::uint32_t flag)
{
    // A stop takes an earlier request to start back.
    if (flag == stop_flag)
        tx_event_flags_set(radio.wlan_startup_shutdown_flags, ~start_flag, TX_AND);
    tx_event_flags_set(radio.wlan_startup_shutdown_flags, flag, TX_OR);
}

bool is_requested(std::uint32_t flag)
{
    return radio.wlan_startup_shutdown_flags.flags & flag;
}

void drop_wps(wps_request_t *wps, wps_state_t end)
{
    wps_ended(wps->iface, end);
    mem_delete(wps);
}

void forget_requests()
{
    radio.wants_scan = false;
    wifi_intf_set_scan_state(false);
    wifi_radio_forget_wps(WPS_STATE_FAILURE);
}

void WlanRadioOn()
{
    WIFI_LOG(LOG_INFO, "  TURN ON RADIO  \n");
    wifi_module_power_on();
}

void WlanRadioOff()
{
    WIFI_LOG(LOG_INFO, "  TURN OFF RADIO  \n");
    wifi_module_power_off();
    wifi_sta_set(WLAN_INACTIVE);
    wifi_intf_set_uap_state(WLAN_INACTIVE);
}

void start()
{
    if (radio.state == on)
        return;
    radio.state = powering_up;
    WlanRadioOn();
    for (std::uint32_t i = 0; i < start_limit_ticks && radio.state != on; i += poll_ticks) {
        if (is_requested(stop_flag))
            return;
        tx_thread_sleep(poll_ticks);
    }
    if (radio.state == on)
        return;
    WIFI_LOG(LOG_WARNING, "WLAN: the module doesn't come up\n");
    WlanRadioOff();
    tx_thread_sleep(off_time_ticks);
    radio.state = off;
    forget_requests();
    WlanRadioOn();  // so that a module that is plugged in later is found
}

void stop()
{
    if (radio.state == on)
        radio.state = powering_down;
    WlanRadioOff();
    for (std::uint32_t i = 0; i < stop_limit_ticks && radio.state == powering_down; i += poll_ticks)
        tx_thread_sleep(poll_ticks);
    radio.state = off;
}

[[noreturn]] void wlanStartStopThreadFunc(std::uintptr_t)
{
    SysWaitForInit();
    for (;;) {
        std::uint32_t flags;
        tx_event_flags_get(radio.wlan_startup_shutdown_flags, start_flag | stop_flag, TX_OR_CLEAR,
                           &flags, TX_WAIT_FOREVER);
        if (flags & stop_flag)
            stop();
        if (flags & start_flag)
            start();
    }
}

void send_wps_request(wps_request_t *wps)
{
    MESSAGE message{.msgType = MSG_WPS_START, .param3 = wps};
    if (router_send_msg(WPSID, &message) != 0)
        drop_wps(wps, WPS_STATE_FAILURE);
}

void store_mac_addresses()
{
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface) {
        std::uint8_t vif = iface == WIFI_INTF_STA ? WIFI_INTF_STA : WIFI_INTF_UAP;
        std::uint8_t mac_addr[6] = {};
        if (wifi_chip_call(&wifi_chip::get_mac_addr, vif, mac_addr) != 0)
            continue;
        WIFI_LOG(
            LOG_INFO,
            "WLAN: MAC from wireless board for interface %d is %02X:%02X:%02X:%02X:%02X:%02X\n",
            iface, mac_addr[0], mac_addr[1], mac_addr[2], mac_addr[3], mac_addr[4], mac_addr[5]);
        wifi_intf_set_var_mac_addr(iface, mac_addr);
    }
}

}  // namespace

void radio_power_init()
{
    tx_event_flags_create(radio.wlan_startup_shutdown_flags, "wlan_startup_shutdown_flags");
    net_check_created("WLAN", "wlanStartStop",
                      threads_start(radio.thread, "wlanStartStop", wlanStartStopThreadFunc));
}

bool WlanIsRadioOn()
{
    return radio.state == on;
}

bool WlanIsPoweredOff()
{
    return radio.state == off;
}

void wifi_radio_enable()
{
    if (!wifi_intf_get_var_hw_enable())
        wifi_intf_set_var_hw_enable(true);
}

void wifi_radio_request_start()
{
    if (radio.state == off || radio.state == powering_down || is_requested(stop_flag))
        request(start_flag);
}

void WlanShutdown()
{
    if (radio.state == off && !is_requested(start_flag))
        return;
    wlan_usb_resume();
    wifi_sta_set(WLAN_INACTIVE);
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
    wifi_intf_uap_set_link_status(false);
    if (radio.state == on)
        radio.state = powering_down;  // what is asked for from now on waits for the next start
    request(stop_flag);
}

void WlanShutdownAndWait()
{
    WlanShutdown();
    for (std::uint32_t i = 0; i < stop_limit_ticks && radio.state != off; i += poll_ticks)
        tx_thread_sleep(poll_ticks);
}

bool WlanCheckRadioNeeded()
{
    auto is_enabled = [](std::uint8_t iface) {
        return wifi_intf_get_var(iface, WIFI_IS_ENABLED) != 0;
    };
    bool is_used = is_enabled(WIFI_INTF_WFD) || is_enabled(wifi_uap_get_active_config()) ||
                   (is_enabled(WIFI_INTF_STA) && !wifi_sta_is_disabled_by_wired_link());
    bool is_needed = (wifi_intf_get_var_hw_enable() && is_used) || radio.wants_scan || radio.wps ||
                     wifi_intf_is_wps_running();
    if (is_needed)
        wifi_radio_request_start();
    else
        WlanShutdown();
    return is_needed;
}

// --- the module comes and goes

void wifi_config_chip_came()
{
    store_mac_addresses();
    radio.state = on;
    if (!radio.has_scanned)
        radio.wants_scan = true;
    radio.has_scanned = true;
    if (radio.wants_scan)
        wConfigPostScan();
    if (wps_request_t *wps = std::exchange(radio.wps, nullptr))
        send_wps_request(wps);
    wConfigPostApply(WIFI_INTF_STA);
    wConfigPostApply(WIFI_INTF_UAP);
}

void wifi_config_chip_went()
{
    radio.state = off;
    wifi_intf_set_scan_state(false);
    wifi_sta_set(WLAN_INACTIVE);
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
    wifi_intf_uap_set_link_status(false);
    WIFI_LOG(LOG_INFO, "Wlan shut down completed, set IS_WIRELESS_SCANNING to \"FALSE\"\n");
}

// --- requests that need the radio

void wifi_intf_start_scan(const char *ssid)
{
    if (wifi_intf_get_scan_state()) {
        WIFI_LOG(LOG_INFO, "Request to start Scan occurred while it is already running\n");
        return;
    }
    std::memset(radio.scan_ssid, 0, sizeof radio.scan_ssid);
    if (ssid)
        std::strncpy(radio.scan_ssid, ssid, wifi_max_ssid);
    wifi_intf_set_scan_state(true);
    radio.wants_scan = true;
    if (radio.state == on)
        wConfigPostScan();
    else
        wifi_radio_request_start();
}

// A radio that was started for the scan only goes off again.
void wifi_config_run_scan()
{
    radio.wants_scan = false;
    scan_ap(radio.scan_ssid[0] ? radio.scan_ssid : nullptr);
    WlanCheckRadioNeeded();
}

void wirelessStartWPS(std::uint8_t iface, wps_role role, const char *ssid, const char *pin)
{
    if (wifi_intf_is_wps_running()) {
        WIFI_LOG(LOG_INFO, "Request to start WPS occurred while it is already running\n");
        wps_ask_again();
        return;
    }
    auto *wps = new (mem_system) wps_request_t{.role = role, .iface = iface};
    if (!wps)
        return;
    std::strncpy(wps->ssid, ssid ? ssid : "", sizeof wps->ssid - 1);
    std::strncpy(wps->pin, pin ? pin : "", sizeof wps->pin - 1);
    wifi_intf_set_wps_running(iface, true);
    wps_set_state(WPS_STATE_PROCESSING);
    wifi_radio_enable();  // may restart the radio
    if (radio.state == on) {
        send_wps_request(wps);
        return;
    }
    WIFI_LOG(LOG_INFO, "Turn on radio and start WPS\n");
    mem_delete(std::exchange(radio.wps, wps));
    wifi_radio_request_start();
}

void wifi_radio_forget_wps(wps_state_t end)
{
    if (wps_request_t *waiting = std::exchange(radio.wps, nullptr))
        drop_wps(waiting, end);
}
