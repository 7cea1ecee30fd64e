// sup_events.cpp: the state of the connection, and what the driver tells of it.
#include <algorithm>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/kernel.h"

namespace {

// By sup_state.
constexpr const char *state_names[] = {"DISCONNECTED",    "INACTIVE",   "SCANNING",
                                       "ASSOCIATING",     "ASSOCIATED", "4WAY_HANDSHAKE",
                                       "GROUP_HANDSHAKE", "COMPLETED"};
constexpr unsigned rescan_ms = 100;
// How long the station stays away, and how close to each other two forged frames must come for
// that.
constexpr unsigned countermeasures_s = 60;
constexpr unsigned max_flush_ticks = TX_TICKS_PER_SECOND;

// Notes how the attempt or connection went that ends now, if there is one.
void note_outcome(wpa_supplicant &wpa_s)
{
    const wifi_address &joined = wpa_s.handshake.access_point;
    if (wpa_s.state == SUP_COMPLETED)
        wpa_s.refusals.lost(joined);
    else if (wpa_s.state == SUP_4WAY_HANDSHAKE)
        wpa_s.refusals.failed(joined, wpa_s.eapol_received);
    else if (wpa_s.state >= SUP_ASSOCIATING)
        wpa_s.refusals.failed(wpa_s.state == SUP_ASSOCIATING ? wpa_s.target_bssid : joined, 0);
}

void wpa_client_mark_disassoc(wpa_supplicant &wpa_s)
{
    sup_set_state(wpa_s, SUP_DISCONNECTED);
    WIFI_LOG(LOG_INFO,
             "wpa_client_mark_disassoc: setting WPA supplicant state to WPA_DISCONNECTED\n");
    if (wpa_s.refusals.all_refuse()) {
        WIFI_LOG(LOG_INFO, "Enter: wconfig Timer function : Retry limit for bad WPA/WPA2 "
                           "passphrase reached!\n");
        wifi_sta_set(WLAN_BAD_KEY_ERROR);
        wifi_sta_set_bad_passphrase(true);
    }
    wpa_s.handshake.access_point = wpa_s.target_bssid = {};
}

void sup_countermeasures_stop(void *context)
{
    auto &wpa_s = *static_cast<wpa_supplicant *>(context);
    wpa_s.countermeasures_on = false;
    w5j2_current_driver().set_wpa_enabled(true);
    sup_request_scan(wpa_s, 0);
}

// Whoever forges TKIP frames learns from the answers, so the standard wants silence for a minute.
void start_countermeasures(wpa_supplicant &wpa_s)
{
    // The request for new keys must leave before the link is torn down.
    for (unsigned i = 0; i < max_flush_ticks; ++i) {
        if (!w5j2_current_driver().has_queued_frames(WIFI_INTF_STA))
            break;
        tx_thread_sleep(1);
    }
    wpa_s.countermeasures_on = true;
    w5j2_current_driver().set_wpa_enabled(false);
    sup_disassociate(wpa_s);
    sup_cancel_scan(wpa_s);
    wpa_s.loop.remove_timeout(sup_countermeasures_stop, &wpa_s);
    wpa_s.loop.add_timeout(countermeasures_s * 1000, sup_countermeasures_stop, &wpa_s);
}

}  // namespace

void sup_set_state(wpa_supplicant &wpa_s, sup_state state)
{
    WIFI_LOG(LOG_INFO, "WPA State: %s -> %s\n", state_names[wpa_s.state], state_names[state]);
    if (state == SUP_COMPLETED)
        wpa_s.refusals.accepted(wpa_s.handshake.access_point);
    else if (state == SUP_DISCONNECTED)
        note_outcome(wpa_s);
    wpa_s.state = state;
}

void sup_disassociate(wpa_supplicant &wpa_s)
{
    sup_set_state(wpa_s, SUP_DISCONNECTED);
    sup_cancel_auth_timeout(wpa_s);
    WlanShimCDeauth();
}

void sup_on_assoc(wpa_supplicant &wpa_s)
{
    w5j2_station station{};
    w5j2_current_driver().get_station(station);
    std::ranges::copy(station.bssid, wpa_s.handshake.access_point.begin());
    // Several may have the same name, and the module chooses among them.
    if (wpa_s.handshake.access_point != wpa_s.target_bssid)
        sup_refresh_ap_ies(wpa_s);
    wpa_s.target_bssid = {};
    sup_set_state(wpa_s, SUP_ASSOCIATED);
    wpa_s.handshake.keys = {};  // the module has lost them
    wpa_s.eapol_received = 0;
    sup_request_auth_timeout(wpa_s, sup_auth_limit_s);
    sup_cancel_scan(wpa_s);
}

void sup_on_assoc_info(wpa_supplicant &wpa_s, byte_span request_ies)
{
    byte_span own = wifi_find_element(request_ies, WIFI_ELEMENT_RSN);
    if (own.empty())
        own = wifi_find_vendor_element(request_ies, WIFI_VENDOR_WPA);
    if (!own.empty())
        wpa_s.handshake.own_ie.assign(own.begin(), own.end());
}

void sup_on_disassoc(wpa_supplicant &wpa_s)
{
    if (wpa_s.state >= SUP_ASSOCIATED)
        sup_request_scan(wpa_s, rescan_ms);
    wpa_client_mark_disassoc(wpa_s);
}

void sup_on_mic_failure(wpa_supplicant &wpa_s, bool is_pairwise)
{
    wpa_send_key_request(wpa_s, true, is_pairwise);
    std::uint32_t now = tx_time_get();
    if (wpa_s.last_mic_failure &&
        now - *wpa_s.last_mic_failure <= countermeasures_s * TX_TICKS_PER_SECOND)
        start_countermeasures(wpa_s);
    wpa_s.last_mic_failure = now;
}

void sup_on_eapol(wpa_supplicant &wpa_s, byte_span eapol)
{
    if (wpa_s.state < SUP_ASSOCIATED)
        return;
    if (wpa_s.eapol_received++ == 0)
        sup_request_auth_timeout(wpa_s, sup_auth_limit_s);
    if (!wpa_s.countermeasures_on)
        wpa_eapol_key_receive(wpa_s, eapol);
}
