// data.h: frames to and from the W5J2, and what the interfaces say about their peers.
//
// A frame for the module waits in a queue of its receiver and priority until the main loop sends
// it. During a handshake the station's EAPOL frames pass all others. What the main loop and the
// card need stands in ../commands/operations.h.
#pragma once

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/operations.h"

// Begins anew, as when a module starts: without frames and sessions, and with the usual settings.
void wlan_data_reset(dlan_priv_rec &priv);
// The station has joined a network, with or without WMM and 802.11n.
void wlan_data_joined(dlan_priv_rec &priv, const bss_entry &network);
// Drops the frames, and the sessions of block acknowledgement, of an interface or of one peer.
void wlan_wmm_flush_interface(dlan_priv_rec &priv);
void wlan_wmm_remove_peer(dlan_priv_rec &priv, const wifi_address &peer);
// The frames for a station wait while it dozes.
void wlan_wmm_set_peer_paused(dlan_priv_rec &priv, const wifi_address &peer, bool paused);
// Drops the waiting EAPOL frames.
void wlan_bypass_flush();

// --- events of the module. They take what follows its number.

// What has changed in WMM: states of access categories, the network's rules, or traffic streams.
void wlan_wmm_process_status(dlan_priv_rec &priv, byte_span tlvs);
// A peer asks for a session of block acknowledgement, or ends one.
void wlan_ba_peer_request(dlan_priv_rec &priv, byte_span event);
void wlan_ba_peer_teardown(dlan_priv_rec &priv, byte_span event);
// A session has been idle for too long.
void wlan_ba_timeout(dlan_priv_rec &priv, byte_span event);
// The module has taken some frames of a session for itself, for which nobody must wait.
void wlan_rx_reorder_fw_report(dlan_priv_rec &priv, byte_span tlvs);

// --- requests and commands

// Requests for 802.11n, for both interfaces, and for WMM. Return a dlan_status.
int wlan_11n_request(dlan_priv_rec &priv, dlan_request_rec &request);
int wlan_wmm_request(dlan_priv_rec &priv, dlan_request_rec &request);

// Bytes of the value of WLAN_TLV_HT_OPERATION, and of each channel in WLAN_TLV_CHANNEL_BAND.
constexpr std::size_t wlan_ht_operation_size = 22, wlan_channel_band_size = 7;

// Whether the station uses 802.11n with this network.
bool wlan_uses_ht(const bss_entry &network);
// The longest A-MSDU, in bytes, for a peer with this body of its element HT Capabilities.
std::uint16_t wlan_max_amsdu(byte_span ht_capabilities);

// Write TLVs on 802.11n and WMM. `network_element` is the body of the network's own HT
// Capabilities, or nothing when no network is meant.
void wlan_ht_capabilities_tlv(byte_writer &out, byte_span network_element, bool is_5ghz);
void wlan_ht_join_tlvs(byte_writer &out, const dlan_priv_rec &priv, const bss_entry &network);
void wlan_wmm_append_info_tlv(byte_writer &out, const dlan_priv_rec &priv,
                              const bss_entry &network);
// Writes WLAN_TLV_CHANNEL_BAND for one channel, without flags and times.
void wlan_append_channel_band(byte_writer &out, std::uint8_t radio_type, std::uint8_t channel);
