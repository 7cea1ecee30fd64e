// uap_commands.cpp: the commands of the printer's own network, and their answers.
#include <algorithm>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/w5j2/access_point/uap_config.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station.h"

namespace {

// --- WLAN_CMD_UAP_SYS_CONFIGURE: the configuration, or one part of it. Action (2), TLVs. A get
// without TLVs asks for all.

bool build_configuration(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &out)
{
    out.le16(order.action);
    switch (order.sub_id) {
    case 0:  // the start-up asks for the address
    case WLAN_REQ_MAC_ADDRESS: {
        wifi_address address = order.action == dlan_action_set ? priv.mac_addr : wifi_address{};
        wlan_append_tlv(out, uap_tlv_mac_addr, address);
        break;
    }
    case WLAN_REQ_UAP_CONFIG:
        if (order.action == dlan_action_set) {
            dlan_uap_bss_config_rec config;
            std::copy_n(order.data.data(), sizeof config,
                        reinterpret_cast<std::uint8_t *>(&config));
            wlan_uap_write_config(out, config);
            if (config.mgmt_forwarding_mask < uap_unset)
                priv.mgmt_frame_fwd_mask = config.mgmt_forwarding_mask;
        }
        break;
    case WLAN_REQ_GENERIC_IE:  // set_element() in uap_requests.cpp lets only WAPI's through
        wlan_append_tlv(out, WLAN_TLV_WAPI_IE, order.data);
        break;
    case WLAN_REQ_CUSTOM_IE: {
        byte_reader list{order.data};
        std::uint16_t type = list.le16();
        byte_span entries = list.bytes(list.le16());
        if (type == DLAN_CUSTOM_IE_TYPE && !list.failed())
            wlan_append_tlv(out, DLAN_CUSTOM_IE_TYPE, entries);
        break;
    }
    default:
        break;
    }
    return !out.failed();
}

bool answer_configuration(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    byte_span tlvs = body.rest();
    std::uint16_t first_type = body.le16();
    byte_span first = body.bytes(body.le16());
    bool has_address = first_type == uap_tlv_mac_addr && first.size() == priv.mac_addr.size();
    if (!request) {
        if (has_address)
            std::ranges::copy(first, priv.mac_addr.begin());
    } else if (request->sub_id() == WLAN_REQ_MAC_ADDRESS) {
        if (has_address)
            std::ranges::copy(first, request->bytes(dlan_first_value, first.size()).begin());
    } else if (request->op == DLAN_GET && request->sub_id() == WLAN_REQ_UAP_CONFIG) {
        request->write(wlan_uap_parse_bss_config(byte_reader{tlvs}));
    } else if (request->op == DLAN_GET && request->sub_id() == WLAN_REQ_CUSTOM_IE) {
        // The request gets the whole TLV, with its header.
        auto room = request->bytes(dlan_first_value, sizeof(custom_ie_list));
        std::ranges::copy(
            tlvs.first(std::min({first.size() + wlan_tlv_header_size, room.size(), tlvs.size()})),
            room.begin());
    }
    return true;
}

// --- WLAN_CMD_MIB_VALUE: counters. Action (2), and for each: its id (2), length 4 (2), value (4).
// They can't be set.

// In the order in which WLAN_REQ_STATISTICS has them. dlan_uap_counter
// (../ioctls/station_queries.h) has the three whose meaning is known.
constexpr std::uint16_t counter_ids[] = {11, 12, 13, 14, 15, 31, 18, 19, 20, 21,
                                         22, 23, 24, 25, 26, 27, 28, 29, 30};

bool build_counters(dlan_priv_rec &, const dlan_command_order &order, byte_writer &out)
{
    out.le16(dlan_action_get);
    for (std::uint16_t id : counter_ids) {
        out.le16(id);
        out.le16(4);
        out.le32(0);
    }
    return order.action == dlan_action_get;
}

bool answer_counters(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    if (body.le16() != dlan_action_get || !request)
        return true;
    while (body.left() >= 8) {
        auto id = std::ranges::find(counter_ids, body.le16());
        body.skip(2);
        std::uint32_t value = body.le32();
        if (id != std::end(counter_ids))
            request->set(dlan_first_value + 4 * static_cast<std::size_t>(id - counter_ids), value);
    }
    return true;
}

// --- WLAN_CMD_KEY_MATERIAL: a key. Action (2), the TLV with the key (../commands/command_codes.h),
// the TLV with its station

constexpr std::uint16_t key_station_tlv = 0x0120;

bool build_key(dlan_priv_rec &priv, const dlan_command_order &order, byte_writer &out)
{
    constexpr std::size_t tkip_size = 32, ccmp_size = 16;
    constexpr std::size_t header_size = 6;       // of the TLV's value, before the key
    constexpr std::size_t wapi_parameters = 50;  // index (1), is the first (1), key (32), 0 (16)
    out.le16(order.action);
    if (order.action == dlan_action_get)
        return true;
    if (order.data.size() < sizeof(dlan_key))
        return false;
    dlan_key key;
    std::copy_n(order.data.data(), sizeof key, reinterpret_cast<std::uint8_t *>(&key));
    bool is_group = key.peer == wifi_broadcast;
    std::uint16_t usage = WLAN_KEY_ENABLED | (is_group ? WLAN_KEY_GROUP : WLAN_KEY_PAIRWISE);
    out.le16(wlan_key_tlv);
    if (key.is_wapi) {
        out.le16(header_size + wapi_parameters);
        out.le16(WLAN_KEY_WAPI);
        out.le16(usage);
        out.le16(wapi_parameters);
        out.u8(static_cast<std::uint8_t>(key.index));
        out.u8(!priv.group_key_installed);
        out.bytes(key.bytes);
        out.fill(wapi_parameters - 2 - sizeof key.bytes);
        if (is_group)
            priv.group_key_installed = true;
        else
            wlan_peer_add(priv, key.peer).has_key = true;
    } else {
        if (key.length != tkip_size && key.length != ccmp_size)
            return false;
        out.le16(static_cast<std::uint16_t>(header_size + key.length));
        out.le16(key.length == tkip_size ? WLAN_KEY_TKIP : WLAN_KEY_CCMP);
        out.le16(usage);
        out.le16(static_cast<std::uint16_t>(key.length));
        out.bytes({key.bytes, key.length});
    }
    wlan_append_tlv(out, key_station_tlv, key.peer);
    return true;
}

// --- WLAN_CMD_HOST_SLEEP: see ../station/sleep.cpp. Here it has no further TLVs.

bool build_host_sleep(dlan_priv_rec &, const dlan_command_order &order, byte_writer &out)
{
    constexpr std::size_t settings_size = 6;  // conditions (4), pin (1), gap (1)
    if (order.data.size() >= settings_size) {
        out.le16(dlan_action_set);
        out.bytes(order.data.first(settings_size));
    } else {
        wlan_write_sleep_start(out);
    }
    return true;
}

// --- small ones

// The station's address (6), a reason (2).
bool build_deauthentication(dlan_priv_rec &, const dlan_command_order &order, byte_writer &out)
{
    constexpr std::size_t size = 8;
    out.bytes(order.data.first(std::min(order.data.size(), size)));
    return out.size() == size;
}

// Number of stations (2), and for each: a TLV's header (4), address (6), power save (1), signal
// (1).
bool answer_stations(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    constexpr std::size_t most = std::size(wifi_uap_station_list{}.stations);
    constexpr std::size_t entry_size = sizeof(wifi_uap_station);
    constexpr std::size_t first_station_at = dlan_first_value + 2;  // behind their number
    if (!request)
        return true;
    std::size_t count = std::min<std::size_t>(body.le16(), most);
    std::size_t found = 0;
    for (; found < count; ++found) {
        body.skip(wlan_tlv_header_size);
        byte_span entry = body.bytes(entry_size);
        if (body.failed())
            break;
        std::ranges::copy(
            entry, request->bytes(first_station_at + found * entry_size, entry_size).begin());
    }
    request->set(dlan_first_value, static_cast<std::uint32_t>(found), 2);
    return true;
}

// Action (2), and two bytes whose meaning only the module knows. The request has two bytes for
// each.
bool build_byte_pair(dlan_priv_rec &, const dlan_command_order &order, byte_writer &out)
{
    out.le16(order.action);
    bool has_values = order.action == dlan_action_set && order.data.size() >= 4;
    out.u8(has_values ? order.data[0] : 0);
    out.u8(has_values ? order.data[2] : 0);
    return true;
}

bool answer_byte_pair(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    std::uint8_t first = body.u8(), second = body.u8();
    if (request) {
        request->set(dlan_first_value, first, 2);
        request->set(dlan_first_value + 2, second, 2);
    }
    return true;
}

// The module has forgotten all settings. The queues belong to the main loop, so the request itself
// can't empty them.
bool answer_reset(dlan_priv_rec &priv, byte_reader, dlan_request_rec *)
{
    wlan_data_reset(priv);
    wlan_custom_elements_reset(priv);
    return true;
}

constexpr dlan_command_row own_commands[] = {
    {WLAN_CMD_MIB_VALUE, build_counters, answer_counters},
    {WLAN_CMD_KEY_MATERIAL, build_key, nullptr},
    {WLAN_CMD_UAP_EMPTY_AE, nullptr, nullptr},
    {WLAN_CMD_UAP_SYS_RESET, nullptr, answer_reset},
    {WLAN_CMD_UAP_SYS_CONFIGURE, build_configuration, answer_configuration},
    {WLAN_CMD_UAP_BSS_START, nullptr, nullptr},
    {WLAN_CMD_UAP_BSS_STOP, nullptr, nullptr},
    {WLAN_CMD_UAP_STA_LIST, nullptr, answer_stations},
    {WLAN_CMD_UAP_STA_DEAUTH, build_deauthentication, nullptr},
    {WLAN_CMD_UAP_BYTE_PAIR, build_byte_pair, answer_byte_pair},
};

// Commands of the station that this interface has, too: hardware, radio, rates, versions, sleep,
// block acknowledgement.
constexpr std::uint16_t shared_commands[] = {
    WLAN_CMD_HARDWARE_SPEC, WLAN_CMD_RADIO_CONTROL,  WLAN_CMD_TX_RATE_QUERY,
    WLAN_CMD_CONFIG_DATA,   WLAN_CMD_VERSION_EXT,    WLAN_CMD_FUNC_INIT,
    WLAN_CMD_FUNC_SHUTDOWN, WLAN_CMD_ADDBA_REQUEST,  WLAN_CMD_ADDBA_RESPONSE,
    WLAN_CMD_DELBA,         WLAN_CMD_EMPTY_D5,       WLAN_CMD_TX_RATE_CONFIG,
    WLAN_CMD_TX_BUFFER,     WLAN_CMD_AMSDU_SETTINGS, WLAN_CMD_PS_MODE};

std::vector<dlan_command_row> all_commands()
{
    std::vector<dlan_command_row> rows{std::begin(own_commands), std::end(own_commands)};
    for (std::uint16_t code : shared_commands)
        if (const dlan_command_row *row = wlan_find_station_command(code))
            rows.push_back(*row);
    if (const dlan_command_row *host_sleep = wlan_find_station_command(WLAN_CMD_HOST_SLEEP))
        rows.push_back({WLAN_CMD_HOST_SLEEP, build_host_sleep, host_sleep->answer});
    return rows;
}

}  // namespace

std::span<const dlan_command_row> wlan_uap_commands()
{
    static const std::vector<dlan_command_row> rows = all_commands();
    return rows;
}
