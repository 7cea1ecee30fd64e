#include "common/network/wifi/arvo2100/access_point/access_point.h"

#include <algorithm>
#include <cstring>

#include "common/network/wifi/arvo2100/access_point/access_point_parts.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"

namespace {

// 1, 2, 5.5, 6, 11, 12, 24 and 36 Mb/s: a mask by wifi_rate::hardware_index.
constexpr std::uint32_t basic_rates = 0x0D4F;
// The module reports a station that was silent for 234 s. What the 10 means is the maker's secret.
constexpr std::uint8_t inactivity_setting[4] = {234, 10};

enum link_change : std::uint8_t { link_map = 0, link_unmap = 1 };

int change_link(const arvowifi_vif &vif, std::uint8_t link_id, link_change change)
{
    return wsm_request(WSM_MAP_LINK, vif.id, [&](byte_writer &out) {
        out.bytes(arvo_link_of(link_id).mac);
        out.u8(change);
        out.u8(link_id);
    });
}

// --- templates

void write_fixed_fields(byte_writer &out, const arvowifi_vif &vif)
{
    out.fill(8);  // the time, which the module fills in
    out.le16(arvo_beacon_interval);
    out.le16(arvo_own_capability(vif.config));
}

std::vector<std::uint8_t> arvowifi_beacon_template(const arvowifi_vif &vif)
{
    constexpr std::uint8_t erp[] = {arvo_erp_long_preambles};
    std::vector<std::uint8_t> frame(arvo_frame_room);
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, WIFI_BEACON, wifi_broadcast, vif.mac_addr);
    write_fixed_fields(out, vif);
    wifi_write_element(out, WIFI_ELEMENT_SSID, vif.hidden ? byte_span{} : vif.config.name());
    wifi_write_rates(out, wifi_all_rates);
    wifi_write_element(out, WIFI_ELEMENT_CHANNEL, {&vif.channel, 1});
    wifi_write_element(out, WIFI_ELEMENT_ERP, erp);
    arvo_write_wmm_parameters(out);
    out.bytes(arvowifi_tim_build());
    arvo_write_ht_capabilities(out);
    arvo_write_ht_operation(out, vif.channel);
    out.bytes(vif.extra_ie);
    out.bytes(vif.beacon_wps_ie);
    frame.resize(out.written().size());
    return frame;
}

std::vector<std::uint8_t> arvowifi_probe_resp_template(const arvowifi_vif &vif)
{
    std::vector<std::uint8_t> frame(arvo_frame_room);
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, WIFI_PROBE_RESPONSE, {}, vif.mac_addr);
    write_fixed_fields(out, vif);
    wifi_write_element(out, WIFI_ELEMENT_SSID, vif.config.name());
    wifi_write_rates(out, wifi_all_rates);
    wifi_write_element(out, WIFI_ELEMENT_CHANNEL, {&vif.channel, 1});
    arvo_write_wmm_parameters(out);
    arvo_write_ht_capabilities(out);
    arvo_write_ht_operation(out, vif.channel);
    out.bytes(vif.extra_ie);
    out.bytes(vif.probe_resp_wps_ie);
    frame.resize(out.written().size());
    return frame;
}

// Three times, since a station that misses it stays "connected" until it sends something. Its link
// is closed already: the queue of one that dozes would hold the frames back, or have no place.
void dismiss(arvowifi_vif &vif, const wifi_address &station)
{
    for (int i = 0; i < 3; ++i) {
        arvowifi_send_deauth(vif, station, WIFI_REASON_AP_BUSY);
        arvowifi_send_deauth(vif, station, WIFI_REASON_INACTIVE, WIFI_DISASSOC);
    }
}

//     flags | band | channel (2) | ATIM window (4) | beacon interval (4) | DTIM period
//         | short preambles | pause before a probe request | length of the name | name (32)
//         | basic rates (4) | 802.11n (4)
//
// The beacon forbids short preambles, and has fewer basic rates. Why the module is told otherwise
// is the maker's secret.
int wsm_start(const arvowifi_vif &vif)
{
    constexpr std::uint8_t second_interface = 0x10, short_preambles = 1, probe_pause = 100;
    return wsm_request(WSM_START, vif.id, [&](byte_writer &out) {
        out.u8(vif.id == WIFI_INTF_STA ? 0 : second_interface);
        out.u8(0);
        out.le16(vif.channel);
        out.le32(0);
        out.le32(arvo_beacon_interval);
        out.u8(arvo_dtim_period);
        out.u8(short_preambles);
        out.u8(probe_pause);
        out.u8(vif.config.ssid_len);
        out.bytes(vif.config.ssid);
        out.le32(basic_rates);
        out.le32(1);
    });
}

// The station's connection decides the channel.
int arvowifi_wpa_event_start_ap(arvowifi_vif &vif)
{
    if (arvo_radio_test_is_running())
        return -1;
    const arvowifi_vif &station = arvo_station();
    if (station.join_status == ARVO_JOINED && station.bss.channel != vif.channel) {
        WIFI_LOG(LOG_WARNING, "%s AP(ch:%d) and STA is not work at same channel\n", __func__,
                 vif.channel);
        return -1;
    }
    return apsecd_start_security(vif);
}

}  // namespace

int wifi_StartAP_vif(arvowifi_vif &vif, byte_span ssid, byte_span key, std::uint8_t channel,
                     arvo_security_mode mode, bool hidden)
{
    arvowifi_security_config config;
    if (ssid.empty() || ssid.size() > sizeof config.ssid) {
        WIFI_LOG(LOG_ERR, "wifi_StartAP_vif ssid len is zero err\n");
        return -1;
    }
    if (channel != 0 && wifi_channel_to_frequency(channel) == 0) {
        WIFI_LOG(LOG_ERR, "wifi_StartAP_vif channel is zero err\n");
        return -1;
    }
    if (key.size() >= sizeof config.key)
        return -1;
    std::ranges::copy(ssid, config.ssid);
    std::memcpy(config.key, key.data(), key.size());
    config.ssid_len = static_cast<std::uint8_t>(ssid.size());
    config.key_len = static_cast<std::uint8_t>(key.size());
    config.mode = mode;
    config.privacy = mode != ARVO_MODE_OPEN;
    if (channel == 0)
        channel = arvo_station().join_status == ARVO_JOINED ? arvo_station().bss.channel
                                                            : arvo_autoChann_Select(vif);
    int result = -1;
    arvowifi_wpa_event_run(vif, ARVO_EVENT_AP_START, [&] {
        vif.config = config;
        vif.channel = channel;
        vif.hidden = hidden;
        result = arvowifi_wpa_event_start_ap(vif);
    });
    return result;
}

void arvowifi_start_ap(arvowifi_vif &vif)
{
    vif.iftype = ARVO_ACCESS_POINT;
    vif.authenticator = apsecd_ap_create();
}

int arvowifi_ap_update_beacon(arvowifi_vif &vif)
{
    int error = wsm_set_template(TEMPLATE_BEACON, arvowifi_beacon_template(vif), vif.id);
    return error != 0 ? error
                      : wsm_set_template(TEMPLATE_PROBE_RESPONSE, arvowifi_probe_resp_template(vif),
                                         vif.id);
}

int arvowifi_ap_start_bss(arvowifi_vif &vif)
{
    arvo_tim_reset();
    arvo_admission_reset();
    arvo_set_group_delivery(false);
    arvowifi_ap_update_beacon(vif);
    WIFI_LOG(LOG_INFO, "[AP] ch: %d, bcn: %d(%d), brt: 0x%x, ssid: %.*s\n", vif.channel,
             arvo_beacon_interval, arvo_dtim_period, basic_rates, vif.config.ssid_len,
             vif.config.ssid);
    int error = wsm_start(vif);
    wsm_write_mib(MIB_INACTIVITY, inactivity_setting, vif.id);
    wsm_write_mib_u32(MIB_100E, mib_100e_in_network, vif.id);
    wsm_set_doze(false, vif.id);
    if (error == 0) {
        vif.join_status = ARVO_AP_STARTED;
        arvowifi_event_notify(vif, ARVO_ENABLE_NET);
    }
    return error;
}

void arvowifi_stop_ap(arvowifi_vif &vif)
{
    bool is_started = vif.join_status == ARVO_AP_STARTED;
    for (std::uint8_t id = 1; id <= arvo_max_links; ++id) {
        if (!arvo_link_of(id).in_use)
            continue;
        const wifi_address station = arvo_link_of(id).mac;
        arvowifi_sta_del(vif, id);
        if (is_started)
            dismiss(vif, station);
    }
    if (is_started) {
        arvo_flush(vif);
        arvowifi_del_key(vif, false, arvo_group_key_link);
        wsm_reset(vif.id);
        wsm_set_doze(true, vif.id);
    }
    vif.join_status = ARVO_IDLE;
    arvowifi_event_notify(vif, ARVO_DISENABLE_NET);
    apsecd_ap_free(vif);
    vif.authenticator = nullptr;
    vif.config = {};
    vif.extra_ie.clear();
    vif.beacon_wps_ie.clear();
    vif.probe_resp_wps_ie.clear();
    arvo_tim_reset();
    vif.iftype = ARVO_DOWN;
}

// --- stations

std::uint8_t arvowifi_sta_alloc(arvowifi_vif &vif, const wifi_address &station)
{
    if (std::uint8_t known = arvowifi_find_link_id(station))
        arvowifi_sta_del(vif, known);
    for (std::uint8_t id = 1; id <= arvo_max_links; ++id) {
        if (!arvo_link_of(id).in_use) {
            arvo_link_open(id, station);
            return id;
        }
    }
    WIFI_LOG(LOG_INFO, "%s: all links are taken\n", __func__);
    return 0;
}

int arvowifi_sta_add(arvowifi_vif &vif, std::uint8_t link_id)
{
    int error = change_link(vif, link_id, link_map);
    WIFI_LOG(LOG_INFO, "[ap]:assoc OK %d\n", link_id);
    return error;
}

void arvowifi_sta_del(arvowifi_vif &vif, std::uint8_t link_id)
{
    WIFI_LOG(LOG_INFO, "[ap]:arvowifi_sta_del \n");
    apsec_sta_del(vif, arvo_link_of(link_id).mac);
    arvowifi_del_key(vif, true, link_id);
    change_link(vif, link_id, link_unmap);
    arvo_link_close(link_id);
}

void arvowifi_ap_deauth(arvowifi_vif &vif, std::uint8_t link_id, wifi_deauth_reason reason)
{
    if (link_id == 0 || link_id > arvo_max_links || !arvo_link_of(link_id).in_use)
        return;
    arvowifi_send_deauth(vif, arvo_link_of(link_id).mac, reason);
    arvowifi_sta_del(vif, link_id);
}

void arvowifi_ap_station_silent(arvowifi_vif &vif, std::uint8_t link_id)
{
    WIFI_LOG(LOG_INFO, "%s %d\n", __func__, link_id);
    arvowifi_ap_deauth(vif, link_id, WIFI_REASON_INACTIVE);
}
