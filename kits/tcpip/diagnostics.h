// diagnostics.h: ping, and the stack's tables and counters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "kits/tcpip/interface.h"

// --- ping: an ICMP echo request with 56 bytes of data, once a second

struct tm_ping_statistics {
    unsigned sent = 0;
    unsigned received = 0;
    // From request to reply:
    std::uint32_t last_ms = 0;
    std::uint32_t max_ms = 0;
    std::uint32_t min_ms = 0;
    std::uint32_t average_ms = 0;
};

// Called for each reply, like a socket's callback: it must not wait.
using tm_ping_callback = void (*)(const tm_ping_statistics &);

// `host` is an IPv4 address, or a name that is looked up first, which may take long. Returns the
// session's number, or -1 with the reason in tfGetSocketError(-1).
int tfPingOpenStart(const char *host, tm_ping_callback callback);
// TM_ENOENT when there is no such session.
int tfPingClose(int session);

// --- tables

enum class tm_table { tcp, udp, arp, route };

// For people: a heading, and a line for each entry, without line ends.
const char *tcpip_table_heading(tm_table table);
std::vector<std::string> tcpip_table_lines(tm_table table);

// Numbered as in MIB-II.
enum class tm_tcp_state {
    closed = 1,
    listen,
    syn_sent,
    syn_received,
    established,
    fin_wait_1,
    fin_wait_2,
    close_wait,
    last_ack,
    closing,
    time_wait,
};

struct tm_socket_entry {
    int socket = -1;  // -1: closed already, or not yet accepted
    tm_sockaddr local;
    tm_sockaddr remote;
    tm_tcp_state state = tm_tcp_state::closed;
};

struct tm_arp_entry {
    std::uint32_t address;
    tm_mac_addr mac;
    unsigned interface;  // its index
};

struct tm_route_entry {
    std::uint32_t network;
    std::uint32_t mask;
    std::uint32_t gateway;  // 0: on the link
    unsigned interface;     // its index
};

std::vector<tm_socket_entry> tcpip_tcp_table();
std::vector<tm_socket_entry> tcpip_udp_table();
std::vector<tm_arp_entry> tcpip_arp_table();
std::vector<tm_route_entry> tcpip_route_table();

// How many of the TM_MAX_SOCKETS are open.
unsigned tcpip_socket_count();

// --- counters; they wrap

// What an interface has carried in one direction.
struct tm_traffic {
    std::uint32_t octets = 0;  // of whole Ethernet frames
    std::uint32_t unicasts = 0;
    std::uint32_t non_unicasts = 0;
    std::uint32_t discards = 0;
    std::uint32_t errors = 0;  // malformed frames, and those that the driver didn't send
    // Frames with such a packet, of IPv4 or IPv6. Each fragment counts.
    std::uint32_t ip = 0;
    std::uint32_t icmp = 0;
    std::uint32_t tcp = 0;
    std::uint32_t udp = 0;
};

struct tm_interface_counters {
    tm_traffic in;
    tm_traffic out;
};

tm_interface_counters tcpip_interface_counters(const tm_interface *interface);
