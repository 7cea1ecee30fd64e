// wifi_link_stats.h: how often the station has lost its network.
#pragma once

#include <cstdint>

struct net_wlan_stats_t {
    std::uint32_t down_count;
    bool is_up;
};
const net_wlan_stats_t &net_wlan_get_stats();
