// access_point_parts.h: what the sources of the access point share.
#pragma once

#include "common/network/wifi/arvo2100/system/driver.h"

constexpr std::uint16_t arvo_beacon_interval = 100;  // in units of 1,024 us
constexpr std::uint8_t arvo_dtim_period = 3;
// Enough for each management frame of the access point.
constexpr std::size_t arvo_frame_room = 1560;

// The element TIM, for whom frames wait now.
std::vector<std::uint8_t> arvowifi_tim_build();
void arvo_tim_reset();

// Lets the station in: returns its link id, or 0 when there are eight.
std::uint8_t arvowifi_sta_alloc(arvowifi_vif &vif, const wifi_address &station);
// Tells the module of it. Returns 0 or an error.
int arvowifi_sta_add(arvowifi_vif &vif, std::uint8_t link_id);
void arvowifi_sta_del(arvowifi_vif &vif, std::uint8_t link_id);

// Forgets who has authenticated.
void arvo_admission_reset();

// The least crowded channel. Listens for three seconds or so. Not in the event thread.
std::uint8_t arvo_autoChann_Select(arvowifi_vif &vif);
