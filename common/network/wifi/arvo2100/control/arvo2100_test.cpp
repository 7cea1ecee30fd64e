// The printer in a Wi-Fi network, and with guests in its own.
#include <deque>
#include <random>

#include "common/base/memory/memory.h"
#include "common/network/wifi/arvo2100/access_point/access_point.h"
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/frames/security_elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/services/channels/document_fixture.h"
#include "common/system/platform/platform.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"

namespace {

class Arvo2100 : public arvo2100_test {};

TEST_F(Arvo2100, lists_the_networks_around)
{
    std::string list = run_command("wifi scan");
    EXPECT_THAT(list, testing::HasSubstr("home"));
}

// Also when a far access point of theirs is heard first.
TEST_F(Arvo2100, lists_the_nearest_networks_of_a_crowd)
{
    std::deque<machine::access_point_mac> crowd;
    auto add = [&](const std::string &name, unsigned channel, int dbm) {
        auto number = static_cast<std::uint8_t>(crowd.size());
        crowd
            .emplace_back(board.air(), machine::mac_address{2, 0, 0, 0, 8, number},
                          machine::access_point_events{}, dbm)
            .start({.name = name, .channel = channel});
    };
    add("campus", 1, -85);
    add("campus", 6, -40);
    for (unsigned i = 0; i < 80; ++i)
        add("neighbour " + std::to_string(i), 7 + i % 5, -70);
    EXPECT_THAT(run_command("wifi scan"),
                testing::AllOf(testing::HasSubstr("home"), testing::HasSubstr("campus")));
}

TEST_F(Arvo2100, uses_the_channels_of_the_country_at_once)
{
    machine::access_point_settings high = home.settings();
    high.channel = 13;
    home.access_point().start(high);
    for (std::uint8_t country : {country_germany, country_united_states}) {
        ASSERT_EQ(plat_set_country_code(country), 0);
        bool is_listed = run_command("wifi scan").find("home") != std::string::npos;
        EXPECT_EQ(is_listed, country == country_germany);
    }
}

TEST_F(Arvo2100, joins_an_open_network)
{
    machine::neighbour_networks neighbours{board.air()};
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 30s));
}

class Arvo2100AtHome : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        ASSERT_TRUE(joins_home());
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

    void save_power()
    {
        pwr_schema_set_wake_on_events(PWR_WAKE_WIFI);
        pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
        ASSERT_TRUE(wait_until([] { return pwr_mgr_request_power_down(PWR_CAUSE_IDLE) == 0; }));
    }

    std::optional<wifi_phone> phone;
};

TEST_F(Arvo2100AtHome, comes_back_after_it_was_thrown_out)
{
    home.access_point().throw_out(module_address);
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    EXPECT_TRUE(wait_for_address());
    EXPECT_TRUE(answers());
}

TEST_F(Arvo2100AtHome, stays_when_its_key_is_renewed)
{
    home.access_point().renew_pairwise_key(module_address);
    EXPECT_FALSE(wait_until([] { return !wlan_sta_is_connected(); }, 10s));
    EXPECT_TRUE(answers());
}

TEST_F(Arvo2100AtHome, leaves_it_for_a_network_that_it_cannot_join)
{
    for (const char *command : {"wifi sta security wep", "wifi sta comm_mode adhoc"}) {
        run_command("wifi sta security wpa2");
        ASSERT_TRUE(wait_for_address());
        run_command(command);
        EXPECT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }, 30s)) << command;
        EXPECT_NE(wifi_intf_get_sta_link_status(), Link_Connected);
    }
}

TEST_F(Arvo2100AtHome, tells_the_rate_that_works_best)
{
    // The report's layout: see ../data/rate_control.cpp.
    constexpr std::size_t at_39 = 18, at_65 = 21;  // Mbit/s, in wsm_rates
    std::array<std::uint16_t, std::size(wsm_rates)> failures{}, attempts{};
    attempts[at_39] = attempts[at_65] = 100;
    failures[at_65] = 90;
    std::array<std::uint8_t, 8 + 2 * sizeof failures> report;
    byte_writer out{report};
    out.le32(WIFI_INTF_STA);
    out.le32(0);
    for (std::uint16_t count : failures)
        out.le16(count);
    for (std::uint16_t count : attempts)
        out.le16(count);
    for (int i = 0; i < 2; ++i)  // each counts as much as all before it
        arvo_rate_report(report);
    EXPECT_THAT(run_command("wifi sta speed"), testing::HasSubstr("39000 kbps"));

    home.access_point().throw_out(module_address);
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    EXPECT_THAT(run_command("wifi sta speed"), testing::HasSubstr(" 0 kbps"));
}

TEST_F(Arvo2100AtHome, hears_again_after_failed_reads)
{
    for (int i = 0; i < 12; ++i) {  // more reads than the driver keeps pending
        board.usb_host().fail_next({.number = machine::arvo2100::bulk_in, .is_in = true},
                                   machine::usb_status::stalled);
        board.run_for(200ms);
    }
    EXPECT_TRUE(answers());
}

// The driver gives the module up, and has it switched off and on.
TEST_F(Arvo2100AtHome, comes_back_when_the_firmware_has_failed)
{
    module.report_exception();
    ASSERT_TRUE(wait_until([] { return !WlanIsRadioOn(); }));
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    EXPECT_TRUE(answers());
}

TEST_F(Arvo2100AtHome, answers_at_once_while_the_printer_saves_power)
{
    save_power();
    board.run_for(20s);
    unsigned suspensions = module.suspensions;
    board.run_for(60s);
    EXPECT_LE(module.suspensions, suspensions + 2);  // nothing on the air asks for the printer
    constexpr std::uint32_t most_ticks = 30;
    std::uint32_t start = tx_time_get();
    test_socket web = connect(*phone, 80);
    EXPECT_TRUE(web.is_open());
    EXPECT_LE(tx_time_get() - start, most_ticks);
}

TEST_F(Arvo2100AtHome, finds_its_network_again_while_the_printer_saves_power)
{
    save_power();
    board.run_for(20s);
    home.access_point().stop();
    board.run_for(5min);
    EXPECT_FALSE(wlan_sta_is_connected());
    home.access_point().start(home.settings());
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 90s));
    EXPECT_TRUE(wait_for_address());
    ASSERT_TRUE(join(*phone, "home", "home-network"));
    EXPECT_TRUE(answers());
}

TEST_F(Arvo2100AtHome, survives_damaged_frames_and_messages)
{
    std::vector<machine::bytes> heard;
    board.air().observe([&](const machine::air_frame &frame) {
        if (heard.size() < 500)
            heard.push_back(frame.mpdu);
    });
    phone->guest.leave();
    ASSERT_TRUE(join(*phone, "home", "home-network"));
    hand_over_damaged(heard);
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 90s));
    EXPECT_TRUE(wait_for_address());
    EXPECT_TRUE(answers());
}

// "home" announces that it goes to another channel, and the printer's own network has to follow.
TEST_F(Arvo2100AtHome, moves_with_its_network)
{
    constexpr std::uint8_t to = 11;
    ASSERT_TRUE(wait_until(has_own_network, 30s));
    machine::access_point_mac &router = home.access_point();
    machine::bytes announcement = machine::write_header({.kind = machine::frame_kind::action,
                                                         .receiver = machine::broadcast_mac,
                                                         .transmitter = router.address(),
                                                         .third = router.address()});
    constexpr std::uint8_t spectrum_management = 0, channel_switch = 4;
    constexpr std::uint8_t element_size = 3, wants_silence = 1, at_next_beacon = 1;
    for (std::uint8_t byte :
         {spectrum_management, channel_switch, std::uint8_t{WIFI_ELEMENT_CHANNEL_SWITCH},
          element_size, wants_silence, to, at_next_beacon})
        announcement.push_back(byte);
    board.air().send(router, {announcement, home.settings().channel});
    EXPECT_TRUE(wait_until(
        [] {
            return arvo_station().bss.channel == to && !arvo_station().must_be_silent &&
                   wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL) == to;
        },
        5s));
}

class Arvo2100Guests : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        ASSERT_TRUE(wait_until(has_own_network, 30s));
        board.run_for(10s);  // a late setting starts the network anew
    }

    [[nodiscard]] testing::AssertionResult join(wifi_phone &phone)
    {
        return wifi_test::join(phone, std::string{as_text(arvo_access_point().config.name())},
                               wifi_oem_default_passphrase());
    }

    // The last numbers of addresses in the printer's own network.
    static constexpr std::uint8_t printer = 1, first_phone = 3, second_phone = 4;

    wifi_phone &add_phone()
    {
        auto number = static_cast<std::uint8_t>(first_phone + phones.size());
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

TEST_F(Arvo2100Guests, get_a_quiet_channel)
{
    // It disturbs channels 1 to 7.
    machine::access_point_settings busy = home.settings();
    busy.channel = 4;
    busy.beacon_interval = 50;  // so the driver can't miss it
    home.access_point().start(busy);
    wifi_intf_set_var(WIFI_INTF_STA, WIFI_CHANNEL, 0);  // the driver chooses
    startApplyUapTimer();
    EXPECT_TRUE(
        wait_until([] { return wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL) == 8; }, 30s));
    EXPECT_EQ(arvo_access_point().channel, 8);
    EXPECT_TRUE(has_own_network());
}

TEST_F(Arvo2100Guests, find_no_network_without_a_key)
{
    run_command("wifi uap wpa_passphrase {}");
    for (const char *line : {"wifi uap security wpa2", "wifi uap security wep"}) {
        run_command(line);
        board.run_for(15s);
        EXPECT_FALSE(has_own_network()) << line;
    }
    run_command("wifi uap wpa_passphrase printer-network");
    EXPECT_TRUE(wait_until(has_own_network, 30s));
}

// The printer's network for WPA takes the handshake of WPA2, and only its group cipher is WPA's.
TEST_F(Arvo2100Guests, with_wpa2_come_into_a_network_for_wpa)
{
    run_command("wifi uap security wpa");
    ASSERT_TRUE(wait_until(
        [] { return has_own_network() && arvo_access_point().config.group == WIFI_CIPHER_TKIP; },
        30s));
    EXPECT_EQ(arvo_access_point().config.protocols, WIFI_PROTOCOL_RSN);
    EXPECT_TRUE(join(add_phone()));
}

TEST_F(Arvo2100Guests, reach_the_printer_and_each_other)
{
    wifi_phone &one = add_phone(), &other = add_phone();
    ASSERT_TRUE(join(one));
    ASSERT_TRUE(join(other));
    test_socket web = connect(one, printer, 80);
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));

    test_socket server = test_socket::listen(7777, other.name.c_str());
    test_socket client = connect(one, second_phone, 7777);
    client.write("hello");
    EXPECT_EQ(server.accept().read(5), "hello");
}

TEST_F(Arvo2100Guests, are_refused_by_the_address_filter)
{
    wifi_phone &welcome = add_phone(), &stranger = add_phone();
    run_command(("wifi uap mac_filter_add " + mac_addr_to_text(welcome.address)).c_str());
    run_command("wifi uap mac_filter_mode whitelist");
    board.run_for(15s);  // the network starts anew
    EXPECT_TRUE(join(welcome));
    EXPECT_FALSE(join(stranger));
    run_command("wifi uap mac_filter_mode blacklist");
    board.run_for(15s);
    EXPECT_FALSE(join(welcome));
    EXPECT_TRUE(join(stranger));
}

TEST_F(Arvo2100Guests, print_and_get_a_place_when_one_has_left)
{
    for (unsigned i = 0; i < arvo_max_links; ++i)
        ASSERT_TRUE(join(add_phone()));
    std::vector<test_socket> jobs;
    for (const auto &phone : phones) {
        jobs.push_back(connect(*phone, printer, 9100));
        jobs.back().write(urf_document());
        jobs.back().end_writing();
    }
    EXPECT_TRUE(wait_for_sheets(arvo_max_links));

    wifi_phone &late = add_phone();
    EXPECT_FALSE(join(late));
    phones.front()->guest.leave();
    ASSERT_TRUE(join(late));
    connect(late, printer, 9100).write(urf_document());
    EXPECT_TRUE(wait_for_sheets(arvo_max_links + 1));
}

TEST_F(Arvo2100Guests, get_what_waits_for_them_while_they_doze)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    test_socket server = test_socket::listen(7777);
    test_socket client = connect(phone, printer, 7777);
    test_socket peer = server.accept();
    phone.guest.station().doze(true);
    board.run_for(1s);
    ASSERT_TRUE(arvo_link_of(1).is_asleep);
    for (int i = 0; i < 20; ++i) {
        peer.write("ping");
        EXPECT_EQ(client.read(4), "ping");
    }
}

// A dozing phone listens for group frames only after a beacon that announces them.
TEST_F(Arvo2100Guests, hear_group_frames_while_they_doze)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    phone.guest.station().doze(true);
    board.run_for(1s);
    ASSERT_TRUE(arvo_link_of(1).is_asleep);

    constexpr std::size_t tim_control = 2;  // its lowest bit announces group frames
    bool is_announced = false;
    unsigned too_early = 0, in_time = 0;
    board.air().observe([&](const machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        if (!header || header->transmitter != arvo_access_point().mac_addr)
            return;
        if (header->kind == machine::frame_kind::beacon) {
            auto tim =
                machine::find_element(machine::elements_of(frame.mpdu), machine::element_tim);
            is_announced = (*tim)[tim_control] & 1;
        }
        if (!machine::is_data(frame.mpdu) || header->receiver != machine::broadcast_mac)
            return;
        if (is_announced)
            ++in_time;
        else
            ++too_early;
    });
    arvo_set_group_delivery(true);  // the module reports such a beacon late: no frame waits
    std::array<std::uint8_t, 60> ethernet{};
    std::fill_n(ethernet.begin(), 6, 0xFF);
    arvowifi_tx_start(arvo_access_point(), ethernet);
    board.run_for(2s);
    EXPECT_GE(in_time, 1u);
    EXPECT_EQ(too_early, 0u);
}

TEST_F(Arvo2100Guests, are_told_at_once_that_nothing_waits_for_them)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    machine::station_mac &station = phone.guest.station();
    station.doze(true);
    board.run_for(1s);
    ASSERT_TRUE(arvo_link_of(1).is_asleep);
    unsigned polls = 0, polls_for_answer = 0;
    board.air().observe([&](const machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        if (header && header->kind == machine::frame_kind::ps_poll)
            ++polls;
        else if (header && header->kind == machine::frame_kind::null &&
                 header->receiver == phone.address && polls_for_answer == 0)
            polls_for_answer = polls;
    });
    board.air().send(station, {machine::write_header({.kind = machine::frame_kind::ps_poll,
                                                      .receiver = station.bssid(),
                                                      .transmitter = phone.address}),
                               station.channel()});
    board.run_for(1s);
    EXPECT_EQ(polls_for_answer, 1u);
}

TEST_F(Arvo2100Guests, learn_that_their_network_has_ended_even_when_they_missed_it)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    phone.guest.station().patience = 1h;
    std::map<machine::frame_kind, unsigned> told;
    board.air().intercept = [&](machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        if (header->receiver != phone.address)
            return true;
        ++told[header->kind];
        return false;
    };
    run_command("wifi uap disable");
    ASSERT_TRUE(wait_until([] { return !arvo_access_point().is_up(); }, 30s));
    // Both are sent three times, since a phone may miss them.
    EXPECT_EQ(told[machine::frame_kind::deauthentication], 3u);
    EXPECT_EQ(told[machine::frame_kind::disassociation], 3u);
    ASSERT_TRUE(phone.guest.is_connected());

    board.air().intercept = nullptr;
    run_command("wifi uap enable");
    ASSERT_TRUE(wait_until(has_own_network, 30s));
    test_socket::udp(0, phone.name.c_str())
        .send_to({.ipv4 = tm_ipv4(192, 168, 223, printer), .port = 7777}, "hello");
    EXPECT_TRUE(wait_until([&] { return !phone.guest.is_connected(); }, 5s));
    EXPECT_TRUE(join(phone));
}

TEST_F(Arvo2100Guests, that_fetch_nothing_keep_nobody_waiting)
{
    ASSERT_TRUE(joins_home());
    board.run_for(10s);  // the printer's own network follows to the channel
    wifi_phone &guest = add_phone(), &neighbour = add_phone(), &other = add_phone();
    ASSERT_TRUE(join(guest));
    ASSERT_TRUE(join(other));
    ASSERT_TRUE(wifi_test::join(neighbour, "home", "home-network"));
    neighbour.stack.configure("192.168.7.4");
    guest.guest.station().patience = 1h;
    guest.guest.station().doze(true);
    board.run_for(1s);

    board.air().intercept = [&](machine::air_frame &frame) {
        return machine::read_header(frame.mpdu)->transmitter != guest.address;
    };
    std::array<std::uint8_t, 60> ethernet{};
    std::ranges::copy(guest.address, ethernet.begin());
    for (int i = 0; i < 100; ++i)
        arvowifi_tx_start(arvo_access_point(), ethernet);
    ASSERT_TRUE(arvo_link_has_frames(arvowifi_find_link_id(guest.address)));
    EXPECT_TRUE(connect(other, printer, 80).is_open());
    EXPECT_TRUE(wifi_test::connect(neighbour, 80).is_open());

    bool is_told = false;
    board.air().intercept = [&](machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        if (header->kind == machine::frame_kind::deauthentication &&
            header->receiver == guest.address)
            is_told = true;
        return header->transmitter != guest.address;
    };
    run_command("wifi uap disable");
    EXPECT_TRUE(wait_until([&] { return is_told; }, 30s)) << "its queue was full";
}

TEST_F(Arvo2100Guests, keep_their_network_when_a_beacon_names_an_impossible_channel)
{
    board.air().intercept = [&](machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        if (header && header->transmitter == home.access_point().address() &&
            (header->kind == machine::frame_kind::beacon ||
             header->kind == machine::frame_kind::probe_response)) {
            auto channel =
                machine::find_element(machine::elements_of(frame.mpdu), machine::element_channel);
            frame.mpdu[static_cast<std::size_t>(channel->data() - frame.mpdu.data())] = 165;
        }
        return true;
    };
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_FALSE(wait_until([] { return !has_own_network(); }, 20s));
    board.air().intercept = nullptr;
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
}

// One of them may be on the way to the web site, to enter the new passphrase.
TEST_F(Arvo2100Guests, keep_their_network_while_all_routers_refuse_the_passphrase)
{
    machine::access_point_mac repeater{board.air(), {2, 0, 0, 0, 8, 1}, {}, -50};
    machine::access_point_settings settings = home.settings();
    settings.channel = 11;
    repeater.start(settings);
    run_command("wifi sta wpa_passphrase an-older-one");
    run_command("wifi sta ssid home");
    ASSERT_TRUE(wait_until(wifi_sta_get_bad_passphrase, 120s));
    board.run_for(10s);
    ASSERT_TRUE(wait_until(has_own_network, 30s));
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    EXPECT_FALSE(wait_until([&] { return !phone.guest.is_connected(); }, 5min));
}

// The air itself carries 4.2 MB/s.
TEST_F(Arvo2100Guests, exchange_three_megabytes_a_second)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));
    test_socket server = test_socket::listen(7777);
    test_socket client = connect(phone, printer, 7777);
    test_socket peer = server.accept();
    const std::string data(6'000'000, 'x');
    auto transfer = [&](test_socket &from, test_socket &to) {
        std::uint32_t start = tx_time_get();
        start_test_thread([&] { from.write(data); });
        EXPECT_EQ(to.read(data.size()).size(), data.size());
        std::uint32_t ms = (tx_time_get() - start) * TX_MSEC_PER_TICK;
        EXPECT_GE(data.size() / 1000 / ms, 3u) << ms << " ms";
    };
    transfer(client, peer);
    transfer(peer, client);
}

// Whatever the module hands over, and whatever strangers send, neither halts the printer nor keeps
// it from working afterwards.
TEST_F(Arvo2100Guests, survive_damaged_frames_and_messages)
{
    machine::neighbour_networks neighbours{board.air()};
    std::vector<machine::bytes> heard;
    board.air().observe([&](const machine::air_frame &frame) {
        if (heard.size() < 500)
            heard.push_back(frame.mpdu);
    });
    run_command("wifi sta security open");
    run_command("wifi sta ssid cafe");
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    ASSERT_TRUE(wait_until(has_own_network, 60s));
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone));

    hand_over_damaged(heard);
    phone.guest.leave();
    EXPECT_TRUE(wait_until(has_own_network, 60s));
    EXPECT_TRUE(join(phone));
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 90s));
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
