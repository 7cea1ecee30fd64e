// operations.h: what the main loop and the start-up need of the folders that know stations, frames
// and the printer's own network. Those define these functions.
//
// The main loop calls them in its thread, where nothing may wait for the module.
#pragma once

#include <span>

#include "common/network/wifi/w5j2/commands/commands.h"

// --- station

// Forgets what the station knew while the last module was there.
void wlan_station_reset();
std::span<const dlan_command_row> wlan_station_commands();
// In the thread of whoever asks. Returns a dlan_status.
int wlan_ops_sta_handle_request(dlan_priv_rec &priv, dlan_request_rec &request);
// The event is dlan_adapter.event_code, with event_data.
void wlan_ops_sta_process_event(dlan_priv_rec &priv);
// The keys of its network are there, so data may pass.
void wlan_handshake_done(dlan_priv_rec &priv);
// The module has told its bands and its region. Returns -1 when no channels are known for them.
int wlan_region_apply();

// The module watches over the network while the printer sleeps, or no longer.
void wlan_host_sleep_activated(dlan_priv_rec &priv, bool activated);
// A transfer has arrived meanwhile. Notes that the module is awake, if host_sleep_gap is
// dlan_no_wake_gap.
void wlan_host_sleep_wake_check();
// The module is awake.
void wlan_reset_power_state();
// The module's answer to wlan_send_sleep_confirm(), from its code on.
void wlan_sleep_confirm_response(byte_span answer);

// --- data

// Gives back all frames that wait.
void wlan_data_reset();
std::span<const dlan_command_row> wlan_data_commands();
// Puts an Ethernet frame into a queue. Any thread may call. It comes back with wosl_send_done().
void dlan_accept_tx_frame(dlan_buffer frame);
// Whether frames of this interface wait that may be sent now.
bool wlan_has_queued_frames(const dlan_priv_rec &priv);
// Takes what has arrived from the data port.
void wlan_dispatch_rx(dlan_buffer transfer);
// A transfer to the data port has ended: 0, or -1 when it failed.
void wlan_write_complete(dlan_buffer transfer, int status);

// Frames of handshakes have a queue of their own ("bypass"), which is served first.
bool wlan_bypass_idle();   // none waits there
bool wlan_wmm_all_idle();  // none of the others waits that may be sent now
void wlan_bypass_send();   // sends one
void wlan_wmm_drain();     // sends as many of the others as the data port takes
// Tells the module that nothing comes after this, so that it may doze.
void wlan_send_last_null_frame();

// --- access_point

std::span<const dlan_command_row> wlan_uap_commands();
// In the thread of whoever asks. Returns a dlan_status.
int wlan_uap_request_entry(dlan_priv_rec &priv, dlan_request_rec &request);
// Queues what brings the interface up, and returns the code of the last command; 0 when it failed.
std::uint16_t wlan_uap_init_commands(dlan_priv_rec &priv);
void wlan_ops_uap_process_event(dlan_priv_rec &priv);
