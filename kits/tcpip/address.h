// address.h: IP addresses, socket addresses, and their texts.
//
// An IPv4 address is a 32-bit word in network byte order, everywhere. A port is a plain number.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <string>

using tm_mac_addr = std::array<std::uint8_t, 6>;
using tm_in6_addr = std::array<std::uint8_t, 16>;

constexpr std::uint32_t tm_ipv4(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d)
{
    return std::bit_cast<std::uint32_t>(std::array{a, b, c, d});
}

constexpr std::uint32_t TM_INADDR_ANY = 0;
constexpr std::uint32_t TM_INADDR_LOOPBACK = tm_ipv4(127, 0, 0, 1);
constexpr std::uint32_t TM_INADDR_BROADCAST = 0xFFFFFFFF;
constexpr std::uint32_t TM_INADDR_NONE = 0xFFFFFFFF;
constexpr std::uint32_t TM_LINK_LOCAL_NETWORK = tm_ipv4(169, 254, 0, 0);
constexpr std::uint32_t TM_LINK_LOCAL_MASK = tm_ipv4(255, 255, 0, 0);
constexpr tm_in6_addr TM_IN6ADDR_LOOPBACK = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};

constexpr int TM_AF_INET = 2;
constexpr int TM_AF_INET6 = 28;

// One end of a connection:  {.port = 631}  {.ipv4 = server, .port = 123}
//                           {.family = TM_AF_INET6, .ipv6 = group, .port = 5353, .scope = index}
struct tm_sockaddr {
    int family = TM_AF_INET;
    std::uint32_t ipv4 = TM_INADDR_ANY;
    tm_in6_addr ipv6 = {};
    std::uint16_t port = 0;
    unsigned scope = 0;  // the interface index of a link-local IPv6 address

    bool operator==(const tm_sockaddr &) const = default;
};

// Whether a station on a LAN could have this address.
constexpr bool tm_is_host_address(std::uint32_t address)
{
    constexpr std::uint8_t loopback_net = 127, first_multicast_net = 224;
    std::uint8_t net = std::bit_cast<std::array<std::uint8_t, 4>>(address)[0];
    return net != 0 && net != loopback_net && net < first_multicast_net;
}

// Whether it lies in fe80::/10.
constexpr bool tm_is_link_local(const tm_in6_addr &address)
{
    return address[0] == 0xFE && (address[1] & 0xC0) == 0x80;
}

// The address of a text like "192.168.1.20", or TM_INADDR_NONE.
std::uint32_t tfInetAddr(const char *text);
// The same, but 0 for a malformed text.
std::uint32_t inet_addr_or_zero(const char *text);
std::optional<tm_in6_addr> tfInet6Addr(const char *text);

std::string inet_addr_to_text(std::uint32_t address);
std::string inet_addr_to_text(const tm_in6_addr &address);
// Without the port.
std::string inet_addr_to_text(const tm_sockaddr &address);
// Like "02:b7:1a:00:00:01".
std::string mac_addr_to_text(const tm_mac_addr &address);
