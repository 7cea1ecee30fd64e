#include "common/network/wifi/w5j2/data/data_parts.h"

namespace {

wlan_data_state states[dlan_interfaces];

// The two highest priorities stay without block acknowledgement: they have few frames.
wlan_data_state initial_state()
{
    constexpr std::uint8_t ranks[wlan_tids] = {
        2, 0, 1, 3, 4, 5, wlan_no_aggregation, wlan_no_aggregation};
    wlan_data_state state;
    for (std::size_t tid = 0; tid < wlan_tids; ++tid)
        state.ranks[tid] = {.user = ranks[tid], .ampdu = ranks[tid]};
    return state;
}

}  // namespace

wlan_data_state &wlan_data_of(const dlan_priv_rec &priv)
{
    return states[priv.if_index];
}

void wlan_data_reset(dlan_priv_rec &priv)
{
    wlan_wmm_flush_interface(priv);
    wlan_data_of(priv) = initial_state();
}

void wlan_data_reset()
{
    for (dlan_priv_rec &priv : dlan_adapter.ifaces)
        wlan_data_reset(priv);
}

void wlan_data_joined(dlan_priv_rec &priv, const bss_entry &network)
{
    wlan_data_state &data = wlan_data_of(priv);
    bool has_wmm = !network.vendor_element(WIFI_VENDOR_WMM).empty();
    data.qos_active = has_wmm && (data.qos_on || network.has_ht());
    data.network_has_ht = wlan_uses_ht(network);
    wlan_wmm_flush_interface(priv);
    if (priv.net_mode == WLAN_INFRASTRUCTURE)
        wlan_wmm_add_peer(priv, network.bssid);
}

std::span<const dlan_command_row> wlan_data_commands()
{
    static const std::vector<dlan_command_row> all = [] {
        std::vector<dlan_command_row> rows;
        for (auto table : {wlan_block_ack_commands(), wlan_ht_commands(), wlan_wmm_commands()})
            rows.insert(rows.end(), table.begin(), table.end());
        return rows;
    }();
    return all;
}
