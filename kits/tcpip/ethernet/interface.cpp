// interface.cpp: Ethernet interfaces: how lwIP reaches their ports, and the calls of interface.h.
#include "kits/tcpip/interface.h"

#include "kits/tcpip/stack/interfaces.h"
#include "kits/tcpip/stack/stack.h"

using tcpip::interface_of;

namespace {

constexpr u16_t ethernet_mtu = 1500;
constexpr tm_mac_addr all_ipv6_nodes = {0x33, 0x33, 0, 0, 0, 1};

// Copies the whole pbuf chain into one frame, since lwIP may reuse the packet after the return.
// ERR_OK only means handed over: port.send() may still discard the frame, and counts it then.
err_t output_frame(netif *lwip, pbuf *packet)
{
    tcpip::frame outgoing(packet->tot_len);
    pbuf_copy_partial(packet, outgoing.data(), packet->tot_len, 0);
    interface_of(lwip).port.send(std::move(outgoing));
    return ERR_OK;
}

err_t output_ipv4(netif *lwip, pbuf *packet, const ip4_addr_t *to)
{
    // The own address as gateway puts every host on the link: see tfAddDefaultGateway().
    bool all_on_link = ip_addr_cmp(&lwip->gw, &lwip->ip_addr);
    if (all_on_link && !ip4_addr_ismulticast(to) && !ip4_addr_isbroadcast(to, lwip))
        return etharp_query(lwip, to, packet);
    return etharp_output(lwip, packet, to);
}

// While IPv6 is closed, lwIP gets a routing error and nothing leaves the interface.
err_t output_ipv6(netif *lwip, pbuf *packet, const ip6_addr_t *to)
{
    return interface_of(lwip).ipv6.is_open() ? ethip6_output(lwip, packet, to) : err_t{ERR_RTE};
}

err_t filter_multicast(netif *lwip, const tm_mac_addr &address, netif_mac_filter_action action)
{
    if (action == NETIF_ADD_MAC_FILTER)
        interface_of(lwip).port.join_multicast(address);
    else
        interface_of(lwip).port.leave_multicast(address);
    return ERR_OK;
}

err_t filter_ipv4_group(netif *lwip, const ip4_addr_t *group, netif_mac_filter_action action)
{
    auto low = std::bit_cast<std::array<std::uint8_t, 4>>(group->addr & tm_ipv4(0, 127, 255, 255));
    return filter_multicast(lwip, {0x01, 0x00, 0x5E, low[1], low[2], low[3]}, action);
}

err_t filter_ipv6_group(netif *lwip, const ip6_addr_t *group, netif_mac_filter_action action)
{
    // Takes the last four bytes of the group, so ff02::1:ff33:4455 gives 33:33:FF:33:44:55.
    auto low = std::bit_cast<std::array<std::uint8_t, 4>>(group->addr[3]);
    return filter_multicast(lwip, {0x33, 0x33, low[0], low[1], low[2], low[3]}, action);
}

// Handed to add_interface() and run before tfAddInterface() has stored the driver, so nothing here
// may call it. Joining a group only edits the port's list.
err_t set_up_ethernet(netif *lwip)
{
    lwip->linkoutput = output_frame;
    lwip->output = output_ipv4;
    lwip->output_ip6 = output_ipv6;
    lwip->igmp_mac_filter = filter_ipv4_group;
    lwip->mld_mac_filter = filter_ipv6_group;
    lwip->mtu = lwip->mtu6 = ethernet_mtu;
    lwip->hwaddr_len = ETH_HWADDR_LEN;
    lwip->flags = NETIF_FLAG_LINK_UP | NETIF_FLAG_BROADCAST | NETIF_FLAG_ETHARP |
                  NETIF_FLAG_ETHERNET | NETIF_FLAG_IGMP | NETIF_FLAG_MLD6;
    // lwIP takes the all-nodes group as joined and doesn't announce it to the filter, yet router
    // advertisements arrive there.
    interface_of(lwip).port.join_multicast(all_ipv6_nodes);
    return ERR_OK;
}

bool has_driver(const tm_interface *interface)
{
    return interface && interface->port.driver.open;
}

}  // namespace

// Names are unique: a second call with the same name gives null and TM_EALREADY, not the existing
// interface. `error` may be null.
tm_interface *tfAddInterface(const char *name, const tm_driver &driver, int *error)
{
    int result = !tcpip::is_started()         ? TM_ENETDOWN
                 : tcpip_find_interface(name) ? TM_EALREADY
                                              : TM_ENOERROR;
    if (error)
        *error = result;
    if (result != TM_ENOERROR)
        return nullptr;
    tm_interface &added = tcpip::add_interface(name, set_up_ethernet);
    added.port.driver = driver;
    return &added;
}

int tfOpenInterface(tm_interface *interface)
{
    tcpip::settle_on_return settle;
    return has_driver(interface) ? interface->port.open() : TM_EINVAL;
}

int tcpip_close_interface(tm_interface *interface)
{
    if (!has_driver(interface))
        return TM_EINVAL;
    tcpip::settle_on_return settle;
    // The protocols end while the port is still up, so that port.close() can send the frames they
    // leave behind.
    interface->dhcp.stop();
    interface->conflicts.stop();
    interface->dhcp6.abandon();
    interface->ipv6.close();
    tfUnConfigInterface(interface);
    interface->port.close();
    return TM_ENOERROR;
}

int tfIoctlInterface(tm_interface *interface, int request, void *option, int length)
{
    if (!has_driver(interface) || !tcpip_interface_is_open(interface))
        return TM_ENETDOWN;
    tcpip::settle_on_return settle;
    return interface->port.driver.ioctl(interface, request, option, length) == 0 ? TM_ENOERROR
                                                                                 : TM_EINVAL;
}

// The receive thread alternates between this and tfRecvInterface(), which takes at most one frame
// a call.
void tfWaitReceiveInterface(tm_interface *interface)
{
    interface->port.wait_for_work();
}

void tfRecvInterface(tm_interface *interface)
{
    interface->port.do_work();
}

void tcpip_notify_recv_isr(tm_interface *interface, int frames)
{
    if (interface)
        interface->port.frames_arrived(frames);
}

// Only wakes the receive thread to send more. Buffers are given back by tcpip_send_complete(),
// which the driver must call once for each frame.
void tcpip_notify_sent_isr(tm_interface *interface)
{
    if (interface)
        interface->port.frames_were_sent();
}

void tcpip_send_complete(tm_interface *interface)
{
    if (interface)
        interface->port.send_complete();
}
