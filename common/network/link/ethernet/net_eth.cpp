// net_eth.cpp: frames in both directions, and the thread that watches the link.
#include <algorithm>
#include <cstring>
#include <utility>

#include "common/base/threads/threads.h"
#include "common/network/interface/net_iface_raw.h"
#include "common/network/link/ethernet/net_eth_parts.h"
#include "common/network/raw_socket/raw_socket.h"
#include "common/network/threads/net_mailbox.h"
#include "common/network/threads/net_thread.h"
#include "common/system/platform/platform.h"

namespace {

constexpr int rx_buffer_size = 1520;  // for the longest frame with its CRC
constexpr std::uint32_t rx_budget_bytes = 40 * rx_buffer_size;
constexpr unsigned tx_descriptors = 40;

// What the MAC checks of a received frame, and what has been checked of one that is delivered. What
// each bit means isn't known, and the stack checks everything itself.
constexpr std::uint16_t offload_capabilities = 0x1E;
constexpr std::uint16_t offload_checked = 0x1C;

// The first context of each buffer that the MAC's driver holds.
enum buffer_kind : std::uint16_t {
    stack_rx_buffer = 1,  // the second context is its tm_driver_buffer
    stack_tx_frame,
    raw_tx_frame,  // from the heap
};

enum net_eth_msg : std::uint8_t { link_may_have_changed, NET_ETH_NUM_MSGS };

struct {
    bool inited = false;
    tx_mutex lock;                            // not for receiving, which only one thread does
    tm_interface *treck_interface = nullptr;  // the stack's, while the link is open
    unsigned tx_frames_complete_pending = 0;  // the interrupt adds to it
    eth_mac_rx_stats rx_stats = {};
    eth_mac_tx_stats tx_stats = {};

    net_link_event_func link_event_notify_func = nullptr;
    void *notify_data = nullptr;
    eth_link_option link = ETH_LINK_DOWN;
    net_mailbox<net_eth_msg, NET_ETH_NUM_MSGS> mailbox;
    tx_thread thread;
} g_net_eth;

// --- what the MAC's driver calls

eth_mac_buffer get_user_buf()
{
    tm_driver_buffer *handle = nullptr;
    std::uint8_t *data = tcpip_get_driver_buffer(&handle, rx_buffer_size);
    return {data, rx_buffer_size, stack_rx_buffer, handle};
}

void free_user_buf(const eth_mac_buffer &buffer)
{
    DBG_ASSERT(buffer.ctxt1 >= stack_rx_buffer && buffer.ctxt1 <= raw_tx_frame);
    if (buffer.ctxt1 == stack_rx_buffer)
        tcpip_free_driver_buffer(static_cast<tm_driver_buffer *>(buffer.ctxt2));
    else if (buffer.ctxt1 == stack_tx_frame)
        tcpip_send_complete(g_net_eth.treck_interface);
    else
        mem_free(buffer.data);
}

void isr_notify_frame(unsigned received, unsigned transmitted)
{
    g_net_eth.tx_frames_complete_pending += transmitted;
    if (received > 0)
        tcpip_notify_recv_isr(g_net_eth.treck_interface, static_cast<int>(received));
    if (transmitted > 0)
        tcpip_notify_sent_isr(g_net_eth.treck_interface);
}

void isr_notify_link()
{
    g_net_eth.mailbox.post(link_may_have_changed);
}

// --- receiving

// With an IPv6 routing header the sender's checksum covers the final destination, while the MAC
// takes the one in the fixed header. So its verdict on such a frame means nothing.
bool has_ipv6_routing_header(byte_span frame)
{
    enum : std::uint8_t { hop_by_hop = 0, routing = 43, destination_options = 60 };
    constexpr std::uint8_t routing_types[] = {0, 33};  // 0: source route; what 33 is isn't known
    constexpr std::size_t version_and_flow_size = 4, hop_limit_and_addresses_size = 33;

    byte_reader in{frame};
    if (eth_read_type(in) != ETH_TYPE_IPV6)
        return false;
    in.skip(version_and_flow_size);
    std::uint16_t payload_length = in.be16();
    std::uint8_t next_header = in.u8();
    in.skip(hop_limit_and_addresses_size);
    byte_reader headers = in.nested(payload_length);
    while (!headers.failed() && (next_header == hop_by_hop || next_header == destination_options)) {
        next_header = headers.u8();
        std::size_t length = headers.u8() * 8 + 8;  // the field leaves out the first 8
        headers.skip(length - 2);                   // after the two bytes that have been read
    }
    headers.skip(2);  // the routing header's next header and length
    std::uint8_t type = headers.u8();
    return !headers.failed() && next_header == routing && std::ranges::count(routing_types, type);
}

// The next frame, without its CRC. A damaged one is dropped.
std::optional<eth_mac_buffer> take_frame()
{
    const eth_mac_rx_stats before = g_net_eth.rx_stats;
    std::optional<eth_mac_segment> received = eth_mac_recv(g_net_eth.rx_stats);
    if (!received)
        return std::nullopt;

    const eth_mac_rx_stats &after = g_net_eth.rx_stats;
    eth_mac_buffer frame = received->buffer;
    bool is_whole = !received->is_partial && frame.length >= ETH_HEADER_SIZE + ETH_CRC_SIZE;
    bool is_sound = after.error_frames == before.error_frames ||
                    (after.payload_checksum_errors != before.payload_checksum_errors &&
                     has_ipv6_routing_header({frame.data, frame.length}));
    if (!is_whole || !is_sound) {
        free_user_buf(frame);
        return std::nullopt;
    }
    frame.length -= ETH_CRC_SIZE;
    return frame;
}

void offer_to_raw_sockets(const eth_mac_buffer &buffer)
{
    raw_frame frame{buffer.data, static_cast<int>(buffer.length), buffer.ctxt2,
                    [](std::uint8_t *, int, void *handle) {
                        tcpip_free_driver_buffer(static_cast<tm_driver_buffer *>(handle));
                    }};
    if (raw_socket_deliver(net_iface_raw_registration(), frame) != 0)
        frame.release();
}

// --- the link's operations

int net_eth_recv(tm_interface *, std::uint8_t **data_ptr, int *data_len,
                 tm_driver_buffer **user_buf_ptr, std::uint16_t *devRecvOffloadPtr)
{
    DBG_ASSERT(data_ptr && data_len && user_buf_ptr && devRecvOffloadPtr);
    *user_buf_ptr = nullptr;
    std::optional<eth_mac_buffer> frame = g_net_eth.treck_interface ? take_frame() : std::nullopt;
    if (!frame)
        return NET_ETH_FAIL;

    byte_reader header{{frame->data, frame->length}};
    std::uint16_t type = eth_read_type(header);
    if (type != ETH_TYPE_IPV4 && type != ETH_TYPE_IPV6 && type != ETH_TYPE_ARP) {
        offer_to_raw_sockets(*frame);
        return NET_ETH_FAIL;  // there is none for the stack
    }
    *data_ptr = frame->data;
    *data_len = static_cast<int>(frame->length);
    *user_buf_ptr = static_cast<tm_driver_buffer *>(frame->ctxt2);
    *devRecvOffloadPtr = offload_checked;
    return NET_ETH_OK;
}

int send_frame(std::uint8_t *data, int length, buffer_kind kind)
{
    mutex_guard guard{g_net_eth.lock};
    if (!g_net_eth.treck_interface)
        return NET_ETH_FAIL;
    net_eth_reclaim();
    constexpr bool last_segment = true;
    int result = eth_mac_send(
        {.data = data, .length = static_cast<std::uint32_t>(length), .ctxt1 = kind}, last_segment);
    return result == ETH_MAC_OK ? NET_ETH_OK : NET_ETH_FAIL;
}

int net_eth_send(tm_interface *, std::uint8_t *data, int length, int last)
{
    DBG_ASSERT(last == 1);
    return send_frame(data, length, stack_tx_frame);
}

// The interface is stored first. The stack reads one frame for each that is announced, so after a
// missed announcement it would always be a frame behind.
int net_eth_open(tm_interface *interface)
{
    mutex_guard guard{g_net_eth.lock};
    if (g_net_eth.treck_interface)
        return NET_ETH_OK;
    g_net_eth.tx_frames_complete_pending = 0;
    g_net_eth.treck_interface = interface;
    if (eth_mac_open() == ETH_MAC_OK)
        return NET_ETH_OK;
    g_net_eth.treck_interface = nullptr;
    return NET_ETH_FAIL;
}

int net_eth_close(tm_interface *)
{
    mutex_guard guard{g_net_eth.lock};
    if (g_net_eth.treck_interface) {
        eth_mac_close();
        g_net_eth.treck_interface = nullptr;
    }
    return NET_ETH_OK;
}

void load_multicast_list(const std::uint8_t *addresses, int count)
{
    eth_mac_clear_multicast();
    for (int i = 0; i < count; ++i) {
        eth_address group;
        std::copy_n(addresses + i * group.size(), group.size(), group.begin());
        eth_mac_add_multicast(group);
    }
}

int net_eth_ioctl(tm_interface *, int flags, void *option, int option_length)
{
    mutex_guard guard{g_net_eth.lock};
    if (!g_net_eth.treck_interface)
        return NET_ETH_FAIL;
    if (flags & NET_LINK_IOCTL_MCAST_LIST)
        load_multicast_list(static_cast<const std::uint8_t *>(option), option_length);
    if (flags & NET_LINK_IOCTL_RECV_OFFLOAD && option) {
        std::memcpy(option, &offload_capabilities, sizeof offload_capabilities);
        NET_LINK_LOG(LOG_DEBUG, "NET_ETH: informing stack of recv offload capabilities 0x%08x\n",
                     offload_capabilities);
    }
    if (flags & NET_LINK_IOCTL_TX_RECLAIM)
        net_eth_reclaim();
    return NET_ETH_OK;
}

int net_eth_get_phys_addr(tm_interface *, std::uint8_t *phys_addr)
{
    std::ranges::copy(eth_mac_get_phys_addr(), phys_addr);
    return NET_ETH_OK;
}

// --- watching the link

void net_eth_event_register(net_link_event_func notify_func, void *user_data)
{
    DBG_ASSERT(notify_func);
    g_net_eth.link_event_notify_func = notify_func;
    g_net_eth.notify_data = user_data;
    g_net_eth.mailbox.post(link_may_have_changed);
}

void net_eth_worker(std::uintptr_t)
{
    for (;;) {
        g_net_eth.mailbox.receive();
        if (!g_net_eth.link_event_notify_func)
            continue;
        eth_link_option link = eth_mac_get_link_status();
        if (link == g_net_eth.link)
            continue;
        g_net_eth.link = link;
        NET_LINK_LOG(LOG_INFO, "NET_ETH: link status change\n");
        net_eth_report(link == ETH_LINK_DOWN ? NET_LINK_EVENT_DOWN : NET_LINK_EVENT_UP);
    }
}

eth_address obtain_phys_addr()
{
    const std::uint8_t *phys_addr;
    plat_get_mac_address(&phys_addr);
    DBG_ASSERT(phys_addr);
    eth_address address;
    std::copy_n(phys_addr, address.size(), address.begin());
    if (address == eth_address{}) {
        std::ranges::copy(net_eth_vendor_prefix, address.begin());
        tcpip_random_bytes(std::span{address}.subspan(net_eth_vendor_prefix.size()));
        plat_set_mac_address(address.data());
    }
    return address;
}

}  // namespace

int net_eth_init(net_link_api_funcs_t *api_funcs)
{
    *api_funcs = {{net_eth_open, net_eth_close, net_eth_send, net_eth_recv, net_eth_ioctl,
                   net_eth_get_phys_addr},
                  net_eth_event_register};
    net_check_created("NET_ETH", "mutex", tx_mutex_create(g_net_eth.lock, "net_eth", true));
    net_check_created("NET_ETH", "g_net_eth_msg_queue", g_net_eth.mailbox.create("netLinkEth"));

    net_eth_vars_init();
    eth_link_option option;
    net_eth_get_var_speed(&option);
    constexpr eth_mac_callbacks callbacks = {get_user_buf, free_user_buf, isr_notify_frame,
                                             isr_notify_link};
    if (eth_mac_init(obtain_phys_addr(), option, callbacks, rx_budget_bytes, tx_descriptors) !=
        ETH_MAC_OK)
        return NET_ETH_FAIL;
    g_net_eth.inited = true;

    net_eth_power_init();
    net_eth_register_dbg_cmds();
    net_check_created("NET_ETH", "thread net_eth_thread",
                      threads_start(g_net_eth.thread, "netLinkEth", net_eth_worker));
    return NET_ETH_OK;
}

void net_eth_report(net_link_event_t event)
{
    if (g_net_eth.link_event_notify_func)
        g_net_eth.link_event_notify_func(event, g_net_eth.notify_data);
}

void net_eth_reclaim()
{
    mutex_guard guard{g_net_eth.lock};
    if (std::exchange(g_net_eth.tx_frames_complete_pending, 0) == 0)
        return;
    while (std::optional<eth_mac_segment> sent = eth_mac_tx_complete(g_net_eth.tx_stats))
        free_user_buf(sent->buffer);
}

int net_eth_send_raw(mem_owner<std::uint8_t> frame, int length)
{
    if (!g_net_eth.inited || send_frame(frame.get(), length, raw_tx_frame) != NET_ETH_OK)
        return NET_ETH_FAIL;
    static_cast<void>(frame.release());  // free_user_buf() gets it
    return NET_ETH_OK;
}

int net_eth_get_link_speed(eth_link_option *option)
{
    *option = eth_mac_get_link_status();
    return NET_ETH_OK;
}

int net_eth_get_stats(eth_mac_rx_stats *rx_stats, eth_mac_tx_stats *tx_stats)
{
    if (rx_stats)
        *rx_stats = g_net_eth.rx_stats;
    if (tx_stats)
        *tx_stats = g_net_eth.tx_stats;
    return NET_ETH_OK;
}

void net_eth_close_all()
{
    while (eth_mac_close() > 0) {
    }
}
