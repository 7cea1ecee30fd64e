// access_point.h: the printer's own Wi-Fi network. The module sends the beacons and answers probes,
// from templates; all else is done here, in the event thread.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

// Any thread but the event thread. Channel 0 takes the station's, or else chooses the least crowded
// one, which takes some seconds. Returns 0 or an error.
int wifi_StartAP_vif(arvowifi_vif &vif, byte_span ssid, byte_span key, std::uint8_t channel,
                     arvo_security_mode mode, bool hidden);

// Makes the interface an access point, which has no network yet; and ends both.
void arvowifi_start_ap(arvowifi_vif &vif);
void arvowifi_stop_ap(arvowifi_vif &vif);

// Puts the network on the air, as `vif.config` says. Returns 0 or an error.
int arvowifi_ap_start_bss(arvowifi_vif &vif);
// The elements for beacons and probe responses have changed. Returns 0 or an error.
int arvowifi_ap_update_beacon(arvowifi_vif &vif);

// A management frame that the module has heard.
void arvowifi_rx_ap_mgmtframe(arvowifi_vif &vif, byte_span frame);

// Throws the station out, and tells it why. Ignored for a link id without a station.
void arvowifi_ap_deauth(arvowifi_vif &vif, std::uint8_t link_id, wifi_deauth_reason reason);
// The station no longer acknowledges.
void arvowifi_ap_station_silent(arvowifi_vif &vif, std::uint8_t link_id);

// The beacons tell which dozing stations have frames waiting. Has the event thread update them if
// that has changed. Any thread.
void arvo_set_tim(arvowifi_vif &vif);
