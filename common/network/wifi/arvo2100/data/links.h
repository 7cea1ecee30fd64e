// links.h: what the sources of `data` share.
#pragma once

#include "common/network/wifi/arvo2100/data/data.h"

bool arvo_any_link_sleeps();
bool arvo_group_delivery_is_on();
// For a station that has just come.
void arvo_forget_rates(unsigned link_id);
// The power-management bit of a frame from the station.
void arvowifi_sta_set_ps(unsigned link_id, bool is_asleep);

// The interface's frames, or the guests that doze, have changed.
void arvo_tx_update_room(unsigned if_id);

// The encryption's share of a frame.
struct arvo_cipher_room {
    std::size_t iv = 0, icv = 0;
};
arvo_cipher_room arvo_room_of(std::uint32_t suite);
