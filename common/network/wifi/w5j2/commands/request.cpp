// request.cpp: requests, and those that only carry values to a command and back.
#include <algorithm>
#include <cstring>

#include "common/network/wifi/chip.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

// How long a group's longest request is, in bytes.
constexpr struct {
    wlan_request_group group;
    std::size_t size;
} payload_sizes[] = {
    {WLAN_GROUP_SCAN, 768},
    {WLAN_GROUP_BSS, 1032},
    {WLAN_GROUP_RADIO, 24},
    {WLAN_GROUP_MIB, 8},
    {WLAN_GROUP_INFORMATION, 4624},
    {WLAN_GROUP_SECURITY, 116},
    {WLAN_GROUP_RATE, 36},
    {WLAN_GROUP_TX_POWER, 520},
    {WLAN_GROUP_POWER, 32},
    {WLAN_GROUP_WMM, 340},
    {WLAN_GROUP_WPS, 8},
    {WLAN_GROUP_11N, 20},
    {WLAN_GROUP_11D, 260},
    {WLAN_GROUP_REGISTERS, 264},
    {WLAN_GROUP_SPECTRUM, 8},
    {WLAN_GROUP_MISC, 2060},
};

std::size_t payload_size(std::uint32_t sub_id)
{
    auto group =
        std::ranges::find(payload_sizes, sub_id & 0xFFFF0000, [](auto &g) { return g.group; });
    return group == std::end(payload_sizes) ? sizeof sub_id : group->size;
}

}  // namespace

dlan_request_rec::dlan_request_rec(wlan_request sub_id, dlan_op wanted)
    : op{wanted}, payload(payload_size(sub_id))
{
    set(0, sub_id);
}

std::uint32_t dlan_request_rec::get(std::size_t at, unsigned width) const
{
    std::uint32_t value = 0;
    if (at + width <= payload.size())
        std::memcpy(&value, &payload[at], width);
    return value;
}

void dlan_request_rec::set(std::size_t at, std::uint32_t value, unsigned width)
{
    if (at + width <= payload.size())
        std::memcpy(&payload[at], &value, width);
}

std::span<std::uint8_t> dlan_request_rec::bytes(std::size_t at, std::size_t count)
{
    at = std::min(at, payload.size());
    return std::span{payload}.subspan(at, std::min(count, payload.size() - at));
}

int dlan_submit_request(dlan_request_rec &request)
{
    if (dlan_adapter.removed || request.if_index >= dlan_interfaces)
        return request.fail(DLAN_COMMAND_NOT_SENT);
    dlan_priv_rec &priv = dlan_adapter.ifaces[request.if_index];
    return priv.is_station() ? wlan_ops_sta_handle_request(priv, request)
                             : wlan_uap_request_entry(priv, request);
}

// --- values that go from a request's payload into a command's body, and back from its answer

namespace {

// Where a value stands, and its width in bytes. Unused places are zero.
struct value_place {
    std::uint8_t payload_at, payload_width;
    std::uint8_t body_at, body_width;
};

struct value_command {
    wlan_request sub_id;
    std::uint8_t kind;  // the payload's first value, where that chooses the command; else 0
    std::uint16_t code;
    std::uint8_t body_size;
    value_place places[6];
};

// Request, kind, command, size of its body, and the places of the values: {in the payload, width,
// in the body, width}. At 0 in the body stands the action.
constexpr value_command value_commands[] = {
    {WLAN_REQ_INACTIVITY,
     0,
     WLAN_CMD_PM_WORDS,
     12,
     {{4, 4, 2, 2}, {8, 4, 4, 2}, {12, 4, 6, 2}, {16, 4, 8, 2}}},
    {WLAN_REQ_SLEEP_TIMING,
     0,
     WLAN_CMD_PM_SLEEP_TIMING,
     12,
     {{4, 4, 2, 2}, {8, 4, 4, 2}, {12, 4, 6, 2}, {16, 4, 8, 1}, {20, 4, 9, 1}, {24, 4, 10, 2}}},
    {WLAN_REQ_REGISTER, WIFI_REG_MAC, WLAN_CMD_MAC_REGISTER, 8, {{8, 4, 2, 2}, {12, 4, 4, 4}}},
    {WLAN_REQ_REGISTER, WIFI_REG_BBP, WLAN_CMD_BASEBAND_REGISTER, 8, {{8, 4, 2, 2}, {12, 4, 4, 1}}},
    {WLAN_REQ_REGISTER, WIFI_REG_RF, WLAN_CMD_RF_REGISTER, 8, {{8, 4, 2, 2}, {12, 4, 4, 1}}},
    {WLAN_REQ_REGISTER, WIFI_REG_AUX, WLAN_CMD_AUX_REGISTER, 8, {{8, 4, 2, 2}, {12, 4, 4, 1}}},
    {WLAN_REQ_MEMORY, 0, WLAN_CMD_MEMORY_ACCESS, 12, {{4, 4, 4, 4}, {8, 4, 8, 4}}},
    {WLAN_REQ_IDLE_TIMERS, 0, WLAN_CMD_IDLE_CONFIG, 8, {{4, 2, 2, 2}, {8, 2, 4, 2}, {10, 2, 6, 2}}},
};

// Requests whose command is built, and its answer read, by functions of its own.
constexpr struct {
    wlan_request sub_id;
    std::uint16_t code;
} whole_payload_commands[] = {
    {WLAN_REQ_SLEEP_PERIOD, WLAN_CMD_PM_TIMEOUT},
    {WLAN_REQ_EEPROM, WLAN_CMD_EEPROM_READ},
    {WLAN_REQ_CLOCKS, WLAN_CMD_VALUE_LIST},
    {WLAN_REQ_EMPTY_D5, WLAN_CMD_EMPTY_D5},
};

const value_command *find_by_code(std::uint16_t code)
{
    auto found = std::ranges::find(value_commands, code, &value_command::code);
    return found == std::end(value_commands) ? nullptr : found;
}

const value_command *find_by_request(const dlan_request_rec &request)
{
    auto found = std::ranges::find_if(value_commands, [&](const value_command &command) {
        return command.sub_id == request.sub_id() &&
               (command.kind == 0 || command.kind == request.get(dlan_first_value));
    });
    return found == std::end(value_commands) ? nullptr : found;
}

void copy_value(byte_span from, std::size_t from_at, unsigned from_width,
                std::span<std::uint8_t> to, std::size_t to_at, unsigned to_width)
{
    std::uint32_t value = 0;
    if (from_at + from_width <= from.size())
        std::memcpy(&value, &from[from_at], from_width);
    if (to_at + to_width <= to.size())
        std::memcpy(&to[to_at], &value, to_width);
}

// The order's data is the payload from its first value, at 4, on.
bool build_values(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    const value_command &command = *find_by_code(order.code);
    std::array<std::uint8_t, UINT8_MAX> bytes{};
    std::memcpy(bytes.data(), &order.action, sizeof order.action);
    for (const value_place &place : command.places) {
        if (place.body_width != 0)
            copy_value(order.data, place.payload_at - 4u, place.payload_width, bytes, place.body_at,
                       place.body_width);
    }
    body.bytes(std::span{bytes}.first(command.body_size));
    return true;
}

bool answer_values(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    const value_command *command = request ? find_by_request(*request) : nullptr;
    if (!command)
        return true;
    for (const value_place &place : command->places)
        copy_value(body.rest(), place.body_at, place.body_width, request->payload, place.payload_at,
                   place.payload_width);
    return true;
}

}  // namespace

const dlan_command_row *wlan_find_value_command(std::uint16_t code)
{
    static constexpr dlan_command_row row{0, build_values, answer_values};
    return find_by_code(code) ? &row : nullptr;
}

std::optional<int> wlan_issue_mapped_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    std::uint16_t code = 0;
    if (const value_command *command = find_by_request(request))
        code = command->code;
    for (auto &command : whole_payload_commands)
        if (command.sub_id == request.sub_id())
            code = command.code;
    if (code == 0)
        return std::nullopt;
    if (code == WLAN_CMD_IDLE_CONFIG && request.op == DLAN_SET)
        wlan_set_heartbeat(request);
    return wlan_issue_command(priv,
                              {.code = code,
                               .action = request.op == DLAN_SET ? dlan_action_set : dlan_action_get,
                               .data = byte_span{request.payload}.subspan(4)},
                              &request);
}
