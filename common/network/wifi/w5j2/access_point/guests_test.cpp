// Phones in the printer's own network, as it is after the first start: with WPA and WPA2.
#include "common/network/wifi/w5j2/card/w5j2_fixture.h"

#include <random>

#include "common/network/wifi/interface/uap_print_jobs.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

// Starts each test with the printer's network up and no phones. Every phone has an IP stack of its
// own, chosen by its name when a socket is opened; a socket opened without a name is the
// printer's.
class W5j2Guests : public w5j2_test {
protected:
    void SetUp() override
    {
        w5j2_test::SetUp();
        ASSERT_TRUE(wait_until([] { return dlan_uap_interface().bss_started; }, 30s));
        // Without this wait, a phone could join just before that restart and lose its network in
        // the middle of a test.
        board.run_for(10s);  // a late setting starts the network anew
    }

    static std::string name()
    {
        // The prefix and the rest of the name are stored apart, but phones see them as one.
        return wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX) +
               wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID);
    }

    // Its address in the printer's network ends with its number, from 3 on.
    wifi_phone &add_phone()
    {
        // Counted before the phone is added: the first gets 3 and the second 4, on which
        // second_phone relies.
        auto number = static_cast<std::uint8_t>(phones.size() + 3);
        // Held by pointer, so that references to earlier phones stay valid when the vector grows.
        wifi_phone &phone = *phones.emplace_back(std::make_unique<wifi_phone>(board.air(), number));
        phone.stack.configure(("192.168.223." + std::to_string(number)).c_str());
        return phone;
    }

    static test_socket connect(const wifi_phone &phone, std::uint8_t host, std::uint16_t port)
    {
        return test_socket::connect({.ipv4 = tm_ipv4(192, 168, 223, host), .port = port},
                                    phone.name.c_str());
    }

    static constexpr std::uint8_t printer = 1, second_phone = 4;  // addresses in that network
    const std::string passphrase = wifi_oem_default_passphrase();
    machine::neighbour_networks neighbours{board.air()};
    std::vector<std::unique_ptr<wifi_phone>> phones;
};

TEST_F(W5j2Guests, reach_the_printer_and_each_other)
{
    // Initialised from left to right, so `other` is the one with the address second_phone.
    wifi_phone &one = add_phone(), &other = add_phone();
    EXPECT_FALSE(join(one, name(), "not-the-word"));
    ASSERT_TRUE(join(one, name(), passphrase));
    ASSERT_TRUE(join(other, name(), passphrase));
    EXPECT_THAT(run_command("wifi uap info"), testing::HasSubstr("02:"));  // a phone's address

    // Port 9100 takes raw print data. The printer ends its reply to a PJL command with a form
    // feed, up to which the test reads.
    test_socket job = connect(one, printer, 9100);
    job.write("\033%-12345X@PJL ECHO one\r\n");
    EXPECT_THAT(job.read_through("\f"), testing::HasSubstr("ECHO one"));

    // Listens on the other phone's stack before the first one connects. The printer has to pass
    // the data on between its two guests.
    test_socket server = test_socket::listen(7777, other.name.c_str());
    test_socket client = connect(one, second_phone, 7777);
    client.write("hello");
    EXPECT_EQ(server.accept().read(5), "hello");
}

// The neighbour "cafe" is on another channel.
TEST_F(W5j2Guests, keep_scans_on_their_channel_while_they_print)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone, name(), passphrase));
    EXPECT_EQ(wifi_uap_scan_channel_lock(), 0u);
    test_socket job = connect(phone, printer, 9100);
    job.write("\033%-12345X@PJL ECHO one\r\n");
    // Once the reply is here, the printer has surely begun the job, so the scan below falls into
    // it.
    job.read_through("\f");
    EXPECT_THAT(run_command("wifi scan"), testing::Not(testing::HasSubstr("cafe")));
    // Ends the job; reading to the end then waits until the printer has closed the connection,
    // too. The second scan finds the neighbour, which shows that it was missing before because of
    // the job and not because it was out of reach.
    job.end_writing();
    job.read_to_end();
    EXPECT_THAT(run_command("wifi scan"), testing::HasSubstr("cafe"));
}

// One of them may be on the way to the web site, to enter the new passphrase.
TEST_F(W5j2Guests, keep_their_network_while_all_routers_refuse_the_passphrase)
{
    // A second router with the name and passphrase of the first, but on channel 11, so that one
    // refusal isn't the last word on the network.
    machine::access_point_mac repeater{board.air(), {2, 0, 0, 0, 8, 1}, {}, -50};
    machine::access_point_settings settings = home.settings();
    settings.channel = 11;
    repeater.start(settings);
    run_command("wifi sta wpa_passphrase an-older-one");
    run_command("wifi sta ssid home");
    ASSERT_TRUE(wait_until(wifi_sta_get_bad_passphrase, 120s));
    // The attempts to join the router may have disturbed the printer's own network, so it gets
    // time to settle and is checked anew before the phone joins.
    board.run_for(10s);
    ASSERT_TRUE(wait_until([] { return dlan_uap_interface().bss_started; }, 30s));
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone, name(), passphrase));
    // This wait is meant to run out: it ends early only if the phone loses its connection within
    // the five minutes.
    EXPECT_FALSE(wait_until([&] { return !phone.guest.is_connected(); }, 5min));
}

TEST_F(W5j2Guests, have_keys_that_are_renewed_and_none_of_zeros)
{
    dlan_uap_bss_config_rec config{};
    ASSERT_EQ(wosl_uap_get_config(dlan_uap_interface(), config), 0);
    EXPECT_GT(config.group_rekey_seconds, 0u);

    // Keys count from 0 here, so this one arrives in wep_keys[1]. Its five characters are a 40-bit
    // WEP key.
    run_command("wifi uap wep_key 1 abcde");
    run_command("wifi uap wep_cur_key 1");
    // The commands can return before the module has the new settings, so the configuration is read
    // again until the protocol has changed.
    ASSERT_TRUE(wait_until([&] {
        wosl_uap_get_config(dlan_uap_interface(), config);
        return config.protocol == UAP_WEP;
    }));
    EXPECT_EQ(config.wep_keys[1].length, 5);
    // A length of 0 marks a key as absent. With another length, its zero bytes would count as a
    // key that everybody knows.
    for (unsigned unset : {0, 2, 3})
        EXPECT_EQ(config.wep_keys[unset].length, 0) << unset;
}

// Linux sends nothing until its request for block acknowledgement is answered.
TEST_F(W5j2Guests, get_an_answer_about_block_acknowledgement)
{
    // The frame: header | category, action, token (1 each) | result, or what is wished for (6)
    constexpr std::size_t body_at = wifi_mgmt_header_size, frame_size = body_at + 9;
    // Category 3 is block acknowledgement. The answer repeats the request's token, which tells it
    // from other answers on the air. In the request below, the bytes 2 and 16 form 0x1002, low
    // byte first; the window starts at bit 6, and 0x1002 >> 6 is 64.
    constexpr std::uint8_t category = 3, request = 0, response = 1, token = 7;
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone, name(), passphrase));
    bool is_answered = false;
    // Hears all frames on the air, not only the printer's answer. The size is compared first, as
    // shorter frames lack the bytes that are looked at next, and |= keeps a match when other
    // frames follow.
    board.air().observe([&](const machine::air_frame &heard) {
        byte_span frame{heard.mpdu};
        is_answered |= frame.size() == frame_size && frame[0] == WIFI_ACTION &&
                       frame[body_at] == category && frame[body_at + 1] == response &&
                       frame[body_at + 2] == token;
    });
    // What is wished for: answers at once (2), and a window of 64 frames (16).
    phone.guest.station().send_action(
        std::vector<std::uint8_t>{category, request, token, 2, 16, 0, 0, 0, 0});
    EXPECT_TRUE(wait_until([&] { return is_answered; }, 1s));
}

TEST_F(W5j2Guests, exchange_three_megabytes_a_second)
{
    wifi_phone &phone = add_phone();
    ASSERT_TRUE(join(phone, name(), passphrase));
    test_socket server = test_socket::listen(7777);
    test_socket client = connect(phone, printer, 7777);
    test_socket peer = server.accept();
    const std::string data(6'000'000, 'x');
    // Uses the same connection for both directions, one after the other.
    for (auto [from, to] : {std::pair{&client, &peer}, std::pair{&peer, &client}}) {
        std::uint32_t start = tx_time_get();
        // The writer needs a thread of its own: it may block until this one reads. It gets a copy
        // of the pointer, while the data outlives the transfer and can be shared.
        start_test_thread([&, from = from] { from->write(data); });
        EXPECT_EQ(to->read(data.size()).size(), data.size());
        std::uint32_t ms = (tx_time_get() - start) * TX_MSEC_PER_TICK;
        // Bytes / 1000 / ms is megabytes a second, rounded down. 6,000,000 bytes give 6000 / ms,
        // so 2000 ms still pass with 3, and 2001 ms fail with 2.
        EXPECT_GE(data.size() / 1000 / ms, 3u) << ms << " ms";
    }
}

// The air decides what is in the module's events, and the module what is in its answers. The
// environment variable W5J2_DAMAGED_RECORDS says how many of each.
TEST_F(W5j2Guests, come_in_after_damaged_events_and_answers)
{
    // Most of those in uap_events.cpp, and an unknown one.
    constexpr std::uint16_t events[] = {WLAN_EVENT_AWAKE,          WLAN_EVENT_WANTS_TO_SLEEP,
                                        WLAN_EVENT_STATION_LEFT,   WLAN_EVENT_STATION_JOINED,
                                        WLAN_EVENT_UAP_STARTED,    WLAN_EVENT_ADDBA_REQUEST,
                                        WLAN_EVENT_DELBA,          WLAN_EVENT_BA_TIMEOUT,
                                        WLAN_EVENT_TX_BUFFER_SIZE, WLAN_EVENT_UAP_IDLE,
                                        WLAN_EVENT_UAP_ACTIVE,     WLAN_EVENT_STATION_DOZES,
                                        WLAN_EVENT_FRAMES_TAKEN,   96};
    constexpr wlan_request questions[] = {WLAN_REQ_MAC_ADDRESS, WLAN_REQ_UAP_CONFIG,
                                          WLAN_REQ_STATISTICS,  WLAN_REQ_UAP_STATIONS,
                                          WLAN_REQ_CUSTOM_IE,   WLAN_REQ_UAP_BYTE_PAIR};
    // Those that uap_events.cpp and uap_config.cpp read, such as filters (0x0138) and WEP keys
    // (0x013B), and custom elements.
    constexpr std::uint16_t tlv_types[] = {uap_tlv_association_frame,
                                           WIFI_ELEMENT_HT_CAPABILITIES,
                                           WIFI_ELEMENT_VENDOR,
                                           uap_tlv_power_save,
                                           0x0138,
                                           0x013B,
                                           WLAN_TLV_CHANNEL_BAND,
                                           DLAN_CUSTOM_IE_TYPE};
    // The fixed seed gives the same records in each run, so that a failure can be repeated.
    std::minstd_rand random{1};
    auto make_record = [&] {
        // Up to 7 loose bytes come first. They stand where fixed fields are expected, and shift
        // the TLVs behind them.
        std::vector<std::uint8_t> record(random() % 8);
        // Goes on three times out of four, which makes three TLVs on average and sometimes none.
        while (random() % 4 != 0) {
            std::uint16_t type = tlv_types[random() % std::size(tlv_types)];
            auto length = static_cast<std::uint8_t>(random() % 64);
            record.insert(record.end(), {static_cast<std::uint8_t>(type),
                                         static_cast<std::uint8_t>(type >> 8), length, 0});
            // One TLV in eight claims its length but gets no bytes, so that it reaches into the
            // next one or beyond the end of the record.
            for (unsigned i = random() % 8 != 0 ? length : 0; i > 0; --i)
                record.push_back(static_cast<std::uint8_t>(random() % 4 ? random() : 0));
        }
        return record;
    };
    // Without the variable there are 20,000 rounds, each with one event and at most one answer. A
    // text that isn't a number counts as 0 and skips them all.
    const char *wanted = std::getenv("W5J2_DAMAGED_RECORDS");
    for (long left = wanted ? std::atol(wanted) : 20'000; left > 0; --left) {
        // Puts the event where the handler looks for it and calls the handler directly, without
        // the module.
        dlan_adapter.event_code = events[random() % std::size(events)];
        dlan_adapter.event_data = make_record();
        wlan_ops_uap_process_event(dlan_uap());

        auto commands = wlan_uap_commands();
        // The command and the question are drawn independently, so an answer also meets requests
        // that it doesn't belong to.
        const dlan_command_row &row = commands[random() % commands.size()];
        dlan_request_rec request{questions[random() % std::size(questions)], DLAN_GET};
        std::vector<std::uint8_t> answer = make_record();
        // Some commands have no function for their answer. One time in eight there is no request,
        // a case that the answer functions have to allow for.
        if (row.answer)
            row.answer(dlan_uap(), byte_reader{answer}, random() % 8 ? &request : nullptr);
        // Lets the other threads deal now and then with what the events have set off, so that it
        // doesn't just pile up.
        if (left % 64 == 0)
            board.run_for(10ms);
    }
    // Whatever state the records have left, switching the network off and on must bring back one
    // that a new phone can join.
    run_command("wifi uap disable");
    run_command("wifi uap enable");
    EXPECT_TRUE(join(add_phone(), name(), passphrase));
}

}  // namespace
