#include "common/network/wifi/w5j2/card/w5j2_fixture.h"

#include <random>

#include "common/base/memory/memory.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"

namespace {

class W5j2 : public w5j2_test {};

TEST_F(W5j2, lists_the_networks_around)
{
    EXPECT_THAT(run_command("wifi scan"), testing::HasSubstr("home"));
}

TEST_F(W5j2, joins_an_open_network)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

TEST_F(W5j2, survives_being_pulled_out)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    std::minstd_rand random{1};
    std::uint32_t free_memory = 0;
    for (int round = 0; round < 100; ++round) {
        board.run_for(std::chrono::milliseconds{random() % 500});
        board.run_for(std::chrono::milliseconds{random() % 8000});
        if (round == 10)
            free_memory = mem_get_free_size();
    }
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    EXPECT_GE(mem_get_free_size() + 20'000, free_memory);
}

class W5j2AtHome : public w5j2_test {
protected:
    void SetUp() override
    {
        w5j2_test::SetUp();
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase home-network");
        ASSERT_TRUE(has_address());
        phone.emplace(board.air(), std::uint8_t{3});
        ASSERT_TRUE(join(*phone, "home", "home-network"));
        phone->stack.configure("192.168.7.3");
    }

    bool answers()
    {
        test_socket web = connect(*phone, 80);
        web.write("GET / HTTP/1.0\r\n\r\n");
        return web.read_to_end().starts_with("HTTP/1.");
    }

    std::optional<wifi_phone> phone;
};

TEST_F(W5j2AtHome, comes_back_after_it_was_thrown_out)
{
    ASSERT_TRUE(answers());
    home.access_point().throw_out({2, 0, 0, 0, 2, 1});
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    EXPECT_TRUE(has_address());
    EXPECT_TRUE(answers());
}

TEST_F(W5j2AtHome, answers_at_once_while_the_printer_saves_power)
{
    pwr_schema_set_wake_on_events(PWR_WAKE_WIFI);
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    ASSERT_TRUE(wait_until([] { return pwr_mgr_request_power_down(PWR_CAUSE_IDLE) == 0; }));
    ASSERT_TRUE(wait_until([&] { return module.suspensions > 0; }));
    std::uint32_t start = tx_time_get();
    test_socket web = connect(*phone, 80);
    EXPECT_TRUE(web.is_open());
    EXPECT_LE(tx_time_get() - start, 30u);
}

}  // namespace
