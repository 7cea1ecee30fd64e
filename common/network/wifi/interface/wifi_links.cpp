// wifi_links.cpp: the links "WLAN" and "uap", as the link layer drives them.
#include <algorithm>

#include "common/base/bytes/byte_reader.h"
#include "common/base/debug/assert.h"
#include "common/devices/ethernet/eth_frame.h"
#include "common/network/dhcp_server/dhcp_server.h"
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/interface/net_iface_vars.h"
#include "common/network/link/net_link_driver.h"
#include "common/network/link/portal/netlink_portal.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/interface/wifi_intf_parts.h"
#include "common/network/wifi/interface/wifi_link_stats.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr int shortest_ip_frame = 46;  // ARP frames count when they are padded
constexpr int max_multicast = 32;

// What the link layer registered for one interface. Until then `notify` is null and events are
// dropped.
struct wifi_link {
    net_link_event_func notify = nullptr;
    void *user_data = nullptr;

    void report(net_link_event_t event) const
    {
        if (notify)
            notify(event, user_data);
    }
};

wifi_link links[2];  // by vif

struct {
    bool enabled = false;          // the link layer wants it
    bool ip_traffic_seen = false;  // since the last connection
    net_wlan_stats_t stats{};
} station;

// An ARP frame is 14 + 28 = 42 bytes without padding and fails the length check; padded to 60 it
// passes.
bool net_wlan_is_ip_traffic(const std::uint8_t *frame, int length)
{
    byte_reader header{{frame, static_cast<std::size_t>(length)}};
    std::uint16_t type = eth_read_type(header);
    return length >= shortest_ip_frame &&
           (type == ETH_TYPE_IPV4 || type == ETH_TYPE_ARP || type == ETH_TYPE_IPV6);
}

// --- the operations, which differ by the interface

template <std::uint8_t vif>
int open_link(tm_interface *interface)
{
    if (vif == WIFI_INTF_STA)
        station.ip_traffic_seen = false;
    if (vif == WIFI_INTF_UAP)
        DHCPD_Server_Start();
    wifi_intf_open(vif, interface);
    return 0;
}

template <std::uint8_t vif>
int close_link(tm_interface *)
{
    if (vif == WIFI_INTF_UAP)
        dhcpd_server_stop();
    wifi_intf_close(vif);
    return 0;
}

// Frames come whole: `last` is always 1.
template <std::uint8_t vif>
int send(tm_interface *, std::uint8_t *frame, int length, int last)
{
    int result = last == 1 ? wifi_intf_send(vif, frame, length) : -1;
    // Counts frames that the queue took, including those that the module refuses later.
    if (vif == WIFI_INTF_STA && result == 0)
        ++station.stats.sent_frames;
    return result;
}

// `*buffer` stays null until the frame is accepted, so after -1 the caller owns nothing, even
// though `*frame` may have been set.
template <std::uint8_t vif>
int receive(tm_interface *interface, std::uint8_t **frame, int *length, tm_driver_buffer **buffer,
            std::uint16_t *)
{
    void *context = nullptr;
    *buffer = nullptr;
    if (wifi_intf_recv(vif, frame, length, &context) != 0)
        return -1;
    // A guest's frame that the portal check turns down ends here: its buffer goes back at once,
    // and the stack sees the same -1 as for an empty queue.
    if (vif == WIFI_INTF_UAP &&
        !netlink_portal_check_frame(tcpip_interface_index(interface),
                                    {*frame, static_cast<std::size_t>(*length)})) {
        wifi_intf_free_rx_buffer(context);
        return -1;
    }
    if (vif == WIFI_INTF_STA) {
        ++station.stats.received_frames;
        // The first IP frame of a connection stops the WEP key check and normally marks the
        // station as connected. The flag keeps this to one call until a down event or a new
        // opening clears it.
        if (!station.ip_traffic_seen && net_wlan_is_ip_traffic(*frame, *length)) {
            station.ip_traffic_seen = true;
            wifi_intf_ip_traffic_detected();
        }
    }
    *buffer = static_cast<tm_driver_buffer *>(context);
    return 0;
}

template <std::uint8_t vif>
int control(tm_interface *, int request, void *option, int length)
{
    // The two requests are bits. When both are set, enabling wins; with neither, the station stays
    // as it is.
    if (vif == WIFI_INTF_STA && request & (NET_LINK_IOCTL_ENABLE | NET_LINK_IOCTL_DISABLE)) {
        station.enabled = (request & NET_LINK_IOCTL_ENABLE) != 0;
        wifi_sta_set_disable_by_wired_link(!station.enabled);
    }
    // The module gets at most 32: a length of 40 is cut to that.
    if (request & NET_LINK_IOCTL_MCAST_LIST)
        wifi_chip_call(&wifi_chip::set_multicast, vif, static_cast<const std::uint8_t *>(option),
                       static_cast<unsigned>(std::min(length, max_multicast)));
    return 0;
}

template <std::uint8_t vif>
int get_phys_addr(tm_interface *, std::uint8_t *six_bytes)
{
    std::ranges::copy(wifi_intf_get_info(vif).mac_addr, six_bytes);
    return 0;
}

template <std::uint8_t vif>
void register_events(net_link_event_func notify_func, void *user_data)
{
    DBG_ASSERT(notify_func);
    links[vif] = {notify_func, user_data};
}

// One set of functions for each interface. register_events() gets no argument that names the
// interface, so `vif` is fixed when the template is instantiated.
template <std::uint8_t vif>
constexpr net_link_api_funcs_t operations = {
    {open_link<vif>, close_link<vif>, send<vif>, receive<vif>, control<vif>, get_phys_addr<vif>},
    register_events<vif>};

// The printer's address in its own network is that of the DHCP server.
void net_wlan_uap_dhcpd_changed()
{
    unsigned index = net_iface_enum_to_index(net_iface_access_point_slot);
    dhcpd_info_t network = dhcpd_var_get();
    std::uint32_t address = 0, mask = 0, gateway = 0;
    net_iface_get_var_ipv4_addr(index, &address);
    net_iface_get_var_ipv4_subnet_mask(index, &mask);
    net_iface_get_var_ipv4_gateway(index, &gateway);
    // Equal addresses end it here, so a change of other DHCP settings doesn't reset the link. With
    // index 0 nothing is written either.
    if (index == 0 || (address == network.serverAddress && mask == network.subnetMask &&
                       gateway == network.gateway))
        return;
    net_iface_set_var_ipv4_addr(index, network.serverAddress);
    net_iface_set_var_ipv4_subnet_mask(index, network.subnetMask);
    net_iface_set_var_ipv4_gateway(index, network.gateway);
    // Comes last, so that whoever handles the reset can read the new addresses.
    wifi_intf_uap_addresses_changed();
}

}  // namespace

// Starts the shared Wi-Fi layer too, with its queues and events. net_wlan_uap_link_init() doesn't
// do that: it adds just the DHCP server.
int net_wlan_sta_link_init(net_link_api_funcs_t *api_funcs)
{
    DBG_ASSERT(api_funcs);
    *api_funcs = operations<WIFI_INTF_STA>;
    wifi_intf_init();
    return 0;
}

int net_wlan_uap_link_init(net_link_api_funcs_t *api_funcs)
{
    DBG_ASSERT(api_funcs);
    *api_funcs = operations<WIFI_INTF_UAP>;
    DHCPD_Server_Init();
    dhcpd_var_register_change_callback(net_wlan_uap_dhcpd_changed);
    return 0;
}

bool wifi_intf_link_is_enabled()
{
    return station.enabled;
}

const net_wlan_stats_t &net_wlan_get_stats()
{
    return station.stats;
}

// --- events of the module

void wifi_intf_sta_set_link_status(wifi_intf_link_event_t event)
{
    WIFI_LOG(LOG_INFO, "%s: evnt = %d\n", __func__, event);
    // A link that may not be used is treated as lost, not ignored: the DOWN branch clears the
    // state, tells the link layer, and counts a loss if the link was up.
    if (event == WIFI_INTF_LINK_EVENT_UP && (!station.enabled || wifi_intf_is_station_in_wps())) {
        WIFI_LOG(LOG_INFO, "%s: Change LINK_UP to LINK_DOWN due to %s.\n", __func__,
                 station.enabled ? "wps is running" : "WLAN driver disable");
        event = WIFI_INTF_LINK_EVENT_DOWN;
    }
    bool was_up = station.stats.is_up;
    switch (event) {
    // `is_up` stays set here, so a DOWN that follows still counts as a loss.
    case WIFI_INTF_LINK_EVENT_DOWN_PENDING:
        station.ip_traffic_seen = false;
        links[WIFI_INTF_STA].report(NET_LINK_EVENT_DOWN_PENDING);
        break;
    case WIFI_INTF_LINK_EVENT_UP:
        station.stats.is_up = true;
        // If IP traffic was seen before this event, the key has proved right and needs no check.
        if (!station.ip_traffic_seen)
            wifi_sta_badwepkey_start();
        links[WIFI_INTF_STA].report(NET_LINK_EVENT_UP);
        break;
    case WIFI_INTF_LINK_EVENT_RESET:
        // Without a link that was up there is nothing to reset, so the link layer hears DOWN.
        // Neither case changes the statistics.
        links[WIFI_INTF_STA].report(was_up ? NET_LINK_EVENT_RESET : NET_LINK_EVENT_DOWN);
        break;
    case WIFI_INTF_LINK_EVENT_DOWN:
        // UP, DOWN, DOWN gives one loss, as the second DOWN finds `is_up` false.
        if (was_up)
            ++station.stats.down_count;
        station.stats.is_up = station.ip_traffic_seen = false;
        wifi_sta_badwepkey_stop();
        links[WIFI_INTF_STA].report(NET_LINK_EVENT_DOWN);
        break;
    }
}

void wifi_intf_uap_set_link_status(bool up)
{
    links[WIFI_INTF_UAP].report(up ? NET_LINK_EVENT_UP : NET_LINK_EVENT_DOWN);
}

void wifi_intf_uap_addresses_changed()
{
    links[WIFI_INTF_UAP].report(NET_LINK_EVENT_RESET);
}
