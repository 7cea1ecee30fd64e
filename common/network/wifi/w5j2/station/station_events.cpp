// station_events.cpp: what the module reports of the station's network.
#include <algorithm>
#include <utility>

#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"
#include "common/network/wifi/wifi_intf.h"

namespace {

// `data` is what the module sends with the event.
using handler = void (*)(dlan_priv_rec &priv, byte_span data);

// --- the end of a connection

void wlan_sta_event_disconnect(dlan_priv_rec &priv)
{
    if (!priv.link_up)
        return;
    if (wifi_intf_is_station_in_wps())
        WIFI_LOG(LOG_INFO, "WPS is still running, not dis-connect.\n");
    else
        wlan_reset_connection(priv);
}

template <std::uint32_t dlan_adapter_rec::*counter>
void disconnect(dlan_priv_rec &priv, byte_span)
{
    ++(dlan_adapter.*counter);
    wlan_sta_event_disconnect(priv);
}

void deauthenticated(dlan_priv_rec &priv, byte_span data)
{
    WIFI_LOG(LOG_INFO, "@@@@==>%s: EVENT: Deauthenticated\n", "wlan_ops_sta_process_event");
    disconnect<&dlan_adapter_rec::cnt_deauth>(priv, data);
}

// --- ad hoc networks

void adhoc_peer_seen(dlan_priv_rec &priv, byte_span)
{
    priv.ibss_peer_seen = true;
    wlan_raise_os_event(priv, DLAN_EVENT_ADHOC_SENSED);
}

void adhoc_peers_lost(dlan_priv_rec &priv, byte_span)
{
    priv.ibss_peer_seen = false;
    wlan_wmm_flush_interface(priv);
    wlan_raise_os_event(priv, DLAN_EVENT_ADHOC_LOST);
}

// --- sleep between beacons

void awake(dlan_priv_rec &priv, byte_span)
{
    bool may_pass = !priv.eapol_port_ctrl || priv.eapol_port_open;
    if (priv.link_up && may_pass && dlan_adapter.tx_sleep_gate)
        dlan_adapter.tx_sleep_enable = true;
    if (dlan_adapter.power_state == DLAN_SLEEP_CONFIRMED)
        return;  // the answer to the confirmation sets the state
    dlan_adapter.tx_paused = false;
    // When there is nothing to send, the module may doze on, and keeps its state.
    if (dlan_adapter.tx_sleep_enable && wlan_bypass_idle() && wlan_wmm_all_idle()) {
        wlan_send_last_null_frame();
        if (dlan_adapter.tx_paused)
            return;
    }
    wlan_reset_power_state();
}

void wants_to_sleep(dlan_priv_rec &, byte_span)
{
    if (dlan_adapter.power_state != DLAN_SLEEP_CONFIRMED)
        dlan_adapter.power_state = DLAN_ASKED_TO_SLEEP;
}

// --- the rest

void port_released(dlan_priv_rec &priv, byte_span)
{
    wlan_handshake_done(priv);
    wlan_raise_os_event(priv, DLAN_EVENT_PORT_RELEASE);
}

void wmm_changed(dlan_priv_rec &priv, byte_span data)
{
    if (data.size() >= wlan_shortest_tlv)
        wlan_wmm_process_status(priv, data);
    else
        wlan_issue_command(priv, {.code = WLAN_CMD_WMM_STATUS});
}

void txbuf_size(dlan_priv_rec &, byte_span data)
{
    byte_reader in{data};
    std::uint16_t size = in.le16();
    if (!in.failed())
        dlan_adapter.txbuf_cur_size = std::min(size, dlan_adapter.txbuf_max_size);
}

void channel_switch(dlan_priv_rec &priv, byte_span)
{
    wlan_raise_os_event(priv, DLAN_EVENT_CHANNEL_SWITCH);
    wlan_spectrum_channel_switch(priv);
}

template <std::uint16_t code, std::uint16_t action>
void ask(dlan_priv_rec &priv, byte_span)
{
    wlan_issue_command(priv, {.code = code, .action = action});
}

// The first column has the module's own numbers of events, here and below: those of wlan_event, and
// others that only these tables have.
constexpr struct {
    std::uint16_t event;
    handler handle;
} handlers[] = {
    {WLAN_EVENT_BEACONS_LOST, disconnect<&dlan_adapter_rec::cnt_link_lost>},
    {WLAN_EVENT_ADHOC_PEER_SEEN, adhoc_peer_seen},
    {WLAN_EVENT_DEAUTHENTICATED, deauthenticated},
    {9, disconnect<&dlan_adapter_rec::cnt_disassoc>},
    {WLAN_EVENT_AWAKE, awake},
    {WLAN_EVENT_WANTS_TO_SLEEP, wants_to_sleep},
    {WLAN_EVENT_ADHOC_PEERS_LOST, adhoc_peers_lost},
    {19, [](dlan_priv_rec &priv, byte_span) { wlan_spectrum_tx_stop(priv); }},
    {20, [](dlan_priv_rec &priv, byte_span) { wlan_spectrum_tx_resume(priv); }},
    {22, ask<WLAN_CMD_REPORT_QUERY, dlan_action_set>},
    {WLAN_EVENT_WMM_CHANGED, wmm_changed},
    {30, ask<WLAN_CMD_NETWORK_STATUS, dlan_action_get>},
    {43, port_released},
    {WLAN_EVENT_ADDBA_REQUEST, wlan_ba_peer_request},
    {WLAN_EVENT_DELBA, wlan_ba_peer_teardown},
    {WLAN_EVENT_BA_TIMEOUT, wlan_ba_timeout},
    {WLAN_EVENT_TX_BUFFER_SIZE, txbuf_size},
    {WLAN_EVENT_HOST_SLEEP_CHANGED, ask<WLAN_CMD_HOST_SLEEP, dlan_action_get>},
    {80, channel_switch},
    {WLAN_EVENT_FRAMES_TAKEN, wlan_rx_reorder_fw_report},
};

// Events that are only passed on, with the first `size` bytes of their data.
constexpr struct {
    std::uint16_t event;
    std::uint8_t report;  // a dlan_driver_event
    std::uint8_t size = 0;
} reports[] = {
    {13, DLAN_EVENT_GROUP_MIC_FAILURE}, {14, DLAN_EVENT_PAIRWISE_MIC_FAILURE},
    {25, DLAN_EVENT_BEACON_RSSI_LOW},   {26, DLAN_EVENT_BEACON_SNR_LOW},
    {27, DLAN_EVENT_MAX_FAIL},          {28, DLAN_EVENT_BEACON_RSSI_HIGH},
    {29, DLAN_EVENT_BEACON_SNR_HIGH},   {36, DLAN_EVENT_DATA_RSSI_LOW},
    {37, DLAN_EVENT_DATA_SNR_LOW},      {38, DLAN_EVENT_DATA_RSSI_HIGH},
    {39, DLAN_EVENT_DATA_SNR_HIGH},     {40, DLAN_EVENT_LINK_QUALITY},
    {49, DLAN_EVENT_PRE_BEACON_LOST},   {53, DLAN_EVENT_HEART_BEAT},
    {70, DLAN_EVENT_WEP_ICV_ERROR, 23}, {72, DLAN_EVENT_BANDWIDTH_CHANGED, 1},
};

}  // namespace

void wlan_ops_sta_process_event(dlan_priv_rec &priv)
{
    byte_span data = dlan_adapter.event_data;
    for (const auto &row : handlers)
        if (row.event == dlan_adapter.event_code)
            return row.handle(priv, data);
    for (const auto &row : reports)
        if (row.event == dlan_adapter.event_code)
            return wlan_raise_os_event(priv, row.report,
                                       data.first(std::min<std::size_t>(row.size, data.size())));
    wlan_raise_os_event(priv, DLAN_EVENT_IGNORED);
}

void wlan_handshake_done(dlan_priv_rec &priv)
{
    priv.eapol_port_open = priv.eapol_port_open || priv.eapol_port_ctrl;
    // scan_held: the network needs keys, and this was the handshake for them. The Wi-Fi layer
    // learns of the link only now.
    if (std::exchange(priv.scan_held, false))
        wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_UP);
}

void wlan_reset_connection(dlan_priv_rec &priv)
{
    if (!priv.link_up)
        return;
    priv.link_up = false;
    priv.eapol_port_open = priv.scan_held = false;
    priv.signal = {};
    priv.max_amsdu = 0;
    priv.sec_chip_psk_on = priv.sec_wpa_on = priv.sec_rsn_on = priv.sec_wapi_on = false;
    priv.sec_wpa_elem.clear();
    priv.sec_wapi_elem.clear();
    priv.wps_elem_saved.clear();
    priv.wps_active = priv.group_key_installed = false;
    priv.sec_encrypt_mode = DLAN_ENCRYPT_NONE;
    priv.rate_auto = true;
    if (priv.net_mode == WLAN_IBSS) {
        priv.ibss_state = IBSS_NONE;
        priv.ibss_peer_seen = false;
        priv.ibss_chan_stale = true;
    }
    wlan_wmm_flush_interface(priv);
    priv.joined_bss = {};
    dlan_adapter.tx_paused = dlan_adapter.tx_sleep_enable = dlan_adapter.null_frame_owed = false;
    if (priv.dot11d_state && !priv.dot11d_wanted) {
        priv.dot11d_state = false;
        wlan_domain_enable(priv, false);
    }
    wlan_raise_os_event(priv, DLAN_EVENT_LINK_LOST);
}

void wlan_report_obss_params(dlan_priv_rec &priv)
{
    constexpr std::uint8_t obss_scan_parameters = 74;
    byte_span element = priv.joined_bss.element(obss_scan_parameters);
    if (!element.empty())
        wlan_raise_os_event(priv, DLAN_EVENT_OBSS_SCAN, element.subspan(2));
}
