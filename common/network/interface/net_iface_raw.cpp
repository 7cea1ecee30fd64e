// net_iface_raw.cpp: raw frames on the main interface, and the ARP request that checks an address.
#include "common/network/interface/net_iface_raw.h"

#include <bit>

#include "common/base/bytes/byte_writer.h"
#include "common/network/interface/ipv4_config.h"
#include "common/network/link/ethernet/net_eth.h"
#include "common/network/raw_socket/raw_socket.h"
#include "common/network/wifi/frames/ethernet.h"
#include "common/network/wifi/wifi_intf.h"

namespace {

constexpr std::uint32_t answer_ticks = 25;

struct {
    int registration = -1;
    tx_mutex check_lock;  // one address is checked at a time
} raw;

bool main_link_is_ethernet()
{
    unsigned link_index;
    char link_name[net_link_name_size];
    net_iface_get_link_index(net_iface_main_index(), &link_index);
    net_link_get_name(link_index, link_name, sizeof link_name);
    return std::string_view{link_name} == net_link_name_ethernet;
}

// The handshakes of Wi-Fi's station stay on Wi-Fi, also while the cable carries the interface.
bool is_for_cable(byte_span frame)
{
    byte_reader in{frame};
    return eth_read_type(in) != wifi_eapol_type && main_link_is_ethernet();
}

int net_iface_raw_send(int registration, mem_owner<std::uint8_t> frame, int length)
{
    if (!frame || length <= 0)
        return NET_IFACE_FAIL;
    NET_LOG(LOG_DEBUG, "%s ===>\n", __func__);
    bool is_wired = is_for_cable({frame.get(), static_cast<std::size_t>(length)});
    NET_LOG(LOG_DEBUG, is_wired ? "%s ===>etherent\n" : "%s ===>wireless\n", __func__);
    int result = is_wired ? net_eth_send_raw(std::move(frame), length)
                          : wifi_intf_sendRaw(registration, std::move(frame), length);
    NET_LOG(LOG_DEBUG, "%s <===\n", __func__);
    return result < 0 ? NET_IFACE_FAIL : NET_IFACE_OK;
}

// A whole frame with the request, as RFC 826 has it.
std::array<std::uint8_t, ETH_MIN_FRAME_SIZE> arp_request(const net_mac_address &sender_mac,
                                                         std::uint32_t sender, std::uint32_t target)
{
    constexpr std::uint16_t hardware_ethernet = 1, operation_request = 1;
    std::array<std::uint8_t, ETH_MIN_FRAME_SIZE> frame = {};
    byte_writer out{frame};
    out.bytes(ETH_BROADCAST);
    out.bytes(sender_mac);
    out.be16(ETH_TYPE_ARP);
    out.be16(hardware_ethernet);
    out.be16(ETH_TYPE_IPV4);
    out.u8(ETH_ADDRESS_SIZE);
    out.u8(sizeof target);
    out.be16(operation_request);
    out.bytes(sender_mac);
    out.bytes(std::bit_cast<std::array<std::uint8_t, 4>>(sender));
    out.fill(ETH_ADDRESS_SIZE);
    out.bytes(std::bit_cast<std::array<std::uint8_t, 4>>(target));
    return frame;
}

// The sender's address is the one that the stack has now, so that it takes the reply.
bool send_arp_request(const net_iface_ctxt &iface, std::uint32_t target)
{
    net_mac_address mac;
    unsigned link_index = net_link_get_active_link(iface.link_handle);
    if (net_link_get_phys_addr(link_index, mac.data(), mac.size()) != 0)
        return false;
    NET_LOG(LOG_DEBUG, ">> MAC: %2x:%2x:%2x:%2x:%2x:%2x\n", mac[0], mac[1], mac[2], mac[3], mac[4],
            mac[5]);
    std::uint32_t own = 0;
    tfGetIpAddress(iface.treck_interface, &own);

    int socket = raw_socket_open(ETH_TYPE_ARP);
    int result = raw_socket_send(socket, arp_request(mac, own, target));
    raw_socket_close(socket);
    if (result < 0)
        NET_LOG(LOG_ERR, "ERROR CODE: %d\n", result);
    return result >= 0;
}

}  // namespace

void net_iface_raw_init()
{
    raw_socket_init();
    raw.registration = raw_socket_register_protocol("dlan0", net_iface_raw_send);
    tx_mutex_create(raw.check_lock, "netArpCheck", true);
}

int net_iface_raw_registration()
{
    return raw.registration;
}

// Without an address of its own, the stack keeps no answer in its ARP cache. So the check watches
// for the answer itself.
net_iface_arp_result net_iface_arp_check_addr(unsigned index, std::uint32_t ipv4_addr)
{
    net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface)
        return NET_IFACE_ARP_NOT_ASKED;
    mutex_guard guard{raw.check_lock};
    tfDelArpEntryByIpAddr(ipv4_addr);
    ipv4_begin_address_check(*iface, ipv4_addr);
    bool is_asked = send_arp_request(*iface, ipv4_addr);
    if (is_asked)
        tx_thread_sleep(answer_ticks);
    bool is_answered = ipv4_end_address_check(*iface, ipv4_addr);
    if (!is_asked)
        return NET_IFACE_ARP_NOT_ASKED;
    NET_LOG(LOG_NOTICE, is_answered ? "Arp reply received for this address\r\n"
                                    : "No arp reply received for this address\r\n");
    return is_answered ? NET_IFACE_ARP_IN_USE : NET_IFACE_ARP_FREE;
}
