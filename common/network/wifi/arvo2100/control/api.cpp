#include "common/network/wifi/arvo2100/control/api.h"

#include <algorithm>
#include <cstring>

#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/apply/arvo_apply.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/data/dhcp_trace.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/wifi_intf.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t poll_ticks = 10, scan_limit_ticks = 15 * TX_TICKS_PER_SECOND;

arvo_security_mode mode_of(const wifi_credentials &credentials)
{
    switch (credentials.key_management) {
    case ARVO_KEYS_WPA:
        return ARVO_MODE_WPA;
    case ARVO_KEYS_WPA2:
        return ARVO_MODE_WPA2;
    case ARVO_KEYS_WPA_OR_WPA2:
        return ARVO_MODE_WPA_AND_WPA2;
    default:
        return credentials.authentication == ARVO_AUTH_WEP_SHARED ? ARVO_MODE_WEP_SHARED
               : credentials.authentication == ARVO_AUTH_WEP_OPEN ? ARVO_MODE_WEP
                                                                  : ARVO_MODE_OPEN;
    }
}

byte_span key_of(const wifi_credentials &credentials)
{
    return as_byte_span({credentials.key, credentials.key_length});
}

wifi_sec_mode_t security_of(arvo_security_mode mode)
{
    // Indexed by arvo_security_mode.
    constexpr wifi_sec_mode_t modes[] = {WIFI_SEC_OPEN, WIFI_SEC_WEP,  WIFI_SEC_WEP,
                                         WIFI_SEC_WPA,  WIFI_SEC_WPA2, WIFI_SEC_WPA2};
    return modes[mode];
}

// Tries it for a while, since another scan, or an attempt to join, may be on the way. Returns 0 or
// an error.
int start_scan(byte_span ssid)
{
    int result = -1;
    for (std::uint32_t ticks = 0; ticks < scan_limit_ticks && arvo_wifi_is_ready();
         ticks += poll_ticks) {
        result = arvowifi_scan_process(arvo_station(), ssid);
        if (result == 0)
            break;
        tx_thread_sleep(poll_ticks);
    }
    return result;
}

void add_to_list(const arvo_scan_result &network, scan_info &found)
{
    scan_entry &entry = found.entries[found.count++];
    std::memcpy(entry.ssid, network.ssid, network.ssid_len);
    std::ranges::copy(network.bssid, entry.bssid);
    entry.mode = WIFI_INFRASTRUCTURE;
    entry.sec_mode = security_of(network.security);
    entry.signal_dbm = std::clamp<std::int8_t>(network.signal, -100, 0);
    entry.signal_bars = wifi_rssi_to_bars(entry.signal_dbm);
    entry.channel = network.channel;
    entry.wps_flags = static_cast<std::uint8_t>((network.wps ? WIFI_WPS_SUPPORTED : 0) |
                                                (network.wps_button ? WIFI_WPS_BUTTON_PRESSED : 0));
}

int join(const char *ssid, const wifi_credentials &credentials)
{
    return wifi_ConnectAP_vif(arvo_station(), as_byte_span(ssid), key_of(credentials),
                              mode_of(credentials));
}

int create_access_point(const char *ssid, const wifi_credentials &credentials, std::uint8_t channel,
                        bool hidden)
{
    // No network of WPA alone: guests with WPA2 are to come in too.
    arvo_security_mode mode = mode_of(credentials);
    return wifi_StartAP_vif(arvo_access_point(), as_byte_span(ssid), key_of(credentials), channel,
                            mode == ARVO_MODE_WPA ? ARVO_MODE_WPA_AND_WPA2 : mode, hidden);
}

int arvo_wifi_tx_pkt(std::uint8_t vif, std::uint8_t *frame, int length, void *context)
{
    byte_span ethernet{frame, static_cast<std::size_t>(length)};
    arvo_trace_sent(ethernet);
    arvowifi_tx_start(hw_priv.vifs[vif], ethernet);
    wifi_intf_tx_done(frame, length, context);
    return 0;
}

int arvo_wifi_get_mac_vif(std::uint8_t vif, std::uint8_t *six_bytes)
{
    std::ranges::copy(hw_priv.vifs[vif].mac_addr, six_bytes);
    return 0;
}

bool arvo_wifi_get_connect_status_vif(std::uint8_t vif)
{
    return vif == WIFI_INTF_STA ? arvo_station().connected
                                : arvo_access_point().join_status == ARVO_AP_STARTED;
}

int arvo_wifi_get_bssid(std::uint8_t *six_bytes)
{
    if (!arvo_station().connected)
        return -1;
    std::ranges::copy(arvo_station().bss.bssid, six_bytes);
    return 0;
}

int get_signal(std::int32_t *dbm)
{
    *dbm = arvo_link_of(arvo_station_link).signal;
    return arvo_station().connected ? 0 : -1;
}

int get_rate(std::uint32_t *bits_per_second)
{
    *bits_per_second = arvo_link_rate(arvo_station_link);
    return arvo_station().connected ? 0 : -1;
}

int arvowifi_ap_get_sta_list(wifi_uap_station_list *list)
{
    *list = {};
    for (unsigned id = 1; id <= arvo_max_links; ++id) {
        const arvo_link &link = arvo_link_of(id);
        if (!link.in_use)
            continue;
        wifi_uap_station &station = list->stations[list->count++];
        std::ranges::copy(link.mac, station.mac_addr);
        station.power_save = link.is_asleep;
        station.rssi = link.signal;
    }
    return 0;
}

int start_wps(std::uint8_t id, const char *, const char *pin)
{
    arvowifi_vif &vif = hw_priv.vifs[id];
    int result = -1;
    arvowifi_wpa_event_run(vif, ARVO_EVENT_WORK, [&] {
        result = pin ? arvowifi_wps_start_pin(vif, pin) : arvowifi_wps_start_pbc(vif);
    });
    return result;
}

int cancel_wps(std::uint8_t vif)
{
    int result = -1;
    arvowifi_wpa_event_run(hw_priv.vifs[vif], ARVO_EVENT_WORK,
                           [&] { result = arvowifi_wps_cancel(hw_priv.vifs[vif]); });
    return result;
}

int get_version(bool, char *text, std::size_t size)
{
    std::strncpy(text, wsm_firmware_version(), size - 1);
    text[size - 1] = '\0';
    return 0;
}

constexpr wifi_chip chip{
    .apply_station = arvo_wConfigApplyStaSettings,
    .apply_access_point = arvo_wConfigApplyUapSettings,
    .turn_on =
        [](std::uint8_t vif) {
            arvo_wifi_on(vif);
            return 0;
        },
    .turn_off =
        [](std::uint8_t vif) {
            arvo_wifi_off(vif);
            return 0;
        },
    .is_up = [](std::uint8_t vif) { return hw_priv.vifs[vif].is_up(); },
    .join = join,
    .create_access_point = create_access_point,
    .get_mac_addr = arvo_wifi_get_mac_vif,
    .scan = arvo_wifi_scan_network,
    .can_send = [](std::uint8_t vif) { return hw_priv.vifs[vif].net_up; },
    .is_busy = [](std::uint8_t vif) { return arvowifi_tx_is_full(hw_priv.vifs[vif]); },
    .send = arvo_wifi_tx_pkt,
    .is_connected = arvo_wifi_get_connect_status_vif,
    .get_bssid = arvo_wifi_get_bssid,
    .get_signal = get_signal,
    .get_rate = get_rate,
    .get_stations = arvowifi_ap_get_sta_list,
    .start_wps = start_wps,
    .cancel_wps = cancel_wps,
    .get_version = get_version,
};

}  // namespace

bool arvo_wifi_is_ready()
{
    return hw_priv.ready && !hw_priv.stopped;
}

void arvo_wifi_on(std::uint8_t id)
{
    arvowifi_vif &vif = hw_priv.vifs[id];
    arvowifi_wpa_event_run(vif, ARVO_EVENT_INIT, [&vif] {
        if (vif.is_up())
            return;
        WIFI_LOG(LOG_INFO, "arvowifi_start_iftype start %s\n", vif.name());
        if (vif.id == WIFI_INTF_STA)
            arvowifi_start_sta(vif);
        else
            arvowifi_start_ap(vif);
    });
}

void arvo_wifi_off(std::uint8_t id)
{
    arvowifi_vif &vif = hw_priv.vifs[id];
    arvowifi_wpa_event_run(vif, ARVO_EVENT_DEINIT, [&vif] {
        if (vif.is_station())
            arvowifi_stop_sta(vif);
        else if (vif.is_access_point())
            arvowifi_stop_ap(vif);
    });
}

int arvo_wifi_scan_network(const char *ssid, scan_info &found)
{
    arvo_wifi_on(WIFI_INTF_STA);
    if (start_scan(as_byte_span(ssid ? ssid : "")) != 0)
        return -1;
    arvo_wait_for_scan();
    if (!arvo_wifi_is_ready())
        return -1;
    // Lists leave networks with WEP out. They can still be joined by name.
    for (const arvo_scan_result &network : arvo_scan_results()) {
        if (network.security != ARVO_MODE_WEP && found.count < MAX_SSID_NAMES)
            add_to_list(network, found);
    }
    return 0;
}

void arvo_control_attach()
{
    wifi_chip_attach(chip);
}
