#include "common/network/wifi/w5j2/ioctls/private_commands.h"

#include <cstring>

#include "common/network/wifi/w5j2/ioctls/driver_fixture.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"
#include "common/network/wifi/w5j2/ioctls/text_fields.h"

namespace {

using integers_t = std::vector<std::int32_t>;

class PrivateCommands : public w5j2_driver_test {
protected:
    struct outcome {
        int result;
        integers_t reply;

        bool operator==(const outcome &) const = default;
        friend void PrintTo(const outcome &value, std::ostream *out)
        {
            *out << value.result << " with " << testing::PrintToString(value.reply);
        }
    };

    outcome command(std::string_view name, integers_t arguments = {})
    {
        static const auto names = wosl_private_command_names();
        auto length = static_cast<std::uint16_t>(arguments.size());
        arguments.resize(64);
        int result = run(dlan_station_interface(), names, name, arguments.data(), length);
        arguments.resize(result == 0 ? length : 0);
        return {result, arguments};
    }
};

struct setting_case {
    const char *name;
    integers_t value;
    integers_t refused;   // empty: every value is accepted
    int error = -EINVAL;  // for those
};

// What was set comes back, and what is out of range isn't sent.
TEST_F(PrivateCommands, keep_their_settings)
{
    const setting_case cases[] = {
        {"txratecfg", {11}, {20}},
        {"txratecfg", {255}, {43}},
        {"regioncode", {0x30}, {0x77}, -EFAULT},
        {"radioctrl", {1}, {2}},
        {"wmmcfg", {1}, {2}},
        {"11dcfg", {0}, {2}},
        {"qoscfg", {0x0F}, {}},
        {"wwscfg", {1}, {2}},
        {"reassoctrl", {1}, {}},
        {"sleeppd", {60}, {61}},
        {"authtype", {1}, {2}},
        {"bcninterval", {200}, {19}},
        {"aggrpriotbl",
         {1, 0, 2, 3, 4, 5, 6, 7, 255, 255, 255, 255, 255, 255, 255, 255},
         {8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
         -EFAULT},
        {"addbapara", {100, 16, 16}, {0, 1024, 1}, -EFAULT},
        {"addbareject", {0, 1, 0, 0, 0, 0, 0, 1}, {2, 0, 0, 0, 0, 0, 0, 0}, -EFAULT},
        {"inactivityto", {1, 2, 3, 4}, {1, 2}},
        {"scancfg", {1, 3, 2, 100, 120, 150}, {3}},
        {"pscfg", {1, 1, 1, 0, 50, 1000, 2}, {1, 6}},
        {"sleepparams", {1, 2, 3, 1, 2, 4}, {1, 2, 3, 3, 0, 0}},
        {"httxcfg", {0x62}, {1, 3}},
        {"bandcfg", {11, 3, 6}, {12}},
        {"antcfg", {0xFFFF}, {0}, -EFAULT},
        {"hscfg", {3, 2, 100}, {1, 2, 3, 4}},
    };
    for (const setting_case &each : cases) {
        SCOPED_TRACE(each.name);
        EXPECT_EQ(command(each.name, each.value).result, 0);
        EXPECT_EQ(command(each.name), (outcome{0, each.value}));
        if (!each.refused.empty()) {
            EXPECT_EQ(command(each.name, each.refused).result, each.error);
        }
        EXPECT_EQ(command(each.name), (outcome{0, each.value}));
    }
}

// Commands whose reply isn't what was set.
TEST_F(PrivateCommands, answer_in_their_own_way)
{
    const struct {
        const char *name;
        integers_t arguments;
        outcome expected;
    } cases[] = {
        {"regrdwr", {1, 0x100, 0xABCD}, {0, {1, 0x100, 0xABCD}}},
        {"regrdwr", {1, 0x100}, {0, {0xABCD}}},
        {"regrdwr", {4, 0x100}, {-EFAULT, {}}},
        {"memrdwr", {0x2000, 77}, {0, {0x2000, 77}}},
        {"memrdwr", {0x2000}, {0, {77}}},
        {"heartbeat", {-2, -2, 7}, {0, {0xFFFF, 0}}},  // ends both timers
        {"heartbeat", {5, 0, 0}, {-EINVAL, {}}},
        {"amsduaggrctrl", {1}, {0, {1, 0}}},
        {"txpowercfg", {255}, {0, {255}}},  // automatic
        {"txpowercfg", {100}, {-EINVAL, {}}},
        {"txpowercfg", {1, 2, 3}, {-EINVAL, {}}},
        {"sysclock", {160, 80, 160}, {0, {160, 80, 160}}},
        {"txbufcfg", {1}, {-EINVAL, {}}},
        {"getsignal", {1, 2}, {-523, {}}},  // its own error without a network
        {"hssetpara", {}, {-EINVAL, {}}},
        {"11dclrtbl", {}, {0, {}}},
        {"port_ctrl", {0}, {0, {0}}},
        {"powercons", {1}, {0, {1}}},
        {"macctrl", {0x13}, {0, {0x13}}},
        {"htcapinfo", {0x100}, {0, {0x100}}},
        {"htcapinfo", {0x20}, {-EFAULT, {}}},  // the module hasn't that
        {"httxbfcap", {5}, {0, {5}}},
        {"cfpcode", {0x10}, {0, {0x10}}},
        {"WL_FW_RELOAD", {}, {0, {}}},
        {"esuppmode", {}, {-EFAULT, {}}},  // without a network
        {"usbresume", {}, {0, {}}},
        {"START", {}, {0, {}}},
        {"STOP", {}, {0, {}}},
    };
    for (const auto &each : cases) {
        SCOPED_TRACE(each.name);
        EXPECT_EQ(command(each.name, each.arguments), each.expected);
    }
}

// Each family has its own error for sub-commands that it lacks: see `families` in
// private_commands.cpp.
TEST_F(PrivateCommands, refuse_unknown_numbers_as_their_families_do)
{
    auto result = [](std::uint32_t number, std::uint16_t sub) {
        wireless_request request;
        request.data.flags = sub;
        return wosl_private_request(dlan_station_interface(), number, request);
    };
    EXPECT_EQ(result(0x8BE4, 1), -EINVAL);  // no family has this number
    EXPECT_EQ(result(0x8BE2, 5), -EOPNOTSUPP);
    EXPECT_EQ(result(0x8BE3, 2), -EINVAL);
    EXPECT_EQ(result(0x8BEF, 2), 0);
}

TEST_F(PrivateCommands, are_described)
{
    auto names = wosl_private_command_names();
    constexpr std::size_t described = 67, families_with_sub_commands = 11;
    ASSERT_EQ(names.size(), described + families_with_sub_commands);
    EXPECT_EQ(names[0].number, 0x8BE1u);
    EXPECT_STREQ(names[1].name, "version");
    EXPECT_STREQ(names.back().name, "WL_FW_RELOAD");
    auto clear =
        std::ranges::find(names, std::string_view{"11dclrtbl"}, &wireless_command_name::name);
    EXPECT_EQ(clear->set_arguments, 0);  // so it belongs to another family than its neighbours
}

// --- texts and records

class TextCommands : public w5j2_driver_test {
protected:
    std::pair<int, std::string> command(std::string_view name, std::string text = "")
    {
        static const auto names = wosl_private_command_names();
        auto length = static_cast<std::uint16_t>(text.size());
        text.resize(2100);
        int result = run(dlan_station_interface(), names, name, text.data(), length);
        text.resize(result == 0 ? length : 0);
        return {result, text};
    }
};

// The first character says what to do: 0 read, 1 set, 2 clear.
TEST_F(TextCommands, check_passphrases)
{
    const std::pair<std::string, int> cases[] = {
        {"1;ssid=home;passphrase=1234567", -EINVAL},
        {"1;ssid=home;passphrase=12345678", 0},
        {"1;ssid=home;passphrase=" + std::string(64, 'a'), -EINVAL},
        {"1;ssid=home;psk=" + std::string(64, 'a'), 0},
        {"0;ssid=home;psk=" + std::string(64, 'a'), -EINVAL},
        {"3;ssid=home", -EINVAL},
        {"12;ssid=home", -EINVAL},
        {"1;ssid=" + std::string(33, 's') + ";passphrase=12345678", -EFAULT},
        {"1;colour=red", -EINVAL},
        {"2;ssid=home", 0},
        {"", -EINVAL},
    };
    for (const auto &[text, expected] : cases)
        EXPECT_EQ(command("passphrase", text).first, expected) << text;
}

TEST_F(TextCommands, set_the_address_for_which_the_module_answers)
{
    EXPECT_EQ(command("ipaddr", "1;192.168.0.20").first, 0);
    EXPECT_STREQ(command("ipaddr").second.c_str(), "1;192.168.0.20");
    EXPECT_EQ(command("ipaddr", "1:192.168.0.20").first, -EINVAL);
}

TEST_F(TextCommands, pass_records)
{
    // A record of the wrong length gets no reply.
    EXPECT_EQ(command("qstatus", std::string(15, 0)), (std::pair{0, std::string{}}));
    EXPECT_EQ(command("qstatus", std::string(16, 0)).second.size(), 16u);
    // This one may be short, but its reply always has the whole length.
    EXPECT_EQ(command("qconfig", std::string{"\1\2\3\0", 4}).second.size(), 14u);
    EXPECT_EQ(command("adhocaes", "1 00").first, -EOPNOTSUPP);  // without an ad hoc network
    std::string log = command("getlog").second;
    EXPECT_THAT(log, testing::StartsWith("\nmcasttxframe     0\nfailed           "));
    EXPECT_EQ(log.back(), '\0');
}

// The other commands with texts and records.
TEST_F(TextCommands, are_all_answered)
{
    const std::string frame(60, 'x'), stream(80, 0);
    std::string scan_table(2000, 0);
    scan_table[0] = 1;  // from the first entry on
    const std::pair<const char *, std::string> cases[] = {
        {"version", ""},
        {"verext", ""},
        {"thermal", ""},
        {"getdatarate", ""},
        {"wpssession", "\1"},
        {"arpfilter", frame},
        {"qstats", frame},
        {"addts", stream},
        {"delts", stream},
        {"pb_bypass", frame},
        {"deauth", ""},
        {"ts_status", "12345678"},
        {"setuserscan", std::string(sizeof(user_scan_config), 0)},
        {"getscantable", scan_table},
        {"warmreset", ""}};
    for (const auto &[name, argument] : cases)
        EXPECT_EQ(command(name, argument).first, 0) << name;
}

TEST_F(TextCommands, have_a_text_form_too)
{
    // How the reply begins; nothing when the command is refused.
    const std::pair<const char *, const char *> cases[] = {
        {"RSSI", "OK\n"},
        {"MACADDR", "Macaddr = 02:00:00:00:02:01\n"},
        {"GETPOWER", "powermode = "},
        {"POWERMODE 1", "OK\n"},
        {"SETBAND 2", "OK\n"},
        {"GETBAND", "Band 2\n"},
        {"SETBAND 1", ""},
        {"SLEEPPD 60", "OK\n"},
        {"SLEEPPD 61", ""},
        {"COUNTRY US", "OK\n"},
        {"LINKSPEED", "LinkSpeed "},
        {"RXFILTER-ADD 4", ""},
        {"QOSINFO 15", "OK\n"},
        {"DANCE", ""}};
    for (auto [text, expected] : cases) {
        char buffer[128] = {};
        std::strcpy(buffer, text);
        wireless_request request;
        request.data = {buffer, static_cast<std::uint16_t>(std::strlen(text)), 0};
        int result = wosl_wireless_request(dlan_station_interface(), SIOCSIWPRIV, request);
        EXPECT_EQ(result, *expected ? 0 : -EFAULT) << text;
        EXPECT_THAT(buffer, testing::StartsWith(*expected ? expected : text));
    }
}

TEST(TextFields, are_read_with_their_escapes)
{
    std::string_view text = "a/;b//;c=d;";
    EXPECT_EQ(take_field(text, ';'), "a;b/");
    EXPECT_EQ(take_field(text, ';'), "c=d");
    EXPECT_EQ(take_field(text, ';'), std::nullopt);

    std::uint8_t ip[4];
    for (const char *good : {"10.0.0.1", "1.2.3.4:80", "1.2.3.4 x", "255.0.255.0"})
        EXPECT_TRUE(parse_ipv4(good, ip)) << good;
    for (const char *bad :
         {"", "10..0.1", "1.2.3", "1.2.3.4.5", "256.1.1.1", "a.b.c.d", "1.2.3.4x"})
        EXPECT_FALSE(parse_ipv4(bad, ip)) << bad;
}

}  // namespace
