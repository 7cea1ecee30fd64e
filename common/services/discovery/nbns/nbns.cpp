// Messages have DNS's format. A NetBIOS name is 15 characters, padded with blanks, and a suffix
// that names the service. Each half of its 16 bytes is sent as a letter from 'A' on, in one label.
#include "common/services/discovery/nbns/nbns.h"

#include <algorithm>
#include <cctype>

#include "common/base/bytes/byte_writer.h"
#include "common/network/dns/dns_message.h"
#include "common/network/interface/net_iface.h"
#include "common/network/log/net_log.h"
#include "common/network/sockets/host_identity.h"
#include "common/network/sockets/udp_service.h"
#include "common/services/discovery/nbns/nbns_message.h"

namespace {

constexpr std::uint16_t nbns_port = 137;
constexpr std::size_t name_size = 16;

constexpr std::uint16_t node_mixed = 0x4000;  // uses both a name server and broadcasts
constexpr std::uint16_t name_in_conflict = 0x0800;
constexpr std::uint16_t name_active = 0x0400;
constexpr std::size_t statistics_size = 46;  // they begin with the MAC address

constexpr std::uint32_t name_ttl_s = 300000;
constexpr std::uint32_t shortest_refresh_s = 60;
constexpr int most_attempts = 3;
constexpr std::uint32_t broadcast_retry_ms = 250;
constexpr std::uint32_t server_retry_ms = 1500;
constexpr std::uint32_t server_wait_ms = 20000;
constexpr std::uint32_t absent_server_wait_ms = 300'000;

enum class name_state {
    none,      // the service is off, or has no address
    claiming,  // by broadcast
    asking_server,
    held,
    in_conflict,
};

struct registration {
    std::string name;  // of 16 bytes
    std::uint32_t address = 0;
    std::uint32_t mask = 0;
    std::uint32_t server = 0;

    bool operator==(const registration &) const = default;
};

struct {
    udp_service service;
    registration own;
    name_state state = name_state::none;
    bool is_refreshing = false;  // the name is held while the server is asked
    int attempts = 0;
    std::uint16_t transaction = 0;
} nbns;

// The suffix 0 stands for a workstation.
std::string netbios_name(std::string name)
{
    std::ranges::transform(name, name.begin(), [](unsigned char ch) { return std::toupper(ch); });
    name.resize(name_size - 1, ' ');
    return name + '\0';
}

dns_name encoded(std::string_view name)
{
    std::string label;
    for (unsigned char byte : name)
        label += {static_cast<char>('A' + (byte >> 4)), static_cast<char>('A' + (byte & 0xF))};
    return {label, {}};
}

std::uint16_t node_type()
{
    return nbns.own.server ? node_mixed : 0;
}

bool holds_name()
{
    return nbns.state == name_state::held ||
           (nbns.state == name_state::asking_server && nbns.is_refreshing);
}

dns_record address_record(std::uint32_t ttl, std::uint32_t address = nbns.own.address)
{
    std::string flags{static_cast<char>(node_type() >> 8), '\0'};
    return {encoded(nbns.own.name), nbns_type_address, dns_class_internet, ttl,
            flags + dns_address_data(address)};
}

// --- registration

// To the name server, or else to all hosts of the network.
void send_request(std::uint16_t flags, bool to_server, std::uint32_t ttl_s)
{
    dns_record record = address_record(ttl_s);
    dns_message request{
        .id = nbns.transaction,
        .flags = static_cast<std::uint16_t>(flags | (to_server ? 0 : nbns_flag_broadcast)),
        .questions = {{record.name, nbns_type_address}},
        .additionals = {record}};
    std::uint32_t to = to_server ? nbns.own.server : nbns.own.address | ~nbns.own.mask;
    nbns.service.send({.ipv4 = to, .port = nbns_port}, dns_write_message(request));
}

void begin(name_state state)
{
    nbns.is_refreshing = nbns.state == name_state::held;
    nbns.state = state;
    nbns.attempts = 0;
    ++nbns.transaction;
}

void hold_name_without_server()
{
    nbns.state = name_state::held;
    if (nbns.own.server != 0)
        nbns.service.set_timer(absent_server_wait_ms);
}

// A broadcast claim succeeds when nobody objects. A server that doesn't answer is done without, and
// asked again later.
void take_next_step()
{
    if (nbns.state == name_state::held) {
        begin(name_state::asking_server);
    } else if (nbns.state == name_state::asking_server && nbns.attempts == most_attempts) {
        if (nbns.is_refreshing)
            return hold_name_without_server();
        begin(name_state::claiming);
    }

    bool to_server = nbns.state == name_state::asking_server;
    if (nbns.attempts++ < most_attempts) {
        send_request(nbns_op_registration | dns_flag_recursion_desired, to_server, name_ttl_s);
        nbns.service.set_timer(to_server ? server_retry_ms : broadcast_retry_ms);
        return;
    }
    // Without "recursion desired" it doesn't ask any more, but says that the name is taken.
    send_request(nbns_op_registration, false, name_ttl_s);
    hold_name_without_server();
}

void take_response(const dns_message &response, const tm_sockaddr &from)
{
    bool asks_server = nbns.state == name_state::asking_server;
    bool is_awaited =
        asks_server ? from.ipv4 == nbns.own.server : nbns.state == name_state::claiming;
    if (!is_awaited || response.id != nbns.transaction || response.answers.empty())
        return;
    if (asks_server && (response.flags & dns_opcode_mask) == nbns_op_wait) {
        nbns.service.set_timer(server_wait_ms);
    } else if (response.flags & dns_rcode_mask) {
        NET_LOG(LOG_WARNING, "NBNS: the name %.15s is in use\n", nbns.own.name.c_str());
        nbns.state = name_state::in_conflict;
        host_set_link_name(net_service::nbns, "");
        nbns.service.cancel_timer();
    } else if (asks_server) {
        std::uint32_t ttl = response.answers[0].ttl;
        nbns.state = name_state::held;
        nbns.service.set_timer(
            std::clamp((ttl ? ttl : name_ttl_s) / 2, shortest_refresh_s, name_ttl_s) * 1000);
    }
}

void follow_changes(bool is_enabled, bool link_was_reset)
{
    host_identity self = current_host_identity();
    registration wanted;
    if (is_enabled && self.ipv4 != 0) {
        wanted = {netbios_name(self.name), self.ipv4, self.ipv4_mask};
        net_iface_get_var_ipv4_wins_addr(self.interface, &wanted.server);
    }
    if (wanted == nbns.own && !link_was_reset)
        return;
    if (holds_name() && self.ipv4 == nbns.own.address)
        send_request(nbns_op_release, nbns.own.server != 0, 0);
    nbns.service.cancel_timer();
    nbns.state = name_state::none;
    nbns.own = wanted;
    if (wanted.address == 0)
        return host_set_link_name(net_service::nbns, "");
    host_set_link_name(net_service::nbns, self.name.substr(0, name_size - 1));
    begin(wanted.server ? name_state::asking_server : name_state::claiming);
    take_next_step();
}

// --- answers

dns_record node_status_record(const dns_name &asked)
{
    std::array<std::uint8_t, 1 + name_size + 2 + statistics_size> data{};
    byte_writer out{data};
    out.u8(1);  // the number of names
    out.text(nbns.own.name);
    out.be16(node_type() | name_active |
             (nbns.state == name_state::in_conflict ? name_in_conflict : 0));
    out.bytes(current_host_identity().mac);
    return {asked, nbns_type_node_status, dns_class_internet, 0, std::string{as_text(data)}};
}

void answer(const dns_message &request, const udp_datagram &received)
{
    // Guests of the printer's own network reach it at another address.
    const dns_record own = address_record(0, host_identity_on(received.info.interface).ipv4);
    const dns_question &question = request.questions[0];
    bool is_own = question.name == encoded(nbns.own.name);
    bool is_any = question.name == encoded("*" + std::string(name_size - 1, '\0'));
    auto operation = request.flags & dns_opcode_mask;
    auto respond = [&](unsigned flags, const dns_record &record) {
        flags |= dns_flag_response | dns_flag_authoritative | operation;
        nbns.service.send(
            received.from,
            dns_write_message({request.id, static_cast<std::uint16_t>(flags), {}, {record}}));
    };
    if (operation == nbns_op_query && question.type == nbns_type_node_status && (is_own || is_any))
        respond(0, node_status_record(question.name));
    else if (question.type != nbns_type_address || !holds_name())
        return;
    else if (operation == nbns_op_query && (is_own || is_any))
        respond(dns_flag_recursion_desired,
                {question.name, nbns_type_address, dns_class_internet, name_ttl_s, own.data});
    else if (operation == nbns_op_registration && is_own)
        respond(dns_flag_recursion_desired | dns_flag_recursion_available |
                    nbns_rcode_name_is_active,
                own);
}

void take_datagram(const udp_datagram &received)
{
    if (nbns.state == name_state::none || received.from.family != TM_AF_INET ||
        received.from.ipv4 == nbns.own.address)
        return;
    std::optional<dns_message> message = dns_read_message(received.data);
    if (message && message->is_response())
        take_response(*message, received.from);
    else if (message && message->questions.size() == 1)
        answer(*message, received);
}

}  // namespace

void net_nbns_init()
{
    nbns.service.start({.name = "nbns",
                        .is_enabled = [] { return net_service_is_enabled(net_service::nbns); },
                        .port = nbns_port,
                        .on_datagram = take_datagram,
                        .on_change = follow_changes,
                        .on_timer = take_next_step});
    net_iface_set_hostname_hook(nbns_name_reregister);
}

void nbns_name_reregister(unsigned)
{
    nbns.service.update();
}
