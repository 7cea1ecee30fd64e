// wps.h: Wi-Fi Protected Setup, as the rest of the printer sees it.
//
//     wirelessStartWPS() ─ MSG_WPS_START ─ thread "WPS (WiFi Setup)" ─ wifi_chip::start_wps()
//                                                                            │ wps_walk_time_s
//     observers ←── wps_set_state() ←──────────── wps_ended() ←──────────────┘
//
// wifi_intf_is_wps_running() is true until the driver has reported the end; MSG_WPS_STOP hastens
// it.
#pragma once

#include <cstdint>
#include <string>

#include "common/base/observer/observer.h"

struct wps_session;

enum wps_state_t : std::uint8_t {
    WPS_STATE_NOT_YET_RUN = 0,
    WPS_STATE_PROCESSING = 1,
    WPS_STATE_CONNECTING = 2,  // the station has found its registrar; not every driver says so
    WPS_STATE_SUCCESS = 3,     // from here on, the session is over
    WPS_STATE_TIMEOUT = 4,
    // Several routers wait for somebody, or several guests come: which one is the user's?
    WPS_STATE_SESSION_OVERLAP = 5,
    WPS_STATE_FAILURE = 6,
    WPS_STATE_CANCEL = 7,
    WPS_STATE_PIN_KNOWN = 8,  // a stranger may have computed the guest's PIN: see guests.h
};

// How long the printer, or a router, waits for its peer after a press of the button.
constexpr unsigned wps_walk_time_s = 120;

void startWPSThread();

// Any thread may call what follows.

// Tells the observers of a new state, except of WPS_STATE_PROCESSING.
void wps_set_state(wps_state_t state);
wps_state_t wps_get_state();
// A driver's session is over. The station goes back to the network that its settings name. Where a
// guest failed and may know the PIN now, the state becomes WPS_STATE_PIN_KNOWN.
void wps_ended(std::uint8_t iface, wps_state_t state);

// A driver begins to look for the station's registrar, and gives up after `seconds`. Until the
// state changes, observers hear each second how many are left.
void wps_begin_walk(std::uint32_t seconds);

// The Wi-Fi lamp shows that a guest registers at the printer's own network, until wps_ended().
void wps_show_guest(const wps_session &registration);

// For a driver whose start_wps() runs the whole session, in the thread of Wi-Fi Protected Setup:
// whether somebody wants it to stop. Says so once. Other messages to the thread are dropped.
bool wps_check_msg_queue();
// The user has asked for Wi-Fi Protected Setup once more while it runs.
void wps_ask_again();
// For the same drivers: whether that has happened since the last call.
bool wps_was_asked_again();

constexpr std::uint32_t WPS_EVENT_ID = 0x18228459;
struct wps_subject_t : Subject_t {
    wps_state_t event = WPS_STATE_NOT_YET_RUN;
    std::uint32_t value = 0;  // with WPS_STATE_PROCESSING: the seconds that are left
};
void wps_attach_observer(Observer_t *observer);
void wps_detach_observer(Observer_t *observer);
wps_state_t wps_get_event(const Subject_t *subject);
std::uint32_t wps_get_event_value(const Subject_t *subject);
// Leaves wps_get_state() as it is.
void wps_notify_observers(wps_state_t event, std::uint32_t value);

// A random PIN of eight digits, of which the last one checks the others.
std::string wps_generate_pin();
