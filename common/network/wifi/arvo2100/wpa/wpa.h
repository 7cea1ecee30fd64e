// wpa.h: how the ARVO2100's driver secures its networks: open, WEP, WPA and WPA2 with a passphrase.
//
// Called in the driver's event thread (../system/events.h), unless a comment says otherwise.
// `vif.config` holds the network's name, key and kind; the rest of it is set here. Keys go into the
// module with arvowifi_set_key(), EAPOL frames out with arvowifi_tx_start() (../data/data.h).
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// --- a station

// The state of its connection, which exists for as long as the interface is a station.
arvo_supplicant_t *init_wpa_client(arvowifi_vif &vif);
void deinit_wpa_client(arvowifi_vif &vif);

// `vif.bss` has been joined: choose its suites, and send the first authentication frame with
// arvowifi_tx_sta_mgmtframe(vif, WIFI_AUTH, 1).
void wpa_client_start_authen(arvowifi_vif &vif);
// The authentication has succeeded: send the association request.
void wpa_client_start_assoc(arvowifi_vif &vif);
// Associated. When data may pass, raise ARVO_ENABLE_NET.
void wpa_client_event_assoc(arvowifi_vif &vif);
// The access point has refused, or thrown the printer out.
void wpa_client_event_auth_fail(arvowifi_vif &vif, std::uint16_t status);
// The driver has left the network.
void wpa_client_event_disassoc(arvowifi_vif &vif);

// --- an access point

apsecd_ap *apsecd_ap_create(arvowifi_vif &vif);
void apsecd_ap_free(arvowifi_vif &vif);
// Settles the suites, installs the group key and starts the network with arvowifi_ap_start_bss().
// Returns 0 or an error.
int apsecd_start_security(arvowifi_vif &vif);
// Checks the security element in a station's association request.
arvo_status_code apsecd_assoc_event(arvowifi_vif &vif, byte_span request, std::uint8_t link_id);
// The module has delivered the association response: begin the handshake, or WPS.
void apsecd_assoc_answered(arvowifi_vif &vif, std::uint8_t link_id);
// The station has gone.
void apsec_sta_del(arvowifi_vif &vif, const wifi_address &station);

// --- both

// An EAPOL frame, with its Ethernet header.
void wpa_rx_eapol(arvowifi_vif &vif, byte_span ethernet);
// A frame that was sent with ARVO_TX_EAP_STATUS has been acknowledged, or given up.
void wpa_eapol_sent(arvowifi_vif &vif);

// --- Wi-Fi Protected Setup. The first three return 0 or -1. `pbc` is the press of a button.

int arvowifi_wps_start_pbc(arvowifi_vif &vif);
int arvowifi_wps_start_pin(arvowifi_vif &vif, const char *pin);
int arvowifi_wps_cancel(arvowifi_vif &vif);
// While WPS runs, a network's registrar waits for somebody. Returns whether that can be the
// printer, and counts such routers in `vif.wps_found`.
bool wps_note_registrar(arvowifi_vif &vif, const wifi_address &bssid, byte_span wps_element);
// Several routers wait, so nobody knows which one is the user's.
void wps_session_overlap(arvowifi_vif &vif);
// A probe request that the access point has heard: somebody may look for a registrar.
void wps_note_guest(arvowifi_vif &vif, const wifi_address &device, byte_span elements);
// The WPS element, whole, or nothing while WPS doesn't run.
std::vector<std::uint8_t> wps_probe_request_ie(arvowifi_vif &vif);
std::vector<std::uint8_t> wps_assoc_request_ie(arvowifi_vif &vif);
std::vector<std::uint8_t> wps_assoc_response_ie(arvowifi_vif &vif);
