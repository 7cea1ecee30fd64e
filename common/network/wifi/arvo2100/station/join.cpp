// join.cpp: from a network that was found to a connection, and back.
#include <algorithm>
#include <cstring>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"

namespace {

constexpr unsigned association_limit_s = 5;

// The pause before the next search. One that finds nothing adds not_found_step_s (scan.cpp). Each
// failure to join adds retry_step_s, beside the second that wpa_deauthen() adds whenever it ends an
// attempt. When the pause has reached arvo_slowest_retry_s, the next failure sets it back to
// retry_after_slowest_s. While the network has another access point where nothing has failed yet,
// the pause is only arvo_first_retry_s.
constexpr std::uint8_t retry_at_start_s = 5;  // until a connection is asked for
constexpr std::uint8_t retry_step_s = 5;
constexpr std::uint8_t retry_after_slowest_s = 10;

void sta_scan_start_timer_func(void *context, std::uintptr_t)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    if (vif.is_station() && vif.connecting && vif.join_status == ARVO_IDLE)
        arvowifi_sta_scan(vif);
}

void arvowifi_sta_join_timeout(void *context, std::uintptr_t)
{
    auto &vif = *static_cast<arvowifi_vif *>(context);
    WIFI_LOG(LOG_INFO, "arvowifi_sta_join_timeout() \n");
    if (vif.join_status == ARVO_JOINED && !vif.assoc_ok)
        arvowifi_sta_connect_fail(vif);
}

//     kind of network | band | channel (2) | BSSID (6) | ATIM window (2) | short preambles
//         | probe first | DTIM period | flags | length of the name (4) | name (32)
//         | beacon interval (4) | basic rates (4) | 802.11n (4)
//
// What the flags mean is the maker's secret.
int wsm_join(const arvowifi_vif &vif)
{
    constexpr std::uint8_t infrastructure = 1, short_preambles = 1, probe_first = 1,
                           dtim_period = 1, flags = 0x04;
    constexpr std::uint32_t basic_rates = 7;  // a mask by wifi_rate::hardware_index
    return wsm_request(WSM_JOIN, vif.id, [&](byte_writer &out) {
        out.u8(infrastructure);
        out.u8(0);
        out.le16(vif.bss.channel);
        out.bytes(vif.bss.bssid);
        out.le16(0);
        out.u8(short_preambles);
        out.u8(probe_first);
        out.u8(dtim_period);
        out.u8(flags);
        out.le32(vif.config.ssid_len);
        out.bytes(vif.config.ssid);
        out.le32(vif.bss.beacon_interval);
        out.le32(basic_rates);
        out.le32(vif.bss.ht);
    });
}

// Tells the module that the station is associated, and how the network works. The module gets only
// the low 8 bits of the association's id. Returns 0, or an error of the module.
//
// MIB_ASSOCIATION_MODE:
//     flags | short preambles | greenfield | MPDU start spacing | basic rates (4)
// WSM_SET_BSS_PARAMS:
//     flags | lost beacons until the network counts as lost | association id (2) | rates (4)
int arvowifi_sta_assoc_ok(arvowifi_vif &vif, std::uint8_t association_id,
                          const wifi_elements &elements)
{
    arvo_note_abilities(arvo_link_of(arvo_station_link), elements);
    const arvo_bss &bss = vif.bss;
    // An access point names 802.11n also to a station whose cipher rules it out.
    if (!bss.ht)
        arvo_link_of(arvo_station_link).has_ht = false;
    constexpr std::uint8_t mode_flags = 0x1F;  // what they mean is the maker's secret
    std::uint8_t mode[8];
    byte_writer out{mode};
    out.u8(mode_flags);
    out.u8(bss.short_preamble);
    out.le16(0);
    out.le32(arvowifi_rate_mask_to_hw(bss.rates.basic));
    // Listens to each DTIM beacon, or to every beacon when those are more than a second apart.
    std::uint8_t period =
        bss.beacon_interval * bss.dtim_period > 1000 ? std::uint8_t{1} : bss.dtim_period;
    auto write_bss_params = [&](byte_writer &params) {
        constexpr std::uint8_t beacon_lost_count = 40;
        params.u8(0);
        params.u8(beacon_lost_count);
        params.le16(association_id);
        params.le32(arvowifi_rate_mask_to_hw(bss.rates.supported));
    };
    int error = wsm_write_mib(MIB_ASSOCIATION_MODE, mode, vif.id);
    if (error == 0)
        error = wsm_write_mib_u32(MIB_1025, mib_1025_in_network, vif.id);
    if (error == 0)
        error = wsm_request(WSM_SET_BSS_PARAMS, vif.id, write_bss_params);
    if (error == 0)
        error = wsm_write_mib_u32(MIB_BEACON_WAKEUP, period, vif.id);
    if (error == 0 && bss.ht)
        error = wsm_write_mib_u32(MIB_100E, mib_100e_in_network, vif.id);
    if (error == 0 && arvo_link_of(arvo_station_link).has_wmm)
        error = arvo_set_edca(vif, elements.wmm_parameters);
    return error;
}

void forget_attempt(arvowifi_vif &vif)
{
    vif.connecting = false;
    arvo_scan_forget_found();
    arvowifi_eloop_cancel_timeout(sta_scan_start_timer_func, &vif);
    arvowifi_eloop_cancel_timeout(arvowifi_sta_join_timeout, &vif);
}

}  // namespace

int wifi_ConnectAP_vif(arvowifi_vif &vif, byte_span ssid, byte_span key, arvo_security_mode mode)
{
    if (ssid.size() > sizeof vif.config.ssid)
        return -1;
    if (key.size() >= sizeof vif.config.key)
        return -2;
    arvowifi_security_config config;
    std::ranges::copy(ssid, config.ssid);
    std::memcpy(config.key, key.data(), key.size());
    config.ssid_len = static_cast<std::uint8_t>(ssid.size());
    config.key_len = static_cast<std::uint8_t>(key.size());
    config.mode = mode;
    config.privacy = mode != ARVO_MODE_OPEN;
    return arvowifi_wpa_event_run(vif, ARVO_EVENT_START_CONNECT, [&] {
        arvowifi_sta_leave(vif);
        vif.config = config;
        vif.scan_retry_interval = arvo_first_retry_s;
        vif.refusals = {};
        vif.connecting = true;
        arvowifi_sta_scan(vif);
    });
}

void arvowifi_start_sta(arvowifi_vif &vif)
{
    vif.iftype = ARVO_STATION;
    vif.scan_retry_interval = retry_at_start_s;
    vif.supplicant = init_wpa_client();
}

void arvowifi_stop_sta(arvowifi_vif &vif)
{
    arvowifi_sta_leave(vif);
    arvowifi_event_notify(vif, ARVO_DISENABLE_NET);
    deinit_wpa_client(vif);
    vif.supplicant = nullptr;
    vif.config = {};
    vif.iftype = ARVO_DOWN;
}

void arvowifi_sta_scan_later(arvowifi_vif &vif)
{
    arvowifi_eloop_cancel_timeout(sta_scan_start_timer_func, &vif);
    arvowifi_eloop_register_timeout(vif.scan_retry_interval, 0, sta_scan_start_timer_func, &vif);
}

// The Wi-Fi layer brings the printer's own network back on the station's channel.
void arvo_make_way(const arvowifi_vif &vif)
{
    arvowifi_vif &other = arvo_access_point();
    if (other.join_status != ARVO_AP_STARTED || other.channel == vif.bss.channel)
        return;
    WIFI_LOG(LOG_INFO, "%s AP and STA(ch:%d) is not work at same channel\n", __func__,
             vif.bss.channel);
    arvowifi_stop_ap(other);
    startApplyUapTimer();
}

void arvowifi_join_start(arvowifi_vif &vif)
{
    arvo_make_way(vif);
    wsm_set_doze(true, vif.id);
    wsm_write_mib_u32(MIB_100E, mib_100e_in_network, vif.id);
    if (wsm_join(vif) != 0) {
        WIFI_LOG(LOG_WARNING, "wsm_join cmd send fail\n");
        arvowifi_sta_connect_fail(vif);
        return;
    }
    vif.join_status = ARVO_JOINED;
    arvo_link_open(arvo_station_link, vif.bss.bssid);
    arvo_link_of(arvo_station_link).signal = vif.bss.signal;
    arvowifi_eloop_register_timeout(association_limit_s, 0, arvowifi_sta_join_timeout, &vif);
    wpa_client_start_authen(vif);
}

void arvowifi_sta_connect_fail(arvowifi_vif &vif)
{
    arvowifi_eloop_cancel_timeout(arvowifi_sta_join_timeout, &vif);
    arvowifi_event_notify(vif, ARVO_PRE_ASSOC);
    arvowifi_sta_deauth(vif);
    if (vif.refusals.has_untried())
        vif.scan_retry_interval = arvo_first_retry_s;
    else if (vif.scan_retry_interval >= arvo_slowest_retry_s)
        vif.scan_retry_interval = retry_after_slowest_s;
    else
        vif.scan_retry_interval += retry_step_s;
    if (vif.refusals.all_refuse()) {
        wifi_sta_set(WLAN_BAD_KEY_ERROR);
        wifi_sta_set_bad_passphrase(true);
    }
    if (vif.connecting)
        arvowifi_sta_scan_later(vif);
}

void arvowifi_sta_deauth(arvowifi_vif &vif)
{
    if (vif.join_status != ARVO_JOINED)
        return;
    vif.join_status = ARVO_IDLE;
    arvowifi_event_notify(vif, ARVO_DEASSOC);
    arvo_flush(vif);
    vif.assoc_ok = vif.connected = vif.must_be_silent = false;
    for (bool is_pairwise : {true, false})
        arvowifi_del_key(vif, is_pairwise, arvo_station_link);
    wsm_reset(vif.id);
    wsm_set_doze(true, vif.id);
    wsm_write_mib_u32(MIB_1025, 0, vif.id);
    wsm_write_mib_u32(MIB_100E, 0, vif.id);
    arvo_link_close(arvo_station_link);
    vif.bss = {};
}

void arvowifi_sta_leave(arvowifi_vif &vif)
{
    forget_attempt(vif);
    if (vif.assoc_ok)
        arvowifi_send_deauth(vif, vif.bss.bssid, WIFI_REASON_LEAVING);
    arvowifi_sta_deauth(vif);
}

void arvowifi_rx_assoc_rsp(arvowifi_vif &vif, byte_span frame)
{
    byte_reader in{frame};
    in.skip(wifi_mgmt_header_size + 2);  // and the capability
    std::uint16_t status = in.le16(), association_id = in.le16();
    if (in.failed() || vif.assoc_ok)
        return;
    if (status != 0) {
        WIFI_LOG(LOG_INFO, "denied association (code=%d)\n", status);
        arvowifi_sta_connect_fail(vif);
        return;
    }
    wifi_elements elements = wifi_read_elements(wifi_elements_of(frame));
    int error = arvowifi_sta_assoc_ok(vif, static_cast<std::uint8_t>(association_id), elements);
    WIFI_LOG(LOG_INFO, "connectap %s ret=%d \n", error == 0 ? "success" : "error", error);
    if (error != 0)
        return;
    arvowifi_eloop_cancel_timeout(arvowifi_sta_join_timeout, &vif);
    vif.assoc_ok = true;
    arvowifi_event_notify(vif, ARVO_ASSOC);
}
