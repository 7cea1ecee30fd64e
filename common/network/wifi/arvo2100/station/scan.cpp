// scan.cpp: looks for networks: for the one that the station is to join, for a pressed WPS button,
// for a user who wants a list, or for the least crowded channel.
#include <algorithm>
#include <string>
#include <utility>

#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/arvo2100/system/driver_events.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/system/management_frames.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wps/attributes.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t max_results = MAX_SSID_NAMES;
constexpr std::uint32_t least_channel_ms = 45, most_channel_ms = 75;
constexpr unsigned scan_limit_s = 10;
constexpr unsigned not_found_step_s = 2;  // longer pause after a search that finds nothing
// The sizes of a beacon's first fields. Then comes the capability.
constexpr std::size_t timestamp_size = 8, beacon_interval_size = 2;

enum scan_purpose : std::uint8_t { nothing, join, list, choose_channel };

struct {
    scan_purpose purpose = nothing;
    bool is_found = false;  // `vif.bss` describes the network to join
    std::string wanted;     // the name that is asked for
    std::vector<arvo_scan_result> results;
    std::vector<std::uint8_t> loads;  // how busy each channel is, from 1 on
} scan;

void scan_timed_out(void *, std::uintptr_t)
{
    WIFI_LOG(LOG_WARNING, "%s\n", __func__);
    arvowifi_scan_complete({});
}

// The module puts the wanted name into the probe request.
//
//     band | in the background | flags | rate | pause between scans (4)
//         | probe requests on a channel | channels | names | pause before a probe request
//     for each channel: number (4) | least time (4) | most time (4), in ms | 0 (4)
//     for each name: length (4) | name (32)
int arvowifi_scan_start(arvowifi_vif &vif, byte_span ssid)
{
    if (int error = wsm_set_template(TEMPLATE_PROBE_REQUEST, arvowifi_probe_req_build(vif), vif.id);
        error != 0)
        return error;
    bool is_joined = vif.join_status == ARVO_JOINED;
    bool is_passive = scan.purpose == choose_channel;
    bool has_name = is_passive || !ssid.empty();  // an empty one when passive
    constexpr std::uint8_t joined = 0x01, second_interface = 0x10, passive = 0x40;
    std::uint8_t flags = 0;
    if (is_passive) {
        flags = passive;
    } else {
        if (is_joined)
            flags |= joined;
        if (vif.id != WIFI_INTF_STA)
            flags |= second_interface;
    }
    constexpr std::uint32_t scan_pause = 0x0001E000;  // in a unit that only the maker knows
    constexpr std::uint8_t probes = 2, probe_pause = 100;
    return wsm_request(WSM_SCAN, vif.id, [&](byte_writer &out) {
        std::uint8_t channels = arvo_channel_count();
        out.u8(0);
        out.u8(is_joined);
        out.u8(flags);
        out.u8(0);
        out.le32(scan_pause);
        out.u8(is_passive ? 0 : probes);
        out.u8(channels);
        out.u8(has_name);
        out.u8(probe_pause);
        for (std::uint8_t i = 0; i < channels; ++i) {
            out.le32(arvo_first_channel() + i);
            out.le32(least_channel_ms);
            out.le32(most_channel_ms);
            out.le32(0);
        }
        if (!has_name)
            return;
        out.le32(static_cast<std::uint32_t>(ssid.size()));
        out.bytes(ssid);
        out.fill(wifi_max_ssid - ssid.size());
    });
}

bool is_busy()
{
    return scan.purpose != nothing || arvo_radio_test_is_running();
}

int begin(arvowifi_vif &vif, scan_purpose purpose, byte_span ssid)
{
    arvowifi_ieee80211_channel_country();
    scan.purpose = purpose;
    scan.is_found = false;
    scan.wanted = as_text(ssid);
    vif.wps_found = 0;
    int error = arvowifi_scan_start(vif, ssid);
    if (error != 0)
        scan.purpose = nothing;
    else
        arvowifi_eloop_register_timeout(scan_limit_s, 0, scan_timed_out, &scan);
    return error;
}

// --- results

arvo_security_mode arvowifi_security_code(std::uint16_t capability, const wifi_elements &elements)
{
    bool wpa = wifi_has(elements.wpa);
    if (wifi_has(elements.rsn))
        return wpa ? ARVO_MODE_WPA_AND_WPA2 : ARVO_MODE_WPA2;
    if (wpa)
        return ARVO_MODE_WPA;
    return capability & WIFI_CAPABILITY_PRIVACY ? ARVO_MODE_WEP : ARVO_MODE_OPEN;
}

// The weakest network is left out first, and the one that is asked for last.
int rank(const arvo_scan_result &network)
{
    constexpr int above_all_signals = 0;  // which are negative, in dBm
    return as_text({network.ssid, network.ssid_len}) == scan.wanted ? above_all_signals
                                                                    : network.signal;
}

void collect(const wifi_elements &elements, const wifi_header &header, std::uint16_t capability,
             std::int8_t signal)
{
    auto is_same = [&](const arvo_scan_result &known) {
        return std::ranges::equal(byte_span{known.ssid, known.ssid_len}, elements.ssid);
    };
    if (elements.ssid.empty() || elements.ssid[0] == 0)
        return;
    if (auto known = std::ranges::find_if(scan.results, is_same); known != scan.results.end()) {
        known->signal = std::max(known->signal, signal);  // of the network's nearest access point
        return;
    }
    arvo_scan_result result{.ssid_len = static_cast<std::uint8_t>(elements.ssid.size()),
                            .bssid = header.third,
                            .channel =
                                wifi_has(elements.channel) ? elements.channel[0] : std::uint8_t{0},
                            .signal = signal,
                            .security = arvowifi_security_code(capability, elements),
                            .wps = wifi_has(elements.wps),
                            .wps_button = arvo_wps_registrar_waits(elements.wps)};
    std::ranges::copy(elements.ssid, result.ssid);
    WIFI_LOG(LOG_DEBUG, "SSID: %.*s\n", result.ssid_len, result.ssid);
    scan.results.push_back(result);
    if (scan.results.size() > max_results)
        scan.results.erase(std::ranges::min_element(scan.results, {}, rank));
}

// An open twin of a network with a passphrase isn't that network.
bool fits_security(const arvowifi_security_config &config, arvo_security_mode offered)
{
    switch (config.mode) {
    case ARVO_MODE_OPEN:
    case ARVO_MODE_WEP:
        return offered == config.mode;
    case ARVO_MODE_WEP_SHARED:
        return offered == ARVO_MODE_WEP;
    case ARVO_MODE_WPA2:
        return offered == ARVO_MODE_WPA2 || offered == ARVO_MODE_WPA_AND_WPA2;
    default:  // some kind of WPA
        return offered != ARVO_MODE_OPEN && offered != ARVO_MODE_WEP;
    }
}

void describe(arvo_bss &bss, byte_span frame, const wifi_header &header,
              const wifi_elements &elements, std::int8_t signal)
{
    byte_reader fixed{frame.subspan(header.length + timestamp_size)};
    byte_span all = wifi_elements_of(frame);
    bss = {.bssid = header.third, .channel = elements.channel[0], .signal = signal};
    bss.beacon_interval = fixed.le16();
    bss.capability = fixed.le16();
    bss.dtim_period = wifi_has(elements.tim) ? std::max<std::uint8_t>(elements.tim[1], 1) : 1;
    bss.wpa = wifi_has(elements.wpa) || wifi_has(elements.rsn);
    bss.wps = wifi_has(elements.wps);
    bss.privacy = bss.capability & WIFI_CAPABILITY_PRIVACY;
    bss.ht = wifi_has(elements.ht_capabilities);
    bss.wmm = wifi_has(elements.wmm_info) || wifi_has(elements.wmm_parameters);
    bss.short_preamble = wifi_has(elements.erp) && !(elements.erp[0] & arvo_erp_long_preambles);
    bss.rates = wifi_read_rates(elements);
    bss.elements.assign(all.begin(), all.end());
}

// Whether to join this network rather than the one in `vif.bss`. A neighbour's may have the same
// name.
bool is_preferred(const arvowifi_vif &vif, const wifi_address &bssid, std::uint8_t channel,
                  std::int8_t signal)
{
    unsigned failures = vif.refusals.weighted_failures(bssid, channel);
    unsigned failures_of_found = vif.refusals.weighted_failures(vif.bss.bssid, vif.bss.channel);
    if (failures != failures_of_found)
        return failures < failures_of_found;
    return signal >= vif.bss.signal;
}

// --- the end

void end_search(arvowifi_vif &vif)
{
    if (vif.wps_running && vif.wps_found > 1) {
        WIFI_LOG(LOG_WARNING, "WPS: overlap(%d)\n", vif.wps_found);
        wps_session_overlap(vif);
        return;
    }
    if (!scan.is_found) {
        WIFI_LOG(LOG_INFO, "scan fail again [%d]s\n", vif.scan_retry_interval);
        // Somebody is on the way to the router's button.
        if (!vif.wps_running)
            vif.scan_retry_interval = static_cast<std::uint8_t>(std::min<unsigned>(
                vif.scan_retry_interval + not_found_step_s, arvo_slowest_retry_s));
        arvowifi_sta_scan_later(vif);
        return;
    }
    arvowifi_event_notify(vif, ARVO_JOIN);
    arvowifi_join_start(vif);
}

}  // namespace

// Beacons of most routers lack the device type. They also lack the UUID, without which
// wps_note_registrar() would count the radios of one router as several: so the probe response has
// to be awaited.
//
// Reads the attributes itself: wps_parse_msg() would refuse them all for one of a wrong length.
bool arvo_wps_registrar_waits(byte_span wps)
{
    byte_reader in{wps};
    in.skip(wps_vendor_size);
    bool is_selected = false, has_type = false;
    while (in.left() >= 4) {
        std::uint16_t id = in.be16();
        byte_span value = in.bytes(in.be16());
        if (id == WPS_SELECTED_REGISTRAR && value.size() == 1 && value[0] != 0)
            is_selected = true;
        else if (id == WPS_PRIMARY_DEV_TYPE)
            has_type = true;
    }
    return is_selected && has_type && !in.failed();
}

std::vector<std::uint8_t> arvowifi_probe_req_build(arvowifi_vif &vif)
{
    std::vector<std::uint8_t> frame(1024);
    byte_writer out{frame};
    arvo_write_mgmt_header(out, vif, WIFI_PROBE_REQUEST, wifi_broadcast, wifi_broadcast);
    wifi_write_element(out, WIFI_ELEMENT_SSID, {});
    wifi_write_rates(out, wifi_all_rates);
    arvo_write_ht_capabilities(out);
    out.bytes(wps_probe_request_ie(vif));
    frame.resize(out.written().size());
    return frame;
}

int arvowifi_sta_scan(arvowifi_vif &vif)
{
    if (is_busy()) {
        arvowifi_sta_scan_later(vif);
        return ARVO_SCAN_BUSY;
    }
    int error = begin(vif, join, vif.wps_running ? byte_span{} : vif.config.name());
    if (error != 0)
        arvowifi_sta_scan_later(vif);
    return error;
}

int arvowifi_scan_process(arvowifi_vif &vif, byte_span ssid)
{
    int result = ARVO_SCAN_DOWN;
    auto start = [&] {
        if (!vif.is_station())
            return;
        if (vif.join_status == ARVO_JOINED && !vif.connected) {
            result = ARVO_SCAN_JOINING;
            return;
        }
        if (is_busy()) {
            result = ARVO_SCAN_BUSY;
            return;
        }
        scan.results.clear();
        result = begin(vif, list, ssid);
    };
    return arvowifi_wpa_event_run(vif, ARVO_EVENT_WORK, start) == 0 ? result : ARVO_SCAN_DOWN;
}

int arvo_scan_channels(arvowifi_vif &vif)
{
    int result = -1;
    arvowifi_wpa_event_run(vif, ARVO_EVENT_WORK, [&] {
        if (is_busy())
            return;
        scan.results.clear();
        scan.loads.clear();
        result = begin(vif, choose_channel, {});
    });
    return result;
}

bool arvowifi_scan_is_running()
{
    return scan.purpose != nothing && !hw_priv.stopped;
}

void arvo_wait_for_scan()
{
    constexpr std::uint32_t poll_ticks = 10;
    while (arvowifi_scan_is_running())
        tx_thread_sleep(poll_ticks);
}

const std::vector<arvo_scan_result> &arvo_scan_results()
{
    return scan.results;
}

const std::vector<std::uint8_t> &arvo_channel_loads()
{
    return scan.loads;
}

void arvowifi_sta_rx_beacon(arvowifi_vif &vif, byte_span frame, const wifi_header &header,
                            std::int8_t signal)
{
    byte_span all = wifi_elements_of(frame);
    wifi_elements elements = wifi_read_elements(all);
    if (header.third == vif.bss.bssid && vif.assoc_ok)
        arvowifi_process_chanswitch(vif, elements);
    if (scan.purpose == nothing || !wifi_has(elements.ssid) || all.empty())
        return;
    std::uint16_t capability =
        byte_reader{frame.subspan(header.length + timestamp_size + beacon_interval_size)}.le16();
    if (scan.purpose != join) {
        collect(elements, header, capability, signal);
        return;
    }
    // A forged channel would move the printer's own network there.
    if (!wifi_has(elements.channel) || !arvo_may_use_channel(elements.channel[0]))
        return;
    if (vif.wps_running) {
        if (!arvo_wps_registrar_waits(elements.wps) ||
            !wps_note_registrar(vif, header.third, elements.wps))
            return;
        vif.config.ssid_len = static_cast<std::uint8_t>(elements.ssid.size());
        std::ranges::copy(elements.ssid, vif.config.ssid);
    } else {
        if (!std::ranges::equal(elements.ssid, vif.config.name()) ||
            !fits_security(vif.config, arvowifi_security_code(capability, elements)))
            return;
        vif.refusals.heard(header.third);
        if (scan.is_found && !is_preferred(vif, header.third, elements.channel[0], signal))
            return;
    }
    describe(vif.bss, frame, header, elements, signal);
    scan.is_found = true;
}

void arvowifi_scan_complete(byte_span loads)
{
    arvowifi_vif &vif = arvo_station();
    if (arvo_radio_test_scan_ended())
        return;
    arvowifi_eloop_cancel_timeout(scan_timed_out, &scan);
    scan_purpose purpose = std::exchange(scan.purpose, nothing);
    if (purpose == choose_channel)
        scan.loads.assign(loads.begin(), loads.end());
    if (purpose == join && vif.is_station() && vif.connecting)
        end_search(vif);
}

void arvo_scan_reset()
{
    scan.purpose = nothing;
}

void arvo_scan_forget_found()
{
    scan.is_found = false;
}
