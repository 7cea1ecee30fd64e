#include "oem/brivan/common/wifi/wifi_setup.h"

#include <cstring>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/guest_chip_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/wifi_fixture.h"

namespace {

class WifiSetup : public wifi_test {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        board.usb_host().plug(chip.module);
        wifi_test::SetUp();
    }

    static acl_wifi_setup_t setup_for(const char *ssid, const char *passphrase)
    {
        acl_wifi_setup_t setup{.sec_mode = WIFI_SEC_WPA2};
        std::strcpy(setup.ssid, ssid);
        std::strcpy(setup.wpa_passphrase, passphrase);
        return setup;
    }

    guest_chip chip{board.air()};
};

TEST_F(WifiSetup, connects_and_tells_the_host)
{
    const std::string setup_command = std::string{"\x00\xAC\xFF\x80", 4} + std::string(12, '\0');
    const std::string info_command = std::string{"\x00\xAC\xFF\x81", 4} + std::string(12, '\0');
    acl_wifi_setup_t setup = setup_for("home", "home-network");
    std::string job = "\033%-12345X@PJL ENTER LANGUAGE=ACL\r\n" + setup_command;
    job.append(reinterpret_cast<const char *>(&setup), sizeof setup);
    job += info_command;
    host &usb = send(job);
    // Two responses, and behind the second an acl_wifi_info_t (acl_wifi.cpp).
    constexpr std::size_t info_at = 2 * acl_block_size, info_size = 42;
    ASSERT_TRUE(wait_until([&] { return usb.answer.size() >= info_at + info_size; }, 120s));
    EXPECT_EQ(usb.answer[5], 1);        // done
    EXPECT_EQ(usb.answer[6], 0);        // no reason
    EXPECT_EQ(usb.answer[info_at], 1);  // connected
    EXPECT_EQ(usb.answer.substr(info_at + 1, 5), std::string("home\0", 5));
}

// The scan doesn't tell whether it is WPA or WPA2.
TEST_F(WifiSetup, joins_a_hidden_network_with_the_stored_passphrase)
{
    chip.networks.clear();
    wifi_intf_set_passphrase(WIFI_INTF_STA, "home-network");
    acl_wifi_setup_t setup = setup_for("home", "");
    setup.sec_mode = WIFI_SEC_WPA_OR_WPA2;
    EXPECT_EQ(Wifi_sta_Setup(setup), WIFI_SETUP_OK);
    EXPECT_EQ(chip.joined_with.key_management, ARVO_KEYS_WPA_OR_WPA2);
}

TEST_F(WifiSetup, tells_nothing_of_an_earlier_failure)
{
    wifi_sta_set(WLAN_SSID_NO_FOUND);
    EXPECT_EQ(Wifi_sta_Setup(setup_for("home", "home-network")), WIFI_SETUP_OK);
}

// While the printer still tries the settings of before, and may come to their end at any moment.
TEST_F(WifiSetup, judges_only_the_new_settings)
{
    for (auto pause = 0ms; pause < 4s; pause += 500ms) {
        EXPECT_EQ(Wifi_sta_Setup(setup_for("home", "wrong-password")),
                  WIFI_SETUP_ERR_BAD_PASSPHRASE);
        startApplyStaTimer();
        board.run_for(pause);
        EXPECT_EQ(Wifi_sta_Setup(setup_for("home", "home-network")), WIFI_SETUP_OK);
        startApplyStaTimer();
        board.run_for(pause);
    }
}

TEST_F(WifiSetup, refuses_what_is_wrong)
{
    acl_wifi_setup_t setup = setup_for("home", "home-network");
    setup.ssid[32] = 'x';  // where the ending zero belongs
    EXPECT_EQ(Wifi_sta_Setup(setup), WIFI_SETUP_ERR_SSID);
    setup = setup_for("home", "home-network");
    setup.sec_mode = WIFI_SEC_WEP;
    std::strcpy(setup.wep_key[0], "four");
    EXPECT_EQ(Wifi_sta_Setup(setup), WIFI_SETUP_ERR_WEP_KEY);
    setup = setup_for("home", "home-network");
    setup.sec_mode = WIFI_SEC_WPA_OR_WPA2 + 1;
    EXPECT_EQ(Wifi_sta_Setup(setup), WIFI_SETUP_ERR_SECURITY);
    EXPECT_EQ(Wifi_sta_Setup(setup_for("home", "another phrase")), WIFI_SETUP_ERR_BAD_PASSPHRASE);
}

}  // namespace
