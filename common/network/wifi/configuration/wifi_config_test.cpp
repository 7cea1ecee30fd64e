// The whole Wi-Fi layer, from the console to the air, with the module of guest_chip_fixture.h.
#include "common/network/wifi/configuration/wifi_config.h"

#include <random>

#include "common/base/memory/memory.h"
#include "common/network/wifi/configuration/wifi_config_parts.h"
#include "common/network/wifi/guest_chip_fixture.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wps/wps.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/power/pwr_mgr.h"
#include "common/system/power/pwr_schema.h"
#include "testing/command.h"
#include "testing/test_job.h"
#include "testing/wifi_fixture.h"

namespace {

constexpr std::uint8_t factory_channel = 7;  // of the printer's own network

// The printer with a working module and its cable plugged in. The cable keeps the station off, so
// these tests are about the printer's own network, scans and the radio, or about pulling the
// cable.
class Wifi : public wifi_test {
protected:
    void SetUp() override
    {
        // Plugged in before the base class sets up, and each test begins only once the radio is
        // on. NoWifi leaves this out.
        board.usb_host().plug(chip.module);
        wifi_test::SetUp();
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    // As a user does at the console.
    void join_home()
    {
        run_command("wifi sta ssid home");
        run_command("wifi sta wpa_passphrase home-network");
    }

    guest_chip chip{board.air()};
};

// Without the cable, which is pulled before the rest of the set-up, the station may connect as
// soon as it has a network.
class WifiAlone : public Wifi {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        Wifi::SetUp();
    }
};

TEST_F(Wifi, takes_over_from_the_cable_and_gives_back)
{
    join_home();
    // Far longer than the 1.75 s after which settings are applied, so it is the cable that holds
    // the station back, not the timer.
    board.run_for(10s);
    EXPECT_FALSE(wlan_sta_is_connected());  // the cable is plugged in

    board.ethernet().unplug();
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    // Awaited apart from the connection, since the status may follow later.
    ASSERT_TRUE(wait_until([] { return wifi_intf_get_sta_status() == WLAN_CONNECTED; }, 30s));
    ASSERT_TRUE(wait_for_address());

    board.ethernet().plug();
    ASSERT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }, 30s));
}

TEST_F(WifiAlone, answers_over_the_air)
{
    join_home();
    ASSERT_TRUE(wait_for_address());
    wifi_phone phone{board.air(), 3};
    // The phone joins the same network as the printer, so the request passes through the air and
    // not through the cable.
    ASSERT_TRUE(join(phone, "home", "home-network"));
    phone.stack.configure("192.168.7.3");
    test_socket web = connect(phone, 80);
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));
    EXPECT_THAT(run_command("wifi sta info"), testing::HasSubstr("Signal[1-5]: 4    (dbm: -45)"));
    EXPECT_GT(oid_number(OID_NETWORK_STAT_TOT_PACKETS), 0u);
    EXPECT_GT(oid_number(OID_NETWORK_STAT_TOT_PACKETS_XMITTED), 0u);
}

TEST_F(WifiAlone, follows_what_has_changed_while_it_admitted_a_guest)
{
    // While a set-up session runs, apply_station() only counts the change. The 5 s let the 1.75 s
    // timer expire within the session, so the station leaves only if the end of the session makes
    // up for it.
    const auto leaves_after = [&](auto change) {
        wifi_intf_set_wps_running(WIFI_INTF_UAP, true);
        change();
        board.run_for(5s);
        wps_ended(WIFI_INTF_UAP, WPS_STATE_TIMEOUT);
        return wait_until([] { return !wlan_sta_is_connected(); }, 30s);
    };
    join_home();
    ASSERT_TRUE(wait_for_address());
    EXPECT_TRUE(leaves_after([&] { board.ethernet().plug(); }));
    // The second case needs a connected station again, as the first has just taken it down.
    board.ethernet().unplug();
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    EXPECT_TRUE(leaves_after([] { run_command("wifi sta disable"); }));
}

// Applying settings makes the station look for its network, and connect anew.
TEST_F(WifiAlone, applies_what_several_have_asked_for_once)
{
    join_home();
    ASSERT_TRUE(wait_for_address());
    unsigned scans = chip.scans;
    // The thread may take the first message while the others are still being posted, which clears
    // is_posted and lets one more in. So one or two rounds are right, and four would show that
    // nothing was merged.
    for (int i = 0; i < 4; ++i)
        wConfigPostApply(WIFI_INTF_STA);
    board.run_for(10s);
    EXPECT_GT(chip.scans, scans);
    EXPECT_LE(chip.scans, scans + 2);
    EXPECT_TRUE(wlan_sta_is_connected());
}

TEST_F(WifiAlone, comes_back_when_the_module_was_pulled_out)
{
    join_home();
    ASSERT_TRUE(wait_for_address());
    // The pauses are 0, 700, 1400, 2100 and 2800 ms, so the module returns both before and after
    // the 1.75 s that a changed setting waits.
    for (int round = 0; round < 5; ++round) {
        board.usb_host().unplug();
        ASSERT_TRUE(wait_until([] { return !WlanIsRadioOn(); }));
        EXPECT_EQ(wifi_intf_get_sta_link_status(), Link_Down);
        board.run_for(std::chrono::milliseconds{round * 700});
        board.usb_host().plug_again();
        ASSERT_TRUE(wait_until(wlan_sta_is_connected, 30s));
    }
}

TEST_F(WifiAlone, survives_a_loose_module)
{
    join_home();
    ASSERT_TRUE(wait_for_address());
    constexpr std::uint32_t leeway = 20'000;  // bytes that other work may hold at the end
    // The fixed seed gives the same pauses in every run, so a failure can be repeated.
    std::minstd_rand random{1};
    // From 0 to 3999 ms. The module is away for an eighth of that, 499 ms at most, and is often
    // pulled out again while it still starts.
    auto pause = [&] { return std::chrono::milliseconds{random() % 4000}; };
    std::uint32_t free_memory = 0;
    for (int round = 0; round < 100; ++round) {
        board.usb_host().unplug();
        board.run_for(pause() / 8);
        board.usb_host().plug_again();
        board.run_for(pause());
        // Measured only after eleven rounds, when what is allocated once and kept has been
        // allocated. From then on a round that loses memory shows.
        if (round == 10)
            free_memory = mem_get_free_size();
        // A scan is asked for in rounds 0, 3, 6 and so on to 99, so some are cut off by the next
        // unplugging. None may leave the scan state set for good.
        if (round % 3 == 0)
            wifi_intf_start_scan(nullptr);
    }
    ASSERT_TRUE(wait_until(wlan_sta_is_connected, 60s));
    // The leeway is added on the left because the sizes are unsigned, and a subtraction could wrap
    // around.
    EXPECT_GE(mem_get_free_size() + leeway, free_memory);
    EXPECT_TRUE(wait_until([] { return !wifi_intf_get_scan_state(); }));
}

TEST_F(WifiAlone, lets_the_module_sleep_too)
{
    pwr_schema_set_wake_on_events(PWR_WAKE_WIFI);
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);  // otherwise it stays on
    board.run_for(15s);                           // it doesn't sleep while it warms up
    // Asked again until it returns 0, since the request may be refused at first.
    ASSERT_TRUE(wait_until([] { return pwr_mgr_request_power_down(PWR_CAUSE_IDLE) == 0; }));
    board.run_for(10s);  // ends with an interrupt, which wakes the printer
    EXPECT_GT(chip.module.suspensions, 0u);
    EXPECT_TRUE(wait_until([&] { return !chip.module.is_suspended; }, 5s));
    EXPECT_TRUE(WlanIsRadioOn());
}

TEST_F(Wifi, opens_its_own_network)
{
    ASSERT_TRUE(wait_until([&] { return !chip.access_point.empty(); }));
    EXPECT_THAT(chip.access_point, testing::StartsWith("DIRECT-"));
    // The bars on both sides make sure that the passphrase is a whole field of the text and not a
    // part of another.
    EXPECT_THAT(chip.access_point,
                testing::HasSubstr(std::string{"|"} + wifi_oem_default_passphrase() + "|"));

    run_command("wifi uap wpa_passphrase another-one");
    ASSERT_TRUE(
        wait_until([&] { return chip.access_point.find("another-one") != std::string::npos; }));
    run_command("wifi uap disable");
    EXPECT_TRUE(wait_until([&] { return chip.access_point.empty(); }));
}

TEST_F(Wifi, keeps_its_address_in_its_own_network_when_the_network_settings_are_reset)
{
    auto has_chosen_address = [] {
        return run_command("net info uAP_drvr").find("IP Address : 10.0.0.1") != std::string::npos;
    };
    run_command("dhcpd server_addr 10.0.0.1");
    ASSERT_TRUE(wait_until(has_chosen_address, 30s));
    run_command("net defaults");
    // Gives the reset time to take effect, or the check would only see the state before it.
    board.run_for(15s);
    EXPECT_TRUE(has_chosen_address());
}

TEST_F(Wifi, closes_its_own_network_while_the_station_has_an_ad_hoc_one)
{
    ASSERT_TRUE(wait_until([&] { return !chip.access_point.empty(); }));
    // Nothing is changed in the settings of the printer's own network. It has to follow the
    // station's mode, both on the way in and on the way back.
    run_command("wifi sta comm_mode adhoc");
    EXPECT_TRUE(wait_until([&] { return chip.access_point.empty(); }));
    run_command("wifi sta comm_mode infrastructure");
    EXPECT_TRUE(wait_until([&] { return !chip.access_point.empty(); }));
}

TEST_F(Wifi, follows_a_setting_of_the_radio)
{
    unsigned starts = chip.starts;
    run_command("wifi disable");
    ASSERT_TRUE(wait_until([&] { return !chip.module.is_on; }));
    // Shows that the radio stays off and isn't started again by a message that still waits.
    board.run_for(5s);
    EXPECT_FALSE(WlanIsRadioOn());

    // A scan needs the radio for its own time only.
    unsigned scans = chip.scans;
    EXPECT_THAT(run_command("wifi scan"),
                testing::HasSubstr("Number SSIDs: " + std::to_string(chip.networks.size())));
    // Exactly one more: starting the radio for the scan must not cause a second scan.
    EXPECT_EQ(chip.scans, scans + 1);
    ASSERT_TRUE(wait_until([&] { return !chip.module.is_on; }));

    run_command("wifi enable");
    ASSERT_TRUE(wait_until(WlanIsRadioOn));
    run_command("wifi region JPN");
    // For the scan, for "enable", and for the region.
    ASSERT_TRUE(wait_until([&] { return chip.starts == starts + 3; }));
}

TEST_F(Wifi, scans_again_after_a_failure)
{
    // A scan that is asked for while another runs is ignored, so the first one has to end before
    // the module is made to fail.
    ASSERT_TRUE(wait_until([] { return !wifi_intf_get_scan_state(); }));
    chip.scan_fails = true;
    EXPECT_THAT(run_command("wifi scan"), testing::StartsWith("Wireless Scan Failed!!"));
    EXPECT_FALSE(wifi_config_scan_and_wait());
    // A failed scan must clear the state as well, otherwise every later one would be ignored.
    EXPECT_FALSE(wifi_intf_get_scan_state());
    chip.scan_fails = false;
    // The weak one comes first on purpose. Only sorting by signal, -30 before -90, puts "strong"
    // ahead in the report.
    chip.networks = {guest_chip::network("weak", WIFI_SEC_WEP, 3, -90),
                     guest_chip::network("strong", WIFI_SEC_WPA, 4, -30)};
    std::string report = run_command("wifi scan");
    EXPECT_LT(report.find("strong"), report.find("weak"));
}

TEST_F(Wifi, shows_names_without_their_control_characters)
{
    ASSERT_TRUE(wait_until([] { return !wifi_intf_get_scan_state(); }));
    // Begins with the escape character. Sent to a terminal unchanged, the sequence would clear the
    // screen; the report has a dot in place of that character.
    chip.networks = {guest_chip::network("\x1B[2Jcafe", WIFI_SEC_OPEN, 1, -20)};
    std::string report = run_command("wifi scan");
    EXPECT_THAT(report, testing::HasSubstr(".[2Jcafe"));
    EXPECT_THAT(report, testing::Not(testing::HasSubstr("\x1B")));
}

// Whoever has the wrong key may associate, and hears nothing afterwards.
TEST_F(WifiAlone, notices_a_wrong_wep_key)
{
    run_command("wifi sta wep_key 0 abcde");
    // The settings are applied in this time, so that this doesn't disturb the state which the next
    // two lines set by hand.
    board.run_for(10s);
    wifi_sta_set(WLAN_ASSOCIATED);
    wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_UP);
    board.run_for(50s);
    EXPECT_NE(wifi_intf_get_sta_status(), WLAN_BAD_KEY_ERROR);
    // 50 s and 15 s make 65 s, just past the minute that the check allows.
    board.run_for(15s);
    EXPECT_EQ(wifi_intf_get_sta_status(), WLAN_BAD_KEY_ERROR);
}

TEST_F(WifiAlone, takes_only_channels_that_there_are)
{
    // The last one would be 6 in a byte.
    for (const char *wrong : {"wifi uap channel 0", "wifi uap channel 15", "wifi uap channel 262"})
        run_command(wrong);
    // The range is checked before anything is stored, so three refused commands leave the
    // factory's channel in place.
    EXPECT_EQ(wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL), factory_channel);
}

TEST_F(WifiAlone, says_which_channel_its_own_network_uses)
{
    // The station has no network here, so the driver chooses. The command stores 13, waits for the
    // restart, and then reads back 7.
    EXPECT_THAT(run_command("wifi uap channel 13"),
                testing::AllOf(testing::HasSubstr("Channel 13 isn't used"),
                               testing::HasSubstr("set to " + std::to_string(factory_channel))));
}

TEST_F(WifiAlone, keeps_its_security_against_a_twin)
{
    // The only "home" on the air is an open one, with a strong signal. Joining it without a key
    // would give up the security that the passphrase stands for.
    chip.networks = {guest_chip::network("home", WIFI_SEC_OPEN, 1, -20)};
    join_home();
    // Stays 0 until the module is told to join, so this waits for the first attempt.
    ASSERT_TRUE(wait_until([&] { return chip.joined_with.key_management != 0; }));
    EXPECT_EQ(chip.joined_with.key_management, ARVO_KEYS_WPA2);
    EXPECT_EQ(wifi_intf_get_var(WIFI_INTF_STA, WIFI_SEC_MODE), WIFI_SEC_WPA2);
}

// Without any module.
class NoWifi : public wifi_test {
protected:
    // Isn't plugged in by the set-up. Only the last test does that itself.
    guest_chip late{board.air()};
};

TEST_F(NoWifi, tells_that_a_set_up_has_failed)
{
    run_command("wifi sta wps start");
    EXPECT_TRUE(wifi_intf_is_wps_running());
    // Without a module the request for the radio is never met. The session has to give up by
    // itself, and both the set-up and the station must report the failure.
    ASSERT_TRUE(wait_until([] { return !wifi_intf_is_wps_running(); }, 60s));
    EXPECT_EQ(wps_get_state(), WPS_STATE_FAILURE);
    EXPECT_EQ(wifi_intf_get_sta_status(), WLAN_WPS_ERROR);
}

TEST_F(NoWifi, works_all_the_same)
{
    // A minute without a module must not stop the printer from finding one that comes later.
    board.run_for(60s);
    EXPECT_FALSE(WlanIsRadioOn());
    EXPECT_THAT(run_command("wifi info"), testing::HasSubstr("BOARD IS NOT ENUMERATED"));
    board.usb_host().plug(late.module);
    EXPECT_TRUE(wait_until(WlanIsRadioOn));
}

}  // namespace
