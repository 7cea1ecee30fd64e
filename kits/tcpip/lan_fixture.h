// lan_fixture.h: the stack alone, with one open interface on the test LAN and no address.
#pragma once

#include <optional>

#include "kits/tcpip/ipv4.h"
#include "machine/core/clock.h"
#include "machine/network/test_lan.h"
#include "testing/kernel_fixture.h"
#include "testing/lan_host.h"
#include "testing/loopback.h"

using namespace std::chrono_literals;
using machine::ip;

class lan_fixture : public kernel_test {
protected:
    static constexpr tm_mac_addr own_mac = {0x02, 0x11, 0x22, 0x33, 0x44, 0x55};
    static constexpr std::uint32_t own_address = tm_ipv4(192, 168, 7, 20);
    static constexpr std::uint32_t server_address = tm_ipv4(192, 168, 7, 1);

    void SetUp() override
    {
        kernel_test::SetUp();
        start_loopback();
        interface = host.emplace("eth", own_mac, cable).interface();
        ASSERT_EQ(tfOpenInterface(interface), TM_ENOERROR);
    }

    // Gives the interface `own_address`.
    void configure() { host->configure(inet_addr_to_text(own_address).c_str()); }
    // Adds a second interface of the same stack, "peer", as another host of the LAN.
    void add_peer()
    {
        peer.emplace("peer", tm_mac_addr{2, 0, 0, 0, 0, 2}, lan.peer_cable())
            .configure("192.168.7.2");
    }

    static void run_for(std::chrono::milliseconds time) { tx_thread_sleep(time / 10ms); }

    machine::cable cable;
    machine::test_lan lan{cable};
    std::optional<lan_host> host, peer;
    tm_interface *interface = nullptr;
};
