#include "common/network/wifi/w5j2/ioctls/private_commands.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/network/wifi/w5j2/access_point/uap_private.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"

namespace {

// --- what a command accepts. Only the module knows what single values beside a range mean.

template <std::int32_t low, std::int32_t high>
constexpr bool in(std::int32_t value)
{
    return value >= low && value <= high;
}
constexpr bool is_authentication(std::int32_t value)
{
    return value == DLAN_AUTH_OPEN || value == DLAN_AUTH_SHARED_KEY || value == DLAN_AUTH_AUTOMATIC;
}
// How much a priority wants its frames to travel together; 255: not at all.
constexpr bool is_aggregation_rank(std::int32_t value)
{
    return in<0, 7>(value) || value == 255;
}
// Values of "pscfg", whose meaning only the module knows.
constexpr bool is_second_sleep_value(std::int32_t value)
{
    return in<0, 5>(value) || in<0xFFFD, 0xFFFE>(value);
}
constexpr bool is_fourth_sleep_value(std::int32_t value)
{
    return in<0, 31>(value) || value == 255;
}
constexpr bool is_fifth_sleep_value(std::int32_t value)
{
    return in<0, 50>(value) || value == 0xFFFF;
}
constexpr auto is_u16 = in<0, 0xFFFF>;
constexpr auto is_window = in<1, 1023>;
constexpr auto from_minus_one = in<-1, INT32_MAX>;

// --- the families: number, what a set takes, what a get returns, the error for other sub-commands

constexpr std::uint32_t text_query = 0x8BE1, plain_order = 0x8BE2, integers_command = 0x8BE3,
                        integer_command = 0x8BE5, text_command = 0x8BE9, integers_query = 0x8BED;
constexpr std::uint32_t statistics_query = 0x8BE7, wps_command = 0x8BEB, clock_command = 0x8BEF,
                        host_command = 0x8BF1, arp_filter_command = 0x8BF3, eeprom_query = 0x8BF5,
                        start_command = 0x8BFC, reload_command = 0x8BFD, stop_command = 0x8BFE;
constexpr command_family families[] = {
    {text_query, integers(1), characters(128), -EOPNOTSUPP},
    {plain_order, no_arguments, no_arguments, -EOPNOTSUPP},
    {integer_command, integers(1), integers(1), -EOPNOTSUPP},
    {integers_command, integers(16), integers(16)},
    {statistics_query, no_arguments, characters(statistics_text_size)},
    {deauth_command, address_type | 1, no_arguments},
    {text_command, characters(256), characters(256)},
    {wps_command, no_arguments, characters(12)},
    {integers_query, no_arguments, integers(4)},
    {clock_command, integers(64), integers(64), 0},
    {host_command, bytes(2047), bytes(2047)},
    {arp_filter_command, bytes(2047), bytes(2047)},
    {eeprom_query, integers(16), bytes(256), 0},
    {user_command, bytes(2000), bytes(2000)},
    {start_command, no_arguments, no_arguments},
    {stop_command, no_arguments, no_arguments},
    {reload_command, characters(256), characters(256)},
};

// --- the commands, in the order in which wosl_private_command_names() lists them for callers
//
// number, sub-command, name, function | request, its fields {place, width, what they accept, count,
//     what is sent for a missing value} | its command_values

constexpr auto always = command_reply::always;
constexpr std::uint8_t any_count = command_values::any_count;
constexpr auto run_value = run_value_command;
// For a function that doesn't need the row.
template <int (*run)(dlan_interface &, wireless_request &)>
int only(dlan_interface &iface, wireless_request &request, const private_command &)
{
    return run(iface, request);
}

// clang-format off
constexpr private_command commands[] = {
    {text_query, 1, "version", only<run_version>},
    {text_query, 2, "verext", only<wosl_req_version_text>},

    {plain_order, 1, "warmreset", only<run_warm_reset>},
    {plain_order, 2, "usbsuspend", only<run_usb_suspend>},
    {plain_order, 3, "usbresume", only<run_nothing>},

    {integer_command, 1, "txratecfg", only<run_rate>},
    {integer_command, 2, "regioncode", run_value, WLAN_REQ_REGION,
     {{4, 4}}, {.least = 1, .most = any_count}},
    {integer_command, 3, "radioctrl", only<run_radio>},
    {integer_command, 4, "wmmcfg", run_value, WLAN_REQ_WMM_ENABLED,
     {{4, 4, in<0, 1>}}, {.least = 1, .most = any_count, .reply = always}},
    {integer_command, 5, "11dcfg", run_value, WLAN_REQ_DOMAIN_ENABLED,
     {{4, 4, in<0, 1>}}, {.least = 1, .most = any_count, .reply = always}},
    {.number = plain_order, .sub = 4, .name = "11dclrtbl", .run = run_value,
     .core_command = WLAN_REQ_DOMAIN_FORGET, .action = DLAN_SET},
    {integer_command, 7, "qoscfg", run_value, WLAN_REQ_QOS_INFO,
     {{4, 1}}, {.least = 1, .most = any_count}},
    {integer_command, 12, "wwscfg", run_value, WLAN_REQ_WORLDWIDE_SAFE,
     {{4, 4, in<0, 1>}}, {.least = 1, .most = any_count}},
    {integer_command, 9, "reassoctrl", only<run_reassociation>},
    {integer_command, 10, "txbufcfg", run_value, WLAN_REQ_TX_BUFFER, {{4, 4}}},
    {integer_command, 13, "sleeppd", run_value, WLAN_REQ_SLEEP_PERIOD,
     {{4, 4, is_sleep_period}}, {.least = 1, .most = any_count}},
    {integer_command, 18, "authtype", run_value, WLAN_REQ_AUTH_MODE,
     {{4, 4, is_authentication}}, {.least = 1, .most = any_count}},
    {integer_command, 19, "port_ctrl", run_value, WLAN_REQ_PORT_CONTROL,
     {{4, 4}}, {.least = 1, .most = any_count}},
    // In spite of its name: the value is only kept, and constrains no power.
    {integer_command, 22, "powercons", run_value, WLAN_REQ_DFS_TEST,
     {{4, 1}}, {.least = 1, .most = any_count}},
    {integer_command, 24, "macctrl", run_value, WLAN_REQ_RX_FILTER,
     {{4, 4}}, {.least = 1, .most = any_count, .reply = always}},
    {integer_command, 25, "thermal", run_value, WLAN_REQ_TEMPERATURE, {{4, 4}}},

    {integers_command, 1, "txpowercfg", only<run_tx_power>},
    {integers_command, 3, "bcninterval", run_value, WLAN_REQ_BEACON_PERIOD,
     {{4, 4, in<20, 1000>}}, {.least = 1, .most = any_count, .reply = always}},
    {integers_command, 5, "getsignal", only<run_signal>},
    {integers_command, 6, "heartbeat", only<run_heartbeat>},
    {integers_command, 8, "httxcfg", run_ht_setting, WLAN_REQ_HT_TX_SETTINGS, {{4, 2}}},
    {integers_command, 9, "htcapinfo", run_ht_setting, WLAN_REQ_HT_CAPABILITIES, {{4, 4}}},
    {.number = integers_command, .sub = 10, .name = "aggrpriotbl", .run = run_value,
     .core_command = WLAN_REQ_AGGREGATION,
     .fields = {{4, 1, is_aggregation_rank, 16}}, .values = {.least = 16, .most = 16},
     .out_of_range = -EFAULT},
    {integers_command, 17, "amsduaggrctrl", run_value, WLAN_REQ_AMSDU_SETTINGS,
     {{4, 2}, {6, 2}}, {.least = 1, .most = 1, .reply = always}},
    {.number = integers_command, .sub = 11, .name = "addbapara", .run = run_value,
     .core_command = WLAN_REQ_BA_PARAMETERS,
     .fields = {{4, 4, is_u16}, {8, 4, is_window, 2}}, .values = {.least = 3, .most = 3},
     .out_of_range = -EFAULT, .set_failed = -EPERM},
    {.number = integers_command, .sub = 27, .name = "addbareject", .run = run_value,
     .core_command = WLAN_REQ_BA_DECLINE,
     .fields = {{4, 1, in<0, 1>, 8}}, .values = {.least = 8, .most = 8}, .out_of_range = -EFAULT},
    {integers_command, 31, "httxbfcap", run_value, WLAN_REQ_BEAMFORMING,
     {{4, 4}}, {.least = 1, .most = 1, .reply = always}},
    {integers_command, 12, "hscfg", run_host_sleep},
    {integers_command, 13, "hssetpara", run_host_sleep},
    {integers_command, 14, "regrdwr", run_value, WLAN_REQ_REGISTER,
     {{4, 4, nullptr, 3}}, {.least = 3, .most = 3, .address_fields = 2}},
    {integers_command, 15, "bandcfg", only<run_bands>},
    {integers_command, 18, "inactivityto", run_value, WLAN_REQ_INACTIVITY,
     {{4, 4, nullptr, 4}}, {.least = 3, .most = 4}},
    {integers_command, 21, "scancfg", run_value, WLAN_REQ_SCAN_SETTINGS,
     {{4, 4, in<0, 2>}, {8, 4, in<0, 3>}, {12, 4, in<0, 4>}, {16, 4, in<0, 500>, 2},
      {24, 4, in<0, 2000>}}, {.least = 1, .most = 6}},
    {integers_command, 22, "pscfg", run_power_save, WLAN_REQ_PS_PARAMETERS,
     {{4, 4, from_minus_one}, {8, 4, is_second_sleep_value}, {12, 4, from_minus_one},
      {16, 4, is_fourth_sleep_value}, {20, 4, is_fifth_sleep_value}, {24, 4, is_u16, 1, -1},
      {28, 4, in<0, 3>}}, {.least = 1, .most = 7, .reply = always}},
    {integers_command, 23, "memrdwr", run_value, WLAN_REQ_MEMORY,
     {{4, 4, nullptr, 2}}, {.least = 2, .most = 2, .address_fields = 1}},
    {integers_command, 28, "sleepparams", run_value, WLAN_REQ_SLEEP_TIMING,
     {{4, 4, is_u16, 3}, {16, 4, in<0, 2>, 2}, {24, 4, is_u16}},
     {.least = 6, .most = 6, .reply = always}},
    {integers_command, 34, "cfpcode", run_value, WLAN_REQ_BAND_REGIONS,
     {{4, 4, nullptr, 2}}, {.least = 1, .most = 2}},
    {integers_command, 35, "antcfg", run_value, WLAN_REQ_ANTENNA,
     {{4, 4}}, {.least = 1, .most = any_count}},

    {statistics_query, 0, "getlog", only<run_statistics>},
    {deauth_command, 1, "deauth", run_disconnect},

    {text_command, 1, "passphrase", only<run_passphrase>},
    {text_command, 2, "adhocaes", only<run_ad_hoc_key>},
    {text_command, 4, "qstatus", run_record, WLAN_REQ_AC_STATUS,
     {{4, 1, nullptr, 16}}, {.least = 16, .most = 16}},
    {text_command, 5, "ts_status", run_record, WLAN_REQ_TS_QUERY,
     {{4, 1, nullptr, 8}}, {.least = 8, .most = 8}},
    {text_command, 7, "ipaddr", only<run_ip_address>},

    {wps_command, 1, "wpssession", only<run_wps_session>},
    {.number = integers_query, .sub = 1, .name = "getdatarate", .run = run_value,
     .core_command = WLAN_REQ_DATA_RATE, .fields = {{4, 4, nullptr, 2}}, .action = DLAN_GET},
    {.number = integers_query, .sub = 2, .name = "esuppmode", .run = run_value,
     .core_command = WLAN_REQ_SUPPLICANT_PROFILE,
     .fields = {{4, 4, nullptr, 3}}, .action = DLAN_GET},
    {clock_command, 1, "sysclock", only<run_clock>},
    {host_command, 0, "hostcmd", only<wosl_req_host_cmd>},
    {arp_filter_command, 0, "arpfilter", only<run_arp_filter>},
    {eeprom_query, 1, "rdeeprom", only<run_eeprom>},

    {user_command, setuserscan, "setuserscan", only<run_user_scan>},
    {user_command, getscantable, "getscantable", only<run_scan_table>},
    {user_command, 7, "addts", only<run_add_stream>},
    {user_command, 8, "delts", only<run_delete_stream>},
    {user_command, 9, "qconfig", run_record, WLAN_REQ_AC_LIFETIME,
     {{4, 1, nullptr, 4}}, {.least = 1, .most = 14}},
    {user_command, 10, "qstats", run_record, WLAN_REQ_PRIORITY_STATS,
     {{4, 1, nullptr, 36}}, {.least = 1, .most = 36}},
    {user_command, 11, "pb_bypass", only<run_send_frame>},

    {start_command, 0, "START", only<run_nothing>},
    {stop_command, 0, "STOP", run_disconnect},
    {reload_command, 0, "WL_FW_RELOAD", only<run_nothing>},

    {custom_ie_command, 0, "", only<wosl_req_custom_ie>},
    {bss_type_command, 0, "", only<run_bss_type>},
};
// clang-format on

// Calls `visit(field, place, index)` for each value of the fields.
template <typename Visit>
void visit_values(const private_command &command, Visit visit)
{
    std::size_t index = 0;
    for (const command_field &field : command.fields)
        for (unsigned i = 0; field.width != 0 && i < field.count; ++i)
            visit(field, field.at + i * field.width, index++);
}

// Returns 0 or the command's error.
int fill_request(const private_command &command, std::span<const std::int32_t> values,
                 dlan_request_rec &request)
{
    int result = 0;
    visit_values(command, [&](const command_field &field, std::size_t at, std::size_t index) {
        std::int32_t value = index < values.size() ? values[index] : field.missing;
        if (index < values.size() && field.accepts && !field.accepts(value))
            result = command.out_of_range;
        request.set(at, static_cast<std::uint32_t>(value), field.width);
    });
    return result;
}

void write_reply(const private_command &command, const dlan_request_rec &answer,
                 wireless_request &request)
{
    auto *out = static_cast<std::uint32_t *>(request.data.pointer);
    if (!out)
        return;
    request.data.length = 0;
    visit_values(command, [&](const command_field &field, std::size_t at, std::size_t index) {
        if (index >= command.values.address_fields)
            out[request.data.length++] = answer.get(at, field.width);
    });
}

}  // namespace

int run_value_command(dlan_interface &iface, wireless_request &request,
                      const private_command &command)
{
    std::span values = integers_of(request);
    bool has_right_count =
        values.size() >= command.values.least &&
        (command.values.most == any_count || values.size() <= command.values.most);
    dlan_op action = values.size() == command.values.address_fields ? DLAN_GET : DLAN_SET;
    if (command.action) {
        action = *command.action;
        values = {};
    } else if (action == DLAN_SET && !has_right_count) {
        return -EINVAL;
    }

    dlan_request_rec core_request{command.core_command, action};
    if (int result = fill_request(command, values, core_request); result != 0)
        return result;
    if (int result = ask(iface, core_request); result != 0)
        return result == -EFAULT && action == DLAN_SET ? command.set_failed : result;
    if (action == DLAN_GET || command.values.reply == command_reply::always)
        write_reply(command, core_request, request);
    return 0;
}

int wosl_private_request(dlan_interface &iface, std::uint32_t number, wireless_request &request)
{
    if (!iface.is_station())
        return wosl_uap_private_request(iface, number, request);
    std::span<const private_command> all{commands};
    const private_command *command = wosl_find_command(all, number, request.data.flags);
    return command ? command->run(iface, request, *command)
                   : wosl_unknown_command(families, number);
}

const private_command &wosl_private_command(std::string_view name)
{
    auto command = std::ranges::find(commands, name, &private_command::name);
    DBG_ASSERT(command != std::end(commands));
    return *command;
}

std::vector<wireless_command_name> wosl_private_command_names()
{
    return wosl_describe_commands(std::span<const private_command>{commands}, families);
}
