// station_texts.cpp: commands as texts, such as "SETBAND 2". The reply takes the command's place,
// in a buffer of at least 80 bytes.
#include <algorithm>
#include <optional>
#include <string>

#include "common/base/bytes/byte_reader.h"
#include "common/base/debug/dbg.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"
#include "common/network/wifi/w5j2/ioctls/text_fields.h"
#include "common/network/wifi/w5j2/station/regions.h"

namespace {

using text_reply = std::optional<std::string>;  // nothing: the command failed

const std::string ok = "OK\n";

text_reply ok_if(bool done)
{
    return done ? text_reply{ok} : std::nullopt;
}

template <typename... Values>
text_reply format(const char *pattern, Values... values)
{
    char text[80];
    dbg_snprintf(text, sizeof text, pattern, values...);
    return text;
}

// All commands get the rest of the text, which follows their name: a blank and an argument.
std::string_view argument_in(std::string_view rest)
{
    return rest.empty() ? rest : rest.substr(1);
}

// For arguments of one character; zero when there is none.
char digit_in(std::string_view rest)
{
    std::string_view argument = argument_in(rest);
    return argument.empty() ? '\0' : argument[0];
}

text_reply answer_ok(dlan_interface &, std::string_view)
{
    return ok;
}

text_reply show_signal(dlan_interface &iface, std::string_view)
{
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return std::nullopt;
    if (!info.media_connected)
        return ok;
    dlan_signal signal;
    if (wosl_req_signal(iface, signal) != 0)
        return std::nullopt;
    std::string name{as_text(info.ssid.name())};
    return format("%s rssi %d\n", name.c_str(), signal.strength[DLAN_AVERAGE_BEACON]);
}

text_reply show_speed(dlan_interface &iface, std::string_view)
{
    dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_GET};
    rate.set(rate_kind_at, rate_in_half_megabits);
    if (wosl_request_ioctl(iface, rate) != 0)
        return std::nullopt;
    return format("LinkSpeed %d\n", rate.get(rate_value_at) / 2);
}

text_reply show_address(dlan_interface &iface, std::string_view)
{
    const wifi_address &mac = iface.mac_addr;
    return format("Macaddr = %02X:%02X:%02X:%02X:%02X:%02X\n", mac[0], mac[1], mac[2], mac[3],
                  mac[4], mac[5]);
}

// Mode 0 saves power, 1 doesn't.
text_reply show_power_mode(dlan_interface &iface, std::string_view)
{
    std::uint32_t saves_power = 0;
    if (wosl_get_value(iface, WLAN_REQ_PS_MODE, saves_power) != 0)
        return std::nullopt;
    return format("powermode = %d\n", saves_power == 0);
}

text_reply set_power_mode(dlan_interface &iface, std::string_view rest)
{
    char mode = digit_in(rest);
    return ok_if((mode == '0' || mode == '1') &&
                 wosl_set_value(iface, WLAN_REQ_PS_MODE, mode == '0') == 0);
}

template <wlan_scan_type type>
text_reply set_scan_type(dlan_interface &iface, std::string_view)
{
    return ok_if(wosl_set_value(iface, WLAN_REQ_SCAN_SETTINGS, type) == 0);
}

text_reply set_country(dlan_interface &iface, std::string_view rest)
{
    return ok_if(wosl_req_region(iface, argument_in(rest).substr(0, 2)) == 0);
}

// --- bands: 0 for all, 1 for 5 GHz, 2 for 2.4 GHz

text_reply show_band(dlan_interface &iface, std::string_view)
{
    std::uint32_t bands = 0;
    if (wosl_get_value(iface, WLAN_REQ_BANDS, bands) != 0)
        return std::nullopt;
    bool has_2ghz = bands & WLAN_BANDS_2GHZ, has_5ghz = bands & WLAN_BANDS_5GHZ;
    return format("Band %d\n", has_2ghz == has_5ghz ? 0 : has_2ghz ? 2 : 1);
}

text_reply set_band(dlan_interface &iface, std::string_view rest)
{
    dlan_request_rec current{WLAN_REQ_BANDS, DLAN_GET};
    if (wosl_request_ioctl(iface, current) != 0)
        return std::nullopt;
    std::uint32_t supported = current.get(dlan_bands::module_at);
    switch (digit_in(rest)) {
    case '0':
        return ok_if(wosl_set_value(iface, WLAN_REQ_BANDS, supported) == 0);
    case '1':
        return ok_if(supported & WLAN_BAND_A &&
                     wosl_set_value(iface, WLAN_REQ_BANDS, WLAN_BANDS_5GHZ) == 0);
    case '2':
        return ok_if(wosl_set_value(iface, WLAN_REQ_BANDS, WLAN_BANDS_2GHZ) == 0);
    default:
        return std::nullopt;
    }
}

// --- the rest

// Receive filters are numbered 0 to 3. The driver has no use for them.
text_reply accept_filter(dlan_interface &, std::string_view rest)
{
    char filter = digit_in(rest);
    return ok_if(filter >= '0' && filter <= '3');
}

text_reply set_qos_info(dlan_interface &iface, std::string_view rest)
{
    auto value = parse_number(argument_in(rest));
    return ok_if(value && wosl_set_value(iface, WLAN_REQ_QOS_INFO, *value & 0xFF) == 0);
}

text_reply set_sleep_period(dlan_interface &iface, std::string_view rest)
{
    auto value = parse_number(argument_in(rest));
    bool is_valid = value && is_sleep_period(static_cast<std::int32_t>(*value));
    return ok_if(is_valid && wosl_set_value(iface, WLAN_REQ_SLEEP_PERIOD, *value) == 0);
}

// --- a scan for several names and channels, as items:
//
//     'S' | length | name          'C' | count | channels
//     'P' | le16 time on a channel in ms, when only listening
//     'H' | le16 time on a channel in ms, when one network is wanted

// The command and a header: 'S', version 1, two zeros, and an item without a name.
constexpr std::string_view combined_scan{"CSCAN S\x01\0\0S\0", 12};

struct scan_plan {
    user_scan_config config{};
    unsigned name_count = 0, channel_count = 0;
    std::uint16_t passive_ms = 0, specific_ms = 0;
};

// False at the first item that isn't one.
bool read_item(byte_reader &in, scan_plan &plan)
{
    constexpr unsigned most_names = 9;
    std::uint8_t type = in.u8();
    if (type == 'P' || type == 'H') {
        std::uint16_t time = in.le16();
        if (in.failed())
            return false;
        if (type == 'P')
            plan.passive_ms = time;
        else
            plan.specific_ms = time;
        return true;
    }
    byte_span item = in.bytes(in.u8());
    if (in.failed())
        return false;
    if (type == 'S' && item.size() <= sizeof dlan_ssid::bytes) {
        if (plan.name_count < most_names)
            std::ranges::copy(item, plan.config.ssids[plan.name_count++].text);
        return true;
    }
    if (type == 'C' && item.size() <= std::size(plan.config.channels)) {
        plan.channel_count = static_cast<unsigned>(item.size());
        for (unsigned i = 0; i < plan.channel_count; ++i)
            plan.config.channels[i].number = item[i];
        return true;
    }
    return false;
}

text_reply scan(dlan_interface &iface, std::string_view items)
{
    constexpr std::uint8_t any_name = 0xFF;  // in an entry without a name
    scan_plan plan;
    byte_reader in{as_byte_span(items)};
    while (in.left() > 1 && read_item(in, plan)) {
    }
    if (plan.passive_ms != 0 || plan.specific_ms != 0) {
        dlan_request_rec times{WLAN_REQ_SCAN_SETTINGS, DLAN_SET};
        times.set(dlan_scan_settings::specific_ms_at, plan.specific_ms);
        times.set(dlan_scan_settings::passive_ms_at, plan.passive_ms);
        if (wosl_request_ioctl(iface, times) != 0)
            return std::nullopt;
    }
    if (dlan_adapter.scan_running)
        return ok;
    iface.wext_scan_pending = true;
    if (plan.name_count == 0 && plan.channel_count == 0)
        return ok_if(wosl_req_scan(iface) == 0);
    if (plan.name_count != 0)
        plan.config.ssids[plan.name_count].max_length = any_name;
    return ok_if(wosl_user_scan(iface, dlan_bytes_of(plan.config)) == 0);
}

// --- a command is known by how it begins; of two that match, the first counts

struct text_command {
    std::string_view name;
    text_reply (*run)(dlan_interface &iface, std::string_view rest);
};

constexpr text_command commands[] = {
    {"RSSI", show_signal},
    {"LINKSPEED", show_speed},
    {"MACADDR", show_address},
    {"GETPOWER", show_power_mode},
    {"SCAN-ACTIVE", set_scan_type<WLAN_SCAN_ACTIVE>},
    {"SCAN-PASSIVE", set_scan_type<WLAN_SCAN_PASSIVE>},
    {"POWERMODE", set_power_mode},
    {"COUNTRY", set_country},
    {combined_scan, scan},
    {"GETBAND", show_band},
    {"SETBAND", set_band},
    {"START", answer_ok},
    {"STOP", answer_ok},
    {"SETSUSPENDOPT", answer_ok},
    {"BTCOEXMODE", answer_ok},
    {"BTCOEXSCAN-START", answer_ok},
    {"BTCOEXSCAN-STOP", answer_ok},
    {"BGSCAN-START", answer_ok},
    {"BGSCAN-STOP", answer_ok},
    {"RXFILTER-START", answer_ok},
    {"RXFILTER-STOP", answer_ok},
    {"RXFILTER-ADD", accept_filter},
    {"RXFILTER-REMOVE", accept_filter},
    {"QOSINFO", set_qos_info},
    {"SLEEPPD", set_sleep_period},
};

}  // namespace

int wosl_wext_set_priv(dlan_interface &iface, wireless_request &request)
{
    auto *buffer = static_cast<char *>(request.data.pointer);
    std::string text{buffer, request.data.length};
    auto command = std::ranges::find_if(
        commands, [&](const text_command &each) { return text.starts_with(each.name); });
    if (command == std::end(commands))
        return -EFAULT;
    text_reply reply = command->run(iface, std::string_view{text}.substr(command->name.size()));
    if (!reply)
        return -EFAULT;
    std::copy_n(reply->c_str(), reply->size() + 1, buffer);
    request.data.length = static_cast<std::uint16_t>(reply->size() + 1);
    return 0;
}
