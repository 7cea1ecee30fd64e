// uap_requests.cpp: the requests of the printer's own network. Those that both interfaces have are
// handled in ../station.
#include <algorithm>

#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

std::uint16_t action_of(const dlan_request_rec &request)
{
    return request.op == DLAN_SET ? dlan_action_set : dlan_action_get;
}

// The interface's address (6).
int mac_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        std::ranges::copy(request.bytes(dlan_first_value, priv.mac_addr.size()),
                          priv.mac_addr.begin());
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_UAP_SYS_CONFIGURE,
                               .action = action_of(request),
                               .sub_id = request.sub_id()},
                              &request);
}

// What the core keeps of host sleep goes back to its defaults too.
int reset(dlan_priv_rec &priv, dlan_request_rec &request)
{
    dlan_adapter.host_sleep_conditions = dlan_usual_wake_conditions;
    dlan_adapter.host_sleep_gpio = dlan_usual_wake_gpio;
    dlan_adapter.host_sleep_gap = dlan_usual_wake_gap;
    return wlan_issue_command(priv, {.code = WLAN_CMD_UAP_SYS_RESET, .action = dlan_action_set},
                              &request);
}

// See dlan_fw_info.
int tell_firmware(dlan_priv_rec &priv, dlan_request_rec &request)
{
    request.set(dlan_fw_info::release_at, dlan_adapter.fw_release);
    request.write(priv.mac_addr, dlan_fw_info::address_at);
    return DLAN_DONE;
}

// A dlan_connection_info.
int tell_state(dlan_priv_rec &priv, dlan_request_rec &request)
{
    dlan_connection_info info{};
    info.media_connected = priv.link_up;
    info.radio_on = dlan_adapter.radio_on;
    info.host_sleep_configured = dlan_adapter.host_sleep_configured;
    info.bssid = priv.mac_addr;
    request.write(info);
    return DLAN_DONE;
}

// Whether there is a WAPI element (4). To set 0 removes it.
int wapi_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET) {
        request.set(dlan_first_value, !priv.sec_wapi_elem.empty());
    } else if (request.get(dlan_first_value) == 0) {
        priv.sec_wapi_elem.clear();
        priv.sec_wapi_on = false;
    }
    return DLAN_DONE;
}

// See dlan_generic_ie. Takes the WAPI element, or none; others are ignored.
int set_element(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_generic_ie;
    constexpr std::size_t longest = 256;
    std::size_t length = request.get(length_at);
    if (request.op != DLAN_SET || request.get(kind_at) != for_association ||
        (length != 0 && request.get(bytes_at, 1) != WIFI_ELEMENT_WAPI))
        return DLAN_DONE;
    if (length > longest)
        return request.fail(DLAN_BAD_ARGUMENT);
    auto element = request.bytes(bytes_at, length);
    priv.sec_wapi_elem.assign(element.begin(), element.end());
    priv.sec_wapi_on = !element.empty();
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_UAP_SYS_CONFIGURE,
                               .action = dlan_action_set,
                               .sub_id = request.sub_id(),
                               .data = element},
                              &request);
}

// --- sleep of the module while it is an access point: flags (2), mode (2), parameters, which
// ../station/sleep.cpp takes apart

int power_mode_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t record_size = 28;
    constexpr struct {
        std::uint16_t action;
        std::uint32_t kinds;  // a set of wlan_sleep_kind
    } modes[] = {{wlan_ps_disable, SLEEP_AS_ACCESS_POINT},
                 {wlan_ps_enable, SLEEP_AS_ACCESS_POINT_1},
                 {wlan_ps_enable, SLEEP_AS_ACCESS_POINT_2}};

    byte_span record = request.bytes(dlan_first_value, record_size);
    if (request.op == DLAN_GET)
        return wlan_issue_command(priv,
                                  {.code = WLAN_CMD_PS_MODE,
                                   .action = dlan_action_get,
                                   .sub_id = SLEEP_AS_ACCESS_POINT,
                                   .data = record},
                                  &request);
    std::uint32_t mode = request.get(dlan_access_point_sleep::mode_at, 2);
    const auto &order = modes[mode < std::size(modes) ? mode : 0];
    int status = wlan_issue_command(
        priv,
        {.code = WLAN_CMD_PS_MODE, .action = order.action, .sub_id = order.kinds, .data = record},
        &request);
    // Its answer brings dlan_adapter.power_save_mode up to date.
    if (status == DLAN_PENDING && order.action == wlan_ps_disable)
        wlan_issue_command(priv, {.code = WLAN_CMD_PS_MODE, .action = dlan_action_get});
    return status;
}

// --- the requests: either a function, or a command with the request's record from place 4 on

constexpr std::uint16_t by_op = 0xFFFF;  // for the action that the request's `op` asks for

constexpr struct uap_request_row {
    wlan_request sub_id;
    int (*run)(dlan_priv_rec &, dlan_request_rec &);
    std::uint16_t command = 0, action = 0;
} requests[] = {
    {WLAN_REQ_BSS_START, nullptr, WLAN_CMD_UAP_BSS_START, dlan_action_set},
    {WLAN_REQ_BSS_STOP, nullptr, WLAN_CMD_UAP_BSS_STOP, dlan_action_set},
    {WLAN_REQ_MAC_ADDRESS, mac_request},
    {WLAN_REQ_UAP_CONFIG, nullptr, WLAN_CMD_UAP_SYS_CONFIGURE, by_op},
    {WLAN_REQ_UAP_DEAUTHENTICATE, nullptr, WLAN_CMD_UAP_STA_DEAUTH, dlan_action_set},
    {WLAN_REQ_UAP_RESET, reset},
    {WLAN_REQ_STATISTICS, nullptr, WLAN_CMD_MIB_VALUE, dlan_action_get},
    {WLAN_REQ_FW_INFO, tell_firmware},
    {WLAN_REQ_BSS_INFO, tell_state},
    {WLAN_REQ_UAP_STATIONS, nullptr, WLAN_CMD_UAP_STA_LIST, dlan_action_get},
    {WLAN_REQ_KEY, nullptr, WLAN_CMD_KEY_MATERIAL, dlan_action_set},
    {WLAN_REQ_WAPI_ENABLED, wapi_request},
    {WLAN_REQ_UAP_PS_MODE, power_mode_request},
    {WLAN_REQ_GENERIC_IE, set_element},
    {WLAN_REQ_EMPTY_D5, nullptr, WLAN_CMD_EMPTY_D5, dlan_action_set},
    {WLAN_REQ_UAP_BYTE_PAIR, nullptr, WLAN_CMD_UAP_BYTE_PAIR, by_op},
};

// Requests that both interfaces have, beside all those for 802.11n.
constexpr wlan_request shared_requests[] = {
    WLAN_REQ_RADIO,   WLAN_REQ_VERSION_TEXT, WLAN_REQ_RATE_CONFIG, WLAN_REQ_HOST_SLEEP,
    WLAN_REQ_IS_IDLE, WLAN_REQ_HOST_COMMAND, WLAN_REQ_FUNC_INIT,   WLAN_REQ_CUSTOM_IE};

}  // namespace

int wlan_uap_request_entry(dlan_priv_rec &priv, dlan_request_rec &request)
{
    std::uint32_t sub_id = request.sub_id();
    if (request.group() == WLAN_GROUP_11N ||
        std::ranges::find(shared_requests, sub_id) != std::end(shared_requests))
        return wlan_ops_sta_handle_request(priv, request);
    auto row = std::ranges::find(requests, sub_id, &uap_request_row::sub_id);
    if (row == std::end(requests) || (sub_id == WLAN_REQ_KEY && request.op == DLAN_GET))
        return request.fail(DLAN_UNSUPPORTED);
    if (row->run)
        return row->run(priv, request);
    std::uint16_t action = row->action == by_op ? action_of(request) : row->action;
    return wlan_issue_command(priv,
                              {.code = row->command,
                               .action = action,
                               .sub_id = sub_id,
                               .data = request.bytes(dlan_first_value, request.payload.size())},
                              &request);
}

std::uint16_t wlan_uap_init_commands(dlan_priv_rec &priv)
{
    constexpr std::uint16_t last = WLAN_CMD_UAP_SYS_CONFIGURE;
    return wlan_issue_command(priv, {.code = last, .action = dlan_action_get}) == DLAN_PENDING
               ? last
               : 0;
}
