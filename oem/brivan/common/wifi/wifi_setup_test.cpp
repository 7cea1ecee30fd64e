#include "oem/brivan/common/wifi/wifi_setup.h"

#include <cstring>

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/guest_chip_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/print/parsers/acl/block_fixture.h"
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
    acl_wifi_setup_t setup = setup_for("home", "home-network");
    std::string job = enter_acl + acl_block(acl_wifi_setup);
    job.append(reinterpret_cast<const char *>(&setup), sizeof setup);
    job += acl_block(acl_wifi_info);
    host &usb = send(job);
    acl_wifi_info_t info;
    constexpr std::size_t info_offset = 2 * acl_block_size;  // behind both responses
    ASSERT_TRUE(wait_until([&] { return usb.answer.size() >= info_offset + sizeof info; }, 120s));
    EXPECT_EQ(usb.answer[acl_status_byte], 1);
    EXPECT_EQ(usb.answer[acl_results_offset], 0) << "the reason of a failure";
    std::memcpy(&info, usb.answer.data() + info_offset, sizeof info);
    EXPECT_EQ(info.is_connected, 1);
    EXPECT_STREQ(info.ssid, "home");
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
