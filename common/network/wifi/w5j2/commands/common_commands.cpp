// common_commands.cpp: commands that set and read what belongs to the radio and to an interface.
//
// Most bodies begin with the action (2): 0 get, 1 set. An answer has the form of its command. In
// the templates, `size` is that of the body.
#include <algorithm>
#include <cstring>

#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

template <std::size_t size>
bool build_empty(dlan_priv_rec &, const dlan_command_order &, byte_writer &body)
{
    body.fill(size);
    return true;
}

// The action, and a value of 16 bits.
template <std::size_t size>
bool build_u16(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(byte_reader{order.data}.le16());
    body.fill(size - 4);
    return true;
}

// Stores a value at this place, if there is a request.
void reply(dlan_request_rec *request, std::size_t at, std::uint32_t value)
{
    if (request)
        request->set(at, value);
}

// --- figures

constexpr std::size_t statistics_size = 68;

// Of the 17 counters (4 each), the request gets the first 16.
bool answer_statistics(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::size_t wanted = 16;
    for (std::size_t i = 0; i < wanted; ++i)
        reply(request, dlan_first_value + 4 * i, body.le32());
    return !body.failed();
}

bool build_signal(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::uint16_t beacons_to_average = 8, frames_to_average = 8;
    constexpr std::size_t values_size = 26;  // the module fills them in
    priv.signal = {};
    body.le16(order.action);
    body.le16(beacons_to_average);
    body.le16(frames_to_average);
    body.fill(values_size);
    return true;
}

// The request gets a dlan_signal.
bool answer_signal(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    body.skip(6);
    auto level = [&] { return static_cast<std::int16_t>(body.le16()); };
    priv.signal = {.data = level(),
                   .data_noise = level(),
                   .average_data = level(),
                   .average_data_noise = level(),
                   .beacon = level(),
                   .beacon_noise = level(),
                   .average_beacon = level(),
                   .average_beacon_noise = level()};
    if (body.failed())
        return false;
    if (!request || request->sub_id() != WLAN_REQ_SIGNAL)
        return true;
    constexpr std::uint32_t has_all_values = 0x0FFF;  // a bit for each
    const dlan_signal_levels &measured = priv.signal;
    auto difference = [](int strength, int noise) {
        return static_cast<std::int16_t>(strength - noise);
    };
    // In the order of dlan_signal_source.
    const dlan_signal signal{
        .strength = {measured.beacon, measured.average_beacon, measured.data,
                     measured.average_data},
        .above_noise = {difference(measured.beacon, measured.beacon_noise),
                        difference(measured.average_beacon, measured.average_beacon_noise),
                        difference(measured.data, measured.data_noise),
                        difference(measured.average_data, measured.average_data_noise)},
        .noise = {measured.beacon_noise, measured.average_beacon_noise, measured.data_noise,
                  measured.average_data_noise}};
    request->set(dlan_first_value, has_all_values, 2);
    request->write(signal, dlan_signal_at);
    return true;
}

constexpr std::size_t version_text_size = 128;

// Which text (1), the text
bool build_version(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.u8(byte_reader{order.data}.u8());
    body.fill(version_text_size);
    return true;
}

bool answer_version(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::size_t text_at = 8;
    std::uint8_t selector = body.u8();
    byte_span text = body.bytes(version_text_size);
    reply(request, dlan_first_value, selector);
    if (request)
        std::ranges::copy(text, request->bytes(text_at, text.size()).begin());
    return !body.failed();
}

// --- addresses and filters

// The order's data is that of WLAN_REQ_MULTICAST_LIST: see dlan_multicast_mode.
bool build_multicast(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::uint32_t address_size = sizeof(wifi_address);
    byte_reader in{order.data};
    in.skip(4);
    std::uint32_t count = std::min(in.le32(), dlan_most_groups);
    body.le16(order.action);
    body.le16(static_cast<std::uint16_t>(count));
    body.bytes(in.bytes(count * address_size));
    body.fill((dlan_most_groups - count) * address_size);
    return !in.failed();
}

bool build_packet_filter(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le32(byte_reader{order.data}.le16());
    return order.action == dlan_action_set;
}

bool build_mac_address(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    if (order.action == dlan_action_set)
        body.bytes(priv.mac_addr);
    else
        body.fill(priv.mac_addr.size());
    return true;
}

bool answer_mac_address(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    byte_span address = body.bytes(priv.mac_addr.size());
    if (body.failed())
        return false;
    std::ranges::copy(address, priv.mac_addr.begin());
    if (request)
        std::ranges::copy(address, request->bytes(dlan_first_value, address.size()).begin());
    return true;
}

// --- MIB objects: action (2), object (2), size of the value (2), value. The order's sub_id is a
// wlan_mib_object.

bool build_mib(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::uint16_t room = 128;
    bool is_set = order.action == dlan_action_set;
    body.le16(order.action);
    body.le16(static_cast<std::uint16_t>(order.sub_id));
    if (order.sub_id == WLAN_MIB_TEMPERATURE && is_set) {
        body.le16(0);
    } else if (is_set) {
        body.le16(2);
        body.le16(byte_reader{order.data}.le16());
    } else {
        body.le16(room);
        body.fill(room);
    }
    return true;
}

bool answer_mib(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    bool was_set = body.le16() != 0;
    std::uint16_t object = body.le16(), size = body.le16();
    std::uint16_t value = body.le16(), upper_half = size >= 4 ? body.le16() : 0;
    if (was_set && object == WLAN_MIB_802_11D) {
        priv.dot11d_state = value != 0;
        if (request)
            priv.dot11d_wanted = priv.dot11d_state;
    }
    if (was_set && object == WLAN_MIB_802_11H)
        priv.dot11h_active = value & 1;
    if (!was_set)
        reply(request, dlan_first_value,
              object == WLAN_MIB_TEMPERATURE ? value | upper_half << 16 : value);
    return true;
}

// --- the radio

// Action (2), channel (2), bit 0: 5 GHz, from bit 4 on the second channel (2)
bool build_channel(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::size_t size = 40;
    body.le16(order.action);
    if (order.action == dlan_action_set) {
        bool is_5ghz = dlan_adapter.adhoc_band_set & (WLAN_BAND_A | WLAN_BAND_AN);
        body.le16(byte_reader{order.data}.le16());
        body.le16(static_cast<std::uint16_t>(is_5ghz | dlan_adapter.ibss_sec_chan << 4));
    }
    body.fill(size - body.size());
    return true;
}

bool answer_channel(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    std::uint16_t channel = body.le16();
    priv.joined_bss.channel = static_cast<std::uint8_t>(channel);
    reply(request, dlan_first_value, channel);
    return !body.failed();
}

// Action (2), power (2), and for a get greatest and least power (1 each)
bool answer_power_level(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t action = body.le16();
    priv.tx_power_level = body.le16();
    if (action == dlan_action_get) {
        priv.tx_power_max_dbm = body.u8();
        priv.tx_power_min_dbm = body.u8();
    }
    if (request && request->sub_id() == WLAN_REQ_TX_POWER)
        request->set(power_dbm_at, priv.tx_power_level);
    return true;
}

// Its actions have a bit for the receiving and one for the sending antenna.
bool build_antenna(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::uint16_t set_both = 3, get_both = 12;
    bool is_set = order.action == dlan_action_set;
    body.le16(is_set ? set_both : get_both);
    body.le16(is_set ? byte_reader{order.data}.le16() : 0);
    return true;
}

bool answer_u16(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    reply(request, dlan_first_value, body.le16());
    return !body.failed();
}

// --- power limits: see wlan_power_group

// To set them, the order's data is the body.
bool build_power_table(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    if (order.action == dlan_action_set)
        body.bytes(order.data);
    else
        body.fill(wlan_power_header_size);
    return true;
}

// Numbers the rates as requests do, with bit 7 for 40 MHz.
wlan_power_group read_power_group(byte_reader &in)
{
    wlan_power_group group;
    std::memcpy(&group, in.bytes(sizeof group).data(), sizeof group);
    std::uint32_t first_rate = wlan_first_rate_of(group.kind);
    std::uint8_t wide = group.kind == WLAN_HT_RATES && group.is_40_mhz ? 0x80 : 0;
    group.first = static_cast<std::uint8_t>((group.first + first_rate) | wide);
    group.last = static_cast<std::uint8_t>((group.last + first_rate) | wide);
    return group;
}

// Number of values (4), and for each group five of them (4 each)
void reply_power_groups(byte_reader groups, dlan_request_rec &request)
{
    constexpr std::size_t values_at = 8;
    std::size_t at = values_at;
    while (groups.left() >= sizeof(wlan_power_group)) {
        wlan_power_group group = read_power_group(groups);
        for (int value : {int{group.first}, int{group.last}, int{group.lowest}, int{group.highest},
                          int{group.step}}) {
            request.set(at, static_cast<std::uint32_t>(value));
            at += 4;
        }
    }
    request.set(dlan_first_value, static_cast<std::uint32_t>((at - values_at) / 4));
}

// With a fixed power the groups tell only that one, not what the module can do.
void take_power(dlan_priv_rec &priv, byte_reader groups, bool is_fixed)
{
    if (groups.left() < sizeof(wlan_power_group))
        return;
    wlan_power_group group = read_power_group(groups);
    std::int8_t lowest = group.lowest, highest = group.highest;
    priv.tx_power_level = static_cast<std::uint8_t>(highest);
    if (is_fixed)
        return;
    while (groups.left() >= sizeof(wlan_power_group)) {
        group = read_power_group(groups);
        lowest = std::min(lowest, group.lowest);
        highest = std::max(highest, group.highest);
    }
    priv.tx_power_min_dbm = static_cast<std::uint8_t>(lowest);
    priv.tx_power_max_dbm = static_cast<std::uint8_t>(highest);
}

bool answer_power_table(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t action = body.le16();
    body.skip(2);
    bool is_fixed = body.le32() != 0;
    body.skip(2);
    byte_reader groups = body.nested(std::min<std::size_t>(body.le16(), body.left()));
    if (action == dlan_action_get)
        take_power(priv, groups, is_fixed);
    if (!request || action != dlan_action_get)
        return true;
    if (request->sub_id() == WLAN_REQ_TX_POWER) {
        request->set(power_automatic_at, !is_fixed);
        request->set(power_dbm_at, priv.tx_power_level);
    } else {
        reply_power_groups(groups, *request);
    }
    return true;
}

// --- the module sleeps after each frame that it has sent

// Action (2), period (2)
bool answer_sleep_period(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::uint16_t off = 255;
    body.skip(2);
    std::uint16_t period = body.le16();
    reply(request, dlan_first_value, period);
    dlan_adapter.tx_sleep_enable = false;
    dlan_adapter.tx_sleep_gate = period != 0 && period != off;
    if (!dlan_adapter.tx_sleep_gate)
        dlan_adapter.null_frame_owed = false;
    return !body.failed();
}

// --- an ad hoc network that has become another one

// Action (2), 0 (2), BSSID (6), beacon period (2), ATIM window (2)
bool answer_network_status(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    std::uint16_t action = body.le16();
    body.skip(2);
    wifi_address bssid{};
    std::ranges::copy(body.bytes(bssid.size()), bssid.begin());
    if (body.failed() || action == dlan_action_set || bssid == wifi_address{} ||
        bssid == priv.joined_bss.bssid)
        return true;
    priv.joined_bss.bssid = bssid;
    priv.joined_bss.beacon_period = body.le16();
    priv.joined_bss.atim_window = body.le16();
    priv.ibss_state = IBSS_MERGED;
    return true;
}

// --- lists and memories: offset, count and values stand in request and command alike. The request
// has them from dlan_first_value on.

// Action (2), offset (2), count (2), bytes: a single one in the command
bool build_eeprom(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    byte_reader in{order.data};
    body.le16(order.action);
    body.bytes(in.bytes(4));
    body.fill(1);
    return !in.failed();
}

bool answer_eeprom(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    using namespace dlan_eeprom;
    if (!request)
        return true;
    body.skip(2);
    std::uint16_t offset = body.le16(), count = body.le16();
    byte_span data = body.bytes(count);
    if (body.failed() || count > request->get(count_at, 2)) {
        request->set(count_at, 0, 2);
        return false;
    }
    request->set(offset_at, offset, 2);
    request->set(count_at, count, 2);
    std::span<std::uint8_t> room = request->bytes(bytes_at, count);
    std::copy_n(data.begin(), room.size(), room.begin());
    return true;
}

// Action (2), present value (2), which list (2), its length (2), its values (2 each). The request
// has their number, not their length.
bool build_value_list(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    constexpr std::size_t size = 40, most_values = 16;
    byte_reader in{order.data};
    body.le16(order.action);
    body.bytes(in.bytes(4));
    std::size_t count = std::min<std::size_t>(in.le16(), most_values);
    body.le16(static_cast<std::uint16_t>(2 * count));
    body.bytes(in.bytes(2 * count));
    body.fill(size - body.size());
    return !in.failed();
}

bool answer_value_list(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::size_t count_at = 8, list_at = 10;
    if (!request)
        return true;
    body.skip(2);
    request->set(dlan_first_value, body.le32());
    std::uint16_t length = body.le16();
    request->set(count_at, length / 2u, 2);
    byte_span values = body.bytes(length);
    std::span<std::uint8_t> room = request->bytes(list_at, values.size());
    std::copy_n(values.begin(), room.size(), room.begin());
    return !body.failed();
}

bool build_bss_mode(dlan_priv_rec &priv, const dlan_command_order &, byte_writer &body)
{
    body.u8(priv.net_mode == WLAN_IBSS);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_STATISTICS, build_empty<statistics_size>, answer_statistics},
    {WLAN_CMD_MULTICAST_LIST, build_multicast, nullptr},
    {WLAN_CMD_MIB_VALUE, build_mib, answer_mib},
    {WLAN_CMD_RF_CHANNEL, build_channel, answer_channel},
    {WLAN_CMD_TX_POWER_LEVEL, build_u16<6>, answer_power_level},
    {WLAN_CMD_ANTENNA, build_antenna, answer_u16},
    {WLAN_CMD_PACKET_FILTER, build_packet_filter, nullptr},
    {WLAN_CMD_MAC_ADDRESS, build_mac_address, answer_mac_address},
    {WLAN_CMD_EEPROM_READ, build_eeprom, answer_eeprom},
    {WLAN_CMD_PM_TIMEOUT, build_u16<4>, answer_sleep_period},
    {WLAN_CMD_NETWORK_STATUS, build_u16<16>, answer_network_status},
    {WLAN_CMD_VALUE_LIST, build_value_list, answer_value_list},
    {WLAN_CMD_VERSION_EXT, build_version, answer_version},
    {WLAN_CMD_SIGNAL_INFO, build_signal, answer_signal},
    {WLAN_CMD_POWER_TABLE, build_power_table, answer_power_table},
    {WLAN_CMD_EMPTY_D5, nullptr, nullptr},
    {WLAN_CMD_BSS_MODE, build_bss_mode, nullptr},
};

// Null when none of the tables has the code.
const dlan_command_row *find_in(std::initializer_list<std::span<const dlan_command_row>> tables,
                                std::uint16_t code)
{
    for (std::span<const dlan_command_row> table : tables)
        for (const dlan_command_row &row : table)
            if (row.code == code)
                return &row;
    return nullptr;
}

}  // namespace

const dlan_command_row *wlan_find_station_command(std::uint16_t code)
{
    const dlan_command_row *row = find_in({rows, wlan_startup_commands(), wlan_security_commands(),
                                           wlan_station_commands(), wlan_data_commands()},
                                          code);
    return row ? row : wlan_find_value_command(code);
}

const dlan_command_row *wlan_find_command(const dlan_priv_rec &priv, std::uint16_t code)
{
    return priv.is_station() ? wlan_find_station_command(code)
                             : find_in({wlan_uap_commands()}, code);
}
