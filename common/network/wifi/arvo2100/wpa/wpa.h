// wpa.h: how the ARVO2100's driver secures its networks: open, WEP, WPA and WPA2 with a passphrase.
//
// Called in the driver's event thread (../system/events.h). `vif.config` holds the network's name,
// key and kind; the rest of it is set here. Keys go into the module with arvowifi_set_key(), EAPOL
// frames out with arvowifi_tx_start() (../data/data.h).
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// --- a station

// The state of a station's connection, for `vif.supplicant`. deinit_wpa_client() deletes it, and
// ends a registration by Wi-Fi Protected Setup.
arvo_supplicant_t *init_wpa_client();
void deinit_wpa_client(arvowifi_vif &vif);

// The module has joined `vif.bss`: chooses its suites, and sends the first authentication frame.
// When the network isn't secured as the user wants, the attempt has failed.
void wpa_client_start_authen(arvowifi_vif &vif);
// The authentication has succeeded: sends the association request.
void wpa_client_start_assoc(arvowifi_vif &vif);
// The station is associated. ARVO_ENABLE_NET follows at once in a network without WPA, and
// otherwise after the handshake, which the access point begins. While Wi-Fi Protected Setup runs,
// the registration begins instead.
void wpa_client_event_assoc(arvowifi_vif &vif);
// End the attempt or the connection, and say goodbye to the access point. It has refused the
// printer, or thrown it out, for the reason `status`; or the driver leaves the network.
void wpa_client_event_auth_fail(arvowifi_vif &vif, std::uint16_t status);
void wpa_client_event_disassoc(arvowifi_vif &vif);

// --- an access point

// The stations and keys of an access point, for `vif.authenticator`. apsecd_ap_free() deletes them,
// and ends Wi-Fi Protected Setup.
apsecd_ap *apsecd_ap_create();
void apsecd_ap_free(arvowifi_vif &vif);
// Settles the suites, starts the network with arvowifi_ap_start_bss() and installs the group key.
// Returns 0 or an error.
int apsecd_start_security(arvowifi_vif &vif);
// Checks the security element in a station's association request. A station that isn't refused is
// known from here on, until apsec_sta_del().
wifi_status_code apsecd_assoc_event(arvowifi_vif &vif, byte_span request, std::uint8_t link_id);
// The module has delivered the association response: begins the handshake, if the network has one.
// A station that came for Wi-Fi Protected Setup begins by itself, and gets a time limit.
void apsecd_assoc_answered(arvowifi_vif &vif, std::uint8_t link_id);
// Forgets a station that has gone.
void apsec_sta_del(arvowifi_vif &vif, const wifi_address &station);

// --- both

// Takes a received EAPOL frame, with its Ethernet header.
void wpa_rx_eapol(arvowifi_vif &vif, byte_span ethernet);
// A frame that was sent with ARVO_TX_EAP_STATUS has been acknowledged, or given up.
void wpa_eapol_sent(arvowifi_vif &vif);

// --- Wi-Fi Protected Setup, for either kind of interface. The first three return 0 or -1, as
// ../wps/wps_client.h and ../wps/apsecd_wps.h say, and -1 while the interface is down. "pbc" is the
// press of a button.

int arvowifi_wps_start_pbc(arvowifi_vif &vif);
int arvowifi_wps_start_pin(arvowifi_vif &vif, const char *pin);
int arvowifi_wps_cancel(arvowifi_vif &vif);
// A scan for WPS has heard a network whose registrar waits for somebody. Returns whether that can
// be the printer, and counts such routers in `vif.wps_found`. The element begins with its OUI.
bool wps_note_registrar(arvowifi_vif &vif, const wifi_address &bssid, byte_span wps_element);
// Several routers wait, so nobody knows which one is the user's: ends WPS.
void wps_session_overlap(arvowifi_vif &vif);
// A probe request that the access point has heard: somebody may look for a registrar.
void wps_note_guest(arvowifi_vif &vif, const wifi_address &device, byte_span elements);
// The WPS element that the printer's own frame of that kind carries, with its id and length; or
// nothing while WPS doesn't run.
std::vector<std::uint8_t> wps_probe_request_ie(arvowifi_vif &vif);
std::vector<std::uint8_t> wps_assoc_request_ie(arvowifi_vif &vif);
std::vector<std::uint8_t> wps_assoc_response_ie(arvowifi_vif &vif);
