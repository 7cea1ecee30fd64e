#include "kits/tcpip/addressing/dhcp6_message.h"

#include "kits/tcpip/addressing/domain_name.h"
#include "kits/tcpip/ethernet/wire.h"

namespace tcpip {
namespace {

enum option_code : std::uint16_t {
    option_client = 1,
    option_server = 2,
    option_association = 3,
    option_address = 5,
    option_requests = 6,
    option_elapsed_time = 8,
    option_status = 13,
    option_dns = 23,
    option_domains = 24,
    option_fqdn = 39,
};

constexpr std::size_t longest_message = 1232;  // fits IPv6's smallest MTU, of 1280 bytes
constexpr std::size_t longest_duid = 130;
constexpr std::uint32_t association_id = 0;
constexpr std::uint8_t server_updates_dns = 0x01;
constexpr std::uint64_t ms_per_elapsed_unit = 10;

template <typename Fill>
void write_option(byte_writer &out, option_code code, Fill fill)
{
    out.be16(code);
    byte_writer length = out.reserve(2);
    std::size_t start = out.size();
    fill();
    length.be16(static_cast<std::uint16_t>(out.size() - start));
}

void write_association(byte_writer &out, const dhcp6_request &request)
{
    out.be32(association_id);
    out.be32(request.wishes.renew_s);
    out.be32(request.wishes.rebind_s);
    for (const tm_in6_addr &address : request.addresses) {
        write_option(out, option_address, [&] {
            out.bytes(address);
            out.be32(request.wishes.preferred_s);
            out.be32(request.wishes.valid_s);
        });
    }
}

void write_fqdn_and_requests(byte_writer &out, const dhcp6_request &request)
{
    std::vector<std::uint8_t> name = encode_domain_name(request.fqdn);
    if (!name.empty()) {
        write_option(out, option_fqdn, [&] {
            out.u8(server_updates_dns);
            out.bytes(name);
        });
    }
    if (name.empty() && request.wishes.requests == 0)
        return;
    write_option(out, option_requests, [&] {
        if (request.wishes.requests & TM_6_DHCP_REQUEST_DNS)
            out.be16(option_dns);
        if (request.wishes.requests & TM_6_DHCP_REQUEST_DOMAINS)
            out.be16(option_domains);
        if (!name.empty())
            out.be16(option_fqdn);
    });
}

// Calls `take` with the code and the value of each option. A bad value fails `in`.
template <typename Take>
void for_each_option(byte_reader &in, Take take)
{
    while (in.left() != 0) {
        std::uint16_t code = in.be16();
        byte_reader value = in.nested(in.be16());
        take(code, value);
        if (value.failed())
            in.fail();
    }
}

void read_association(byte_reader &in, dhcp6_reply &reply)
{
    if (in.be32() != association_id)
        return;
    reply.renew_s = in.be32();
    reply.rebind_s = in.be32();
    for_each_option(in, [&](std::uint16_t code, byte_reader &value) {
        if (code == option_status && value.be16() != 0)
            reply.succeeded = false;
        if (code != option_address)
            return;
        tm_6_boot_entry::leased leased{read_address<tm_in6_addr>(value), value.be32(),
                                       value.be32()};
        if (leased.preferred <= leased.valid)
            reply.entry.addresses.push_back(leased);
    });
}

void read_option(std::uint16_t code, byte_reader &value, dhcp6_reply &reply)
{
    switch (code) {
    case option_client:
        return reply.client.assign(value.rest().begin(), value.rest().end());
    case option_server:
        return reply.server.assign(value.rest().begin(), value.rest().end());
    case option_association:
        return read_association(value, reply);
    case option_status:
        if (value.be16() != 0)
            reply.succeeded = false;
        return;
    case option_dns:
        while (value.left() != 0)
            reply.entry.dns.push_back(read_address<tm_in6_addr>(value));
        return;
    case option_domains:
        while (value.left() != 0)
            reply.entry.domains.push_back(read_domain_name(value));
        return;
    case option_fqdn:
        value.skip(1);  // flags
        reply.entry.fqdn = read_domain_name(value);
        return;
    }
}

}  // namespace

duid duid_of(const tm_mac_addr &mac)
{
    // Type 3: a link-layer address; hardware type 1: Ethernet.
    return {0, 3, 0, 1, mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]};
}

std::vector<std::uint8_t> write_dhcp6_request(const dhcp6_request &request)
{
    std::vector<std::uint8_t> message(longest_message);
    byte_writer out{message};
    out.u8(static_cast<std::uint8_t>(request.type));
    out.be24(request.transaction);
    write_option(out, option_client, [&] { out.bytes(request.client); });
    if (!request.server.empty())
        write_option(out, option_server, [&] { out.bytes(request.server); });
    auto elapsed = std::min<std::uint64_t>(request.elapsed_ms / ms_per_elapsed_unit, 0xFFFF);
    write_option(out, option_elapsed_time, [&] { out.be16(static_cast<std::uint16_t>(elapsed)); });
    write_option(out, option_association, [&] { write_association(out, request); });
    write_fqdn_and_requests(out, request);
    message.resize(out.size());
    return message;
}

std::optional<dhcp6_reply> read_dhcp6_reply(byte_span message)
{
    byte_reader in{message};
    dhcp6_reply reply{.type = static_cast<dhcp6_type>(in.u8()), .transaction = in.be24()};
    for_each_option(in, [&](auto code, byte_reader &value) { read_option(code, value, reply); });
    if (in.failed() || reply.server.empty() || reply.server.size() > longest_duid)
        return std::nullopt;
    return reply;
}

}  // namespace tcpip
