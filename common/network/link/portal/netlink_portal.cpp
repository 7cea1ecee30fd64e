#include "common/network/link/portal/netlink_portal.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <vector>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/devices/ethernet/eth_frame.h"
#include "common/network/dns/dns_message.h"
#include "common/network/interface/net_iface.h"
#include "common/network/link/net_link.h"
#include "common/network/threads/net_thread.h"
#include "kits/kernel/guards.h"
#include "kits/tcpip/sockets.h"

namespace {

constexpr std::size_t udp_header_size = 8;
constexpr std::uint16_t dns_port = 53;
constexpr std::uint16_t answer_flags =
    dns_flag_response | dns_flag_recursion_desired | dns_flag_recursion_available;
constexpr std::uint32_t answer_ttl_s = 1;
constexpr std::size_t longest_name = 108;  // so that no answer has more than 140 bytes
constexpr std::size_t most_waiting = 16;   // clients ask again

struct portal_answer {
    tm_sockaddr client;
    std::vector<std::uint8_t> message;
};

struct {
    tx_mutex lock;
    tx_semaphore waiting;
    tx_thread thread;
    std::deque<portal_answer> answers;
    bool initialized = false;
} g_netlink_portal_ctxt;

// Returns what a guest asks a DNS server, and sets `client` to the guest's port. Nothing for any
// other frame.
std::optional<byte_span> read_dns_query(byte_span frame, tm_sockaddr &client)
{
    byte_reader in{frame};
    if (eth_read_type(in) != ETH_TYPE_IPV4)
        return std::nullopt;
    byte_reader packet = in;
    std::size_t header_size = (in.u8() & 0x0F) * 4;
    in.skip(1);  // type of service
    std::size_t total_size = in.be16();
    in.skip(5);  // identification, fragment, time to live
    std::uint8_t protocol = in.u8();
    in.skip(2);               // checksum
    client.ipv4 = in.le32();  // in network byte order already
    byte_reader datagram = packet.nested(std::min(total_size, packet.left()));
    datagram.skip(header_size);
    client.port = datagram.be16();
    std::uint16_t port = datagram.be16();
    datagram.skip(udp_header_size - 4);  // the rest: length and checksum
    bool is_query =
        protocol == TM_IP_PROTOUDP && port == dns_port && !in.failed() && !datagram.failed();
    return is_query ? std::optional{datagram.rest()} : std::nullopt;
}

// Every name has the printer's address, and no other record. A guest that also asks for an IPv6
// address is told that there is none: its resolver waits until each question is answered.
std::vector<std::uint8_t> make_answer(const dns_message &query, std::uint32_t address)
{
    dns_question question{query.questions.front().name, query.questions.front().type};
    dns_message answer{.id = query.id, .flags = answer_flags, .questions = {question}};
    if (question.type == dns_a || question.type == dns_any)
        answer.answers.push_back(
            {question.name, dns_a, dns_class_internet, answer_ttl_s, dns_address_data(address)});
    return dns_write_message(answer);
}

void answer_query(unsigned if_index, const tm_sockaddr &client, byte_span data)
{
    std::optional<dns_message> query = dns_read_message(data);
    std::uint32_t address;
    if (query)
        NET_LINK_LOG(LOG_DEBUG, "PORTAL: DNS trans id=%04x\r\n", query->id);
    if (!query || query->questions.empty() || net_iface_get_ipv4_addr(if_index, &address) != 0)
        return;
    if (std::size_t size = query->questions.front().name.wire().size(); size > longest_name) {
        NET_LINK_LOG(LOG_INFO, "PORTAL: DNS buffer overflow by %d bytes! (name=%d)\n",
                     size - longest_name, size);
        return;
    }
    mutex_guard guard{g_netlink_portal_ctxt.lock};
    if (g_netlink_portal_ctxt.answers.size() == most_waiting)
        return;
    g_netlink_portal_ctxt.answers.push_back({client, make_answer(*query, address)});
    tx_semaphore_put(g_netlink_portal_ctxt.waiting);
}

void send(const portal_answer &answer)
{
    int socket = tfSocket(TM_AF_INET, TM_SOCK_DGRAM, TM_IP_PROTOUDP);
    int size = static_cast<int>(answer.message.size());
    if (tfBind(socket, {.port = dns_port}) < 0 ||
        tfSendTo(socket, answer.message.data(), size, answer.client) < 0) {
        int error = tfGetSocketError(socket);
        NET_LINK_LOG(LOG_ERR, "PORTAL: sock error %d %s\n", error, tcpip_strerror(error));
    }
    tfClose(socket);
}

portal_answer take_answer()
{
    tx_semaphore_get(g_netlink_portal_ctxt.waiting, TX_WAIT_FOREVER);
    mutex_guard guard{g_netlink_portal_ctxt.lock};
    portal_answer oldest = std::move(g_netlink_portal_ctxt.answers.front());
    g_netlink_portal_ctxt.answers.pop_front();
    return oldest;
}

void run(std::uintptr_t)
{
    SysWaitForInit();
    for (;;)
        send(take_answer());
}

}  // namespace

void netlink_portal_init()
{
    net_check_created("PORTAL", "mutex",
                      tx_mutex_create(g_netlink_portal_ctxt.lock, "portal", true));
    net_check_created("PORTAL", "semaphore",
                      tx_semaphore_create(g_netlink_portal_ctxt.waiting, "portal", 0));
    net_check_created("PORTAL", "thread",
                      threads_start(g_netlink_portal_ctxt.thread, "netlink_portal", run));
    g_netlink_portal_ctxt.initialized = true;
}

bool netlink_portal_check_frame(unsigned if_index, byte_span frame)
{
    bool is_enabled = false;
    net_link_config_get_portal_enabled(&is_enabled);
    if (!g_netlink_portal_ctxt.initialized || !is_enabled)
        return true;
    tm_sockaddr client;
    std::optional<byte_span> query = read_dns_query(frame, client);
    if (!query)
        return true;
    NET_LINK_LOG(LOG_INFO, "PORTAL: capturing DNS packet from %s (if_index %d)\n",
                 inet_addr_to_text(client.ipv4).c_str(), if_index);
    answer_query(if_index, client, *query);
    return false;
}
