// Networks with WEP keys: the printer joins them, and runs one.
#include "common/network/wifi/arvo2100/control/arvo2100_fixture.h"
#include "common/network/wifi/arvo2100/data/data.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "machine/radio/abilities.h"

namespace {

using machine::access_point_settings;
using kind = machine::network_security::kind;

constexpr std::string_view short_key = "kkkkk", long_key = "0123456789abc";

struct wep_case {
    const char *name;
    const char *authentication;  // as the printer is told
    std::string_view key;
};

std::ostream &operator<<(std::ostream &out, const wep_case &c)
{
    return out << c.name;
}

void set_key(const std::string &interface, const char *authentication, std::string_view key)
{
    run_command((interface + " wep_auth_mode " + authentication).c_str());
    run_command((interface + " wep_key 0 " + std::string{key}).c_str());
}

class Arvo2100JoinsWep : public arvo2100_test, public testing::WithParamInterface<wep_case> {};

TEST_P(Arvo2100JoinsWep, and_gets_an_address)
{
    const auto &[name, authentication, key] = GetParam();
    access_point_settings settings = home.settings();
    settings.security = {.type = kind::wep, .wep_keys = {machine::bytes(key.begin(), key.end())}};
    home.access_point().start(settings);
    set_key("wifi sta", authentication, key);
    run_command("wifi sta ssid home");
    EXPECT_TRUE(wait_for_address());
    EXPECT_FALSE(arvo_link_of(arvo_station_link).has_ht);  // 802.11n forbids WEP
}

constexpr wep_case cases[] = {{"open_system", "open", short_key},
                              {"shared_key", "shared", long_key}};
INSTANTIATE_TEST_SUITE_P(All, Arvo2100JoinsWep, testing::ValuesIn(cases),
                         [](const auto &c) { return std::string{c.param.name}; });

class Arvo2100AdmitsWep : public arvo2100_test {
protected:
    void start_network(const char *authentication)
    {
        set_key("wifi uap", authentication, short_key);
        ASSERT_TRUE(wait_until([&] { return has_own_network() && vif.config.key_len != 0; }, 30s));
        board.run_for(10s);  // a late setting starts the network anew
    }

    const arvowifi_vif &vif = arvo_access_point();
};

TEST_F(Arvo2100AdmitsWep, guests_with_the_key_also_when_another_has_left)
{
    start_network("open");
    wifi_phone phone{board.air(), 3}, another{board.air(), 4};
    for (wifi_phone *guest : {&phone, &another})
        ASSERT_TRUE(join(*guest, std::string{as_text(vif.config.name())}, std::string{short_key}));
    another.guest.leave();
    phone.stack.configure("192.168.223.3");
    constexpr std::uint32_t printer = tm_ipv4(192, 168, 223, 1);
    test_socket web = test_socket::connect({.ipv4 = printer, .port = 80}, phone.name.c_str());
    web.write("GET / HTTP/1.0\r\n\r\n");
    EXPECT_THAT(web.read_to_end(), testing::StartsWith("HTTP/1."));
}

// The challenge has to come back enciphered.
TEST_F(Arvo2100AdmitsWep, only_those_who_prove_a_shared_key)
{
    start_network("shared");
    wifi_phone phone{board.air(), 3};
    machine::station_mac &station = phone.guest.station();
    auto status_with = [&](std::string_view key) {
        std::optional<std::uint16_t> status;
        machine::join_order order{.bssid = vif.mac_addr,
                                  .channel = vif.channel,
                                  .algorithm = machine::authentication::shared_key};
        machine::append_element(order.elements, machine::element_name, vif.config.name());
        machine::append_rates(order.elements);
        station.leave();
        if (!key.empty())
            station.keys().set_group(
                0, machine::link_cipher{machine::cipher_suite::wep40, as_byte_span(key), 0});
        station.join(order, [&](const machine::join_result &result) { status = result.status; });
        EXPECT_TRUE(wait_until([&] { return status.has_value(); }, 30s));
        return status.value_or(0);
    };
    EXPECT_EQ(status_with(short_key), 0);
    EXPECT_NE(status_with("wrong"), 0);
    EXPECT_NE(status_with({}), 0);
}

}  // namespace
