#include "common/network/wifi/w5j2/card/w5j2_fixture.h"

#include <cstdlib>
#include <random>

#include "common/base/memory/memory.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"
#include "common/network/wifi/w5j2/supplicant/supplicant.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "machine/radio/adhoc_mac.h"

namespace {

class W5j2 : public w5j2_test {};

TEST_F(W5j2, lists_the_networks_around)
{
    EXPECT_THAT(run_command("wifi scan"), testing::HasSubstr("home"));
}

TEST_F(W5j2, has_an_address_of_its_own_for_the_printers_network)
{
    auto expected = std::to_array(wifi_intf_get_info(WIFI_INTF_STA).mac_addr);
    expected[0] ^= 2;  // the bit that marks an address as a local one
    EXPECT_EQ(std::to_array(wifi_intf_get_info(WIFI_INTF_UAP).mac_addr), expected);
}

TEST_F(W5j2, joins_an_open_network)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

TEST_F(W5j2, comes_back_to_an_open_network_that_was_gone)
{
    machine::access_point_mac point{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    point.start({.name = "kiosk", .channel = 3});
    run_command("wifi sta security open");
    run_command("wifi sta ssid kiosk");
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    point.stop();
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }, 60s));
    board.run_for(60s);
    point.start({.name = "kiosk", .channel = 8});
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

TEST_F(W5j2, comes_back_to_a_network_with_a_wep_key)
{
    machine::access_point_settings settings = home.settings();
    settings.security = {.type = machine::network_security::kind::wep};
    settings.security.wep_keys[0] = {'a', 'b', 'c', 'd', 'e'};
    home.access_point().start(settings);
    run_command("wifi sta wep_auth_mode shared");
    run_command("wifi sta wep_key 0 abcde");
    run_command("wifi sta ssid home");
    ASSERT_TRUE(wait_for_address());
    home.access_point().throw_out(module_address);
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

TEST_F(W5j2, joins_a_network_that_has_no_wep_key_any_more)
{
    machine::access_point_settings settings = home.settings();
    settings.security = {.type = machine::network_security::kind::wep};
    settings.security.wep_keys[0] = {'a', 'b', 'c', 'd', 'e'};
    home.access_point().start(settings);
    run_command("wifi sta wep_key 0 abcde");
    run_command("wifi sta ssid home");
    ASSERT_TRUE(wait_for_address());
    settings.security = {};
    home.access_point().start(settings);
    lan.dhcp_messages.clear();
    run_command("wifi sta security open");
    EXPECT_TRUE(wait_until([&] { return !lan.dhcp_messages.empty(); }, 60s));
}

TEST_F(W5j2, joins_a_hidden_network)
{
    machine::access_point_mac point{board.air(), {2, 0, 0, 0, 9, 9}, {}};
    machine::network_security wpa2{.type = machine::network_security::kind::wpa2,
                                   .passphrase = "secret-words"};
    point.start({.name = "secret", .is_hidden = true, .channel = 3, .security = wpa2});
    run_command("wifi sta ssid secret");
    run_command("wifi sta wpa_passphrase secret-words");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

// The farther one is found first, and offers a weaker cipher.
TEST_F(W5j2, joins_a_network_with_two_access_points)
{
    machine::access_point_mac farther{board.air(), {2, 0, 0, 0, 9, 9}, {}, -75};
    machine::network_security mixed{.type = machine::network_security::kind::wpa_and_wpa2,
                                    .passphrase = home.passphrase,
                                    .group = machine::cipher_suite::tkip};
    farther.start({.name = home.name, .channel = 1, .security = mixed});
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_TRUE(wait_for_address());
}

// The module takes the group's key for one of WEP.
TEST_F(W5j2, comes_back_to_a_network_with_a_wep_group_key)
{
    machine::access_point_settings settings = home.settings();
    settings.security.type = machine::network_security::kind::wpa;
    settings.security.pairwise = {machine::cipher_suite::tkip};
    settings.security.group = machine::cipher_suite::wep104;
    home.access_point().start(settings);
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    ASSERT_TRUE(wait_for_address());
    EXPECT_FALSE(lan.dhcp_messages.empty());
    home.access_point().throw_out(module_address);
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

// The supplicant looks for the network all the time.
TEST_F(W5j2, lists_all_networks_while_it_tries_a_wrong_passphrase)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase other-words");
    board.run_for(30s);
    for (int round = 0; round < 10; ++round) {
        EXPECT_THAT(run_command("wifi scan"),
                    testing::AllOf(testing::HasSubstr("home"), testing::HasSubstr("cafe")));
        board.run_for(700ms);
    }
}

// Its address is fixed, so only the passphrase keeps it out.
TEST_F(W5j2, is_in_no_network_with_a_wrong_passphrase)
{
    run_command("net config 192.168.7.50 255.255.255.0 192.168.7.1");
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase other-words");
    EXPECT_FALSE(wait_for_address());
}

TEST_F(W5j2, starts_a_module_again_that_hangs)
{
    module.core()->is_silent = true;
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_TRUE(wait_for_address(180s));
}

// Its neighbour has gone, and comes back with an ad hoc network of its own.
TEST_F(W5j2, follows_an_ad_hoc_network)
{
    machine::adhoc_mac other{board.air(), {2, 0, 0, 0, 7, 7}, {}};
    other.start({.name = "table", .bssid = {2, 1, 1, 1, 1, 1}, .channel = 3});
    run_command("wifi sta ssid table");
    run_command("wifi sta comm_mode adhoc");
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    other.stop();
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }, 30s));
    board.run_for(20s);
    other.start({.name = "table", .bssid = {2, 1, 1, 1, 1, 2}, .channel = 9});
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    run_command("wifi sta disable");
    EXPECT_TRUE(wait_until([] { return !dlan_station().link_up; }));
}

TEST_F(W5j2, lists_the_elements_of_its_own_network)
{
    ASSERT_TRUE(wait_until([] { return wifi_intf_get_info(WIFI_INTF_UAP).ssid[0] != 0; }));
    // Interface, slot, mask of frames, element.
    EXPECT_THAT(run_command("wifi customie 1 2 0x10 dd03010203"),
                testing::HasSubstr("IE Index: 2, Mask: 10, IE_length: 5"));
    EXPECT_THAT(run_command("wifi customie 1 2 0 dd03010203"),
                testing::Not(testing::HasSubstr("IE Index")));
    EXPECT_THAT(run_command("wifi customie 3 2 0x10 dd03010203"), testing::HasSubstr("can't"));
    EXPECT_THAT(run_command("wifi customie 1 2 0x10010 dd03010203"), testing::HasSubstr("Usage"));
}

TEST_F(W5j2, survives_being_pulled_out)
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
    constexpr std::uint32_t usual_variation = 20'000;
    EXPECT_GE(mem_get_free_size() + usual_variation, free_memory);
}

// Whatever a user does, at any moment: in the end the printer is where it was told to be.
class HastyUser : public w5j2_test, public testing::WithParamInterface<unsigned> {};

TEST_P(HastyUser, finds_the_printer_at_home)
{
    machine::neighbour_networks neighbours{board.air()};
    constexpr const char *orders[] = {
        "wifi scan",
        "wifi sta ssid cafe",
        "wifi sta ssid home",
        "wifi sta security open",
        "wifi sta security wpa2",
        "wifi sta wpa_passphrase other-words",
        "wifi sta wpa_passphrase home-network",
        "wifi sta wps start",
        "wifi sta wps cancel",
        "wifi sta disable",
        "wifi sta enable",
        "wifi uap disable",
        "wifi uap enable",
    };
    const std::function<void()> accidents[] = {
        [&] { home.access_point().throw_out(module_address); },
        [&] { home.access_point().start(home.settings()); },
        [&] {
            board.usb_host().unplug();
            board.run_for(1s);
            board.usb_host().plug_again();
        },
    };
    std::minstd_rand random{GetParam()};
    for (int i = 0; i < 40; ++i) {
        std::size_t choice = random() % (std::size(orders) + std::size(accidents));
        if (choice < std::size(orders))
            run_command(orders[choice]);
        else
            accidents[choice - std::size(orders)]();
        board.run_for(std::chrono::milliseconds{random() % 6000});
    }
    run_command("wifi sta wps cancel");
    run_command("wifi sta enable");
    run_command("wifi sta ssid home");
    run_command("wifi sta security wpa2");
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_TRUE(wait_for_address(120s));
    board.run_for(30s);
    EXPECT_TRUE(wlan_sta_is_connected());
}
INSTANTIATE_TEST_SUITE_P(, HastyUser, testing::Values(2u, 6u));  // seeds

class W5j2AtHome : public w5j2_test {
protected:
    void SetUp() override
    {
        w5j2_test::SetUp();
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase home-network");
        ASSERT_TRUE(wait_for_address());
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
    home.access_point().throw_out(module_address);
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    EXPECT_TRUE(wait_for_address());
    EXPECT_TRUE(answers());
}

TEST_F(W5j2AtHome, stays_when_its_key_is_renewed)
{
    home.access_point().renew_pairwise_key(module_address);
    EXPECT_FALSE(wait_until([] { return !wlan_sta_is_connected(); }, 10s));
    EXPECT_TRUE(answers());
}

TEST_F(W5j2AtHome, counts_frames_that_arrive_as_sent)
{
    dlan_counters counters{};
    ASSERT_EQ(wosl_req_stats(dlan_station_interface(), counters), 0);
    EXPECT_EQ(counters[COUNTED_FAILURES], 0u);
    EXPECT_EQ(counters[COUNTED_MISSING_ACKS], 0u);
    EXPECT_GT(counters[COUNTED_SENT], 0u);
}

TEST_F(W5j2AtHome, has_its_own_network_on_the_same_channel)
{
    const unsigned channel = machine::home_network::settings().channel;
    EXPECT_TRUE(wait_until([=] {
        dlan_uap_bss_config_rec config{};
        wosl_uap_get_config(dlan_uap_interface(), config);
        return config.channel == channel;
    }));
    EXPECT_THAT(run_command("wifi uap info"),
                testing::HasSubstr("Current Channel: " + std::to_string(channel)));
}

TEST_F(W5j2AtHome, starts_again_after_it_was_lost_while_it_slept)
{
    run_command("wifi usbsuspend");
    board.usb_host().unplug();
    ASSERT_TRUE(wait_until([] { return !WlanIsRadioOn(); }));
    board.usb_host().plug_again();
    EXPECT_TRUE(wait_until(WlanIsRadioOn, 60s));
}

// The supplicant would join again as soon as the module is switched on for a scan.
TEST_F(W5j2AtHome, leaves_no_supplicant_behind_when_wifi_is_switched_off)
{
    run_command("wifi disable");
    ASSERT_TRUE(wait_until(WlanIsPoweredOff));
    EXPECT_EQ(SupConfig({}), -1);
}

TEST_F(W5j2AtHome, stays_where_it_is_when_another_access_point_is_nearer)
{
    machine::access_point_mac nearer{board.air(), {2, 0, 0, 0, 9, 9}, {}, -30};
    machine::access_point_settings settings = home.settings();
    settings.channel = 1;
    nearer.start(settings);
    run_command("wifi scan");
    board.run_for(20s);
    EXPECT_TRUE(nearer.stations().empty());
    EXPECT_TRUE(answers());
}

// Whoever looks for printers asks a group.
TEST_F(W5j2AtHome, hears_the_groups_that_it_belongs_to)
{
    constexpr unsigned queries = 20;
    // The phone asks the group 224.0.0.x. Returns how many frames the printer has received
    // meanwhile.
    auto count_heard = [&](std::uint8_t last_byte) {
        machine::frame query{1, 0, 0x5E, 0, 0, last_byte};
        machine::append(query, phone->address);
        machine::append(query, machine::bytes{0x88, 0xB5});  // an Ethernet type for experiments
        query.resize(60);
        std::uint32_t before = dlan_station_interface().stats.rx_packets;
        for (unsigned i = 0; i < queries; ++i)
            phone->guest.station().send(query);
        board.run_for(1s);
        return dlan_station_interface().stats.rx_packets - before;
    };
    EXPECT_GE(count_heard(0xFB), queries);      // mDNS
    EXPECT_LT(count_heard(0x77), queries / 2);  // nobody's
}

TEST_F(W5j2AtHome, stays_in_reach_when_its_consent_to_sleep_was_lost)
{
    // The module asks again after each rest, and the next command is the consent.
    ASSERT_TRUE(wait_until([] { return dlan_adapter.power_state == DLAN_ASLEEP; }));
    board.usb_host().fail_next({.number = machine::w5j2_command_port, .is_in = false},
                               machine::usb_status::stalled);
    EXPECT_TRUE(answers());
    board.run_for(5s);
    EXPECT_TRUE(answers());
}

TEST_F(W5j2AtHome, stays_in_reach_when_its_consent_to_sleep_is_never_answered)
{
    ASSERT_TRUE(wait_until([] { return dlan_adapter.power_state == DLAN_ASLEEP; }));
    module.core()->is_silent = true;
    EXPECT_TRUE(answers());
    ASSERT_TRUE(wait_until([] { return dlan_adapter.power_state == DLAN_SLEEP_CONFIRMED; }));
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
    EXPECT_LE(tx_time_get() - start, 3 * TX_TICKS_PER_SECOND / 10);
}

// The module sends random events, and random answers to what it is asked.
class DamagedAnswers : public w5j2_test {
protected:
    void SetUp() override
    {
        w5j2_test::SetUp();
        board.run_for(10s);
        module.is_unanswering = true;
    }

    machine::bytes random_bytes(std::size_t most)
    {
        machine::bytes bytes(random() % most);
        bool is_sparse = random() % 2;
        for (std::uint8_t &byte : bytes)
            byte = static_cast<std::uint8_t>(is_sparse && random() % 4 ? 0 : random() >> 8);
        return bytes;
    }

    // As if the module had sent it.
    static void hand_over(const machine::bytes &transfer, dlan_port port)
    {
        dlan_buffer buffer = wlan_alloc_buffer(transfer.size(), 0, DLAN_COMMAND);
        std::ranges::copy(transfer, buffer->data().begin());
        dlan_usb_read_done(std::move(buffer), port);
        dlan_run_main_loop();
    }

    void send_event()
    {
        machine::bytes event(8);
        byte_writer header{event};
        header.le32(dlan_event_type);
        header.le16(static_cast<std::uint16_t>(random() % 100));  // its code
        header.u8(0);                                             // the interface's number
        header.u8(static_cast<std::uint8_t>(random() % 2));       // and type
        machine::append(event, random_bytes(400));
        hand_over(event, DLAN_COMMAND_PORT);
    }

    // The header is right, but for the result, and sometimes the body begins as the command's.
    void answer()
    {
        constexpr std::size_t header_at = sizeof dlan_command_type, result_at = header_at + 6,
                              body_at = header_at + wlan_command_header;
        machine::bytes answer = std::exchange(module.asked, {});
        std::size_t kept =
            random() % 2 ? std::min<std::size_t>(answer.size(), body_at + random() % 40) : body_at;
        answer.resize(kept);
        answer[header_at + 1] |= wlan_response_bit >> 8;
        answer[result_at] = random() % 8 == 0 ? 1 : 0;  // 1: refused
        machine::append(answer, random_bytes(random() % 8 ? 200 : 2000));
        hand_over(answer, DLAN_COMMAND_PORT);
    }

    void ask()
    {
        constexpr wlan_request questions[] = {
            WLAN_REQ_SCAN,          WLAN_REQ_MAC_ADDRESS,    WLAN_REQ_RADIO,
            WLAN_REQ_RTS_THRESHOLD, WLAN_REQ_STATISTICS,     WLAN_REQ_SIGNAL,
            WLAN_REQ_VERSION_TEXT,  WLAN_REQ_UAP_STATIONS,   WLAN_REQ_RATE_CONFIG,
            WLAN_REQ_TX_POWER,      WLAN_REQ_PS_MODE,        WLAN_REQ_INACTIVITY,
            WLAN_REQ_SLEEP_PERIOD,  WLAN_REQ_SLEEP_TIMING,   WLAN_REQ_UAP_PS_MODE,
            WLAN_REQ_REGISTER,      WLAN_REQ_EEPROM,         WLAN_REQ_MEMORY,
            WLAN_REQ_CLOCKS,        WLAN_REQ_WORLDWIDE_SAFE, WLAN_REQ_CUSTOM_IE,
            WLAN_REQ_UAP_CONFIG};
        wlan_request question = questions[random() % std::size(questions)];
        auto request = std::make_unique<dlan_request_rec>(
            question, question == WLAN_REQ_SCAN ? DLAN_SET : DLAN_GET);
        request->set(dlan_first_value, random() % 6);
        wosl_post_request(random() % 4 ? dlan_station_interface() : dlan_uap_interface(),
                          std::move(request));
    }

    std::minstd_rand random{1};
};

// The environment variable W5J2_DAMAGED_ANSWERS says how many.
TEST_F(DamagedAnswers, do_no_harm)
{
    const char *wanted = std::getenv("W5J2_DAMAGED_ANSWERS");
    for (long left = wanted ? std::atol(wanted) : 20'000; left > 0; --left) {
        if (!module.asked.empty())
            answer();
        else if (random() % 2)
            send_event();
        else
            ask();
        if (left % 8 == 0)
            board.run_for(1ms);
    }
    module.is_unanswering = false;
    board.usb_host().unplug();
    board.run_for(1s);
    board.usb_host().plug_again();
    EXPECT_TRUE(wait_until(WlanIsRadioOn));
}

}  // namespace
