#include <random>

#include "common/base/memory/memory.h"
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"

namespace {

class Arvo2100 : public arvo2100_test {};

TEST_F(Arvo2100, lists_the_networks_around)
{
    std::string list = run_command("wifi scan");
    EXPECT_THAT(list, testing::HasSubstr("home"));
}

TEST_F(Arvo2100, joins_an_open_network)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 30s));
}

class Arvo2100Guests : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        run_command("wifi uap security open");
        ASSERT_TRUE(wait_until(
            [] {
                const arvowifi_vif &vif = arvo_access_point();
                return vif.join_status == ARVO_AP_STARTED && !vif.config.privacy;
            },
            30s));
        board.run_for(10s);  // a late setting starts the network anew
    }

    static std::string name() { return std::string{as_text(arvo_access_point().config.name())}; }

    wifi_phone &add_phone()
    {
        auto number = static_cast<std::uint8_t>(phones.size() + 3);
        wifi_phone &phone = *phones.emplace_back(std::make_unique<wifi_phone>(board.air(), number));
        phone.stack.configure(("192.168.223." + std::to_string(number)).c_str());
        return phone;
    }

    static test_socket connect(const wifi_phone &phone, std::uint8_t host, std::uint16_t port)
    {
        return test_socket::connect({.ipv4 = tm_ipv4(192, 168, 223, host), .port = port},
                                    phone.name.c_str());
    }

    std::vector<std::unique_ptr<wifi_phone>> phones;
};

TEST_F(Arvo2100Guests, reach_the_printer_and_each_other)
{
    wifi_phone &one = add_phone(), &other = add_phone();
    ASSERT_TRUE(join(one, name(), ""));
    ASSERT_TRUE(join(other, name(), ""));
    test_socket web = connect(one, 1, 80);
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));

    test_socket server = test_socket::listen(7777, other.name.c_str());
    test_socket client = connect(one, 4, 7777);
    client.write("hello");
    EXPECT_EQ(server.accept().read(5), "hello");
}

TEST_F(Arvo2100Guests, get_a_place_when_one_has_left)
{
    for (int i = 0; i < 8; ++i)
        ASSERT_TRUE(join(add_phone(), name(), ""));
    wifi_phone &ninth = add_phone();
    EXPECT_FALSE(join(ninth, name(), ""));
    phones.front()->guest.leave();
    EXPECT_TRUE(join(ninth, name(), ""));
}

TEST_F(Arvo2100, survives_being_pulled_out)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    std::minstd_rand random{1};
    std::uint32_t free_memory = 0;
    for (int round = 0; round < 100; ++round) {
        board.usb_host().unplug();
        board.run_for(std::chrono::milliseconds{random() % 500});
        board.usb_host().plug_again();
        board.run_for(std::chrono::milliseconds{random() % 8000});
        if (round == 10)
            free_memory = mem_get_free_size();
    }
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    EXPECT_GE(mem_get_free_size() + 20'000, free_memory);
}

}  // namespace
