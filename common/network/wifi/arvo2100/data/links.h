// links.h: what the sources of `data` share.
#pragma once

#include "common/network/wifi/arvo2100/data/data.h"

bool arvo_any_link_sleeps();
// Whether group frames may go although somebody dozes: see arvo_set_group_delivery().
bool arvo_group_delivery_is_on();
// Forgets how well each rate worked, for a station that has just come.
void arvo_forget_rates(unsigned link_id);
// The station's last frame says, by its power-management bit, whether it dozes from now on.
void arvowifi_sta_set_ps(unsigned link_id, bool is_asleep);

// Finds out anew whether arvowifi_tx_is_full(): the interface's frames, or the guests that doze,
// have changed.
void arvo_tx_update_room(unsigned if_id);

// What encryption adds before and behind a frame's data, in bytes. TKIP's MIC counts as ICV.
struct arvo_cipher_room {
    std::size_t iv = 0, icv = 0;
};
constexpr arvo_cipher_room arvo_wep_room{4, 4}, arvo_tkip_room{8, 12}, arvo_ccmp_room{8, 8};
// `suite` is an arvo_cipher_suite, or 0 for none.
arvo_cipher_room arvo_room_of(std::uint32_t suite);
