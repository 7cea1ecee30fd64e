// wifi_link_stats.h: what the station has done since the printer was switched on.
#pragma once

#include <cstdint>

struct net_wlan_stats_t {
    std::uint32_t down_count;  // how often it has lost its network
    bool is_up;
    std::uint32_t received_frames, sent_frames;
};
const net_wlan_stats_t &net_wlan_get_stats();
