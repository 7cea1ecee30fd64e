#include "common/network/wifi/w5j2/card/requests.h"

#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/card/wosl_card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t request_ticks = 30 * TX_TICKS_PER_SECOND;
constexpr std::uint32_t scan_ticks = 30 * TX_TICKS_PER_SECOND;  // for the report of a running scan
constexpr std::uint32_t host_sleep_ticks = 2 * TX_TICKS_PER_SECOND;

// Locks and flags stay when the module goes, since threads may still be waiting for them.
struct {
    tx_mutex one_at_a_time;
    tx_event_flags done;
    tx_semaphore scan;  // taken from a scan's start until its report
    bool is_scanning = false;
    bool is_suspended = false;
    bool is_host_sleep_active = false;
    tx_event_flags host_sleep;
} state;

void forget(tx_event_flags &group)
{
    tx_event_flags_set(group, 0, TX_AND);
}

bool wait(tx_event_flags &group, std::uint32_t ticks)
{
    std::uint32_t flags;
    return tx_event_flags_get(group, 1, TX_OR_CLEAR, &flags, ticks) == TX_SUCCESS;
}

// Keeps the lower byte of the beacons' average strength and noise.
void keep_signal(const dlan_request_rec &request)
{
    if (request.sub_id() != WLAN_REQ_SIGNAL)
        return;
    dlan_interface &iface = dlan_interface_of(request.if_index);
    auto signal = request.read<dlan_signal>(dlan_signal_at);
    iface.signal_level = static_cast<std::uint8_t>(signal.strength[DLAN_AVERAGE_BEACON]);
    iface.noise_level = static_cast<std::uint8_t>(signal.noise[DLAN_AVERAGE_BEACON]);
}

}  // namespace

void wosl_create_requests()
{
    tx_mutex_create(state.one_at_a_time, "MoslIoctlSem", true);
    tx_event_flags_create(state.done, "ioctl_wait_q");
    tx_semaphore_create(state.scan, "async_sem", 1);
    tx_event_flags_create(state.host_sleep, "hs_activate_wait_q");
}

int wosl_request_ioctl(dlan_interface &iface, dlan_request_rec &request)
{
    if (dlan_adapter.removed || state.is_suspended)
        return DLAN_FAILED;
    mutex_guard guard{state.one_at_a_time};
    // The last request may have been answered when nobody waited any longer.
    forget(state.done);
    dlan_waiter waiter;
    request.waiter = &waiter;
    request.if_index = iface.if_index;
    int status = dlan_submit_request(request);
    if (status == DLAN_PENDING) {
        dlan_run_main_loop();
        if (!wait(state.done, request_ticks) && !waiter.is_done)
            wlan_cancel_request_commands(request);
        status = waiter.is_done ? waiter.status : request.fail(DLAN_COMMAND_CANCELLED);
    }
    if (status != DLAN_DONE)
        WIFI_LOG(LOG_DEBUG, "-wosl_request_ioctl: status=0x%X req->id=0x%X result=0x%X\n", status,
                 request.sub_id(), request.result);
    return status;
}

void wosl_post_request(dlan_interface &iface, std::unique_ptr<dlan_request_rec> request)
{
    if (dlan_adapter.removed)
        return;
    request->if_index = iface.if_index;
    // It may complete, and go, before dlan_submit_request() returns.
    dlan_request_rec *posted = request.release();
    if (dlan_submit_request(*posted) != DLAN_PENDING)
        delete posted;
    dlan_wake_main_loop();
}

void wosl_ioctl_complete(dlan_request_rec &request, int status)
{
    if (status == DLAN_DONE)
        keep_signal(request);
    if (!request.waiter) {
        delete &request;
        return;
    }
    request.waiter->status = status;
    request.waiter->is_done = true;
    tx_event_flags_set(state.done, 1, TX_OR);
}

int wosl_set_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t value)
{
    dlan_request_rec request{sub_id, DLAN_SET};
    request.set(dlan_first_value, value);
    return wosl_request_ioctl(iface, request);
}

int wosl_get_value(dlan_interface &iface, wlan_request sub_id, std::uint32_t &value)
{
    dlan_request_rec request{sub_id, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    value = request.get(dlan_first_value);
    return status;
}

// --- scans

int wosl_req_scan(dlan_interface &iface, const dlan_ssid *ssid)
{
    if (tx_semaphore_get(state.scan, scan_ticks) != TX_SUCCESS)
        return -1;
    state.is_scanning = true;
    bool has_name = ssid && ssid->length != 0;
    dlan_request_rec request{has_name ? WLAN_REQ_SCAN_FOR_SSID : WLAN_REQ_SCAN, DLAN_SET};
    if (has_name)
        request.write(*ssid, scan_ssid_at);
    int status = wosl_request_ioctl(iface, request);
    if (status != DLAN_DONE)
        wosl_end_scan();
    return status;
}

void wosl_end_scan()
{
    if (std::exchange(state.is_scanning, false))
        tx_semaphore_put(state.scan);
}

int wosl_wait_for_scan()
{
    if (tx_semaphore_get(state.scan, scan_ticks) != TX_SUCCESS)
        return -1;
    tx_semaphore_put(state.scan);
    return dlan_adapter.removed ? -1 : 0;
}

// --- sleep

namespace {

// Any conditions but dlan_no_host_sleep stand for those that are configured.
void send_host_sleep(dlan_interface &iface, std::uint32_t conditions)
{
    auto request = std::make_unique<dlan_request_rec>(WLAN_REQ_HOST_SLEEP, DLAN_SET);
    request->set(dlan_host_sleep::apply_at, 1);
    request->set(dlan_host_sleep::conditions_at, conditions);
    wosl_post_request(iface, std::move(request));
}

}  // namespace

bool wosl_hs_enable(dlan_interface &iface)
{
    if (state.is_host_sleep_active)
        return true;
    forget(state.host_sleep);
    send_host_sleep(iface, 0);
    wait(state.host_sleep, host_sleep_ticks);
    if (!state.is_host_sleep_active)
        wosl_hs_cancel(iface);
    return state.is_host_sleep_active;
}

void wosl_hs_cancel(dlan_interface &iface)
{
    send_host_sleep(iface, dlan_no_host_sleep);
}

void wosl_forget_sleep()
{
    state.is_suspended = state.is_host_sleep_active = false;
}

void wosl_note_host_sleep(bool is_active)
{
    state.is_host_sleep_active = is_active;
    if (is_active)
        tx_event_flags_set(state.host_sleep, 1, TX_OR);
}

int wosl_suspend()
{
    if (!dlan_adapter.removed && !wosl_hs_enable(dlan_station_interface()))
        return -1;
    state.is_suspended = true;
    return 0;
}

void wosl_resume()
{
    state.is_suspended = false;
    if (!dlan_adapter.removed)
        wosl_hs_cancel(dlan_station_interface());
}

// --- the radar check

int wosl_req_join_wait(dlan_interface &iface)
{
    return wosl_set_value(iface, WLAN_REQ_RADAR_CHECK, 0);
}
