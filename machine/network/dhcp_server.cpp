// dhcp_server.cpp: the layout of the messages is that of RFC 2131.
#include "machine/network/dhcp_server.h"

#include <algorithm>

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

constexpr std::uint16_t client_port = 68;
constexpr std::uint8_t boot_reply = 2;
constexpr std::size_t client_address_offset = 12;
constexpr std::size_t given_address_offset = 16;
constexpr std::size_t next_server_offset = 20;
// The fixed fields take 236 bytes, and the cookie that announces options takes 4.
constexpr std::size_t options_offset = 240;
constexpr std::size_t shortest_message = 300;  // every BOOTP message had that size

enum option_code : std::uint8_t {
    option_pad = 0,
    option_mask = 1,
    option_router = 3,
    option_dns = 6,
    option_host_name = 12,
    option_domain_name = 15,
    option_wins = 44,
    option_requested_address = 50,
    option_lease_time = 51,
    option_message_type = 53,
    option_server = 54,
    option_end = 255,
};

// Each option is a code, a length and a value, so 53, 1, 1, 255 gives {53: [1]}. A repeated code
// replaces the earlier value, and the end of the data serves as well as an end option.
std::map<std::uint8_t, bytes> read_options(byte_reader in)
{
    std::map<std::uint8_t, bytes> options;
    while (in.left() != 0) {
        std::uint8_t code = in.u8();
        if (code == option_end)
            break;
        // A pad is a single byte without a length.
        if (code != option_pad)
            options[code] = copy_of(in.bytes(in.u8()));
    }
    return options;
}

void append_option(bytes &to, option_code code, frame_view value)
{
    if (value.empty())
        return;
    // The length has one byte, so a value may have 255 bytes at most.
    append(to, bytes{code, static_cast<std::uint8_t>(value.size())});
    append(to, value);
}

}  // namespace

std::optional<datagram> dhcp_server::answer(const endpoint &self, const datagram &asked) const
{
    frame_view message = asked.data;
    if (message.size() < options_offset)
        return std::nullopt;
    auto options = read_options(byte_reader{message.subspan(options_offset)});
    // operator[] adds an empty entry when the option is missing, so on_message finds code 53 in
    // its map for BOOTP too.
    auto type = static_cast<message_type>(byte_reader{options[option_message_type]}.u8());
    if (on_message)
        on_message({type, asked.to.mac == broadcast_mac, options});
    // The two protocols have separate switches. A decline or a release gets no answer under
    // either.
    bool is_served =
        type == bootp ? serves_bootp : serves_dhcp && (type == discover || type == request);
    if (!is_served)
        return std::nullopt;

    // A client that renews its lease leaves out the option and puts its address into the header
    // instead.
    ip_address wanted = options[option_requested_address];
    if (wanted.empty())
        wanted = copy_of(message.subspan(client_address_offset, address.size()));
    // Only a request can be refused: a discover gets the offer of `address` whatever it wished
    // for.
    message_type verdict = type == bootp       ? bootp
                           : type == discover  ? offer
                           : wanted == address ? ack
                                               : nak;
    // Starting from the client's own header keeps its transaction number, its hardware address and
    // the cookie, by which it recognises the reply.
    bytes reply = copy_of(message.first(options_offset));
    reply[0] = boot_reply;
    if (verdict != nak)
        std::ranges::copy(address, &reply[given_address_offset]);
    std::ranges::copy(self.address, &reply[next_server_offset]);
    append(reply, options_of(verdict, self));
    reply.push_back(option_end);
    // The zeros behind the end option are padding.
    reply.resize(std::max(reply.size(), shortest_message));

    // The client may not have its address yet, so the reply goes straight to its MAC address. A
    // refused client has no valid address to send to, hence the broadcast.
    endpoint client = verdict == nak ? endpoint{broadcast_mac, ip("255.255.255.255"), client_port}
                                     : endpoint{asked.from.mac, address, client_port};
    return datagram{{self.mac, self.address, port}, client, reply};
}

bytes dhcp_server::options_of(message_type type, const endpoint &self) const
{
    bytes options, lease, servers;
    if (type != bootp) {
        append_option(options, option_message_type, bytes{type});
        append_option(options, option_server, self.address);
        append_be32(lease, lease_s);
    }
    // A NAK carries only its type and the server, and no configuration.
    if (type == nak)
        return options;
    // All servers share one option: two IPv4 addresses make a value of 8 bytes.
    for (const ip_address &server : dns)
        append(servers, server);
    // For BOOTP `lease` is still empty, so append_option() leaves it out.
    append_option(options, option_lease_time, lease);
    append_option(options, option_mask, mask);
    append_option(options, option_router, router);
    append_option(options, option_dns, servers);
    append_option(options, option_wins, wins);
    append_option(options, option_host_name, as_byte_span(host_name));
    append_option(options, option_domain_name, as_byte_span(domain_name));
    return options;
}

}  // namespace machine
