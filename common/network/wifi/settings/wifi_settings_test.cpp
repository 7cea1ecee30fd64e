#include "common/network/wifi/settings/wifi_settings.h"

#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/oem_hooks.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "testing/command.h"
#include "testing/network_fixture.h"

namespace {

class WifiSettings : public printer_test {};

TEST_F(WifiSettings, cut_texts_to_their_fields)
{
    const std::string longest(wifi_ssid_field - 1, 'x');
    wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID, longest + "more");
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID), longest);
    wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX, "prefix");
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX), "prefix");
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_UAP, WIFI_SSID), longest);
}

TEST_F(WifiSettings, have_no_fifth_wep_key)
{
    EXPECT_EQ(wifi_intf_set_var_wep_key(WIFI_INTF_STA, wifi_wep_keys, "12345"), WIFI_VAR_ERROR);
    EXPECT_EQ(wifi_intf_set_var_wep_cur_key(WIFI_INTF_STA, wifi_wep_keys), WIFI_VAR_ERROR);
}

TEST_F(WifiSettings, go_back_to_their_defaults_and_keep_the_address)
{
    const std::uint8_t address[6] = {2, 1, 2, 3, 4, 5};
    wifi_intf_set_var_mac_addr(WIFI_INTF_UAP, address);
    wifi_intf_set_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE, "something else");
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_SEC_MODE, WIFI_SEC_OPEN);
    EXPECT_EQ(wifi_intf_var_restore_defaults(WIFI_INTF_UAP, wifi_all_groups), 0);
    wifi_intf_info_t info = wifi_intf_get_info(WIFI_INTF_UAP);
    EXPECT_TRUE(std::ranges::equal(info.mac_addr, address));
    EXPECT_STREQ(info.wpa_passphrase, wifi_oem_default_passphrase());
    EXPECT_EQ(info.sec_mode, WIFI_SEC_WPA2);
    EXPECT_EQ(wifi_intf_var_restore_defaults(WIFI_INTF_STA, wifi_ssid_prefix_group),
              WIFI_VAR_NOT_HERE);
    EXPECT_EQ(wifi_intf_var_restore_defaults(WIFI_INTF_NUM, wifi_is_enabled_group), WIFI_VAR_ERROR);
}

TEST_F(WifiSettings, filter_addresses)
{
    wifi_intf_set_var_mac_filter_mode(WIFI_INTF_UAP, WIFI_FILTER_WHITELIST);
    EXPECT_EQ(wifi_intf_get_info(WIFI_INTF_UAP).mac_filter_mode, WIFI_FILTER_OFF);
    EXPECT_EQ(wifi_intf_add_mac_filter(WIFI_INTF_UAP, "02:03:04:05:06"), WIFI_VAR_ERROR);
    for (unsigned i = 0; i < wifi_mac_filters; ++i) {
        std::string address = "02:00:00:00:00:" + std::to_string(10 + i);
        EXPECT_EQ(wifi_intf_add_mac_filter(WIFI_INTF_UAP, address.c_str()), 0);
        EXPECT_EQ(wifi_intf_add_mac_filter(WIFI_INTF_UAP, address.c_str()), 0);  // is there
    }
    EXPECT_EQ(wifi_intf_add_mac_filter(WIFI_INTF_UAP, "020000000099"), WIFI_VAR_ERROR);  // is full
    EXPECT_EQ(wifi_intf_get_mac_filter_count(WIFI_INTF_UAP), wifi_mac_filters);
    wifi_intf_set_var_mac_filter_mode(WIFI_INTF_UAP, WIFI_FILTER_BLACKLIST);
    wifi_intf_remove_mac_filter(WIFI_INTF_UAP, "02-00-00-00-00-10");
    EXPECT_EQ(wifi_intf_get_mac_filter_count(WIFI_INTF_UAP), wifi_mac_filters - 1);
    wifi_intf_flush_mac_filter(WIFI_INTF_UAP);
    EXPECT_EQ(wifi_intf_get_info(WIFI_INTF_UAP).mac_filter_mode, WIFI_FILTER_OFF);
}

TEST_F(WifiSettings, take_over_what_a_network_announces_but_never_give_up_wpa)
{
    struct {
        std::uint8_t set, found, result;
    } static constexpr cases[] = {
        {WIFI_SEC_OPEN, WIFI_SEC_WPA2, WIFI_SEC_WPA2},
        {WIFI_SEC_WPA, WIFI_SEC_WPA2, WIFI_SEC_WPA2},
        {WIFI_SEC_WPA2, WIFI_SEC_OPEN, WIFI_SEC_WPA2},
        {WIFI_SEC_WPA2, WIFI_SEC_WEP, WIFI_SEC_WPA2},
        {WIFI_SEC_OPEN, WIFI_SEC_WPA2_ENTERPRISE, WIFI_SEC_OPEN},
        {WIFI_SEC_OPEN, WIFI_SEC_WEP, WIFI_SEC_WEP},
    };
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, "office");
    for (auto [set, found, result] : cases) {
        wifi_intf_set_var(WIFI_INTF_STA, WIFI_SEC_MODE, set);
        wifi_intf_set_found_network("office", "office", found);
        EXPECT_EQ(wifi_intf_get_var(WIFI_INTF_STA, WIFI_SEC_MODE), result)
            << int{set} << int{found};
    }
}

TEST_F(WifiSettings, keep_a_name_that_was_set_during_the_search_for_another)
{
    wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, "home");
    wifi_intf_set_found_network("office", "office", WIFI_SEC_WPA2);
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_STA, WIFI_SSID), "home");
}

// Access points may spell a Chinese name in GBK, where a character has two bytes and not three.
TEST_F(WifiSettings, show_each_name_in_utf8)
{
    struct {
        const char *stored, *shown;
    } static constexpr cases[] = {
        {"home", "home"},
        {"Küche", "Küche"},
        {"打印机网络", "打印机网络"},
        {"\xB4\xF2\xD3\xA1\xBB\xFA\xCD\xF8\xC2\xE7", "打印机网络"},
    };
    for (auto [stored, shown] : cases) {
        wifi_intf_set_text(WIFI_INTF_STA, WIFI_SSID, stored);
        EXPECT_EQ(oid_text(OID_WIFI_INTF_SSID), shown);
    }
    // 39 bytes here, but in GBK, as on the air, only 26.
    EXPECT_EQ(oid_set_string(OID_WIFI_INTF_SSID, WIFI_INTF_STA, "办公室的打印机无线网络一号"), 0);
    EXPECT_NE(oid_set_string(OID_WIFI_INTF_SSID, WIFI_INTF_STA, std::string(33, 'x').c_str()), 0);
}

TEST_F(WifiSettings, refuse_what_can_be_no_key)
{
    wifi_intf_set_passphrase(WIFI_INTF_UAP, "the first one");
    const std::string digits(64, 'a');
    for (const std::string &wrong : {std::string{"abc"}, digits + "a", std::string(64, 'x')})
        EXPECT_THAT(run_command(("wifi uap wpa_passphrase " + wrong).c_str()),
                    testing::HasSubstr("8 to 63"));
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE), "the first one");
    run_command(("wifi uap wpa_passphrase " + digits).c_str());
    EXPECT_EQ(wifi_intf_get_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE), digits);

    EXPECT_THAT(run_command("wifi uap wep_key 0 abc"), testing::HasSubstr("5 or 13"));
    EXPECT_EQ(wifi_read_wep_key("abcde"), "abcde");
    EXPECT_EQ(wifi_read_wep_key("3132333435"), "12345");
    EXPECT_EQ(wifi_read_wep_key("313233343x"), "");
}

// Registers, levels and regions are known by their hexadecimal numbers.
TEST_F(WifiSettings, are_read_as_whole_numbers_at_the_console)
{
    EXPECT_THAT(run_command("wifi write_edmac 0x5 0x10"),
                testing::HasSubstr("lower = 0x5, upper = 0x10"));
    for (const char *wrong : {"wifi write_edmac 5 0x100", "wifi readreg 1 2x",
                              "wifi writereg 1 2 x", "wifi pwr high", "wifi pwrcfg set US"})
        EXPECT_THAT(run_command(wrong), testing::HasSubstr("Usage")) << wrong;
}

TEST_F(WifiSettings, never_show_secrets_at_the_console)
{
    for (const char *line : {"wifi sta wpa_passphrase secret-phrase", "wifi sta wep_key 0 secre",
                             "wifi sta wpa_passphrase", "wifi sta wep_key 0", "wifi info"})
        EXPECT_THAT(run_command(line), testing::Not(testing::HasSubstr("secre"))) << line;
}

TEST_F(WifiSettings, refuse_a_region_that_is_not_supported)
{
    EXPECT_EQ(wifi_intf_set_var_locale(wifi_region_spain), WIFI_VAR_ERROR);
    EXPECT_THAT(run_command("wifi region 300"), testing::HasSubstr("Usage"));
}

}  // namespace
