#include "common/network/wifi/w5j2/supplicant/supplicant.h"

#include "common/base/memory/memory.h"
#include "common/base/threads/threads.h"
#include "common/network/wifi/w5j2/supplicant/sup_parts.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr unsigned priority = 6, stack_size = 8192, time_slice_ticks = 4;
constexpr unsigned poll_ticks = 10, delete_ticks = 50;
constexpr unsigned queued_events = 80;
constexpr unsigned first_scan_ms = 100;
constexpr char interface_name[] = "dlan0";

enum sup_status : std::uint8_t { SUP_STARTING, SUP_RUNNING, SUP_STOPPING, SUP_STOPPED };

struct sup_event_msg_t {
    std::uint8_t *data;  // the receiver frees it
    std::uint32_t length;
    std::uint32_t spare = 0;
};

struct {
    volatile sup_status status = SUP_STOPPED;
    w5j2_supplicant_config config;
    event_loop *loop = nullptr;  // while it runs
    tx_thread thread;
    tx_queue supplicantEventMsgQ;
    sup_event_msg_t storage[queued_events];
} sup;

template <typename Use>
void drain_events(Use use)
{
    sup_event_msg_t event;
    while (tx_queue_receive(sup.supplicantEventMsgQ, &event, TX_NO_WAIT) == TX_SUCCESS) {
        mem_owner<std::uint8_t> data{event.data};
        use(byte_span{data.get(), event.length});
    }
}

// Returns false when the socket can't be had.
bool run_supplicant()
{
    auto wpa_s = std::make_unique<wpa_supplicant>(sup.config);
    wpa_s->socket = std::make_unique<l2_packet_t>(
        wpa_s->loop, interface_name, wpa_s->own_mac,
        [&wpa_s = *wpa_s](const wifi_address &, byte_span eapol) { sup_on_eapol(wpa_s, eapol); });
    if (!wpa_s->socket->is_open())
        return false;
    WlanSetMode(WIFI_INFRASTRUCTURE);
    sup_request_scan(*wpa_s, first_scan_ms);
    sup.loop = &wpa_s->loop;
    sup.status = SUP_RUNNING;
    wpa_s->loop.run(
        [&] { drain_events([&](byte_span e) { do_wpa_driver_wext_event_wireless(*wpa_s, e); }); });
    sup.status = SUP_STOPPING;
    sup_disassociate(*wpa_s);
    return true;
}

void sup_thread_main(std::uintptr_t)
{
    run_supplicant();
    drain_events([](byte_span) {});
    sup.loop = nullptr;
    sup.status = SUP_STOPPED;
}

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
    if (!sup.supplicantEventMsgQ.storage)
        tx_queue_create(sup.supplicantEventMsgQ, "supplicantEventMsgQ",
                        sizeof(sup_event_msg_t) / sizeof(std::uint32_t), sup.storage,
                        sizeof sup.storage);
    sup.status = SUP_STARTING;
    threads_create(sup.thread, "WPA Supplicant", sup_thread_main, 0, stack_size, priority, priority,
                   time_slice_ticks, true);
    while (sup.status == SUP_STARTING)
        tx_thread_sleep(poll_ticks);
    if (sup.status == SUP_RUNNING)
        return 0;
    delete_thread();
    return -1;
}

}  // namespace

wpa_supplicant::wpa_supplicant(const w5j2_supplicant_config &config)
    : ssid{config.ssid}, psk{crypto_psk_of(config.passphrase, as_byte_span(ssid))}
{
    w5j2_station station{};
    w5j2_current_driver().get_station(station);
    std::ranges::copy(station.mac_addr, own_mac.begin());
}

int SupConfig(const w5j2_supplicant_config &config)
{
    bool was_running = sup.status == SUP_RUNNING;
    if (!was_running && (sup.status != SUP_STOPPED || !config.is_enabled))
        return -1;
    if (was_running)
        stop_thread();
    if (!config.is_enabled)
        return 0;
    sup.config = config;
    return start_thread();
}

void wpa_driver_wext_event_wireless(byte_span events)
{
    if (sup.status > SUP_RUNNING || events.empty())
        return;
    auto *copy = static_cast<std::uint8_t *>(mem_malloc(events.size()));
    if (!copy)
        return;
    std::ranges::copy(events, copy);
    sup_event_msg_t message{copy, static_cast<std::uint32_t>(events.size())};
    if (tx_queue_send(sup.supplicantEventMsgQ, &message, TX_WAIT_FOREVER) != TX_SUCCESS)
        mem_free(copy);
    event_loop::wake();
}
