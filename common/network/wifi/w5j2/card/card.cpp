// card.cpp: the module comes and goes.
#include "common/network/wifi/w5j2/card/card.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "common/base/debug/dbg.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/interface/wifi_driver.h"
#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/card/wosl_card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/firmware/w5j2_firmware_image.h"
#include "common/network/wifi/w5j2/station/station.h"
#include "common/network/wifi/w5j2/supplicant/supplicant.h"
#include "common/network/wifi/w5j2/wps/w5j2_wps.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t start_ticks = 30 * TX_TICKS_PER_SECOND;

struct {
    dlan_interface interfaces[dlan_interfaces]{{.name = station_interface, .if_index = 0},
                                               {.name = uap_interface, .if_index = 1}};
    bool is_created = false;
    bool is_attached = false;  // the Wi-Fi layer uses it
    tx_event_flags started;
    int start_status = 0;
} card;

void create_card()
{
    if (card.is_created)
        return;
    card.is_created = true;
    tx_event_flags_create(card.started, "init_wait_q");
    wosl_create_requests();
    wosl_create_reassociation();
}

void forget_connection(dlan_interface &iface)
{
    iface = {.name = iface.name,
             .if_index = iface.if_index,
             .is_promiscuous = iface.is_promiscuous,
             .wants_all_multicast = iface.wants_all_multicast,
             .multicast = std::move(iface.multicast),
             .stats = iface.stats};
}

// Returns 0 when the module is up, or -1.
int wosl_init_fw()
{
    std::uint32_t flags;
    tx_event_flags_set(card.started, 0, TX_AND);  // forgets an earlier start
    if (dlan_load_chip_firmware(w5j2_firmware_image()) != 0)
        return -1;
    wlan_usb_rx_init();
    if (dlan_start_chip_firmware() != 0)
        return -1;
    if (tx_event_flags_get(card.started, 1, TX_OR_CLEAR, &flags, start_ticks) != TX_SUCCESS)
        return -1;
    return card.start_status;
}

// --- what the control layer asks of the driver

void get_station(w5j2_station &state)
{
    const dlan_priv_rec &priv = dlan_station();
    std::ranges::copy(priv.mac_addr, state.mac_addr);
    std::ranges::copy(priv.joined_bss.bssid, state.bssid);
    state.link_up = priv.link_up;
    state.is_ad_hoc = priv.net_mode == WLAN_IBSS;
    state.ibss_peer_seen = priv.ibss_peer_seen;
}

// The module passes on what its access point's stations send to groups anyway.
int set_multicast(std::uint8_t vif, const std::uint8_t *addresses, unsigned count)
{
    if (vif != WIFI_INTF_STA)
        return 0;
    dlan_interface &station = dlan_station_interface();
    station.wants_all_multicast = false;
    station.multicast.resize(count);
    for (wifi_address &address : station.multicast) {
        std::copy_n(addresses, address.size(), address.begin());
        addresses += address.size();
    }
    wosl_req_multicast_list(station);
    return 0;
}

int send_to_interface(std::uint32_t number, wireless_request &request,
                      int (*send)(dlan_interface &, std::uint32_t, wireless_request &))
{
    dlan_interface *iface = dlan_find_interface(request.name);
    return iface && !dlan_adapter.removed ? send(*iface, number, request) : -ENODEV;
}

constexpr w5j2_driver driver{
    .request =
        [](std::uint32_t number, wireless_request &request) {
            return send_to_interface(number, request, wosl_wireless_request);
        },
    .command =
        [](std::uint32_t number, wireless_request &request) {
            return send_to_interface(number, request, wosl_private_request);
        },
    .get_station = get_station,
    .get_mac_addr =
        [](std::uint8_t vif, std::uint8_t *six_bytes) {
            std::ranges::copy(dlan_interface_of(vif).mac_addr, six_bytes);
        },
    .switch_off_802_11d =
        [] { wosl_set_value(dlan_station_interface(), WLAN_REQ_DOMAIN_ENABLED, 0); },
    .configure_supplicant = SupConfig,
    .set_wpa_ie = [](byte_span element) { return wlan_store_wpa_elem(dlan_station(), element); },
    .set_wpa_enabled =
        [](bool enabled) {
            wosl_set_value(dlan_station_interface(), WLAN_REQ_WPA_ENABLED, enabled);
        },
    .set_wps_session = [](bool on) { dlan_station().wps_active = on; },
    .set_assoc_element =
        [](byte_span element) { return wlan_set_assoc_elem(dlan_station(), element); },
    .run_wps = wps_main,
    .configure_access_point = bss_configure,
    .switch_access_point = [](bool on) { return send_bss_ctl_ioctl(on ? UAP_START : UAP_STOP); },
    .send = wosl_hard_start_xmit,
    .has_queued_frames =
        [](std::uint8_t vif) {
            return vif < dlan_interfaces && wlan_has_queued_frames(dlan_adapter.ifaces[vif]);
        },
    .set_multicast = set_multicast,
    .run_main_loop = [] { dlan_run_main_loop(); },
};

}  // namespace

// --- the module

int wosl_add_card(wlan_card_type card_type)
{
    WIFI_LOG(LOG_DEBUG, "wosl_add_card!\n");
    create_card();
    wosl_forget_sleep();  // the last module may have gone while it slept
    std::ranges::for_each(card.interfaces, forget_connection);
    if (card_type != WLAN_CARD_W5J2) {
        WIFI_LOG(LOG_DEBUG, "Unknown or Unsupported USB WLAN Device\n");
        dbg_printf("\nwosl_add_card failed!\n\n");
        return -1;
    }
    dlan_attach_adapter();
    bool is_up =
        wosl_init_fw() == 0 && std::ranges::all_of(card.interfaces, [](dlan_interface &iface) {
            return wosl_reset_priv_state(iface) == 0;
        });
    if (!is_up) {
        dlan_stop_adapter();
        dbg_printf("\nwosl_add_card failed!\n\n");
        return -1;
    }
    WIFI_LOG(LOG_INFO, "wosl_init_fw done\n");
    card.is_attached = true;
    wosl_req_multicast_list(dlan_station_interface());
    w5j2_control_start(driver);
    return 0;
}

// The control layer's calls end first, since their requests fail from here on.
void wosl_remove_card()
{
    WIFI_LOG(LOG_DEBUG, "wosl_remove_card:\n");
    wosl_card_lost();
    wosl_stop_reassociation();
    if (std::exchange(card.is_attached, false)) {
        w5j2_control_stop();
        wifi_sta_set(WLAN_INACTIVE);
        wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_DOWN);
        wosl_send_bssid_event({});
    }
    dlan_stop_adapter();
    wosl_end_scan();
    std::ranges::for_each(card.interfaces, forget_connection);
}

void wosl_card_lost()
{
    dlan_adapter.removed = true;
    wlan_cancel_all_commands();
    wosl_end_scan();
    if (dlan_adapter.hw_status == DLAN_INITIALISING)
        wlan_fail_start();
}

void wosl_init_done(int status)
{
    card.start_status = status;
    tx_event_flags_set(card.started, 1, TX_OR);
}

int wosl_suspend_card()
{
    return wlan_usb_suspend(nullptr);
}

// --- its interfaces

dlan_interface &dlan_station_interface()
{
    return card.interfaces[0];
}

dlan_interface &dlan_uap_interface()
{
    return card.interfaces[1];
}

dlan_interface &dlan_interface_of(std::uint8_t if_index)
{
    return if_index == 0 ? dlan_station_interface() : dlan_uap_interface();
}

dlan_interface *dlan_find_interface(std::string_view name)
{
    auto found = std::ranges::find(card.interfaces, name, &dlan_interface::name);
    return found == std::end(card.interfaces) ? nullptr : found;
}

int wosl_reset_priv_state(dlan_interface &iface)
{
    forget_connection(iface);
    return wosl_req_fw_info(iface);
}

int wosl_reset_connections(dlan_interface &wanted, bool all)
{
    int result = 0;
    dlan_connection_info info{};
    wosl_req_bss_info(wanted, info);
    wosl_end_scan();
    if (info.host_sleep_configured)
        wosl_hs_cancel(wanted);
    for (dlan_interface &iface : card.interfaces) {
        if (!all && &iface != &wanted)
            continue;
        if (iface.media_connected || !iface.is_station())
            wosl_req_disconnect(iface);
        iface.media_connected = false;
        wosl_set_reassociation(iface, false);
        if (!iface.heartbeat_flags[0] && !iface.heartbeat_flags[1])
            continue;
        if (wosl_set_value(iface, WLAN_REQ_IDLE_TIMERS, 0) == 0)
            std::ranges::fill(iface.heartbeat_flags, 0);
        else
            result = -EFAULT;
    }
    return result;
}

std::string wosl_fw_version_text()
{
    std::uint32_t version = dlan_adapter.fw_release;
    char text[127];
    dbg_snprintf(text, sizeof text, "DADA5R2-%u.%u.%u.p%u-221.p11-", version >> 16 & 0xFF,
                 version >> 8 & 0xFF, version & 0xFF, version >> 24);
    return text;
}
