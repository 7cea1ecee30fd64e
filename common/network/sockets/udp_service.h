// udp_service.h: a UDP port with a switch, for IPv4 and IPv6, that is served in the thread
// "netApp".
//
// All callbacks run in that thread, and only they may send or set the timer.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "common/network/applications/net_app.h"
#include "common/network/sockets/host_identity.h"
#include "common/network/timers/net_timer.h"
#include "kits/tcpip/sockets.h"

struct udp_datagram {
    byte_span data;
    tm_sockaddr from;
    tm_packet_info info;
};

constexpr int udp_usual_hop_limit = 64;

struct udp_service_definition {
    const char *name;
    bool (*is_enabled)();
    std::uint16_t port;
    std::span<const tm_sockaddr> groups = {};
    // Joins the groups also on the printer's own Wi-Fi network. What arrives there must be answered
    // with the addresses of that interface: see host_identity_on().
    bool serves_guests = false;
    int hop_limit = udp_usual_hop_limit;  // of multicasts; unicasts get no less than the usual one
    void (*on_datagram)(const udp_datagram &received);
    // An address, the link, a name or a setting may have changed. After `link_was_reset` it may be
    // another network. When the service was switched off, the port is still open during this call,
    // for a goodbye.
    void (*on_change)(bool is_enabled, bool link_was_reset) = nullptr;
    void (*on_timer)() = nullptr;
};

// Has all services say goodbye, and their frames leave, before the printer is switched off.
void udp_services_stop();

class udp_service {
public:
    // Registers the service with "netApp". What the definition points to isn't copied.
    void start(const udp_service_definition &definition);
    // Has on_change() called. Any thread may call; it never waits.
    void update() { post(changed); }

    void send(const tm_sockaddr &to, byte_span data);
    // On the interface of `self`. Sends nothing unless that has an address of the group's family.
    void multicast(tm_sockaddr group, const host_identity &self, byte_span data);
    // Calls on_timer() once. It replaces an earlier request.
    void set_timer(std::uint32_t milliseconds);
    void cancel_timer();

private:
    enum event : std::uint32_t { changed = 0x1, link_reset = 0x2, readable = 0x4, timer_due = 0x8 };

    void post(std::uint32_t events);
    void handle_events();
    void follow_changes(bool link_was_reset);
    void open();
    void receive();

    udp_service_definition definition_{};
    net_app_handle_t app_ = nullptr;
    std::uint32_t pending_ = 0;  // events; one message stands for all of them
    bool watches_interface_ = false;
    int socket_ = -1;
    net_timer_handle_t timer_ = NET_TIMER_INVALID_HANDLE;
};
