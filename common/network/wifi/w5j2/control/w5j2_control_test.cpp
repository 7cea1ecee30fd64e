/*
 * Tests the control of station and access point against a fake driver, whose functions note in
 * `module` what they are asked. SetUp starts the control with it and waits until the wired link no
 * longer disables the station. The tests then give console commands, change settings or post
 * events, and wait for the effect to show. The fake table has the layout that the scan code reads,
 * so the two must change together.
 */
#include "common/network/wifi/w5j2/control/w5j2_control.h"

#include <linux/wireless.h>

#include "common/base/bytes/byte_writer.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/bss_entry.h"
#include "common/network/wifi/w5j2/control/w5j2_events.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/ioctls/command_names.h"
#include "common/network/wifi/wifi_intf.h"
#include "testing/command.h"
#include "testing/wifi_fixture.h"

namespace {

// A driver that notes its requests, and whose table has four networks.
struct {
    std::vector<std::string> calls;
    w5j2_supplicant_config supplicant{};
    wifi_intf_info_t access_point{};
    bool access_point_runs = false;
    bool refuses_essid = false;
    // Counts single commands: one scan sends two for each channel.
    unsigned scans = 0;
} module;

// The channel that the driver reports when the station has joined.
constexpr std::uint8_t joined_channel = 6;

// An element RSN with AES, and where its network's keys come from.
enum key_source : std::uint8_t { FROM_802_1X = 1, FROM_PASSPHRASE = 2 };
std::array<std::uint8_t, 22> rsn(key_source source)
{
    // The second byte, 20, counts what follows it: 2 + 4 + 2 + 4 + 2 + 4 + 2. is_enterprise skips
    // 6 bytes, reads the count 1, skips one suite, reads the next count 1, and then finds `source`
    // as the fourth byte of the key management.
    return {48, 20, 1, 0, 0, 15, 172, 4, 1, 0, 0, 15, 172, 4, 1, 0, 0, 15, 172, source, 0, 0};
}

// In the form that w5j2_scan.cpp describes.
void add_network(byte_writer &out, std::string_view ssid, std::uint8_t channel,
                 std::uint8_t signal_weakness, std::uint16_t capabilities, byte_span elements)
{
    constexpr std::uint32_t fixed_fields = 8, before_elements = 12, element_header = 2;
    out.le32(fixed_fields);
    // For "home" with its 22 bytes of RSN, this is 12 + 2 + 4 + 22 = 40.
    out.le32(static_cast<std::uint32_t>(before_elements + element_header + ssid.size() +
                                        elements.size()));
    // The channel also ends the address, so "work" and the network without a name share one.
    out.bytes(std::array<std::uint8_t, 6>{2, 0, 0, 0, 0, channel});
    out.u8(channel);
    out.u8(signal_weakness);
    // Stands for the time stamp and the interval, 8 + 2 bytes that read_head skips.
    out.fill(10);
    out.le16(capabilities);
    wifi_write_element(out, WIFI_ELEMENT_SSID, as_byte_span(ssid));
    out.bytes(elements);
}

void write_table(byte_writer out, bool first_page)
{
    constexpr std::uint16_t open = WIFI_CAPABILITY_ESS, secured = open | WIFI_CAPABILITY_PRIVACY;
    // The count includes the network without a name. A count of 0 tells visit_scan_table that
    // there are no more pages.
    out.le32(first_page ? 4 : 0);
    if (!first_page)
        return;
    add_network(out, "cafe", 1, 72, open, {});
    add_network(out, "home", 6, 45, secured, rsn(FROM_PASSPHRASE));
    add_network(out, "work", 11, 60, secured, rsn(FROM_802_1X));
    add_network(out, "", 11, 50, open, {});
}

constexpr w5j2_driver driver{
    .request =
        [](std::uint32_t number, wireless_request &request) {
            if (number == SIOCSIWESSID) {
                // Noted before the answer, so refused attempts count as well.
                module.calls.push_back(
                    "join " +
                    std::string{static_cast<char *>(request.data.pointer), request.data.length});
                return module.refuses_essid ? -1 : 0;
            }
            if (number == SIOCGIWFREQ)
                request.frequency.index = joined_channel;
            return 0;
        },
    .command =
        [](std::uint32_t number, wireless_request &request) {
            auto *bytes = static_cast<std::uint8_t *>(request.data.pointer);
            if (number == user_command && request.data.flags == setuserscan)
                ++module.scans;
            // The buffer holds the number of the first wanted entry, whose low byte is enough
            // here: 1 for the first page, then 1 + 4 = 5. It is read before write_table overwrites
            // it.
            if (number == user_command && request.data.flags == getscantable)
                write_table(byte_writer{{bytes, request.data.length}}, bytes[0] == 1);
            return 0;
        },
    .get_station = [](w5j2_station &) {},
    .get_mac_addr = [](std::uint8_t, std::uint8_t *) {},
    .switch_off_802_11d = [] {},
    .configure_supplicant =
        [](const w5j2_supplicant_config &config) {
            module.supplicant = config;
            return 0;
        },
    .configure_access_point =
        [](const wifi_intf_info_t &settings) {
            module.access_point = settings;
            return 0;
        },
    .switch_access_point =
        [](bool on) {
            module.access_point_runs = on;
            return 0;
        },
    .send = [](auto...) { return -1; },
    .has_queued_frames = [](std::uint8_t) { return false; },
    .set_multicast = [](std::uint8_t, const std::uint8_t *, unsigned) { return 0; },
    .run_main_loop = [] {},
};

class W5j2Control : public wifi_test {
protected:
    void SetUp() override
    {
        board.ethernet().unplug();
        wifi_test::SetUp();
        w5j2_control_start(driver);
        ASSERT_TRUE(wait_until([] { return !wifi_sta_is_disabled_by_wired_link(); }));
    }
};

TEST_F(W5j2Control, lists_the_networks_around)
{
    // Without the count of scans, the wait could end before the first one has begun.
    ASSERT_TRUE(wait_until([] { return module.scans > 0 && !wifi_intf_get_scan_state(); }));
    scan_info found;
    wifi_intf_get_var_scan_info(&found);
    ASSERT_EQ(found.count, 3);  // not the one without a name
    // The strongest comes first: -45, -60 and -72 dBm, though the table begins with "cafe".
    EXPECT_STREQ(found.entries[0].ssid, "home");
    EXPECT_EQ(found.entries[0].sec_mode, WIFI_SEC_WPA2);
    EXPECT_EQ(found.entries[0].signal_bars, 4);  // of 5, at -45 dBm
    EXPECT_EQ(found.entries[1].sec_mode, WIFI_SEC_WPA2_ENTERPRISE);
    EXPECT_EQ(found.entries[2].sec_mode, WIFI_SEC_OPEN);
}

TEST_F(W5j2Control, joins_an_open_network_itself_and_tries_again)
{
    module.refuses_essid = true;
    run_command("wifi sta ssid cafe");
    auto joins = [] { return std::ranges::count(module.calls, "join cafe"); };
    ASSERT_TRUE(wait_until([&] { return joins() == 2; }, 120s));
    module.refuses_essid = false;
    ASSERT_TRUE(wait_until([&] { return joins() == 3; }, 60s));
    // The table has "cafe" on channel 1, so 6 shows that the driver was asked after the join.
    EXPECT_EQ(wifi_intf_get_var(WIFI_INTF_STA, WIFI_CHANNEL), joined_channel);
}

TEST_F(W5j2Control, leaves_a_secured_network_to_the_supplicant)
{
    run_command("wifi sta ssid home");
    run_command("wifi sta wpa_passphrase home-network");
    ASSERT_TRUE(wait_until([] { return module.supplicant.is_enabled; }));
    EXPECT_STREQ(module.supplicant.ssid, "home");
    EXPECT_STREQ(module.supplicant.passphrase, "home-network");
    // A host can also set these. The module itself would join the open network.
    run_command("wifi sta ssid cafe");
    for (std::uint8_t mode :
         {WIFI_SEC_WPA_ENTERPRISE, WIFI_SEC_WPA2_ENTERPRISE, WIFI_SEC_WPA_OR_WPA2}) {
        // Otherwise the wait would end at once with the configuration of the mode before.
        module.supplicant = {};
        wifi_intf_set_var(WIFI_INTF_STA, WIFI_SEC_MODE, mode);
        EXPECT_TRUE(wait_until([] { return module.supplicant.is_enabled; })) << mode;
    }
    // Only joins by name that go straight to the driver are noted in `calls`. With WPA, the
    // supplicant associates instead.
    EXPECT_TRUE(module.calls.empty());
}

TEST_F(W5j2Control, starts_the_access_point)
{
    ASSERT_TRUE(wait_until([] { return module.access_point_runs; }));
    EXPECT_THAT(module.access_point.ssid_prefix, testing::StartsWith("DIRECT-"));
    run_command("wifi uap disable");
    EXPECT_TRUE(wait_until([] { return !module.access_point_runs; }));
}

TEST_F(W5j2Control, gives_events_to_all_handlers_in_turn)
{
    // Static, since handlers are plain function pointers, and a lambda that captures can't become
    // one.
    static std::string order;
    auto first = [](const char *, const std::uint8_t *, std::uint32_t) { order += "first, "; };
    auto second = [](const char *iface, const std::uint8_t *data, std::uint32_t) {
        order += "second: " + std::to_string(data[0]) + " of " + iface;
    };
    dlanevent_register_handler(first);
    dlanevent_register_handler(second);
    constexpr std::uint8_t event[] = {23, 0, 0, 0};
    dlanevent_post("uap0", event, 3);  // ignored: too short for its number
    dlanevent_post("uap0", event, 4);
    ASSERT_TRUE(wait_until([] { return !order.empty(); }));
    // If the short event had got through, "first, " would stand here twice.
    EXPECT_EQ(order, "first, second: 23 of uap0");
    // The first call removes the only registration of `first`, so the next finds none.
    EXPECT_EQ(dlanevent_unregister_handler(first), 0);
    EXPECT_EQ(dlanevent_unregister_handler(first), -1);
}

}  // namespace
