// sleep.cpp: the module dozes between beacons, and wakes the printer while that sleeps.
//
//     WLAN_CMD_PS_MODE     action (2) | a set of wlan_sleep_kind (2) | TLVs
//     WLAN_CMD_HOST_SLEEP  1 (2) | conditions (4) | GPIO (1) | gap (1) | TLVs
//                          2 (2) | 1 (2), whose meaning only the module knows | 0 (4)
//
// The first form of WLAN_CMD_HOST_SLEEP tells what wakes the printer, as dlan_adapter_rec has it.
// The second one says that the printer sleeps now.
#include <algorithm>

#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::uint16_t activate = 2;  // an action of WLAN_CMD_HOST_SLEEP
constexpr std::uint16_t tlv_beacon_sleep = 0x0172, tlv_ctwindow = 0x016A, tlv_inactivity = 0x016B;

// --- between beacons

// How the module sleeps as an access point: see dlan_access_point_sleep. Mode 0 is no sleep, 1 is
// SLEEP_AS_ACCESS_POINT_1, and 2 is SLEEP_AS_ACCESS_POINT_2. The groups are the values of
// tlv_ctwindow and tlv_inactivity. Only the module knows what they mean. Bits of the flags:
constexpr std::uint16_t has_mode = 1, has_ctwindow = 2, has_inactivity = 4;

// `record` is the request's payload from flags_at on.
void append_access_point_sleep(byte_writer &body, byte_span record)
{
    using dlan_access_point_sleep::group_size;
    byte_reader in{record};
    std::uint16_t flags = in.le16();
    in.skip(2);  // the mode
    byte_span window = in.bytes(group_size), inactivity = in.bytes(group_size);
    if (flags & has_ctwindow)
        wlan_append_tlv(body, tlv_ctwindow, window);
    if (flags & has_inactivity)
        wlan_append_tlv(body, tlv_inactivity, inactivity);
}

bool wlan_cmd_ps_mode(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(static_cast<std::uint16_t>(order.sub_id));
    if (order.action != wlan_ps_enable)
        return true;
    if (order.sub_id & SLEEP_BETWEEN_BEACONS) {
        body.le16(tlv_beacon_sleep);
        body.le16(sizeof station_state.ps_params);
        // The module has the values of WLAN_REQ_PS_PARAMETERS in another order.
        for (std::size_t place_in_request : {0, 1, 4, 2, 3, 6, 5})
            body.le16(station_state.ps_params[place_in_request]);
    }
    if (order.sub_id & SLEEP_AS_ACCESS_POINT && !order.data.empty())
        append_access_point_sleep(body, order.data);
    return true;
}

// Fills in the record of WLAN_REQ_UAP_PS_MODE.
void reply_access_point_sleep(std::uint16_t kinds, byte_reader tlvs, dlan_request_rec &request)
{
    using namespace dlan_access_point_sleep;
    std::uint32_t flags = has_mode;
    wlan_visit_tlvs(tlvs.rest(), [&](std::uint16_t type, byte_span value) {
        bool is_window = type == tlv_ctwindow;
        if (value.size() != group_size || (!is_window && type != tlv_inactivity))
            return;
        flags |= is_window ? has_ctwindow : has_inactivity;
        std::size_t at = is_window ? ctwindow_at : inactivity_at;
        std::ranges::copy(value, request.bytes(at, group_size).begin());
    });
    request.set(flags_at, flags, 2);
    std::uint32_t mode = 0;
    if (kinds & SLEEP_AS_ACCESS_POINT_2)
        mode = 2;
    else if (kinds & SLEEP_AS_ACCESS_POINT_1)
        mode = 1;
    request.set(mode_at, mode, 2);
}

bool wlan_ret_ps_mode(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t action = body.le16(), kinds = body.le16();
    bool concerns_access_point = kinds & SLEEP_AS_ACCESS_POINT;
    if (action == wlan_ps_enable && concerns_access_point)
        dlan_adapter.power_save_mode = true;
    if (action == wlan_ps_disable) {
        if (kinds & SLEEP_BETWEEN_BEACONS && dlan_adapter.tx_sleep_gate)
            dlan_adapter.tx_sleep_enable = dlan_adapter.tx_paused = dlan_adapter.null_frame_owed =
                false;
        if (concerns_access_point)
            dlan_adapter.power_save_mode = false;
    }
    if (action != dlan_action_get)
        return true;
    dlan_adapter.power_save_mode = kinds & (SLEEP_BETWEEN_BEACONS | SLEEP_AS_ACCESS_POINT);
    if (request && request->sub_id() == WLAN_REQ_PS_MODE)
        request->set(dlan_first_value, (kinds & SLEEP_BETWEEN_BEACONS) != 0);
    if (request && request->sub_id() == WLAN_REQ_UAP_PS_MODE)
        reply_access_point_sleep(kinds, body, *request);
    return true;
}

// --- while the printer sleeps

bool wlan_cmd_host_sleep(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    if (order.data.empty()) {
        wlan_write_sleep_start(body);
        return true;
    }
    body.le16(dlan_action_set);
    body.bytes(order.data);
    bool has_conditions = byte_reader{order.data}.le32() != dlan_no_host_sleep;
    if (has_conditions && dlan_adapter.hs_extra_tlv.size() <= wlan_longest_wake_tlvs)
        body.bytes(dlan_adapter.hs_extra_tlv);
    return true;
}

bool wlan_ret_host_sleep(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *)
{
    if (body.le16() == activate) {
        wlan_host_sleep_activated(priv, true);
        return true;
    }
    dlan_adapter.host_sleep_configured = body.le32() != dlan_no_host_sleep;
    if (!dlan_adapter.host_sleep_configured && dlan_adapter.host_sleep_active)
        wlan_host_sleep_activated(priv, false);
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_PS_MODE, wlan_cmd_ps_mode, wlan_ret_ps_mode},
    {WLAN_CMD_HOST_SLEEP, wlan_cmd_host_sleep, wlan_ret_host_sleep},
};

int send_host_sleep(dlan_priv_rec &priv, std::uint32_t conditions, dlan_request_rec &request)
{
    std::array<std::uint8_t, 6> record;
    byte_writer out{record};
    out.le32(conditions);
    out.u8(dlan_adapter.host_sleep_gpio);
    out.u8(dlan_adapter.host_sleep_gap);
    return wlan_issue_command(
        priv, {.code = WLAN_CMD_HOST_SLEEP, .action = dlan_action_set, .data = record}, &request);
}

// --- requests

// See dlan_host_sleep. The module is told the values that are stored, or, when the request's
// conditions are dlan_no_host_sleep, that the printer doesn't sleep.
int wlan_pm_ioctl_host_sleep(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_host_sleep;
    std::uint32_t &conditions = dlan_adapter.host_sleep_conditions;
    if (request.op == DLAN_GET) {
        request.set(conditions_at, conditions);
        request.set(gpio_at, dlan_adapter.host_sleep_gpio);
        request.set(gap_at, dlan_adapter.host_sleep_gap);
        return DLAN_DONE;
    }
    if (dlan_adapter.tx_sleep_enable)
        return request.fail(DLAN_UNSUPPORTED);
    bool is_for_module = request.get(apply_at) == 1,
         is_end = request.get(conditions_at) == dlan_no_host_sleep;
    if (!is_for_module) {
        conditions = request.get(conditions_at);
        dlan_adapter.host_sleep_gpio = static_cast<std::uint8_t>(request.get(gpio_at));
        dlan_adapter.host_sleep_gap = static_cast<std::uint8_t>(request.get(gap_at));
        return DLAN_DONE;
    }
    if (is_end)
        return dlan_adapter.host_sleep_configured
                   ? send_host_sleep(priv, dlan_no_host_sleep, request)
                   : DLAN_DONE;
    return conditions == dlan_no_host_sleep ? request.fail(DLAN_BAD_ARGUMENT)
                                            : send_host_sleep(priv, conditions, request);
}

// Whether nothing waits for the module (4).
int wlan_pm_ioctl_idle_check(dlan_priv_rec &, dlan_request_rec &request)
{
    request.set(dlan_first_value,
                !wlan_has_commands() && wlan_bypass_idle() && wlan_wmm_all_idle());
    return DLAN_DONE;
}

// Whether the module sleeps between beacons (4).
int beacon_sleep_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return wlan_issue_command(priv, {.code = WLAN_CMD_PS_MODE}, &request);
    bool on = request.get(dlan_first_value) != 0;
    dlan_adapter.power_save_mode = on;
    int status = wlan_issue_command(priv,
                                    {.code = WLAN_CMD_PS_MODE,
                                     .action = on ? wlan_ps_enable : wlan_ps_disable,
                                     .sub_id = SLEEP_BETWEEN_BEACONS},
                                    &request);
    // Its answer brings power_save_mode up to date.
    if (status == DLAN_PENDING && !on)
        wlan_issue_command(priv, {.code = WLAN_CMD_PS_MODE});
    return status;
}

// Seven values (4 each), which have no names: only the module knows what they mean. In a set, 0
// keeps a value and reads it. But two of them can also become 0: the third is set to 0 by -1; the
// sixth by 0, and there -1 keeps and reads.
int beacon_sleep_parameters(dlan_priv_rec &, dlan_request_rec &request)
{
    constexpr std::size_t third = 2, sixth = 5;
    constexpr std::uint32_t minus_one = 0xFFFFFFFF;
    for (std::size_t i = 0; i < station_state.ps_params.size(); ++i) {
        std::uint16_t &kept = station_state.ps_params[i];
        std::size_t at = dlan_first_value + 4 * i;
        std::uint32_t value = request.get(at);
        std::uint32_t keeps_and_reads = i == sixth ? minus_one : 0;
        if (request.op == DLAN_GET || value == keeps_and_reads)
            request.set(at, kept);
        else
            kept = i == third && value == minus_one ? 0 : static_cast<std::uint16_t>(value);
    }
    return DLAN_DONE;
}

}  // namespace

std::span<const dlan_command_row> wlan_sleep_commands()
{
    return rows;
}

int wlan_power_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    switch (request.sub_id()) {
    case WLAN_REQ_PS_MODE:
        return beacon_sleep_request(priv, request);
    case WLAN_REQ_HOST_SLEEP:
        return wlan_pm_ioctl_host_sleep(priv, request);
    case WLAN_REQ_PS_PARAMETERS:
        return beacon_sleep_parameters(priv, request);
    case WLAN_REQ_IS_IDLE:
        return wlan_pm_ioctl_idle_check(priv, request);
    default:
        return request.fail(DLAN_UNSUPPORTED);
    }
}

void wlan_write_sleep_start(byte_writer &body)
{
    body.le16(activate);
    body.le16(1);
    body.le32(0);
}

// --- for the main loop

void wlan_sleep_confirm_response(byte_span answer)
{
    byte_reader in{answer};
    std::uint16_t code = in.le16() & ~wlan_response_bit;
    in.skip(4);  // length, sequence and interface
    std::uint16_t result = in.le16();
    if (in.failed() || code != WLAN_CMD_PS_MODE)
        return;
    dlan_adapter.sleep_confirmed = result == 0;
    dlan_adapter.power_state = result == 0 ? DLAN_ASLEEP : DLAN_AWAKE;
    if (result == 0 && dlan_adapter.host_sleep_configured)
        wlan_host_sleep_activated(dlan_station(), true);
}

void wlan_reset_power_state()
{
    dlan_adapter.power_state = DLAN_AWAKE;
    dlan_adapter.sleep_confirmed = false;
}

void wlan_host_sleep_wake_check()
{
    if (dlan_adapter.host_sleep_gap == dlan_no_wake_gap)
        wlan_reset_power_state();
}

void wlan_host_sleep_activated(dlan_priv_rec &priv, bool activated)
{
    if (activated && !dlan_adapter.host_sleep_configured)
        return;
    dlan_adapter.host_sleep_active = activated;
    wlan_raise_os_event(priv, activated ? DLAN_EVENT_HOST_SLEEP_ON : DLAN_EVENT_HOST_SLEEP_OFF);
}
