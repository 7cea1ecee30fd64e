// address.cpp: addresses as texts, and as lwIP holds them.
#include "kits/tcpip/address.h"

#include <cstdio>
#include <cstring>

#include "kits/tcpip/stack/lwip.h"

#include <arpa/inet.h>

namespace {

// inet_pton() writes the address in network byte order straight into `address`, so `Address` must
// be as large as the family's: 4 bytes for AF_INET, 16 for AF_INET6.
template <typename Address>
std::optional<Address> parse(int host_family, const char *text)
{
    Address address;
    // Only 1 means success: a malformed text gives 0, an unknown family -1.
    if (!text || inet_pton(host_family, text, &address) != 1)
        return std::nullopt;
    return address;
}

std::string format(int host_family, const void *address)
{
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(host_family, address, text, sizeof text);
}

}  // namespace

std::uint32_t tfInetAddr(const char *text)
{
    return parse<std::uint32_t>(AF_INET, text).value_or(TM_INADDR_NONE);
}

std::uint32_t inet_addr_or_zero(const char *text)
{
    return parse<std::uint32_t>(AF_INET, text).value_or(0);
}

std::optional<tm_in6_addr> tfInet6Addr(const char *text)
{
    return parse<tm_in6_addr>(AF_INET6, text);
}

std::string inet_addr_to_text(std::uint32_t address)
{
    return format(AF_INET, &address);
}

std::string inet_addr_to_text(const tm_in6_addr &address)
{
    return format(AF_INET6, address.data());
}

std::string inet_addr_to_text(const tm_sockaddr &address)
{
    return address.family == TM_AF_INET6 ? inet_addr_to_text(address.ipv6)
                                         : inet_addr_to_text(address.ipv4);
}

std::string mac_addr_to_text(const tm_mac_addr &address)
{
    char text[sizeof "00:00:00:00:00:00"];
    std::snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x", address[0], address[1],
                  address[2], address[3], address[4], address[5]);
    return text;
}

namespace tcpip {

ip_addr_t to_lwip(const tm_sockaddr &address)
{
    // Zeroed, this is an IPv4 address without a zone, so only the IPv6 path sets a type. Every
    // family but TM_AF_INET6 counts as IPv4.
    ip_addr_t converted{};
    if (address.family != TM_AF_INET6) {
        converted.u_addr.ip4.addr = address.ipv4;
        return converted;
    }
    converted.type = IPADDR_TYPE_V6;
    ip6_addr_t *ipv6 = ip_2_ip6(&converted);
    std::memcpy(ipv6->addr, address.ipv6.data(), sizeof ipv6->addr);
    // Only scoped addresses, such as link-local ones, may carry a zone in lwIP; for the others
    // `scope` is dropped.
    if (ip6_addr_has_scope(ipv6, IP6_UNKNOWN))
        ipv6->zone = static_cast<u8_t>(address.scope);
    return converted;
}

tm_sockaddr from_lwip(const ip_addr_t &address, std::uint16_t port)
{
    if (IP_IS_V4_VAL(address))
        return {.ipv4 = address.u_addr.ip4.addr, .port = port};
    return {.family = TM_AF_INET6,
            .ipv6 = std::bit_cast<tm_in6_addr>(address.u_addr.ip6.addr),
            .port = port,
            .scope = address.u_addr.ip6.zone};
}

pbuf_owner make_pbuf(pbuf_layer layer, byte_span data)
{
    // The length of a pbuf has 16 bits, so `data` must not exceed 65535 bytes.
    auto length = static_cast<u16_t>(data.size());
    pbuf_owner packet{pbuf_alloc(layer, length, PBUF_RAM)};
    // An empty owner tells the caller that lwIP had no memory. Empty data is not copied, since its
    // pointer may be null.
    if (packet && length != 0)
        pbuf_take(packet.get(), data.data(), length);
    return packet;
}

}  // namespace tcpip
