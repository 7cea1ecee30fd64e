#include "testing/network_fixture.h"

#include "common/network/interface/net_iface.h"

void network_test::SetUp()
{
    printer_test::SetUp();
    ASSERT_TRUE(wait_until([] { return net_iface_sta_ipv4_status() == 0; }));
    peer.emplace(peer_name, tm_mac_addr{2, 0, 0, 0, 0, 2}, lan.peer_cable())
        .configure("192.168.7.2");
    board.run_for(100ms);  // services open their sockets
}

tm_sockaddr network_test::printer_port(std::uint16_t port)
{
    tm_sockaddr address{.port = port};
    net_iface_get_ipv4_addr(net_iface_main_index(), &address.ipv4);
    return address;
}

test_socket network_test::connect(std::uint16_t port)
{
    return test_socket::connect(printer_port(port), peer_name);
}
