#include "common/network/wifi/w5j2/ioctls/driver_fixture.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_config.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_frames.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_groups.h"
#include "common/network/wifi/w5j2/wifi_direct/wfd_parameters.h"
#include "common/network/wps/attributes.h"

namespace {

// The driver has no interface for Wi-Fi Direct. Here that of the printer's own network takes the
// commands.
class WifiDirect : public w5j2_driver_test {
protected:
    void SetUp() override
    {
        w5j2_driver_test::SetUp();
        dlan_uap_interface().name = "wfd0";
    }
};

TEST_F(WifiDirect, sets_and_reads_each_parameter)
{
    const struct {
        wfd_parameter parameter;
        std::array<std::uint32_t, 3> numbers;  // 0 for those that the parameter lacks
    } cases[] = {
        {WFD_DISCOVERY_PERIOD, {1, 7}},
        {WFD_INTENT, {14}},
        {WFD_LISTEN_CHANNEL, {6}},
        {WFD_OPERATING_CHANNEL, {11}},
        {WFD_OPP_PS, {0x8A}},
        {WFD_CAPABILITY, {0x25, 0x01}},
        {WFD_PRESENCE_REQUEST, {1, 51200, 102400}},
        {WFD_EXT_LISTEN_TIME, {1000, 1500}},
        {WFD_PROVISIONING, {1, WPS_METHOD_BUTTON, WPS_PASSWORD_BUTTON}},
        {WFD_WPS_METHOD, {WFD_WPS_PUSH_BUTTON}},
    };
    static_assert(std::size(cases) == WFD_PARAMETERS);
    for (const auto &[parameter, numbers] : cases) {
        EXPECT_EQ(wifidirect_set(parameter, {numbers[0], numbers[1], numbers[2]}), 0)
            << int{parameter};
        std::array<std::uint32_t, 3> read{};
        EXPECT_EQ(wifidirect_get(parameter, read), 0) << int{parameter};
        EXPECT_EQ(read, numbers) << int{parameter};
    }
}

TEST_F(WifiDirect, keeps_absences_groups_and_the_mode)
{
    ASSERT_EQ(
        wifidirect_set_noa(
            1, {.enabled = true, .count_or_type = 255, .duration = 51200, .interval = 102400}),
        0);
    wfd_absence absence;
    ASSERT_EQ(wifidirect_get_noa(1, absence), 0);
    EXPECT_TRUE(absence.enabled);
    EXPECT_EQ(absence.interval, 102400u);
    wfd_absence other{.interval = 5};
    ASSERT_EQ(wifidirect_get_noa(2, other), 0);
    EXPECT_EQ(other.interval, 5u);

    wfd_group group{.is_owner = true, .ssid = "DIRECT-xy", .key = {1, 2, 3}, .peers = {{2, 0, 1}}};
    ASSERT_EQ(wifidirect_set_persistent_group(2, group), 0);
    wfd_group read;
    ASSERT_EQ(wifidirect_get_persistent_group(2, read), 0);
    EXPECT_EQ(read.ssid, group.ssid);
    EXPECT_EQ(read.key, group.key);
    EXPECT_EQ(read.peers, group.peers);
    constexpr std::uint8_t beyond_the_last = 4;
    EXPECT_EQ(wifidirect_invoke_persistent_group(beyond_the_last), -1);
    EXPECT_EQ(wifidirect_invoke_persistent_group(wfd_cancel_group), 0);

    std::uint16_t mode = 0;
    ASSERT_EQ(wifidirect_set_mode(WFD_GROUP_OWNER), 0);
    ASSERT_EQ(wifidirect_get_mode(mode), 0);
    EXPECT_EQ(mode, WFD_GROUP_OWNER);
    EXPECT_EQ(wfd_params_configure(), 0);
    constexpr std::uint32_t unknown_method = 3;
    EXPECT_EQ(wifidirect_set(WFD_WPS_METHOD, {unknown_method}), -1);
    EXPECT_EQ(wfd_configure(), 0);
}

TEST_F(WifiDirect, hands_its_frames_to_the_module)
{
    const wifi_address peer{2, 0, 0, 0, 9, 1};
    EXPECT_EQ(wifidirect_send_sd_request(peer, {}), 0);
    EXPECT_EQ(wifidirect_send_sd_response(peer, {.text = "path=/print"}), 0);
    EXPECT_EQ(wifidirect_send_sd_comeback_request(peer), 0);
    EXPECT_EQ(wifidirect_send_sd_comeback_response(peer, {.protocol = wfd_service::UPNP}), 0);
    constexpr std::uint8_t invitation_request = 3;
    EXPECT_EQ(wifidirect_send_action_frame(peer, invitation_request, {}), 0);
}

TEST_F(WifiDirect, fails_without_its_interface)
{
    dlan_uap_interface().name = "uap0";
    std::uint16_t mode = 7;
    EXPECT_EQ(wifidirect_get_mode(mode), -1);
    EXPECT_EQ(mode, 7);
}

TEST(WfdElements, have_their_sizes)
{
    wfd_config config{.group_ssid = "DIRECT-xy", .device_name = "Printer"};
    wfd_attributes attributes = wifidirect_build_config_ies(config);
    // The headers of 15 and of 16 attributes, and their values but for the names.
    constexpr std::size_t p2p_without_names = 15 * 3 + 123, wps_without_names = 16 * 4 + 37;
    const std::size_t names = config.device_name.size() + config.group_ssid.size();
    constexpr std::size_t invitation = 4, padded_model = 24;
    EXPECT_EQ(attributes.p2p.size(), p2p_without_names + names);
    EXPECT_EQ(attributes.wps.size(), wps_without_names);
    config.invitation_flags = 1;
    config.model_name = std::string(23, 'm');  // gets a blank, and stands in the list twice
    attributes = wifidirect_build_config_ies(config);
    EXPECT_EQ(attributes.p2p.size(), p2p_without_names + names + invitation);
    EXPECT_EQ(attributes.wps.size(), wps_without_names + 2 * padded_model);
}

}  // namespace
