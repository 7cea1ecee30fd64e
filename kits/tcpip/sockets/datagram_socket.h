// datagram_socket.h: a UDP socket.
//
// lwIP gives a datagram to one receiver only. So it has one control block for each port in use,
// and the kit picks the sockets.
#pragma once

#include <deque>
#include <vector>

#include "kits/tcpip/sockets/socket.h"
#include "kits/tcpip/stack/lwip.h"

namespace tcpip {

class datagram_socket final : public socket {
public:
    explicit datagram_socket(int family) : socket{family, TM_SOCK_DGRAM} {}

    int bind(const tm_sockaddr &address) override;
    int connect(const tm_sockaddr &address) override;
    int send(byte_span data, const tm_sockaddr *to) override;
    int receive(std::span<std::uint8_t> buffer, bool peek, tm_sockaddr &from,
                tm_packet_info &info) override;
    void close(bool reset) override;

    // Gives a received datagram to the sockets that want it.
    static void distribute(const tm_interface &interface, const tm_sockaddr &from,
                           const tm_sockaddr &to, std::uint8_t hop_limit,
                           std::vector<std::uint8_t> data);

    // A null `interface` gives -TM_EADDRNOTAVAIL.
    int join(const tm_sockaddr &group, tm_interface *interface);
    int leave(const tm_sockaddr &group, tm_interface *interface);

    int conditions() const override;
    std::size_t bytes_to_read() const override;

private:
    struct datagram {
        std::vector<std::uint8_t> data;
        tm_sockaddr from;
        tm_packet_info info;
    };
    struct membership {
        tm_sockaddr group;
        tm_interface *interface;
    };

    static void receive_from_lwip(void *, udp_pcb *port, pbuf *packet, const ip_addr_t *source,
                                  u16_t source_port);
    bool wants(const datagram &arrived, const tm_interface &interface) const;
    void enqueue(const datagram &arrived);
    tm_interface *route(const tm_sockaddr &to) const;
    std::vector<membership>::const_iterator find_membership(const tm_sockaddr &group,
                                                            const tm_interface *interface) const;

    std::shared_ptr<udp_pcb> port_;  // shared by the sockets of that port; null before the bind
    std::deque<datagram> queue_;
    std::size_t queued_bytes_ = 0;
    std::vector<membership> memberships_;
};

struct datagram_route {
    tm_interface &interface;
    tm_sockaddr from;  // the address 0 stands for the interface's
    tm_sockaddr to;
    std::uint8_t hop_limit;
    bool loop_multicast = false;
};

// Sends without a socket. Returns a TM_ code.
int send_datagram(const datagram_route &route, byte_span data);

}  // namespace tcpip
