// wifi_events.h: what the station and the printer's own network are doing, and who is told.
//
// Both are subjects (see common/base/observer/observer.h). Observers are called in the thread that
// noticed the change.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "common/base/observer/observer.h"
#include "common/network/wifi/interface/wifi_driver.h"

// --- the station

enum wifi_link_status_t : std::uint8_t {
    Link_Down,
    Link_Connected,
    Link_Connecting,
    Link_Error,
    Link_Device_Connecting,  // a guest joins the printer's own network: see panel_wifi.h
};
// Down while the station is switched off.
wifi_link_status_t wifi_intf_get_sta_link_status();

enum wifi_sta_event : std::uint8_t {
    WIFI_STA_EVENT_DOWN,
    WIFI_STA_EVENT_CONNECTING,
    WIFI_STA_EVENT_CONNECTED,
    WIFI_STA_EVENT_ERROR,
    WIFI_STA_EVENT_ENABLED,
    WIFI_STA_EVENT_DISABLED,
};

constexpr std::uint32_t WIFI_INTF_STA_EVENT_ID = 0x18228437;
struct wifi_intf_sta_event_t : Subject_t {
    wifi_sta_event event = WIFI_STA_EVENT_DOWN;
};

void wifi_intf_sta_attach(Observer_t *observer);
void wifi_intf_sta_detach(Observer_t *observer);
wifi_sta_event wifi_intf_sta_get_event(const Subject_t *subject);
// Tells the station's observers.
void wifi_intf_sta_notify(wifi_sta_event event);

// --- the printer's own network

enum wifi_uap_event : std::uint8_t {
    WIFI_UAP_EVENT_IDLE,
    WIFI_UAP_EVENT_JOINED,
    WIFI_UAP_EVENT_WPS_RUNNING,
    WIFI_UAP_EVENT_WPS_ERROR,
    WIFI_UAP_EVENT_WPS_CONNECTING,
};

struct wifi_uap_client {
    std::string name;
    std::array<std::uint8_t, 6> mac_addr{};
    std::uint32_t ipv4_addr = 0;  // in network byte order
};

constexpr std::uint32_t WIFI_INTF_UAP_EVENT_ID = 0x12D5F14A;
struct wifi_intf_uap_event_t : Subject_t {
    wifi_uap_event event = WIFI_UAP_EVENT_IDLE;
    bool enabled = false;
    wifi_uap_client client;
};

void wifi_intf_uap_attach(Observer_t *observer);
void wifi_intf_uap_detach(Observer_t *observer);
const wifi_intf_uap_event_t &wifi_intf_uap_get_event(const Subject_t *subject);

wifi_uap_event wifi_intf_get_uap_status();
// Takes the states of Wi-Fi Protected Setup, and WLAN_CONNECTED when `client` has joined. All
// others mean WIFI_UAP_EVENT_IDLE.
void wifi_intf_set_uap_state(wifi_sta_state_t state, const wifi_uap_client &client = {});
// A station has its address.
void wifi_intf_uap_client_joined(const wifi_uap_client &client);

// --- why the station isn't connected. Forgotten when it is, and when its settings change.

// The network refuses the passphrase. The console is told once.
void wifi_sta_set_bad_passphrase(bool bad);
bool wifi_sta_get_bad_passphrase();
void wifi_sta_set_bad_wep_key(bool bad);
bool wifi_sta_get_bad_wep_key();
// A new attempt begins.
void wifi_sta_clear_reasons();

void wifi_events_init();
