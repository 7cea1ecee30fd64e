// wifi_fixture.h: the whole printer on the test LAN, by cable or by Wi-Fi, with phones in the air.
// All in simulated time.
//
//     class Guests : public wifi_test {};
//
//     TEST_F(Guests, print)
//     {
//         wifi_phone phone{board.air(), 3};
//         ASSERT_TRUE(join(phone, "home", "home-network"));
//         phone.stack.configure("192.168.7.3");
//         connect(phone, 9100).write(job);
//     }
//
// To start without the cable, unplug it before SetUp(). The LAN's servers and its peer are those of
// network_test.
#pragma once

#include <optional>
#include <string>

#include "machine/network/lan_switch.h"
#include "machine/network/test_lan.h"
#include "machine/radio/guest.h"
#include "machine/radio/networks.h"
#include "testing/lan_host.h"
#include "testing/loopback.h"
#include "testing/printer_fixture.h"

// A guest with an interface of its own in the printer's TCP/IP stack: see lan_host.h. Each needs
// another number, from which its name and address follow.
struct wifi_phone {
    wifi_phone(machine::air &around, std::uint8_t number);

    const std::string name;
    const machine::mac_address address;
    machine::cable wire;
    machine::wifi_guest guest;
    lan_host stack;
};

class wifi_test : public printer_test {
protected:
    // Waits until the printer has its address, unless the cable is unplugged.
    void SetUp() override;

    [[nodiscard]] testing::AssertionResult join(wifi_phone &phone, const std::string &network,
                                                const std::string &passphrase);

    // Waits until the printer has its IPv4 address.
    [[nodiscard]] testing::AssertionResult wait_for_address(std::chrono::nanoseconds limit = 60s);

    // To the printer, wherever it is on the LAN.
    test_socket connect(const wifi_phone &phone, std::uint16_t port) const;

    machine::lan_switch wires;
    machine::test_lan lan{wires.uplink()};
    machine::home_network home{board.air(), wires};
};
