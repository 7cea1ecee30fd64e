/*
 * Starts and ends the supplicant's thread and brings it the driver's events. SupConfig() stores
 * the settings and waits until the thread reports through `status` that it runs or has ended. The
 * thread builds its state, opens the EAPOL socket and stays in the event loop. Other threads only
 * append to `events` and wake the loop, whose drain hands the events on, so the supplicant's state
 * is touched by its own thread alone.
 */
#include "common/network/wifi/w5j2/supplicant/supplicant.h"

#include <utility>

#include "common/base/threads/threads.h"
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_intf.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/guards.h"

namespace {

constexpr unsigned poll_ticks = 10, delete_ticks = 50;
constexpr unsigned first_scan_ms = 100;

// The order matters: whatever is above SUP_RUNNING takes no more events.
enum sup_status : std::uint8_t { SUP_STARTING, SUP_RUNNING, SUP_STOPPING, SUP_STOPPED };

using wireless_event = std::vector<std::uint8_t>;

struct {
    tx_mutex config_lock;  // held while the thread starts or ends
    volatile sup_status status = SUP_STOPPED;
    w5j2_supplicant_config config;
    event_loop *loop = nullptr;  // null unless the thread runs
    tx_thread thread;
    tx_mutex events_lock;
    // Has no limit: whoever brings an event may be the one that the supplicant is waiting for.
    std::vector<wireless_event> events;
} sup;

void create_locks()
{
    if (sup.config_lock.name)
        return;
    tx_mutex_create(sup.config_lock, "SupConfig", true);
    tx_mutex_create(sup.events_lock, "supplicantEventMsgQ", true);
}

// Takes the whole list at once, so the lock isn't held while the events are handled and more can
// arrive meanwhile.
std::vector<wireless_event> take_events()
{
    mutex_guard guard{sup.events_lock};
    return std::exchange(sup.events, {});
}

void run_supplicant()
{
    auto wpa_s = std::make_unique<wpa_supplicant>(sup.config);
    wpa_s->socket = std::make_unique<l2_packet_t>(
        wpa_s->loop, station_interface, wpa_s->handshake.own_address,
        [&wpa_s = *wpa_s](const wifi_address &, byte_span eapol) { sup_on_eapol(wpa_s, eapol); });
    // Leaves the status at SUP_STARTING; sup_thread_main() then sets SUP_STOPPED, and
    // start_thread() returns -1.
    if (!wpa_s->socket->is_open())
        return;
    WlanSetMode(WIFI_INFRASTRUCTURE);
    sup_request_scan(*wpa_s, first_scan_ms);
    // Set before the status, since stop_thread() uses the loop as soon as it sees SUP_RUNNING.
    sup.loop = &wpa_s->loop;
    sup.status = SUP_RUNNING;
    wpa_s->loop.run([&] {
        for (const wireless_event &event : take_events())
            do_wpa_driver_wext_event_wireless(*wpa_s, event);
    });
    // Comes before the disassociation, so that the events this causes are no longer queued.
    sup.status = SUP_STOPPING;
    if (!w5j2_is_leaving())
        sup_disassociate(*wpa_s);
}

void sup_thread_main(std::uintptr_t)
{
    run_supplicant();
    sup.loop = nullptr;
    // Comes last: from here on another thread may delete this one and start the next.
    sup.status = SUP_STOPPED;
}

// The status says SUP_STOPPED shortly before the thread has really ended, so the deletion is
// repeated until it succeeds.
void delete_thread()
{
    while (threads_delete(sup.thread) != TX_SUCCESS)
        tx_thread_sleep(delete_ticks);
}

void stop_thread()
{
    sup.loop->stop();
    while (sup.status != SUP_STOPPED)
        tx_thread_sleep(poll_ticks);
    delete_thread();
}

int start_thread()
{
    take_events();  // those that came too late for the last one
    // Set before the thread starts; otherwise the wait below could take the old SUP_STOPPED for a
    // failure.
    sup.status = SUP_STARTING;
    threads_start(sup.thread, "WPA Supplicant", sup_thread_main, {.priority = 6, .time_slice = 4});
    while (sup.status == SUP_STARTING)
        tx_thread_sleep(poll_ticks);
    if (sup.status == SUP_RUNNING)
        return 0;
    delete_thread();
    return -1;
}

}  // namespace

wpa_supplicant::wpa_supplicant(const w5j2_supplicant_config &config) : ssid{config.ssid}
{
    handshake.psk = crypto_psk_of(config.passphrase, as_byte_span(ssid));
    w5j2_station station{};
    w5j2_current_driver().get_station(station);
    std::ranges::copy(station.mac_addr, handshake.own_address.begin());
}

bool sup_is_stopping()
{
    return w5j2_is_leaving() || sup.loop->is_stopped();
}

int SupConfig(const w5j2_supplicant_config &config)
{
    create_locks();
    // Held until the thread has ended or started, so that a second call can't come in between.
    mutex_guard guard{sup.config_lock};
    if (config.is_enabled && (wifi_intf_is_wps_running() || w5j2_is_leaving()))
        return -1;
    bool was_running = sup.status == SUP_RUNNING;
    // Passes a running thread, or a stopped one that is to start. Disabling a stopped one gives
    // -1.
    if (!was_running && (sup.status != SUP_STOPPED || !config.is_enabled))
        return -1;
    if (was_running)
        stop_thread();
    if (!config.is_enabled)
        return 0;
    // Stored only now, when no thread is left that could read the old settings.
    sup.config = config;
    return start_thread();
}

void wpa_driver_wext_event_wireless(byte_span events)
{
    if (sup.status > SUP_RUNNING || events.empty())
        return;
    {
        mutex_guard guard{sup.events_lock};
        sup.events.emplace_back(events.begin(), events.end());
    }
    event_loop::wake();
}
