// wifi_config.h: makes the module do what the settings say.
//
//     a setting changes ─ 1.75 s ─┐
//     somebody wants a scan ──────┴─ thread "twconfig" ─ is the radio needed? ─ apply, or scan
//                                                               │
//                                      thread "wlanStartStop" ──┴─ power of the module on, or off
//                                               │
//     the module comes ─ wifi_chip_attach() ────┴─ all settings are applied
//
// Any thread may call, unless a comment says otherwise.
#pragma once

#include <cstdint>

#include "common/network/wifi/settings/wifi_records.h"

enum wps_state_t : std::uint8_t;

void wifi_config_init();

// --- settings have changed. Each call starts the 1.75 s anew.

void startApplyStaTimer();
// Whether the station has begun anew with its changed settings. Until then, what was connected
// stays so.
bool wifi_config_station_is_applied();
// The printer's own network. Its two configurations share a timer, so both calls do the same.
void startApplyUapTimer();
void startApplyUapPri0Timer();
void startApplyWfdTimer();  // Wi-Fi Direct
// For a network that can't be joined now: the station's settings are applied again in ten seconds.
void wifi_config_retry_station();
// The station is alone in its ad hoc network. Every eight seconds it looks for another one of the
// same name, and joins that. Ignored in other modes.
void WlanStartAdHocRejoinTimer();
// A setting of the radio itself has changed, such as the country, or the module hangs: it is
// switched off, and on again if it is needed.
void wConfigHwSettingChanged();

// While the cable is plugged in, the station stays off.
void wifi_sta_set_disable_by_wired_link(bool disabled);
bool wifi_sta_is_disabled_by_wired_link();

// Which of its two configurations the printer's own network uses: WIFI_INTF_UAP or
// WIFI_INTF_UAP_PRI0.
void wifi_uap_set_active_config(std::uint8_t iface);
std::uint8_t wifi_uap_get_active_config();
// The settings of that configuration, or of the first one when it is switched off.
wifi_intf_info_t wifi_uap_get_settings();
// Whether the printer's own network is to be on the air with these settings. Without a key for its
// security it stays off, and this says so.
bool wifi_uap_may_start(const wifi_intf_info_t &info);

// --- the radio

// There is a module, and it works.
bool WlanIsRadioOn();
// No module works, starts or stops. The power may be on, so that one that is plugged in is found.
bool WlanIsPoweredOff();
// Switches Wi-Fi on for good, if the user has switched it off.
void wifi_radio_enable();
// Has the module switched on, unless it is on or starting.
void wifi_radio_request_start();
// Takes the station and the printer's own network down, and has the module switched off. The second
// one waits for that, 5 s at most.
void WlanShutdown();
void WlanShutdownAndWait();
// Starts or stops the radio, as the settings and the waiting requests need it. Returns whether it
// is needed.
bool WlanCheckRadioNeeded();

// --- scans, which switch the radio on for their time, and Wi-Fi Protected Setup, which switches
// Wi-Fi on for good

// With a name, the scan asks for that network, which may be hidden. Ignored while a scan runs. The
// results are in the settings when wifi_intf_get_scan_state() is false again.
void wifi_intf_start_scan(const char *ssid);
// Scans for all networks. Returns false when the module can't, or needs longer than 40 s.
bool wifi_config_scan_and_wait();

enum wps_role : std::int32_t { WPS_ENROLLEE = 1, WPS_REGISTRAR = 2 };
// What MSG_WPS_START carries in param3. The receiver frees it with mem_delete().
struct wps_request_t {
    wps_role role;
    std::uint8_t iface;
    char ssid[wifi_ssid_field];  // empty: any
    char pin[10];                // empty: push button. With room to see that one is too long
};
// Begins a session, whose end wps.h reports (common/network/wps). While one runs, only calls
// wps_ask_again(). Either text may be null.
void wirelessStartWPS(std::uint8_t iface, wps_role role, const char *ssid, const char *pin);
// Gives up a start that still waits for the radio, and reports `end`.
void wifi_radio_forget_wps(wps_state_t end);

// --- a WEP key is wrong if no traffic comes within a minute once the station is connected

void wifi_sta_badwepkey_start();
void wifi_sta_badwepkey_stop();

// --- for chip.cpp

void wifi_config_chip_came();
void wifi_config_chip_went();
