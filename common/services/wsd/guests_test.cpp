// A guest of the printer's own Wi-Fi network subscribes to events, while the printer is in another.
// Addresses in the printer's own begin with 192.168.223, those in the other with 192.168.7.
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/wsd_fixture.h"

namespace {

class WsdGuests : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        ASSERT_TRUE(joins_home());
        board.run_for(10s);  // the printer's own network moves to the channel of "home"
        const std::string name = wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX) +
                                 wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID);
        guest.emplace(board.air(), std::uint8_t{3});
        ASSERT_TRUE(join(*guest, name, wifi_intf_get_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE)));
        guest->stack.configure("192.168.223.3");
        neighbour.emplace(board.air(), std::uint8_t{4});
        ASSERT_TRUE(join(*neighbour, "home", "home-network"));
        neighbour->stack.configure("192.168.7.4");
    }

    std::optional<wifi_phone> guest, neighbour;
};

TEST_F(WsdGuests, have_events_sent_to_nobody_outside_their_network)
{
    constexpr std::uint16_t port = 5357;
    test_socket at_guest = test_socket::listen(port, guest->name.c_str());
    test_socket at_neighbour = test_socket::listen(port, neighbour->name.c_str());
    for (const char *address : {"http://192.168.7.4:5357/", "http://192.168.223.3:5357/"}) {
        test_client client{web_services_port};
        client.socket = test_socket::connect(
            {.ipv4 = tm_ipv4(192, 168, 223, 1), .port = web_services_port}, guest->name.c_str());
        std::string subscription = wsd_subscription(wsd_print_namespace, address);
        EXPECT_EQ(client.post("/printer", subscription, wsd_plain_type).status, 200);
    }
    web_service_notify(wsd_print_service, "JobStatusEvent", [](xml_writer &) {});
    EXPECT_TRUE(at_guest.accept().is_open());
    EXPECT_FALSE(at_neighbour.accept().is_open());
}

}  // namespace
