// Users write a Chinese name in UTF-8, and many access points have it in GBK.
#include "common/network/wps/module_fixture.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"

namespace {

class NetworkNames : public wps_module_test {};
INSTANTIATE_WITH_EACH_MODULE(NetworkNames);

TEST_P(NetworkNames, are_found_in_either_spelling)
{
    const std::string network = "\xCD\xF8\xC2\xE7";  // 网络
    struct {
        const char *written;
        std::string announced;
        bool is_hidden;
    } const cases[] = {
        {"Küche", "Küche", false},
        {"网络", network, false},
        {"网络", network, true},
        // Too long for the air in UTF-8.
        {"网络网络网络网络网络网络", network + network + network + network + network + network,
         false},
    };
    const machine::network_security wpa2{.type = machine::network_security::kind::wpa2,
                                         .passphrase = "secret-words"};
    for (const auto &[written, announced, is_hidden] : cases) {
        machine::access_point_mac point{board.air(), {2, 0, 0, 0, 9, 9}, {}};
        point.start({.name = announced, .is_hidden = is_hidden, .security = wpa2});
        ASSERT_EQ(oid_set_string(OID_WIFI_INTF_SSID, WIFI_INTF_STA, written), 0);
        ASSERT_EQ(oid_set_string(OID_WIFI_INTF_WPA_PASSPHRASE, WIFI_INTF_STA, "secret-words"), 0);
        EXPECT_TRUE(wait_until(wlan_sta_is_connected)) << written;
        EXPECT_EQ(oid_text(OID_WIFI_INTF_SSID), written);
        point.stop();
        EXPECT_TRUE(wait_until([] { return !wlan_sta_is_connected(); }));
    }
}

}  // namespace
