// main_loop.cpp: what arrives from the module, and what is waiting for it, handled by one thread at
// a time.
//
//     command port, in:   0xF00DFACE (4) | answer
//                         0xBEEFFACE (4) | event (2) | interface's number, in bits 0 to 3 (1)
//                             | its type (1) | data
//     data port, in:      a frame with its descriptor
#include <cstring>
#include <deque>

#include "common/network/wifi/w5j2/card/card.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/commands/operations.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t longest_frame = 4100;

struct arrival {
    dlan_buffer transfer;
    dlan_port port;
};

struct {
    std::deque<arrival> arrivals;
    bool is_running = false;
} loop;

void dispatch_event(byte_reader in)
{
    dlan_adapter.event_code = in.le16();
    std::uint8_t number = in.u8() & 0xF, type = in.u8();
    if (in.failed())
        return;
    dlan_priv_rec *priv = wlan_find_priv_by_bss(number, type);
    if (!priv)
        priv = &dlan_station();
    dlan_adapter.event_data.assign(in.rest().begin(), in.rest().end());
    if (priv->is_station())
        wlan_ops_sta_process_event(*priv);
    else
        wlan_ops_uap_process_event(*priv);
}

void handle_command_port(byte_span transfer)
{
    byte_reader in{transfer};
    switch (in.le32()) {
    case dlan_command_type:
        return wlan_handle_command_response(in.rest());
    case dlan_event_type:
        return dispatch_event(in);
    default:
        WIFI_LOG(LOG_WARNING, "W5J2: unknown transfer of %d bytes\n", transfer.size());
    }
}

void take_arrival()
{
    arrival next = std::move(loop.arrivals.front());
    loop.arrivals.pop_front();
    if (dlan_adapter.host_sleep_active) {
        dlan_adapter.host_sleep_configured = false;
        wlan_host_sleep_activated(dlan_station(), false);
    }
    if (dlan_adapter.power_state == DLAN_ASLEEP)
        dlan_adapter.power_state = DLAN_AWAKE;
    if (next.port == DLAN_DATA_PORT)
        wlan_dispatch_rx(std::move(next.transfer));
    else
        handle_command_port(next.transfer->data());
}

// --- what can be done now

bool has_frames()
{
    return !wlan_bypass_idle() || !wlan_wmm_all_idle();
}

bool can_confirm_sleep()
{
    return dlan_adapter.power_state == DLAN_ASKED_TO_SLEEP && !dlan_adapter.data_port_busy &&
           !wlan_has_sent_command();
}

bool must_wake_module()
{
    return dlan_adapter.power_state == DLAN_ASLEEP && dlan_adapter.sleep_confirmed &&
           (wlan_can_send_command() || has_frames());
}

bool can_send()
{
    return dlan_adapter.power_state == DLAN_AWAKE && !dlan_adapter.tx_paused;
}

bool can_send_frames()
{
    return can_send() && !dlan_adapter.scan_running && !dlan_adapter.data_port_busy && has_frames();
}

bool owes_null_frame()
{
    return can_send() && dlan_adapter.null_frame_owed && !dlan_adapter.data_port_busy &&
           !wlan_has_commands() && !has_frames();
}

bool is_working()
{
    return !dlan_adapter.removed && dlan_adapter.hw_status != DLAN_CLOSING &&
           dlan_adapter.hw_status != DLAN_NOT_READY;
}

bool has_work()
{
    return is_working() &&
           (!loop.arrivals.empty() || can_confirm_sleep() || must_wake_module() ||
            (can_send() && wlan_can_send_command()) || can_send_frames() || owes_null_frame());
}

void send_frames()
{
    if (wlan_bypass_idle())
        wlan_wmm_drain();
    else
        wlan_bypass_send();
}

// One thing after another, since each changes what can be done next. Returns 0, or -1 when a
// command couldn't be sent.
int do_next()
{
    int result = 0;
    if (!loop.arrivals.empty())
        take_arrival();
    else if (can_confirm_sleep())
        result = wlan_send_sleep_confirm();
    else if (must_wake_module())
        wlan_reset_power_state();  // it wakes by itself when it is written to
    else if (can_send() && wlan_can_send_command())
        result = wlan_send_next_command();
    else if (can_send_frames())
        send_frames();
    else if (owes_null_frame())
        wlan_send_last_null_frame();
    return result;
}

}  // namespace

// There is no kernel call between the last test for work and the end, so nothing is overlooked.
int dlan_run_main_loop()
{
    if (loop.is_running)
        return 0;
    loop.is_running = true;
    int result = 0;
    while (has_work()) {
        if (do_next() != 0)
            result = -1;
    }
    loop.is_running = false;
    return result;
}

void dlan_usb_read_done(dlan_buffer transfer, dlan_port port)
{
    if (dlan_adapter.host_sleep_active)
        wlan_host_sleep_wake_check();
    if (is_working() && (port == DLAN_COMMAND_PORT || transfer->length <= longest_frame))
        loop.arrivals.push_back({std::move(transfer), port});
}

void dlan_usb_write_done(dlan_buffer transfer, dlan_port port, int status)
{
    if (status == 0)
        wlan_note_write();
    if (port == DLAN_COMMAND_PORT)
        wlan_command_write_done(status);
    else
        wlan_write_complete(std::move(transfer), status);
}

// --- the end

// The main loop's thread may be waiting for somebody who waits for a request, so all requests end
// first. One whose answer is being read ends with that.
void dlan_stop_adapter()
{
    dlan_adapter.removed = true;
    dlan_adapter.hw_status = DLAN_CLOSING;
    wlan_stop_heartbeat();
    wlan_cancel_all_commands();
    while (loop.is_running)
        tx_thread_sleep(1);
    wlan_cancel_all_commands();  // those that somebody was just queueing
    loop.arrivals.clear();
    wlan_data_reset();
    wlan_station_reset();
    dlan_adapter.hw_status = DLAN_NOT_READY;
}
