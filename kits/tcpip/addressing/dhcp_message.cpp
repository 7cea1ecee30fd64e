#include "kits/tcpip/addressing/dhcp_message.h"

#include "kits/tcpip/addressing/domain_name.h"
#include "kits/tcpip/dhcp_options.h"
#include "kits/tcpip/ethernet/wire.h"
#include "kits/tcpip/stack/stack.h"

namespace tcpip {
namespace {

constexpr std::uint8_t boot_request = 1;
constexpr std::uint8_t boot_reply = 2;
constexpr std::uint8_t hardware_ethernet = 1;
constexpr std::size_t mac_padding = 10;
constexpr std::size_t server_name_size = 64;
constexpr std::size_t boot_file_size = 128;
constexpr std::size_t shortest_message = 300;  // BOOTP's size
constexpr std::size_t longest_message = 1472;  // fits an Ethernet frame

constexpr std::uint8_t options_in_boot_file = 1;
constexpr std::uint8_t options_in_server_name = 2;
constexpr std::uint8_t fqdn_flags = 0x05;  // the name is in wire format; the server updates DNS

constexpr std::uint32_t shortest_lease_s = 10;  // or a server could keep the client spinning
constexpr std::uint32_t longest_lease_s = 24 * 24 * 3600;  // in milliseconds it fits 31 bits

void write_option(byte_writer &out, std::uint8_t code, byte_span value)
{
    if (value.empty())
        return;
    out.u8(code);
    out.u8(static_cast<std::uint8_t>(value.size()));
    out.bytes(value);
}

void write_address_option(byte_writer &out, std::uint8_t code, std::uint32_t address)
{
    if (address != 0)
        write_option(out, code, std::bit_cast<std::array<std::uint8_t, 4>>(address));
}

void write_dhcp_options(byte_writer &out, const dhcp_request &request)
{
    write_option(out, option_message_type, std::array{static_cast<std::uint8_t>(request.type)});
    write_address_option(out, option_requested_address, request.requested_address);
    write_address_option(out, option_server, request.server);
    for (const auto &[code, value] : request.options)
        write_option(out, code, value);
    std::vector<std::uint8_t> name = encode_domain_name(request.fqdn);
    if (!name.empty())
        name.insert(name.begin(), {fqdn_flags, 0, 0});  // and two result codes, long unused
    write_option(out, option_fqdn, name);
}

// An option that appears several times is one value in pieces (RFC 3396).
void collect_options(byte_reader in, dhcp_options &options)
{
    while (in.left() != 0) {
        std::uint8_t code = in.u8();
        if (code == option_end)
            return;
        if (code == option_pad)
            continue;
        byte_span value = in.bytes(in.u8());
        options[code].insert(options[code].end(), value.begin(), value.end());
    }
}

std::uint32_t mask_of_class(std::uint32_t address)
{
    if (!(address & tm_ipv4(0x80, 0, 0, 0)))
        return tm_ipv4(255, 0, 0, 0);
    return address & tm_ipv4(0x40, 0, 0, 0) ? tm_ipv4(255, 255, 255, 0) : tm_ipv4(255, 255, 0, 0);
}

// A missing or short option reads as 0.
void interpret_options(dhcp_options &options, dhcp_reply &reply)
{
    auto number = [&](dhcp_option code) { return byte_reader{options[code]}.be32(); };
    auto address = [&](dhcp_option code, std::size_t index = 0) {
        byte_reader in{options[code]};
        in.skip(index * sizeof(std::uint32_t));
        return read_address<std::uint32_t>(in);
    };
    auto text = [&](dhcp_option code) {
        std::string_view value = as_text(options[code]);
        return value.substr(0, value.find('\0'));
    };

    reply.type = static_cast<dhcp_type>(byte_reader{options[option_message_type]}.u8());
    reply.renew_s = number(option_renewal_time);
    reply.rebind_s = number(option_rebinding_time);
    tm_boot_entry &entry = reply.entry;
    entry.mask = address(option_subnet_mask) != 0 ? address(option_subnet_mask)
                                                  : mask_of_class(entry.address);
    entry.router = address(option_router);
    if (address(option_server) != 0)
        entry.server = address(option_server);
    for (std::size_t index : {0, 1}) {
        entry.dns[index] = address(option_dns, index);
        entry.wins[index] = address(option_wins, index);
    }
    entry.host_name = text(option_host_name);
    entry.domain_name = text(option_domain_name);
    if (!options[option_lease_time].empty() && number(option_lease_time) != TM_INFINITE_LEASE)
        entry.lease_ms = std::clamp(number(option_lease_time), shortest_lease_s, longest_lease_s) *
                         ms_per_second;
}

}  // namespace

std::vector<std::uint8_t> write_dhcp_request(const dhcp_request &request)
{
    std::vector<std::uint8_t> message(longest_message);
    byte_writer out{message};
    out.bytes(
        std::to_array<std::uint8_t>({boot_request, hardware_ethernet, sizeof request.mac, 0}));
    out.be32(request.transaction);
    out.be16(request.seconds);
    out.be16(0);  // flags: the reply may be a unicast
    write_address(out, request.own_address);
    out.fill(3 * sizeof(std::uint32_t));  // the addresses for the server and the relay to fill in
    out.bytes(request.mac);
    out.fill(mac_padding + server_name_size + boot_file_size);
    out.be32(dhcp_magic_cookie);
    if (request.type != dhcp_type::bootp)
        write_dhcp_options(out, request);
    out.u8(option_end);
    message.resize(std::max(out.size(), shortest_message));
    return message;
}

std::optional<dhcp_reply> read_dhcp_reply(byte_span message)
{
    byte_reader in{message};
    dhcp_reply reply;
    bool is_reply = in.u8() == boot_reply;
    in.skip(3);  // hardware type, address length, hops
    reply.transaction = in.be32();
    in.skip(8);  // seconds, flags, client's address
    reply.entry.address = read_address<std::uint32_t>(in);
    reply.entry.server = read_address<std::uint32_t>(in);
    in.skip(4);  // relay
    reply.mac = read_address<tm_mac_addr>(in);
    in.skip(mac_padding);
    byte_reader server_name = in.nested(server_name_size);
    byte_reader boot_file = in.nested(boot_file_size);
    if (in.failed() || !is_reply)
        return std::nullopt;

    dhcp_options options;
    if (in.be32() == dhcp_magic_cookie)
        collect_options(in, options);
    std::uint8_t overload = byte_reader{options[option_overload]}.u8();
    if (overload & options_in_boot_file)
        collect_options(boot_file, options);
    if (overload & options_in_server_name)
        collect_options(server_name, options);
    interpret_options(options, reply);
    return reply;
}

}  // namespace tcpip
