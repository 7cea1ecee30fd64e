#include "common/network/wifi/w5j2/access_point/uap_requests.h"

#include <algorithm>

#include "common/network/wifi/w5j2/commands/operations.h"

namespace {

constexpr std::uint8_t wapi_element = 0x44;

std::uint16_t action_of(const dlan_request_rec &request)
{
    return request.op == DLAN_SET ? dlan_set : dlan_get;
}

int set_mac_address(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        std::ranges::copy(request.bytes(4, priv.mac_addr.size()), priv.mac_addr.begin());
    return wlan_issue_command(priv, {0x00B0, action_of(request), request.sub_id()}, &request);
}

// Also back to the defaults of what the core keeps.
int reset(dlan_priv_rec &priv, dlan_request_rec &request)
{
    dlan_adapter.host_sleep_conditions = 7;
    dlan_adapter.host_sleep_gpio = 0xFF;
    dlan_adapter.host_sleep_gap = 200;
    return wlan_issue_command(priv, {0x00AF, dlan_set}, &request);
}

int tell_firmware(dlan_priv_rec &priv, dlan_request_rec &request)
{
    request.set(4, dlan_adapter.fw_release);
    std::ranges::copy(priv.mac_addr, request.bytes(8, priv.mac_addr.size()).begin());
    return DLAN_DONE;
}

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

int tell_wapi(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET) {
        request.set(4, !priv.sec_wapi_elem.empty());
    } else if (request.get(4) == 0) {
        priv.sec_wapi_elem.clear();
        priv.sec_wapi_on = false;
    }
    return DLAN_DONE;
}

// Only the WAPI element, or none.
int set_element(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t longest = 256;
    std::size_t length = request.get(8);
    if (request.op != DLAN_SET || request.get(4) != 0 ||
        (length != 0 && request.get(12, 1) != wapi_element))
        return DLAN_DONE;
    if (length > longest)
        return request.fail(DLAN_BAD_ARGUMENT);
    auto element = request.bytes(12, length);
    priv.sec_wapi_elem.assign(element.begin(), element.end());
    priv.sec_wapi_on = !element.empty();
    return wlan_issue_command(priv, {0x00B0, dlan_set, request.sub_id(), element}, &request);
}

// --- power save of the module while it has no stations: flags (2), mode (2), parameters

int set_power_mode(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t mode_at = 6, record_size = 28;
    constexpr std::uint16_t on = 0xFF, off = 0xFE;
    constexpr struct {
        std::uint16_t action;
        std::uint32_t features;
    } modes[] = {{off, 0x0300}, {on, 0x0200}, {on, 0x0100}};

    byte_span record = request.bytes(4, record_size);
    if (request.op == DLAN_GET)
        return wlan_issue_command(priv, {0x00E4, dlan_get, 0x0300, record}, &request);
    std::uint32_t mode = request.get(mode_at, 2);
    const auto &order = modes[mode < std::size(modes) ? mode : 0];
    int status = wlan_issue_command(priv, {0x00E4, order.action, order.features, record}, &request);
    if (status == DLAN_PENDING && order.action == off)
        wlan_issue_command(priv, {0x00E4, dlan_get});
    return status;
}

// --- the requests: either a function, or a command with the request's record from place 4 on

constexpr std::uint16_t by_op = 0xFFFF;  // an action: what the request wants

constexpr struct uap_request_row {
    std::uint32_t sub_id;
    int (*run)(dlan_priv_rec &, dlan_request_rec &);
    std::uint16_t command = 0, action = 0;
} requests[] = {
    {UAP_REQUEST_START, nullptr, 0x00B1, dlan_set},
    {UAP_REQUEST_STOP, nullptr, 0x00B2, dlan_set},
    {UAP_REQUEST_MAC_ADDRESS, set_mac_address},
    {UAP_REQUEST_CONFIGURATION, nullptr, 0x00B0, by_op},
    {UAP_REQUEST_DEAUTHENTICATE, nullptr, 0x00B5, dlan_set},
    {UAP_REQUEST_RESET, reset},
    {UAP_REQUEST_STATISTICS, nullptr, 0x0016, dlan_get},
    {UAP_REQUEST_FIRMWARE, tell_firmware},
    {UAP_REQUEST_STATE, tell_state},
    {UAP_REQUEST_STATIONS, nullptr, 0x00B3, dlan_get},
    {UAP_REQUEST_KEY, nullptr, 0x005E, dlan_set},
    {UAP_REQUEST_WAPI, tell_wapi},
    {UAP_REQUEST_POWER_MODE, set_power_mode},
    {UAP_REQUEST_ELEMENT, set_element},
    {UAP_REQUEST_D5, nullptr, 0x00D5, dlan_set},
    {UAP_REQUEST_BYTE_PAIR, nullptr, 0x0103, by_op},
};

// Radio, versions, rates, host sleep, the user's own commands, custom elements.
constexpr std::uint32_t shared_requests[] = {0x2000F, 0x30001, 0x50004,  0x50006,  0x70001,
                                             0x90002, 0x90008, 0x200005, 0x200009, 0x20000A};
constexpr std::uint32_t group_11n = 0xC0000;

}  // namespace

int wlan_uap_request_entry(dlan_priv_rec &priv, dlan_request_rec &request)
{
    std::uint32_t sub_id = request.sub_id();
    if (request.group() == group_11n ||
        std::ranges::find(shared_requests, sub_id) != std::end(shared_requests))
        return wlan_ops_sta_handle_request(priv, request);
    auto row = std::ranges::find(requests, sub_id, &uap_request_row::sub_id);
    if (row == std::end(requests) || (sub_id == UAP_REQUEST_KEY && request.op == DLAN_GET))
        return request.fail(DLAN_UNSUPPORTED);
    if (row->run)
        return row->run(priv, request);
    std::uint16_t action = row->action == by_op ? action_of(request) : row->action;
    return wlan_issue_command(
        priv, {row->command, action, sub_id, request.bytes(4, request.payload.size())}, &request);
}

std::uint16_t wlan_uap_init_commands(dlan_priv_rec &priv)
{
    constexpr std::uint16_t configuration = 0x00B0;
    return wlan_issue_command(priv, {configuration, dlan_get}) == DLAN_PENDING ? configuration : 0;
}
