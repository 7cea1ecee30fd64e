// card_events.cpp: what the core's events do to the interfaces, and who is told of them. The core
// waits meanwhile, so nothing here may wait for the module.
#include <algorithm>
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/control/w5j2_events.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/guests.h"

namespace {

constexpr std::uint32_t reassociation_delay_ms = 500;

// The texts that the supplicant gets for events, with the event's data behind them.
constexpr struct {
    std::uint32_t event;
    const char *text;
} event_texts[] = {
    {DLAN_EVENT_ADHOC_SENSED, "EVENT=ADHOC_LINK_SENSED"},
    {DLAN_EVENT_ADHOC_LOST, "EVENT=ADHOC_LINK_LOST"},
    {DLAN_EVENT_BEACON_RSSI_LOW, "EVENT=BEACON_RSSI_LOW"},
    {DLAN_EVENT_BEACON_RSSI_HIGH, "EVENT=BEACON_RSSI_HIGH"},
    {DLAN_EVENT_BEACON_SNR_LOW, "EVENT=BEACON_SNR_LOW"},
    {DLAN_EVENT_BEACON_SNR_HIGH, "EVENT=BEACON_SNR_HIGH"},
    {DLAN_EVENT_MAX_FAIL, "EVENT=MAX_FAIL"},
    {DLAN_EVENT_DATA_RSSI_LOW, "EVENT=DATA_RSSI_LOW"},
    {DLAN_EVENT_DATA_RSSI_HIGH, "EVENT=DATA_RSSI_HIGH"},
    {DLAN_EVENT_DATA_SNR_LOW, "EVENT=DATA_SNR_LOW"},
    {DLAN_EVENT_DATA_SNR_HIGH, "EVENT=DATA_SNR_HIGH"},
    {DLAN_EVENT_LINK_QUALITY, "EVENT=LINK_QUALITY"},
    {DLAN_EVENT_PORT_RELEASE, "EVENT=PORT_RELEASE"},
    {DLAN_EVENT_PRE_BEACON_LOST, "EVENT=PRE_BEACON_LOST"},
    {DLAN_EVENT_WMM_CHANGED, "WMM_CONFIG_CHANGE.indication"},
    {DLAN_EVENT_HOST_SLEEP_WAKEUP, "HS_WAKEUP"},
    {DLAN_EVENT_HEART_BEAT, "EVENT=HEART_BEAT"},
    {DLAN_EVENT_WEP_ICV_ERROR, "EVENT=WEP_ICV_ERR"},
    {DLAN_EVENT_CHANNEL_SWITCH, "EVENT=CHANNEL_SWITCH_ANN"},
    {DLAN_EVENT_BANDWIDTH_CHANGED, "EVENT=BW_CHANGED"},
    {DLAN_EVENT_STA_JOINED, "EVENT=STA_CONNECTED"},
    {DLAN_EVENT_STA_LEFT, "EVENT=STA_DISCONNECTED"},
    {DLAN_EVENT_HOST_SLEEP_ON, "HS_ACTIVATED "},
    {DLAN_EVENT_HOST_SLEEP_OFF, "HS_DEACTIVATED "},
    {DLAN_EVENT_OBSS_SCAN, "EVENT=OBSS_SCAN_PARAM"},
};

void send_text(std::uint32_t event, byte_span data)
{
    auto known = std::ranges::find(event_texts, event, [](auto &entry) { return entry.event; });
    if (known == std::end(event_texts))
        return;
    std::string_view text = known->text;
    // A station that joins may have sent more elements than fit behind the text. Then only its
    // address goes on, which comes first.
    if (event == DLAN_EVENT_STA_JOINED && text.size() + 1 + data.size() > dlan_longest_custom_event)
        data = data.first(sizeof(wifi_address));
    wosl_send_custom_event(text, data);
}

// Tells the handlers of ../control/w5j2_events.h, by the number that the event has there.
void forward_number(std::uint32_t event)
{
    wosl_forward_event(dlan_uap_interface(), dlan_bytes_of(event));
}

void note_adhoc_link(dlan_interface &iface, bool is_sensed)
{
    iface.adhoc_sensed = is_sensed;
    // Alone in its network, the station still counts as connected: only the link is down.
    wifi_sta_set(WLAN_ADHOC);
    wifi_intf_sta_set_link_status(is_sensed ? WIFI_INTF_LINK_EVENT_UP : WIFI_INTF_LINK_EVENT_DOWN);
    if (!is_sensed)
        WlanStartAdHocRejoinTimer();
}

void lose_link(dlan_interface &iface)
{
    dbg_printf("mosl_recv_event: link down?\n");
    if (wifi_intf_is_station_in_wps()) {
        dbg_printf("WPS is still running, don't disconn.\n");
        return;
    }
    iface.media_connected = false;
    if (wifi_intf_get_user_wifi_off())
        wifi_intf_set_user_wifi_off(false);
    else
        wifi_sta_set(WLAN_ASSOCIATING);
    dbg_printf("%s: Set LINK_EVENT_DOWN\n", __func__);
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
    wosl_send_bssid_event({});
    iface.signal_level = iface.noise_level = 0;
    if (iface.reassoc_enabled) {
        iface.reassoc_required = true;
        wosl_start_reassociation(reassociation_delay_ms);
    } else {
        iface.fixed_rate = dlan_interface::automatic_rate;
    }
}

void connect(dlan_interface &iface, byte_span bssid)
{
    wifi_address address{};
    if (bssid.size() == address.size()) {
        std::ranges::copy(bssid, address.begin());
        wosl_send_bssid_event(address);
    }
    iface.media_connected = true;
    WIFI_LOG(LOG_DEBUG, "mosl_recv_event: link up?\n");
}

// The event brings the address that the module has given to the network.
void start_bss(dlan_interface &iface, byte_span data)
{
    constexpr std::size_t address_at = 6;
    iface.bss_started = true;
    if (data.size() >= address_at + iface.mac_addr.size())
        std::copy_n(data.begin() + address_at, iface.mac_addr.size(), iface.mac_addr.begin());
    wosl_forward_event(iface, data);
}

// the event (4) | a header with four addresses (30) | body
void take_management_frame(dlan_interface &iface, byte_span data)
{
    constexpr std::size_t header_at = 4, transmitter_at = header_at + 10, body_at = header_at + 30;
    if (data.size() < body_at || data[header_at] != WIFI_PROBE_REQUEST)
        return wosl_forward_event(iface, data);
    wifi_address device;
    std::ranges::copy(data.subspan(transmitter_at, device.size()), device.begin());
    wps_note_probe_request(device, data.subspan(body_at));
}

}  // namespace

void wlan_raise_os_event(dlan_priv_rec &priv, std::uint32_t event, byte_span data)
{
    mosl_recv_event(priv, event, data);
}

void mosl_recv_event(dlan_priv_rec &priv, std::uint32_t event, byte_span data)
{
    dlan_interface &iface = dlan_interface_of(priv.if_index);
    switch (event) {
    case DLAN_EVENT_ADHOC_SENSED:
    case DLAN_EVENT_ADHOC_LOST:
        note_adhoc_link(iface, event == DLAN_EVENT_ADHOC_SENSED);
        break;
    case DLAN_EVENT_LINK_LOST:
        return lose_link(iface);
    case DLAN_EVENT_PAIRWISE_MIC_FAILURE:
    case DLAN_EVENT_GROUP_MIC_FAILURE:
        return wosl_send_mic_failure_event(event == DLAN_EVENT_PAIRWISE_MIC_FAILURE);
    case DLAN_EVENT_HOST_SLEEP_WAKEUP:
        wosl_hs_cancel(iface);
        forward_number(dlanevent_woken);
        break;
    case DLAN_EVENT_UAP_STARTED:
        return start_bss(iface, data);
    case DLAN_EVENT_UAP_ACTIVE:
    case DLAN_EVENT_UAP_IDLE:
        iface.media_connected = event == DLAN_EVENT_UAP_ACTIVE;
        return wosl_forward_event(iface, data);
    case DLAN_EVENT_CONNECTED:
        return connect(iface, data);
    case DLAN_EVENT_DEFERRED_WORK:
        return dlan_wake_main_loop();
    case DLAN_EVENT_HOST_SLEEP_ON:
        forward_number(dlanevent_host_sleep_on);
        wosl_note_host_sleep(true);
        break;
    case DLAN_EVENT_HOST_SLEEP_OFF:
        forward_number(dlanevent_host_sleep_off);
        wosl_note_host_sleep(false);
        break;
    case DLAN_EVENT_MGMT_FRAME:
        return take_management_frame(iface, data);
    case DLAN_EVENT_FORWARD:
        return wosl_forward_event(iface, data);
    case DLAN_EVENT_SCAN_REPORT:
        wosl_end_scan();
        if (std::exchange(iface.wext_scan_pending, false))
            wosl_send_scan_event();
        return;
    case DLAN_EVENT_COMMAND_TIMEOUT:
        // Nothing else brings back a module that hangs.
        return wConfigHwSettingChanged();
    case DLAN_EVENT_TEXT:
        return wosl_send_custom_event(as_text(data));
    default:
        break;
    }
    // What hasn't returned above may have a text.
    send_text(event, data);
}
