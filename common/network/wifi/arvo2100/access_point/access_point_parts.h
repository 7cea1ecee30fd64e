// access_point_parts.h: what the sources of the access point share.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

constexpr std::uint16_t arvo_beacon_interval = 100;  // in units of 1,024 us
constexpr std::uint8_t arvo_dtim_period = 3;         // every third beacon announces group frames
// Enough for each management frame of the access point.
constexpr std::size_t arvo_frame_room = 1560;

// The element TIM, whole: whose frames the beacons announce now.
std::vector<std::uint8_t> arvowifi_tim_build();
// Nobody's frames are announced.
void arvo_tim_reset();

// Opens a link for the station, in place of the one that it may have. Returns the link id, or 0
// when all are taken.
std::uint8_t arvowifi_sta_alloc(arvowifi_vif &vif, const wifi_address &station);
// Tells the module of the link. Returns 0 or an error.
int arvowifi_sta_add(arvowifi_vif &vif, std::uint8_t link_id);
// Closes the link, and removes the station's keys. Sends nothing to it.
void arvowifi_sta_del(arvowifi_vif &vif, std::uint8_t link_id);

// Forgets who has authenticated.
void arvo_admission_reset();

// Returns the least crowded channel. Listens for three seconds or so, with `vif`. Not in the event
// thread.
std::uint8_t arvo_autoChann_Select(arvowifi_vif &vif);
