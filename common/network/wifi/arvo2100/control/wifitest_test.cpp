// The command "wifitest", which measures the module's radio. Its words are the channel (ch), the
// rate in 100 kbit/s (rt), the width (bw1 is 40 MHz) and the power (pwr).
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/arvo2100/station/station.h"

namespace {

class Wifitest : public arvo2100_test {};

TEST_F(Wifitest, says_what_it_cannot_do)
{
    constexpr struct {
        const char *command, *answer;
    } cases[] = {
        {"wifitest startTX ch13 rt650 bw1", "value range:3~11"},
        {"wifitest startTX ch6 rt540 bw1", "don't support 40M"},
        {"wifitest startTX ch6 rt10 bw2", "invalid 40M or 20M 2("},
        {"wifitest startTX ch15 rt10", "only support channel 1~14"},
        {"wifitest startTX ch6 rt15", "invalid rate!"},
        {"wifitest sgt ch6 rt10", "invalid rate! 10, single tone"},
        {"wifitest startRX ch15", "only support channel 1~14"},
        {"wifitest startRX ch1 bw1", "channel == 1 OR channel > 11"},
        {"wifitest power pwr17", "only support -16~16"},
        {"wifitest stopTX", "please start tx first"},
    };
    for (const auto &[command, answer] : cases)
        EXPECT_THAT(run_command(command), testing::HasSubstr(answer)) << command;
    // Otherwise the printer's own network would start in the middle of the test.
    ASSERT_TRUE(wait_until(has_own_network, 60s));
    // It warns, and sends on the first channel.
    EXPECT_THAT(run_command("wifitest startTX ch6 ch7 rt540"),
                testing::HasSubstr("more than 1 channel parameter"));
    EXPECT_THAT(run_command("wifitest startRX ch6"), testing::HasSubstr("please stop first"));
}

// The module can't begin while it scans, and the station has to find its network afterwards.
TEST_F(Wifitest, sends_although_the_station_is_searching)
{
    constexpr std::string_view test_name = "tttt";  // the network that all test frames ask for
    unsigned sent = 0;
    board.air().observe([&](const machine::air_frame &frame) {
        if (machine::name_in(machine::elements_of(frame.mpdu)) == test_name)
            ++sent;
    });
    run_command("wifi sta security open");
    run_command("wifi sta ssid nowhere");
    ASSERT_TRUE(wait_until([] { return arvo_station().connecting && arvowifi_scan_is_running(); }));
    run_command("wifitest startTX ch6 rt540");
    board.run_for(1s);
    EXPECT_GT(sent, 1000u);
    run_command("wifitest stopTX");
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    EXPECT_TRUE(wait_until(wlan_sta_is_connected, 30s));
}

TEST_F(Wifitest, can_follow_another_at_once)
{
    run_command("wifitest startTX ch6 rt540");
    board.run_for(1s);
    run_command("wifitest stopTX");
    EXPECT_THAT(run_command("wifitest startTX ch11 rt540"),
                testing::Not(testing::HasSubstr("refuses")));
}

// Otherwise "stopRX" would end the next test that sends.
TEST_F(Wifitest, receives_nothing_when_the_module_refuses)
{
    ASSERT_TRUE(wait_until(has_own_network, 60s));
    module.refuses_text = true;
    EXPECT_THAT(run_command("wifitest startRX ch6"), testing::HasSubstr("refuses the test"));
    module.refuses_text = false;
    EXPECT_THAT(run_command("wifitest stopRX"), testing::HasSubstr("please start rx first"));
}

TEST_F(Wifitest, leaves_the_networks_only_for_its_time)
{
    auto has_both_networks = [] { return wlan_sta_is_connected() && has_own_network(); };
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    ASSERT_TRUE(wait_until(has_both_networks, 40s));
    run_command("wifitest power pwr3");  // leaves the networks for a moment, too
    board.run_for(2s);
    // While the printer is on its way back.
    run_command("wifitest startTX ch1 rt540");
    board.run_for(20s);
    EXPECT_FALSE(wlan_sta_is_connected());
    EXPECT_FALSE(has_own_network());
    run_command("wifitest stopTX");
    EXPECT_TRUE(wait_until(has_both_networks, 40s));
}

}  // namespace
