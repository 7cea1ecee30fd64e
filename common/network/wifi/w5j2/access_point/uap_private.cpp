/*
 * Carries out the private ioctls of the printer's own network. wosl_uap_private_request() finds
 * the command in `commands` by its number and, where several share one, by the flags, then runs
 * its handler. A handler reads its arguments from the caller's buffer, sends a request to the core
 * and writes the reply over the same buffer. Layouts differ from command to command and stand
 * above the handlers. `families` describes the commands that have names, and
 * wosl_uap_command_names() reports them from the same two tables.
 */
#include "common/network/wifi/w5j2/access_point/uap_private.h"

#include <algorithm>
#include <cerrno>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/access_point/uap_control.h"
#include "common/network/wifi/w5j2/control/w5j2_shim.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"

namespace {

// Holds the arguments and gets the reply.
template <typename Value>
Value *caller_buffer(const wireless_request &request)
{
    // The handler chooses the type, and no length is looked at here, so the caller must provide a
    // buffer as large as the command's arguments and reply.
    return static_cast<Value *>(request.data.pointer);
}

// Puts the reason into the caller's buffer.
int report_failure(wireless_request &request, const dlan_request_rec &failed)
{
    *caller_buffer<std::uint32_t>(request) = failed.result;
    return -EFAULT;
}

// --- the network

template <uap_order order>
int control(dlan_interface &iface, wireless_request &)
{
    // The order is a template argument, so that each instance has the signature that `run` needs
    // in the table.
    return wosl_uap_bss_ctrl(iface, order);
}

// The number is passed on as it is, because wosl_uap_bss_ctrl() refuses those that aren't a
// uap_order.
int control_by_number(dlan_interface &iface, wireless_request &request)
{
    return wosl_uap_bss_ctrl(iface, *caller_buffer<std::uint32_t>(request));
}

// le32 action (1: set), a dlan_uap_bss_config_rec
int configure(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t config_at = 4;
    auto *record = caller_buffer<std::uint8_t>(request);
    // The record crosses as plain bytes, in the layout that dlan_uap_bss_config_rec has in memory.
    // Changing that type changes what callers of this command must send and expect.
    dlan_uap_bss_config_rec config{};
    auto *bytes = reinterpret_cast<std::uint8_t *>(&config);
    // Only 1 sets, and any other number gets. The handlers below that have an action word set on
    // anything but 0.
    if (*caller_buffer<std::uint32_t>(request) == 1) {
        std::copy_n(record + config_at, sizeof config, bytes);
        return wosl_uap_set_config(iface, config) == 0 ? 0 : -EFAULT;
    }
    // On failure the caller's record is left as it was.
    if (wosl_uap_get_config(iface, config) != 0)
        return -EFAULT;
    std::copy_n(bytes, sizeof config, record + config_at);
    return 0;
}

// --- stations

// Address (6), le16 reason
int deauthenticate(dlan_interface &iface, wireless_request &request)
{
    // 6 bytes of address and 2 of reason, copied as they are.
    constexpr std::size_t record_size = 8;
    dlan_request_rec order{WLAN_REQ_UAP_DEAUTHENTICATE, DLAN_SET};
    std::copy_n(caller_buffer<std::uint8_t>(request), record_size,
                order.bytes(dlan_first_value, record_size).begin());
    // After a failure, the first four bytes of the buffer hold the core's result in place of the
    // start of the address.
    return wosl_request_ioctl(iface, order) == 0 ? 0 : report_failure(request, order);
}

// The reply is a wifi_uap_station_list.
int list_stations(dlan_interface &iface, wireless_request &request)
{
    dlan_request_rec stations{WLAN_REQ_UAP_STATIONS, DLAN_GET};
    if (int result = ask(iface, stations); result != 0)
        return result;
    // Copies the whole structure, however many stations there are, so the buffer must have room
    // for all of it.
    std::ranges::copy(stations.bytes(dlan_first_value, sizeof(wifi_uap_station_list)),
                      caller_buffer<std::uint8_t>(request));
    return 0;
}

// --- 0x89F2: le32 what, le32 action (other than 0: set), and its values. The request to the core
// has them from dlan_first_value on.

constexpr struct aggregation_part {
    std::uint32_t what;
    wlan_request sub_id;
    // Bytes of values, without the two words before them. As many are copied in for a set as are
    // copied out for a get.
    std::size_t size;
} aggregation_parts[] = {
    {0, WLAN_REQ_BA_PARAMETERS, 12},  // limits of block acknowledgement
    {1, WLAN_REQ_AGGREGATION, 16},    // priorities for aggregation
    {2, WLAN_REQ_BA_DECLINE, 8},      // priorities without block acknowledgement
    {5, WLAN_REQ_UAP_BYTE_PAIR, 4},   // what these do is the module's secret
};

// The version is answered first, since it is only read and has no entry in the table. A `what`
// that is in neither place returns 0 and leaves the buffer unchanged.
int aggregation(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint32_t firmware = 4;
    constexpr std::size_t values_at = 8;
    auto *words = caller_buffer<std::uint32_t>(request);
    auto *values = caller_buffer<std::uint8_t>(request) + values_at;
    if (words[0] == firmware) {
        dlan_request_rec version{WLAN_REQ_FW_INFO, DLAN_GET};
        int result = ask(iface, version);
        // Word 2 is byte 8, where the values begin for the other parts, too.
        if (result == 0)
            words[2] = version.get(dlan_first_value);
        return result;
    }
    auto part = std::ranges::find(aggregation_parts, words[0], &aggregation_part::what);
    if (part == std::end(aggregation_parts))
        return 0;
    bool is_set = words[1] != 0;
    dlan_request_rec core_request{part->sub_id, is_set ? DLAN_SET : DLAN_GET};
    // This refers to the request's own bytes: a set fills them before ask(), and a get finds the
    // reply in them afterwards.
    auto record = core_request.bytes(dlan_first_value, part->size);
    if (is_set)
        std::copy_n(values, record.size(), record.begin());
    int result = ask(iface, core_request);
    if (result == 0 && !is_set)
        std::ranges::copy(record, values);
    return result;
}

// --- power and radio

// le16 flags (0: get), le16 mode, parameters: see WLAN_REQ_UAP_PS_MODE in ../station/sleep.cpp
int power_mode(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t record_size = 28;
    constexpr std::uint16_t all_flags = 7, last_mode = 2;
    // Both words are tested before the action is known, so a get needs a mode from 0 to 2 as well.
    const auto *words = caller_buffer<const std::uint16_t>(request);
    if (words[0] > all_flags || words[1] > last_mode)
        return -EINVAL;
    bool is_set = words[0] != 0;
    dlan_request_rec mode{WLAN_REQ_UAP_PS_MODE, is_set ? DLAN_SET : DLAN_GET};
    auto record = mode.bytes(dlan_first_value, record_size);
    // The flags and the mode are part of the 28 bytes, so the core receives them with the
    // parameters.
    if (is_set)
        std::copy_n(caller_buffer<const std::uint8_t>(request), record_size, record.begin());
    // The reason replaces the first four bytes, which held the flags and the mode.
    if (wosl_request_ioctl(iface, mode) != 0)
        return report_failure(request, mode);
    if (!is_set)
        std::ranges::copy(record, caller_buffer<std::uint8_t>(request));
    return 0;
}

// le32 action (other than 0: set), le32 radio
int radio(dlan_interface &iface, wireless_request &request)
{
    auto *words = caller_buffer<std::uint32_t>(request);
    if (words[0] != 0)
        return wosl_set_value(iface, WLAN_REQ_RADIO, words[1]) == 0 ? 0 : -EFAULT;
    // There is no separate query for the radio here. Its state is one field of the general
    // information about the connection.
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return -EFAULT;
    words[1] = info.radio_on;
    return 0;
}

// le32 action (other than 0: set), le32 number of the rate, or 255 for automatic
int rate(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint32_t automatic = dlan_interface::automatic_rate;
    auto *words = caller_buffer<std::uint32_t>(request);
    bool is_set = words[0] != 0;
    // Only a set looks at the number. A get may leave anything in that word, as the reply
    // overwrites it.
    if (is_set && !is_rate_number(words[1]))
        return -EINVAL;
    dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, is_set ? DLAN_SET : DLAN_GET};
    // Automatic isn't sent as a rate: it has a field of its own, and the rate's value is then left
    // alone.
    if (is_set && words[1] == automatic)
        rate.set(rate_automatic_at, 1);
    else if (is_set)
        rate.set(rate_value_at, words[1]);
    int result = ask(iface, rate);
    if (result != 0)
        return result;
    // Remembered only after the core has accepted it. Automatic is stored as the same number that
    // the caller gave.
    if (is_set)
        iface.fixed_rate = static_cast<std::uint16_t>(words[1]);
    else
        words[1] = rate.get(rate_automatic_at) ? automatic : rate.get(rate_value_at);
    return 0;
}

// le32 flags, and the three words of the host-sleep settings: conditions, pin and gap. Bit 0 of the
// flags sets those that bits 1 to 3 name.
int host_sleep(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint32_t set = 1, all = 0x0E;
    auto *words = caller_buffer<std::uint32_t>(request);
    bool is_set = words[0] & set;
    std::array<std::uint32_t, 3> settings{};
    // A set that doesn't name all three settings needs the current ones, because the core takes
    // them together. With flags 0x05 only bit 2 is named, so they are read first. With 0x0F
    // nothing of the old values would remain, and the read is left out.
    if (!is_set || (words[0] & all) != all)
        if (int result = request_host_sleep(iface, DLAN_GET, false, settings); result != 0)
            return result;
    if (!is_set) {
        // Tells the caller that all three words after the flags are filled.
        words[0] = all;
        std::ranges::copy(settings, words + 1);
        return 0;
    }
    for (unsigned i = 0; i < settings.size(); ++i)
        if (words[0] & (2u << i))
            settings[i] = words[1 + i];
    for (bool apply : {false, true})  // first the core stores them, then it tells the module
        if (int result = request_host_sleep(iface, DLAN_SET, apply, settings); result != 0)
            return result;
    return 0;
}

// --- 0x89FA: WAPI, the Chinese standard that takes the place of WPA

int set_wapi_protocol(dlan_interface &iface, bool on)
{
    // Begins with nothing set, so that only the authentication and the protocol change and the
    // name, channel and the rest stay.
    dlan_uap_bss_config_rec config = wosl_uap_cfg_init();
    config.auth_mode = DLAN_AUTH_OPEN;
    config.protocol = on ? UAP_WAPI : UAP_OPEN;
    int status = wosl_uap_set_config(iface, config);
    // Switching WAPI on also starts the network. After switching it off, the network stays stopped
    // until someone starts it.
    return status == 0 && on ? wosl_uap_bss_ctrl(iface, UAP_START) : status;
}

// With `flags` 0, WAPI is switched off.
int set_wapi_mode(dlan_interface &iface, std::uint32_t flags)
{
    constexpr std::uint32_t with_passphrase = 4, with_certificates = 8;
    // Comes first, so that the element and the protocol change while the network is down. If the
    // stop fails, nothing is changed.
    if (int result = wosl_uap_bss_ctrl(iface, UAP_STOP); result != 0)
        return result;
    if (flags == 0) {
        if (wosl_set_value(iface, WLAN_REQ_WAPI_ENABLED, 0) != 0)
            return -EFAULT;
        return set_wapi_protocol(iface, false);
    }
    if (!(flags & (with_passphrase | with_certificates)))
        return -EINVAL;
    // The passphrase wins if both bits are set: flags 0x0C give 2, flags 8 alone give 1.
    std::uint8_t key_management = flags & with_passphrase ? 2 : 1;
    // The length leaves out the id and itself: version 2, key management 6, pairwise cipher 6,
    // group cipher 4 and capabilities 2 make 20. It must follow any change to the array below.
    constexpr std::uint8_t id = WIFI_ELEMENT_WAPI, length = 20;
    // Key management and ciphers are each given as WAPI's OUI, 00-14-72, and a number.
    const std::uint8_t element[] = {
        id,   length, 1,    0,                           // version
        1,    0,      0x00, 0x14, 0x72, key_management,  // one key management
        1,    0,      0x00, 0x14, 0x72, 1,               // one pairwise cipher
        0x00, 0x14,   0x72, 1,                           // group cipher
        0,    0};                                        // capabilities
    dlan_request_rec generic{WLAN_REQ_GENERIC_IE, DLAN_SET};
    // Here the two leading bytes count, so this is 22, not the 20 in the element.
    generic.set(dlan_generic_ie::length_at, sizeof element);
    std::ranges::copy(element, generic.bytes(dlan_generic_ie::bytes_at, sizeof element).begin());
    int result = ask(iface, generic);
    // The protocol is switched, and the network started, only if the core took the element.
    return result == 0 ? set_wapi_protocol(iface, true) : result;
}

// le16 1 | 2 bytes | le32 flags, or: le16 3 | le16 40 | station (6) | 1 byte | index (1) | key (32)
int set_security(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint16_t mode = 1, a_key = 3, key_size = 40;
    // The reader covers the longer form, 4 bytes of header and 40 of key. The form for the mode
    // reads only the first 8.
    byte_reader in{{caller_buffer<const std::uint8_t>(request), 4 + key_size}};
    std::uint16_t what = in.le16(), size = in.le16();
    if (what == mode)
        return set_wapi_mode(iface, in.le32());
    // The right command with a wrong size gives -EINVAL, an unknown command -EOPNOTSUPP.
    if (what != a_key || size != key_size)
        return what == a_key ? -EINVAL : -EOPNOTSUPP;
    // The 40 bytes are used up exactly: address 6, one skipped, index 1 and key 32.
    dlan_key key{.length = sizeof key.bytes, .is_wapi = 1};
    key.peer = wifi_read_address(in);
    in.skip(1);
    key.index = in.u8();
    std::ranges::copy(in.bytes(sizeof key.bytes), key.bytes);
    dlan_request_rec install{WLAN_REQ_KEY, DLAN_SET};
    install.write(key);
    return ask(iface, install);
}

// --- the commands, in the order in which they are described

constexpr std::uint32_t text_command = 0x8BE1, plain_order = 0x8BE2, version_query = 0x8BE3,
                        host_command = 0x8BF1, network_start_command = 0x8BF8,
                        network_stop_command = 0x8BFA, settings_command = 0x8BFB,
                        start_command = 0x8BFC, reload_command = 0x8BFD, stop_command = 0x8BFE;
// Says what arguments and replies the named commands have. It also decides, through
// wosl_unknown_command(), the answer for a number that `commands` doesn't contain, so a new named
// command belongs in both tables.
constexpr command_family families[] = {
    {plain_order, no_arguments, no_arguments},
    {version_query, integers(1), characters(128), -EOPNOTSUPP},
    {text_command, characters(256), characters(256)},
    {host_command, bytes(2047), bytes(2047)},
    {start_command, no_arguments, no_arguments},
    {stop_command, no_arguments, no_arguments},
    {network_start_command, no_arguments, no_arguments},
    {network_stop_command, no_arguments, no_arguments},
    {reload_command, characters(256), characters(256)},
    {settings_command, characters(256), characters(256)},
};

constexpr struct uap_command {
    std::uint32_t number;
    // Compared with the request's flags where several commands share a number.
    std::uint16_t sub;  // 0: the command has the number for itself
    const char *name;   // empty: it isn't described
    // Returns 0 or a negative error number, which goes back to the caller unchanged.
    int (*run)(dlan_interface &iface, wireless_request &request);
} commands[] = {
    {plain_order, 1, "start", run_nothing},
    {plain_order, 2, "stop", control<UAP_STOP>},
    {plain_order, 3, "bssstart", control<UAP_START>},
    {plain_order, 4, "bssstop", control<UAP_STOP>},
    {version_query, 1, "version", run_version},
    {version_query, 2, "verext", wosl_req_version_text},
    {text_command, 1, "fwreload", run_nothing},
    {text_command, 2, "apcfg", wosl_uap_set_ap_cfg},
    {host_command, 0, "hostcmd", wosl_req_host_cmd},
    {start_command, 0, "START", run_nothing},
    {stop_command, 0, "STOP", control<UAP_STOP>},
    {network_start_command, 0, "AP_BSS_START", control<UAP_START>},
    {network_stop_command, 0, "AP_BSS_STOP", control<UAP_STOP>},
    {reload_command, 0, "WL_FW_RELOAD", run_nothing},
    {settings_command, 0, "AP_SET_CFG", wosl_uap_set_ap_cfg},

    {WIFIDIRECT_HOSTCMD, 0, "", wosl_req_uap_host_cmd},
    {0x89F2, 0, "", aggregation},
    {0x89F3, 0, "", power_mode},
    {0x89F4, 0, "", control_by_number},
    {0x89F5, 0, "", radio},
    {UAP_BSS_CONFIG, 0, "", configure},
    {deauthenticate_command, 0, "", deauthenticate},
    {0x89F8, 0, "", rate},
    {0x89FA, 0, "", set_security},
    {station_list_command, 0, "", list_stations},
    {custom_ie_command, 0, "", wosl_req_custom_ie},
    {0x89FE, 0, "", host_sleep},
    {bss_type_command, 0, "", run_bss_type},
};

}  // namespace

int wosl_uap_private_request(dlan_interface &iface, std::uint32_t number, wireless_request &request)
{
    // Below first_command_number the handlers use the buffer without looking whether there is one,
    // so a null pointer has to be stopped here. From that number on, commands such as a start may
    // come without a buffer.
    if (!request.data.pointer && number < first_command_number)
        return -EFAULT;
    std::span<const uap_command> all{commands};
    const uap_command *command = wosl_find_command(all, number, request.data.flags);
    return command ? command->run(iface, request) : wosl_unknown_command(families, number);
}

std::vector<wireless_command_name> wosl_uap_command_names()
{
    return wosl_describe_commands(std::span<const uap_command>{commands}, families);
}
