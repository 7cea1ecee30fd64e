/*
 * Tests the access point's configuration and control on two levels. The UapConfig and UapWext
 * cases call the record writer, the parser and the channel table directly, with no module behind
 * them. The AccessPoint cases send texts and requests through the interface to a driver that runs
 * on a board with a simulated radio. There a text given to "apcfg" sets up the network and
 * "bssstart" starts it; guests can join only once the started flag is set, so the tests wait for
 * that first.
 */
#include "common/network/wifi/chip.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/access_point/uap_private.h"
#include "common/network/wifi/w5j2/access_point/uap_wext.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/data/data_parts.h"
#include "common/network/wifi/w5j2/ioctls/driver_fixture.h"
#include "machine/radio/guest.h"

namespace {

using config_rec = dlan_uap_bss_config_rec;

// The TLVs that are sent for this record.
std::vector<std::uint8_t> written(const config_rec &config)
{
    // The writer fills a fixed buffer, which is then cut to the bytes it used, so an empty result
    // means that no TLV was written.
    std::vector<std::uint8_t> tlvs(2048);
    byte_writer out{tlvs};
    wlan_uap_write_config(out, config);
    tlvs.resize(out.size());
    return tlvs;
}

TEST(UapConfig, sends_only_what_is_set_and_in_range)
{
    // A fresh record has every setting marked as unset, which differs from zero: nothing at all is
    // sent for it.
    config_rec config = wosl_uap_cfg_init();
    EXPECT_THAT(written(config), testing::IsEmpty());

    // Both edges of the range, 50 to 4000. A period outside it is left out altogether, not moved
    // to the nearest limit.
    const std::pair<std::uint16_t, bool> periods[] = {
        {49, false}, {50, true}, {4000, true}, {4001, false}};
    for (auto [period, is_sent] : periods) {
        config.beacon_period = period;
        EXPECT_EQ(!written(config).empty(), is_sent) << period;
    }
    config = wosl_uap_cfg_init();
    config.channel = 6;
    // Type 0x012A, length 2: band, channel.
    EXPECT_THAT(written(config), testing::ElementsAre(0x2A, 0x01, 2, 0, 0, 6));
}

TEST(UapConfig, never_sends_wep_keys_with_wpa)
{
    config_rec config = wosl_uap_cfg_init();
    // With no WPA protocol set, this key is sent as one TLV: 4 bytes of header, 2 for index and
    // default flag, and 5 of key make 11.
    config.wep_keys[0] = {.is_default = 1, .length = 5, .bytes = {'a', 'b', 'c', 'd', 'e'}};
    constexpr std::size_t index_and_default = 2, key = 5;
    EXPECT_THAT(written(config), testing::SizeIs(wlan_tlv_header_size + index_and_default + key));
    // The WEP key stays in the record, so its absence below is the writer's choice and not the
    // result of an empty field.
    config.protocol = UAP_WPA2;
    // Protocol, and key management.
    EXPECT_THAT(written(config), testing::ElementsAre(0x40, 0x01, 2, 0, UAP_WPA2, 0,  //
                                                      0x41, 0x01, 4, 0, 0, 0, 0, 0));
}

TEST(UapConfig, reads_the_antennas_as_it_writes_them)
{
    config_rec config = wosl_uap_cfg_init();
    config.tx_antenna = config.rx_antenna = 1;
    const std::vector<std::uint8_t> tlvs = written(config);
    config = wlan_uap_parse_bss_config(byte_reader{tlvs});
    EXPECT_EQ(config.tx_antenna, 1);
    EXPECT_EQ(config.rx_antenna, 1);
}

TEST(UapConfig, bounds_what_the_module_sends)
{
    // The TLV is whole, with 300 bytes really behind its header, so only the size of the name's
    // field can limit the copy. Had it run over, the next field would hold an 'x' and not 0.
    constexpr std::uint16_t name = 0, length = 300;
    std::vector<std::uint8_t> tlvs(4 + length, 'x');
    byte_writer header{tlvs};
    header.le16(name);
    header.le16(length);
    config_rec config = wlan_uap_parse_bss_config(byte_reader{tlvs});
    EXPECT_EQ(config.ssid.length, sizeof config.ssid.bytes);
    EXPECT_EQ(config.ssid_broadcast, 0);  // the field behind the name
}

// --- with the module

class AccessPoint : public w5j2_driver_test {
protected:
    // The slash keeps the comma after it from ending the value: the network is called "printer,1",
    // as join() has it.
    static constexpr char guarded[] =
        "ASCII_CMD=AP_CFG,SSID=printer/,1,SEC=wpa2-psk,KEY=secret-words,CHANNEL=11,MAX_SCB=4,END";

    dlan_interface &uap = dlan_uap_interface();

    // Runs a private command with this argument.
    int command(std::string_view name, std::string text = "")
    {
        constexpr std::size_t longest_reply = 2100;
        static const auto names = wosl_uap_command_names();
        // Taken before the text grows to make room for the reply, as the command must see the
        // length of its argument only.
        auto length = static_cast<std::uint16_t>(text.size());
        text.resize(longest_reply);
        return run(uap, names, name, text.data(), length);
    }

    // Runs a private command that has no name.
    template <typename Record>
    int private_request(std::uint32_t number, Record &record)
    {
        // The record serves both ways: the command reads its input from it and writes its answer
        // over it.
        wireless_request request;
        request.data = {&record, sizeof record, 0};
        return wosl_private_request(uap, number, request);
    }

    // Has the guest join the network that `guarded` describes.
    std::optional<machine::wifi_guest::outcome> join(machine::wifi_guest &guest,
                                                     const char *passphrase)
    {
        // Stays empty if the guest reports nothing within the 30 s; the caller's comparison with
        // an expected outcome then fails, too.
        std::optional<machine::wifi_guest::outcome> outcome;
        guest.join("printer,1", passphrase, [&](auto result) { outcome = result; });
        EXPECT_TRUE(board.wait_until([&] { return outcome.has_value(); }, 30s));
        return outcome;
    }

    static constexpr machine::mac_address phone_address{2, 0, 0, 0, 9, 1};
    // Must stand before the phone, which is constructed with it.
    machine::cable wire;
    machine::wifi_guest phone{board.air(), phone_address, wire};
};

TEST_F(AccessPoint, admits_who_knows_the_passphrase)
{
    ASSERT_EQ(command("apcfg", guarded), 0);
    ASSERT_EQ(command("bssstart"), 0);
    ASSERT_TRUE(board.wait_until([&] { return uap.bss_started; }, 1s));
    // The refused attempt comes first, to show that it doesn't keep the same phone from joining
    // with the right words.
    EXPECT_EQ(join(phone, "other-words"), machine::wifi_guest::outcome::no_keys);
    ASSERT_EQ(join(phone, "secret-words"), machine::wifi_guest::outcome::joined);
    // The phone can know that it has joined before the driver has handled the module's event, so
    // the list of peers needs a wait of its own.
    ASSERT_TRUE(board.wait_until([&] { return dlan_uap().peers.size() == 1; }, 1s));

    wifi_uap_station_list list{};
    ASSERT_EQ(private_request(station_list_command, list), 0);
    ASSERT_EQ(list.count, 1);
    EXPECT_TRUE(std::ranges::equal(list.stations[0].mac_addr, phone_address));

    // Throw it out: its address, and a reason.
    std::uint8_t order[8] = {};
    // Bytes 0 to 5 are the address, 6 and 7 the reason with its low byte first.
    // build_deauthentication() fails unless it gets all 8.
    std::ranges::copy(phone_address, order);
    order[6] = WIFI_REASON_LEAVING;
    ASSERT_EQ(private_request(deauthenticate_command, order), 0);
    EXPECT_TRUE(board.wait_until([&] { return !phone.is_connected(); }, 1s));
    EXPECT_TRUE(board.wait_until([&] { return dlan_uap().peers.empty(); }, 1s));
}

// The module's beacons announce this order.
TEST_F(AccessPoint, sends_voice_and_video_first)
{
    ASSERT_EQ(command("apcfg", guarded), 0);
    ASSERT_EQ(command("bssstart"), 0);
    ASSERT_TRUE(board.wait_until([&] { return uap.bss_started; }, 1s));
    EXPECT_THAT(wlan_data_of(dlan_uap()).wmm.ac_order,
                testing::ElementsAre(WLAN_AC_VO, WLAN_AC_VI, WLAN_AC_BE, WLAN_AC_BK));
}

TEST_F(AccessPoint, takes_an_element_again_that_a_reset_has_removed)
{
    const std::uint8_t element[] = {WIFI_ELEMENT_VENDOR, 3, 1, 2, 3};
    auto has_element = [&] {
        dlan_request_rec list{WLAN_REQ_CUSTOM_IE, DLAN_GET};
        // Names the list of custom elements as the TLV that is wanted. build_configuration() adds
        // no TLV for another type, and the module would have nothing to answer.
        list.set(4, DLAN_CUSTOM_IE_TYPE, 2);
        EXPECT_EQ(wosl_request_ioctl(uap, list), DLAN_DONE);
        return !std::ranges::search(list.payload, element).empty();
    };
    ASSERT_EQ(wosl_req_mgmt_ie(uap, dlan_frame_bit(WIFI_BEACON), element), 0);
    EXPECT_TRUE(has_element());
    // The answer to the reset also clears what the driver remembers of the elements. The same
    // element must then reach the module a second time.
    ASSERT_EQ(send_bss_ctl_ioctl(UAP_RESET), 0);
    EXPECT_FALSE(has_element());
    ASSERT_EQ(wosl_req_mgmt_ie(uap, dlan_frame_bit(WIFI_BEACON), element), 0);
    EXPECT_TRUE(has_element());
}

TEST_F(AccessPoint, checks_a_text_before_it_changes_anything)
{
    // The cases run in this order on one module. The fourth sets the name "x", and the refused
    // ones after it all use "y", so a "y" at the end would mean that a refused text was applied in
    // part.
    const std::pair<const char *, int> cases[] = {
        {guarded, 0},
        {"ASCII_CMD=AP_CFG,SSID=y,SEC=wep128,KEY=123456789012,END", -EFAULT},  // lacks a byte
        {"ASCII_CMD=AP_CFG,SSID=y,CHANNEL=0,END", -EINVAL},
        {"ASCII_CMD=AP_CFG,SSID=x,CHANNEL=6,CHANNEL=0,END", 0},  // the first one counts
        {"ASCII_CMD=AP_CFG,SEC=open,SSID=y", -EINVAL},           // the name must come first
        {"ASCII_CMD=AP_CFG,SSID=y,COLOUR=red,END", -EINVAL},
        {"ASCII_CMD=AP_CFG,SSID=y,SEC=wpa3,END", -EFAULT},
        {"ASCII_CMD=AP_CFG", -EINVAL},
    };
    for (auto [text, expected] : cases)
        EXPECT_EQ(command("apcfg", text), expected) << text;
    config_rec config{};
    ASSERT_EQ(wosl_uap_get_config(uap, config), 0);
    EXPECT_EQ(as_text(config.ssid.name()), "x");
}

TEST_F(AccessPoint, changes_single_settings)
{
    ASSERT_EQ(command("apcfg", guarded), 0);
    auto request = [&](std::uint32_t number, wireless_request &value) {
        return wosl_wireless_request(uap, number, value);
    };
    char name[] = "copier";
    wireless_request essid;
    essid.data = {.pointer = name, .length = 6, .flags = 1};
    EXPECT_EQ(request(SIOCSIWESSID, essid), 0);
    // 33 would still pass, as 32 bytes and a zero; 34 is the first length that is refused. The
    // array is shorter than that, so the length alone has to decide.
    essid.data.length = 34;  // a name has 32 bytes at most, and perhaps a zero
    EXPECT_EQ(request(SIOCSIWESSID, essid), -E2BIG);

    config_rec config{};
    // Reads the configuration back from the module: a new name must leave the protocol, the
    // passphrase and the channel of the text as they were.
    ASSERT_EQ(wosl_uap_get_config(uap, config), 0);
    EXPECT_EQ(as_text(config.ssid.name()), "copier");
    EXPECT_EQ(config.protocol, UAP_WPA2);
    EXPECT_EQ(config.passphrase_length, std::string_view{"secret-words"}.size());
    EXPECT_EQ(config.channel, 11);

    // Gives the network a list with channel 6 alone, as a frequency is accepted only if its
    // channel is in the list.
    config_rec channels = wosl_uap_cfg_init();
    channels.channel_count = 1;
    channels.channels[0].number = 6;
    ASSERT_EQ(wosl_uap_set_config(uap, channels), 0);
    wireless_request channel;
    // A frequency is the mantissa times ten to the power of the exponent, in Hz. Channel 6 lies at
    // 2407 + 5 * 6 = 2437 MHz.
    constexpr std::int32_t channel_6 = 2437 * wext_mhz;
    channel.frequency = {.mantissa = channel_6, .exponent = 1};
    EXPECT_EQ(request(SIOCSIWFREQ, channel), 0);
    EXPECT_EQ(request(SIOCGIWFREQ, channel), 0);
    EXPECT_EQ(channel.frequency.index, 6);
    EXPECT_EQ(channel.frequency.mantissa, channel_6);
    // With exponent 0, so small a mantissa is a channel number and not a frequency.
    channel.frequency = {.mantissa = 165};  // a channel that the network hasn't
    EXPECT_EQ(request(SIOCSIWFREQ, channel), -EINVAL);
}

TEST(UapWext, knows_the_channels)
{
    // Channel 14 is off the 5 MHz grid, which would give 2407 + 5 * 14 = 2477. In the 5 GHz band,
    // 36 is 5000 + 5 * 36 = 5180, but 184 counts from 4000: 4000 + 5 * 184 = 4920. A channel that
    // the chosen band lacks gives 0.
    EXPECT_EQ(wosl_uap_channel_to_freq(14, false), 2484u);
    EXPECT_EQ(wosl_uap_channel_to_freq(36, true), 5180u);
    EXPECT_EQ(wosl_uap_channel_to_freq(184, true), 4920u);
    EXPECT_EQ(wosl_uap_channel_to_freq(36, false), 0u);
}

TEST_F(AccessPoint, has_its_private_commands_described)
{
    EXPECT_EQ(wosl_uap_command_names().size(), 18u);  // 15 commands, and 3 families
    // The commands below start and stop the network, so it needs a configuration first. Each of
    // them meets the state that the one before has left.
    ASSERT_EQ(command("apcfg", guarded), 0);
    for (const char *name : {"start", "stop", "bssstop", "version", "verext", "fwreload", "START",
                             "AP_BSS_START", "AP_BSS_STOP", "WL_FW_RELOAD", "STOP"})
        EXPECT_EQ(command(name), 0) << name;
}

}  // namespace
