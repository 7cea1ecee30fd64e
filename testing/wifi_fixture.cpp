/*
 * Puts the printer on a simulated LAN and lets phones join its Wi-Fi and open sockets to it. A
 * test starts once SetUp has run; each phone then joins, has its stack configured, and connects
 * through its own interface.
 */
#include "testing/wifi_fixture.h"

#include <bit>

#include "common/network/interface/net_iface.h"
#include "kits/tcpip/ipv4.h"

// Number 3 gives "phone3" and 02:00:00:00:01:03, where the leading 2 marks a locally administered
// address. Members initialise in declaration order, so name, address and wire must stay declared
// before guest and stack, which use them.
wifi_phone::wifi_phone(machine::air &around, std::uint8_t number)
    : name{"phone" + std::to_string(number)}, address{2, 0, 0, 0, 1, number},
      guest{around, address, wire}, stack{name.c_str(), std::bit_cast<tm_mac_addr>(address), wire}
{
}

void wifi_test::SetUp()
{
    wires.attach(board.ethernet());
    printer_test::SetUp();
    if (board.ethernet().has_link()) {
        ASSERT_TRUE(wait_for_address());
    }
    board.run_for(100ms);  // services open their sockets
}

testing::AssertionResult wifi_test::join(wifi_phone &phone, const std::string &network,
                                         const std::string &passphrase)
{
    // Empty until the callback runs, which tells a missing answer from a refusal.
    std::optional<machine::wifi_guest::outcome> result;
    phone.guest.join(network, passphrase, [&](auto given) { result = given; });
    if (!wait_until([&] { return result.has_value(); }))
        return testing::AssertionFailure() << "no result";
    if (*result == machine::wifi_guest::outcome::joined)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "outcome " << static_cast<int>(*result);
}

testing::AssertionResult wifi_test::wait_for_address(std::chrono::nanoseconds limit)
{
    return wait_until([] { return net_iface_sta_ipv4_status() == 0; }, limit);
}

test_socket wifi_test::connect(const wifi_phone &phone, std::uint16_t port) const
{
    // The address comes from the LAN's DHCP settings, not from the printer.
    const machine::ip_address &printer = lan.dhcp.address;
    return test_socket::connect(
        {.ipv4 = tm_ipv4(printer[0], printer[1], printer[2], printer[3]), .port = port},
        phone.name.c_str());
}
