// The Wi-Fi pages, on the whole printer.
#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/guest_chip_fixture.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/print/reports/internal_page.h"
#include "common/print/reports/pages/list_layout.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/wifi_wizard.h"
#include "common/print/reports/report_fixture.h"
#include "testing/command.h"
#include "testing/loopback.h"
#include "testing/printer_fixture.h"

using testing::ElementsAre;

namespace {

// Entries count from 1, as they are printed: entry 1 stands at ipage_first_entry_y, and entry 34
// stands 33 pitches below it.
int list_entry_y(int number)
{
    return ipage_first_entry_y + (number - 1) * ipage_row_pitch;
}

// Gives the printer a hotspot named "Brivan-K1", joined from prefix and name, with WPA2 and a
// known passphrase. The tests below rely on these values in what they expect.
class WifiPages : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID_PREFIX, "Brivan-");
        wifi_intf_set_text(WIFI_INTF_UAP, WIFI_SSID, "K1");
        secure("secret-pass");
    }

    // Sets the passphrase and the mode together. An empty passphrase thus leaves a network that is
    // secured but has no key, which one test needs.
    static void secure(const std::string &passphrase)
    {
        wifi_intf_set_text(WIFI_INTF_UAP, WIFI_WPA_PASSPHRASE, passphrase);
        wifi_intf_set_var(WIFI_INTF_UAP, WIFI_SEC_MODE, WIFI_SEC_WPA2);
    }
};

TEST_F(WifiPages, show_the_printers_own_network)
{
    // 86400 seconds have to come out as "1440m" in the lease row.
    dhcpd_var_change([](dhcpd_info_t &info) { info.leaseTimeSecs = 86400; });
    page_texts page = build(ipage_wifi_config_page).at(0);
    // The row ends after the colon: without a connection there is no BSSID, and so no name either.
    EXPECT_EQ(page.row(settings_row_y(ipage_first_section_y, 2)), "Network Name (SSID)|:")
        << "isn't connected";
    std::vector<std::string> values;
    // Goes up to and including row 12, the second line of the password. Starting at ipage_value_x
    // leaves out the labels and colons.
    for (int row = 0; row <= 12; ++row)
        values.push_back(page.row(settings_row_y(ipage_second_section_y, row), ipage_value_x));
    EXPECT_THAT(values, ElementsAre("On", "Brivan-K1", "192.168.223.1", "255.255.255.0", "On",
                                    "192.168.223.100", "192.168.223.199", "1440m", "192.168.223.1",
                                    "0.0.0.0", "WPA2_PSK", "secret-pass", ""));
    // 40 characters, so that 32 stay in row 11 and the last 8 go on in row 12.
    secure(std::string(32, 'a') + "bcdefghi");
    page = build(ipage_wifi_config_page, ipage_chinese).at(0);
    EXPECT_EQ(page.row(settings_row_y(ipage_second_section_y, 0)), "无线热点状态|:|开启");
    EXPECT_EQ(page.row(settings_row_y(ipage_second_section_y, 11), ipage_value_x),
              std::string(32, 'a'));
    // Read from the left edge: the continued line has neither label nor colon.
    EXPECT_EQ(page.row(settings_row_y(ipage_second_section_y, 12)), "bcdefghi");
}

// Adds a Wi-Fi chip with networks that a test can choose. The tests that derive from WifiPages
// directly run without one.
class WifiList : public WifiPages {
protected:
    void SetUp() override
    {
        // The module is plugged in before the base class sets up the printer, so it is already
        // there at that point.
        board.usb_host().plug(chip.module);
        WifiPages::SetUp();
        // A scan needs the radio, so no test starts before it is on.
        ASSERT_TRUE(wait_until(WlanIsRadioOn));
    }

    // The chip uses the air of the board, which belongs to a base class and therefore is built
    // before the chip and outlives it.
    guest_chip chip{board.air()};
};

TEST_F(WifiList, has_34_networks_on_a_page)
{
    chip.networks.clear();
    EXPECT_EQ(build(ipage_wifi_list_page).at(0).row(ipage_list_note_y),
              "No available hotspots found for connection.");
    // All on channel 1, with their signal in dBm.
    chip.networks.assign(35, guest_chip::network("network", WIFI_SEC_WPA2, 1, -30));
    // A name in GBK, which must not spoil the page, and one in UTF-8. Chinese letters print as "*".
    chip.networks[0] = guest_chip::network("caf\xC3\xA9 \xD6\xD0", WIFI_SEC_WPA2, 1, -20);
    // Two characters of three bytes each, then " 1": each character prints as one "*", which gives
    // "** 1". Its signal lies between the -20 of the first network and the -30 of the others.
    chip.networks[1] = guest_chip::network("\xE4\xB8\xAD\xE6\x96\x87 1", WIFI_SEC_OPEN, 1, -25);
    std::vector<page_texts> pages = build(ipage_wifi_list_page);
    // 35 networks are one more than a page holds, so the second page gets a single entry, and its
    // number goes on from the first page.
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].row(list_entry_y(2)), "2|** 1|None|100%");
    EXPECT_EQ(pages[0].row(list_entry_y(34)), "34|network|WPA2_PSK|100%");
    EXPECT_EQ(pages[1].row(list_entry_y(1)), "35|network|WPA2_PSK|100%");
    // The name of the security mode is translated, while the network's own name stays as it was.
    EXPECT_EQ(build(ipage_wifi_list_page, ipage_chinese)[0].row(list_entry_y(2)), "2|** 1|无|100%");
}

TEST_F(WifiList, shows_no_old_results_when_the_scan_fails)
{
    // A good scan comes first, so that there are results which the failed one could wrongly show.
    ASSERT_TRUE(wifi_config_scan_and_wait());
    chip.scan_fails = true;
    EXPECT_EQ(build(ipage_wifi_list_page).at(0).row(ipage_list_note_y),
              "Hotspots scan timeout,you can have a try again.");
}

TEST_F(WifiPages, say_that_a_scan_takes_too_long)
{
    // Sets the scan state again on every tick, so that the scan never seems to be over.
    start_test_thread([] {
        for (;; tx_thread_sleep(1))
            wifi_intf_set_scan_state(true);
    });
    // Lets the new thread run before the page starts its scan.
    tx_thread_sleep(1);
    EXPECT_EQ(build(ipage_wifi_list_page).at(0).row(ipage_list_note_y),
              "Hotspots scan timeout,you can have a try again.");
}

TEST_F(WifiPages, lead_to_the_set_up_site)
{
    // Cuts off all that stands before the network's name, such as the firmware version and the
    // serial number, so that only the login is compared.
    auto query = [] {
        std::string text = ipage_wifi_setup_text();
        return text.substr(text.find("&SSID="));
    };
    plat_set_country_code(country_with_english_reports);
    EXPECT_THAT(ipage_wifi_setup_text(),
                testing::StartsWith("http://setup.brivan.example/global/app.html?PD=KS4150nw&FW="));
    EXPECT_EQ(query(), "&SSID=Brivan-K1&PW=c2VjcmV0LXBhc3M=");
    // With WEP the key in the current slot counts, here slot 2, and not the WPA passphrase that is
    // still stored.
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_SEC_MODE, WIFI_SEC_WEP);
    wifi_intf_set_var_wep_key(WIFI_INTF_UAP, 2, "abcde");
    wifi_intf_set_var_wep_cur_key(WIFI_INTF_UAP, 2);
    EXPECT_EQ(query(), "&SSID=Brivan-K1&PW=YWJjZGU=");
    wifi_intf_set_var(WIFI_INTF_UAP, WIFI_SEC_MODE, WIFI_SEC_OPEN);
    // An open network keeps the parameter but leaves it empty, although keys are still stored.
    EXPECT_EQ(query(), "&SSID=Brivan-K1&PW=");
    // Secured without a passphrase, the whole text is empty, not just the PW value.
    secure("");
    EXPECT_EQ(ipage_wifi_setup_text(), "");
    secure("12345678");
    plat_set_country_code(country_china);
    // In China the host name is used alone, without the "/global/app.html" that follows the other
    // one.
    run_command("ipage setup_site mobile m.test");
    EXPECT_THAT(ipage_wifi_setup_text(), testing::StartsWith("http://m.test?PD="));
}

TEST_F(WifiPages, print_the_code_for_a_phone)
{
    // The second passphrase has 47 characters. It is split into 32 and 15 on the page, but has to
    // be whole in the code.
    for (const char *passphrase :
         {"secret-pass", "0123456789012345678901234567890123456789-abcdef"}) {
        secure(passphrase);
        for (bool is_chinese : {false, true}) {
            // The country decides both the language of the page and the site in the code.
            plat_set_country_code(is_chinese ? country_china : country_with_english_reports);
            // Drops the sheet of the previous round, so that sheets[0] is the one just printed.
            sheets.clear();
            ipage_print_request(ipage_wifi_wizard);
            ASSERT_TRUE(wait_for_sheets(1));
            ASSERT_TRUE(wait_until_idle());
            // The tool that reads the code ends its output with a newline, which isn't part of the
            // code.
            EXPECT_EQ(read_qr_code(sheets[0]), ipage_wifi_setup_text() + "\n");
        }
    }
}

}  // namespace
