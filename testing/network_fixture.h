// network_fixture.h: the whole printer on the test LAN, with its IPv4 address. All in simulated
// time.
//
//     class RawPort : public network_test {};
//
//     TEST_F(RawPort, prints)
//     {
//         connect(9100).write(job);
//         ASSERT_TRUE(wait_for_sheets(1));
//     }
//
// Every frame passes through the firmware's driver and the MAC. To change the LAN's servers, do so
// before SetUp(). For multicasts and broadcasts use lan.send() and lan.datagrams.
#pragma once

#include <optional>

#include "machine/network/test_lan.h"
#include "testing/lan_host.h"
#include "testing/loopback.h"
#include "testing/printer_fixture.h"

class network_test : public printer_test {
protected:
    // The peer's interface, for test_socket::listen() and udp(). Its address is 192.168.7.2.
    static constexpr const char *peer_name = "peer";

    void SetUp() override;

    static tm_sockaddr printer_port(std::uint16_t port);
    // A connection from the peer.
    static test_socket connect(std::uint16_t port);

    machine::test_lan lan{board.ethernet()};
    std::optional<lan_host> peer;
};
