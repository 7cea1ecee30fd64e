// wpa_common.h: what the parts of `wpa` share, and what `wps` needs of them.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"
#include "common/network/wifi/keys/eapol_key.h"

// --- frames and keys

// Sends an EAPOL frame, behind an Ethernet header that is made here. wpa_eapol_sent() is called
// when it has been acknowledged, or given up.
void wpa_common_send_eapol(arvowifi_vif &vif, const wifi_address &to, byte_span eapol);

// Put a key into the module. `cipher` is a wifi_cipher, and `link_id` 0 for a station. Return 0,
// also for WIFI_CIPHER_NONE, which has no key; or -1 for a key that is too short or all zeros, for
// another cipher than TKIP and CCMP, and when the module refuses the key.
int wpa_common_install_ptk(arvowifi_vif &vif, const eapol_ptk &ptk, std::uint32_t cipher,
                           std::uint8_t link_id);
int wpa_common_install_gtk(arvowifi_vif &vif, byte_span key, std::uint32_t cipher,
                           std::uint8_t key_index);

// The cipher for a WEP key of 5 or 13 bytes.
wifi_cipher wep_cipher_of(std::size_t key_length);

// Makes `vif.extra_ie` anew: the RSN and WPA elements that `vif.config` asks for.
void wpa_comm_init_extra_ie(arvowifi_vif &vif);

// --- Wi-Fi Protected Setup, whose EAP packets come through here; defined in `wps`

// A station has associated for WPS: its registration begins.
void wps_client_associated(arvowifi_vif &vif);
// The station's interface goes down: a registration that runs has failed.
void wps_client_release(arvowifi_vif &vif);
// Whether no registration runs at the network: it is over, or hasn't begun.
bool wps_client_is_finished();
// The answer to a WSC request, or nothing. Both are whole EAP packets.
std::vector<std::uint8_t> eap_wsc_process(arvowifi_vif &vif, byte_span eap);

// An EAP packet from a station of the access point.
void apsecd_eap_receive(arvowifi_vif &vif, const wifi_address &station, byte_span eap);
// The access point has started; and it is about to stop.
void apsecd_init_wps(arvowifi_vif &vif);
void apsecd_wps_release(arvowifi_vif &vif);
// An EAPOL frame has been acknowledged, or given up. If it was the last one of a registration, the
// guest is thrown out.
void apsecd_wsc_end(arvowifi_vif &vif);
