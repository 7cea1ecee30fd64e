/*
 * Builds the replies of a DHCPv6 and a DNS server and a router's advertisement from the structs'
 * public members, which are read afresh for each message. Both answer() methods read the start of
 * the question first, then return nothing if that failed or `serves` is off. Names are compared
 * and sent in their encoded form, so encode_name() serves both lookups and replies. The results
 * are whole datagrams or packets, which the caller has to send.
 */
#include "machine/network/lan_servers.h"

#include <algorithm>

#include "common/base/bytes/byte_reader.h"

namespace machine {
namespace {

// Labels behind their lengths, as in DNS.
bytes encode_name(std::string_view name)
{
    // "six.test" becomes 3, "six", 4, "test", 0. An empty name is the single 0.
    bytes encoded;
    while (!name.empty()) {
        std::string_view label = name.substr(0, name.find('.'));
        encoded.push_back(static_cast<std::uint8_t>(label.size()));
        append(encoded, as_byte_span(label));
        // The last label has no dot behind it, and removing more than is left would be undefined.
        name.remove_prefix(std::min(label.size() + 1, name.size()));
    }
    encoded.push_back(0);
    return encoded;
}

bytes read_encoded_name(byte_reader &in)
{
    // The result keeps the lengths and the final 0, so it can be compared with encode_name() and
    // copied into a reply. Its size is what the reader has consumed: 20 bytes left before and 6
    // after make 14.
    frame_view start = in.rest();
    while (std::size_t length = in.u8())
        in.skip(length);
    return copy_of(start.first(start.size() - in.left()));
}

// --- DHCPv6 (RFC 8415)

enum dhcp6_option : std::uint16_t {
    option_client = 1,
    option_server = 2,
    option_association = 3,
    option_address = 5,
    option_dns = 23,
    option_domains = 24,
    option_fqdn = 39,
};

void append_option(bytes &to, dhcp6_option code, frame_view value)
{
    append_be16(to, code);
    append_be16(to, value.size());
    append(to, value);
}

// An empty reader when there is none.
byte_reader find_option(byte_reader options, dhcp6_option wanted)
{
    while (options.left() != 0) {
        std::uint16_t code = options.be16();
        // Taking the value as a nested reader also moves `options` to the next code, whether this
        // one matches or not.
        byte_reader value = options.nested(options.be16());
        if (code == wanted)
            return value;
    }
    // Used up by now, which makes it the empty reader.
    return options;
}

// --- DNS (RFC 1035)

constexpr std::size_t dns_header_size = 12;
constexpr std::uint16_t dns_response = 0x8180;  // recursion desired and available
constexpr std::uint8_t no_such_name = 3;
constexpr std::uint16_t type_a = 1;
constexpr std::uint16_t type_ptr = 12;
constexpr std::uint16_t class_internet = 1;
// The two top bits mark a pointer and the rest is an offset from the message's start: 0xC00C is
// byte 12, where the question's name begins.
constexpr std::uint16_t pointer_to_question = 0xC000 | dns_header_size;
constexpr std::uint32_t record_lifetime_s = 60;

std::string reverse_name(const ip_address &address)
{
    std::string name = "in-addr.arpa";
    // Each part goes in front of the earlier ones, so the address's last part leads the name.
    for (std::uint8_t part : address)
        name.insert(0, std::to_string(part) + ".");
    return name;
}

// --- router advertisements (RFC 4861)

constexpr std::uint8_t router_advertisement = 134;
constexpr std::uint16_t router_lifetime_s = 9000;
constexpr std::uint8_t on_link_and_autonomous = 0xC0;

}  // namespace

std::optional<datagram> dhcp6_server::answer(const endpoint &self, const datagram &asked)
{
    byte_reader in{asked.data};
    auto type = static_cast<message_type>(in.u8());
    // Recorded before `serves` is looked at, so tests can see what the printer asks of a silent
    // server.
    heard.push_back(type);
    bytes message{type == solicit ? advertise : reply};
    append(message, in.bytes(3));  // transaction
    if (!serves || in.failed())
        return std::nullopt;

    bytes duid{0, 3, 0, 1};  // a link-layer address, of Ethernet
    append(duid, self.mac);
    append_option(message, option_server, duid);
    // find_option() gets a copy of the reader, so `in` stays at the first option and the next
    // search finds options in whatever order they came.
    append_option(message, option_client, find_option(in, option_client).rest());
    // A client that gives its address up gets only the two identifiers back.
    if (type != release && type != decline) {
        bytes leased = address;
        append_be32(leased, preferred_s);
        append_be32(leased, valid_s);
        bytes association;
        append_be32(association, find_option(in, option_association).be32());  // its id
        append(association, bytes(8));  // the client chooses T1 and T2
        // The address lies inside the association: 16 bytes and two lifetimes make 24, and with
        // the inner option's header and the 12 bytes before it the association has 40.
        append_option(association, option_address, leased);
        bytes name{0};  // no flags
        append(name, encode_name(fqdn));
        append_option(message, option_association, association);
        append_option(message, option_dns, dns);
        append_option(message, option_domains, encode_name(domain));
        append_option(message, option_fqdn, name);
    }
    return datagram{{self.mac, self.address, port}, asked.from, message};
}

std::optional<datagram> dns_server::answer(const datagram &asked) const
{
    byte_reader in{asked.data};
    std::uint16_t id = in.be16();
    // The flags and counts are ignored; one question is read and answered.
    in.skip(dns_header_size - sizeof id);
    bytes name = read_encoded_name(in);
    std::uint16_t type = in.be16();
    if (!serves || in.failed())
        return std::nullopt;

    // Stays empty when nothing matches or a failure is set, and then the reply has no answer
    // record.
    bytes found;
    for (const auto &[host, address] : hosts) {
        if (failure == 0 && type == type_a && name == encode_name(host))
            found = address;
        if (failure == 0 && type == type_ptr && name == encode_name(reverse_name(address)))
            found = encode_name(host);
    }
    // A set failure overrides the lookup: 2 gives the flags 0x8182, while an unknown name gives
    // 0x8183.
    std::uint8_t code = failure == 0 && found.empty() ? no_such_name : failure;

    bytes message;
    append_be16(message, id);
    append_be16(message, dns_response | code);
    append_be16(message, 1);                      // questions
    append_be16(message, found.empty() ? 0 : 1);  // answers
    append_be16(message, 0);                      // authorities
    append_be16(message, 0);                      // additional records
    // The question is repeated directly behind the 12 bytes of header, where pointer_to_question
    // expects it.
    append(message, name);
    append_be16(message, type);
    append_be16(message, class_internet);
    if (!found.empty()) {
        for (std::uint16_t field : {pointer_to_question, type, class_internet})
            append_be16(message, field);
        append_be32(message, record_lifetime_s);
        append_be16(message, found.size());
        append(message, found);
    }
    return datagram{asked.to, asked.from, message};
}

ip_packet ipv6_router::advertisement(const endpoint &self) const
{
    bytes message{router_advertisement, 0, 0, 0, 64, 0};  // code, checksum, hop limit, flags
    append_be16(message, router_lifetime_s);
    append(message, bytes(8));     // no times for neighbour discovery
    append(message, bytes{1, 1});  // option 1, of 8 bytes: the router's link-layer address
    append(message, self.mac);
    // Option 3, of 4 x 8 bytes: a prefix of 64 bits.
    append(message, bytes{3, 4, 64, on_link_and_autonomous});
    // The last word is reserved. With 4 bytes before these three words and 16 of prefix after
    // them, the option fills its 32 bytes.
    for (std::uint32_t field : {valid_s, preferred_s, 0u})
        append_be32(message, field);
    append(message, prefix);
    ip_address all_nodes = ip("ff02::1");
    return {self, {multicast_mac(all_nodes), all_nodes}, protocol_icmp6, message};
}

}  // namespace machine
