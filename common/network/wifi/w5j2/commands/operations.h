// operations.h: what the main loop and the start-up need of the folders that know stations, frames
// and the printer's own network. Those define these functions.
#pragma once

#include <span>

#include "common/network/wifi/w5j2/commands/commands.h"

// --- station

void wlan_station_reset();
std::span<const dlan_command_row> wlan_station_commands();
int wlan_ops_sta_handle_request(dlan_priv_rec &priv, dlan_request_rec &request);
void wlan_ops_sta_process_event(dlan_priv_rec &priv);
int wlan_region_apply();
void wlan_host_sleep_activated(dlan_priv_rec &priv, bool activated);
void wlan_host_sleep_wake_check();
void wlan_reset_power_state();
void wlan_sleep_confirm_response(byte_span answer);

// --- data

void wlan_data_reset();
std::span<const dlan_command_row> wlan_data_commands();
void dlan_accept_tx_frame(dlan_buffer frame);
bool wlan_has_queued_frames(const dlan_priv_rec &priv);
void wlan_dispatch_rx(dlan_buffer transfer);
void wlan_write_complete(dlan_buffer transfer, int status);
bool wlan_bypass_idle();
bool wlan_wmm_all_idle();
void wlan_bypass_send();
void wlan_wmm_drain();
void wlan_send_last_null_frame();

// --- access_point

std::span<const dlan_command_row> wlan_uap_commands();
int wlan_uap_request_entry(dlan_priv_rec &priv, dlan_request_rec &request);
// Queues what brings the interface up, and returns the code of the last command; 0 when it failed.
std::uint16_t wlan_uap_init_commands(dlan_priv_rec &priv);
void wlan_ops_uap_process_event(dlan_priv_rec &priv);
