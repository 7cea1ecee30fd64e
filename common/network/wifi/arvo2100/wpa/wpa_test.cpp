// Joins machine/radio's networks, and admits its guests.
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/arvo2100/system/events.h"
#include "common/network/wifi/arvo2100/wpa/apsecd.h"
#include "common/network/wifi/arvo2100/wpa/wpa.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "testing/handshake_stranger.h"

namespace {

using machine::cipher_suite;
using kind = machine::network_security::kind;

struct network_case {
    const char *name;
    const char *security;  // at the printer
    machine::network_security offered;
};

std::ostream &operator<<(std::ostream &out, const network_case &c)
{
    return out << c.name;
}

class Arvo2100Joins : public arvo2100_test {
protected:
    // Secures the network "home" as `offered`, and has the printer join it.
    void join(const machine::network_security &offered, const std::string &passphrase,
              const std::string &security = "wpa2")
    {
        machine::access_point_settings settings = home.settings();
        settings.security = offered;
        settings.security.passphrase = home.passphrase;
        settings.rekey_time = rekey_time;
        home.access_point().start(settings);
        run_command(("wifi sta security " + security).c_str());
        run_command(("wifi sta wpa_passphrase " + passphrase).c_str());
        run_command("wifi sta ssid home");
    }

    machine::nanoseconds rekey_time{0};
    handshake_stranger stranger{board.air()};
};

class Arvo2100Kinds : public Arvo2100Joins, public testing::WithParamInterface<network_case> {};

TEST_P(Arvo2100Kinds, give_an_address)
{
    join(GetParam().offered, home.passphrase, GetParam().security);
    EXPECT_TRUE(wait_for_address());
    EXPECT_GE(stranger.handshake_frames, 4u);
    EXPECT_EQ(stranger.numbers_gone_back, 0u);
}

const network_case networks[] = {
    {"wpa2", "wpa2", {.type = kind::wpa2}},
    {"wpa2_tkip_group", "wpa2", {.type = kind::wpa_and_wpa2, .group = cipher_suite::tkip}},
    {"wpa",
     "wpa",
     {.type = kind::wpa, .pairwise = {cipher_suite::tkip}, .group = cipher_suite::tkip}},
};
INSTANTIATE_TEST_SUITE_P(All, Arvo2100Kinds, testing::ValuesIn(networks),
                         [](const auto &c) { return std::string{c.param.name}; });

TEST_F(Arvo2100Joins, only_with_the_right_passphrase)
{
    join({.type = kind::wpa2}, "another-network");
    EXPECT_TRUE(wait_until(wifi_sta_get_bad_passphrase, 20s));
    EXPECT_FALSE(wait_until(wlan_sta_is_connected, 60s));
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    EXPECT_FALSE(wifi_sta_get_bad_passphrase());
}

TEST_F(Arvo2100Joins, no_open_twin_of_the_network)
{
    join({.type = kind::open}, home.passphrase);
    EXPECT_FALSE(wait_until(wlan_sta_is_connected, 60s));
    // A host may have set these.
    for (auto mode : {WIFI_SEC_WPA_ENTERPRISE, WIFI_SEC_WPA2_ENTERPRISE, WIFI_SEC_WPA_OR_WPA2}) {
        wifi_intf_set_var(WIFI_INTF_STA, WIFI_SEC_MODE, mode);
        EXPECT_FALSE(wait_until(wlan_sta_is_connected, 30s)) << mode;
    }
}

// A search that still runs has found the old network.
TEST_F(Arvo2100Joins, no_network_but_that_whose_button_was_pressed)
{
    join({.type = kind::wpa2}, home.passphrase);
    arvowifi_vif &vif = arvo_station();
    bool was_found = false;
    board.air().observe([&](const machine::air_frame &frame) {
        auto header = machine::read_header(frame.mpdu);
        was_found |= vif.connecting && header &&
                     header->kind == machine::frame_kind::probe_response &&
                     header->transmitter == home.access_point().address();
    });
    ASSERT_TRUE(wait_until([&] { return was_found; }, 30s));
    board.run_for(20ms);
    arvowifi_wpa_event_run(vif, ARVO_EVENT_WORK, [&] { arvowifi_wps_start_pbc(vif); });
    EXPECT_FALSE(wait_until([&] { return vif.join_status == ARVO_JOINED; }, 10s));
}

// The access point doesn't hear the first two messages 4, and sends message 3 again.
TEST_F(Arvo2100Joins, without_installing_a_key_twice)
{
    unsigned messages_4 = 0;
    board.air().intercept = [&](machine::air_frame &frame) {
        std::size_t eapol = find_handshake(frame.mpdu);
        bool is_message_4 = eapol != 0 && frame.mpdu[1] == machine::flag_to_network &&
                            frame.mpdu.size() == eapol + handshake_data;  // it has no data
        if (!is_message_4)
            return true;
        ++messages_4;
        return messages_4 > 2;
    };
    join({.type = kind::wpa2}, home.passphrase);
    EXPECT_TRUE(wait_for_address());
    EXPECT_GT(messages_4, 2u);
    EXPECT_EQ(stranger.numbers_gone_back, 0u);
}

// Message 1 comes while the module is still being told of the association. Not all access points
// repeat it, so here only the first one gets through.
TEST_F(Arvo2100Joins, at_the_first_message_1)
{
    unsigned first_messages = 0;
    board.air().intercept = [&](machine::air_frame &frame) {
        constexpr std::size_t information = 5;  // its upper byte, whose bit 0 is EAPOL_MIC
        std::size_t eapol = find_handshake(frame.mpdu);
        if (eapol == 0 || frame.mpdu[eapol + information] & 1)
            return true;
        ++first_messages;
        return first_messages == 1;
    };
    join({.type = kind::wpa2}, home.passphrase);
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 9s));
}

TEST_F(Arvo2100Joins, and_follows_new_group_keys)
{
    rekey_time = 5s;
    join({.type = kind::wpa2}, home.passphrase);
    ASSERT_TRUE(wait_for_address());
    board.run_for(30s);
    EXPECT_TRUE(wlan_sta_is_connected());
    EXPECT_EQ(home.access_point().stations().size(), 1u);
    EXPECT_TRUE(home.access_point().stations().front().may_send);
}

class Arvo2100Admits : public arvo2100_test {
protected:
    void SetUp() override
    {
        arvo2100_test::SetUp();
        ASSERT_TRUE(opens_own_network());
    }

    handshake_stranger stranger{board.air()};
};

TEST_F(Arvo2100Admits, those_who_know_the_passphrase)
{
    std::string name{as_text(arvo_access_point().config.name())};
    wifi_phone phone{board.air(), 3};
    EXPECT_FALSE(join(phone, name, "another-network"));
    ASSERT_TRUE(join(phone, name, "printer-network"));
    phone.stack.configure("192.168.223.3");
    test_socket web =
        test_socket::connect({.ipv4 = tm_ipv4(192, 168, 223, 1), .port = 80}, phone.name.c_str());
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));
    EXPECT_EQ(stranger.numbers_gone_back, 0u);
}

TEST_F(Arvo2100Admits, those_who_come_to_register_for_a_while)
{
    arvowifi_vif &vif = arvo_access_point();
    wifi_phone phone{board.air(), 3};
    ASSERT_TRUE(join(phone, std::string{as_text(vif.config.name())}, "printer-network"));
    arvowifi_wpa_event_run(vif, ARVO_EVENT_HANDSHAKE_START, [&] {
        apsecd_sta *station = apsecd_find_sta(vif, phone.address);
        station->wpa_ie.clear();  // as if it had come for WPS
        apsecd_assoc_answered(vif, station->link_id);
    });
    // It has two minutes.
    auto has_gone = [&] { return !apsecd_find_sta(vif, phone.address); };
    EXPECT_FALSE(wait_until(has_gone, 100s));
    EXPECT_TRUE(wait_until(has_gone, 30s));
}

}  // namespace
