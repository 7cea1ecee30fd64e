// reassociation.cpp: the thread "wosl_reassoc_service" brings the station back to the network that
// it has lost, as long as that is wanted. One that isn't there at first is looked for again by
// wifi_config_retry_station().
#include "common/base/threads/threads.h"
#include "common/network/wifi/w5j2/card/card_parts.h"
#include "common/network/wifi/w5j2/card/requests.h"
#include "common/network/wifi/w5j2/commands/timers.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t retry_ms = 10'000;

struct {
    tx_thread thread;
    tx_event_flags wanted;
    dlan_timer timer;
} service;

void wake()
{
    tx_event_flags_set(service.wanted, 1, TX_OR);
}

bool find_lost_network(dlan_interface &iface, dlan_network &network)
{
    network = {.bssid = iface.saved_bssid};
    if (wosl_req_find_bss(iface, network) == 0)
        return true;
    network = {.ssid = iface.saved_ssid};
    return wosl_req_find_bss(iface, network) == 0;
}

// Returns false when it is to be tried again.
bool reassociate(dlan_interface &iface)
{
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0 || info.net_mode != WLAN_INFRASTRUCTURE ||
        iface.media_connected) {
        iface.reassoc_required = false;
        return true;
    }
    dlan_network network;
    if (wosl_req_scan(iface, &iface.saved_ssid) != 0 || dlan_adapter.removed)
        return false;
    if (find_lost_network(iface, network)) {
        if (info.wep_on)
            wosl_req_renew_wep_keys(iface);
        // By its place in the table, since another network may have the same name.
        network.ssid = {};
        wosl_req_bss_start(iface, network);
    }
    if (!iface.media_connected)
        return false;
    if (iface.fixed_rate != dlan_interface::automatic_rate) {
        dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_SET};
        rate.set(rate_value_at, iface.fixed_rate);
        wosl_request_ioctl(iface, rate);
    }
    return true;
}

[[noreturn]] void wosl_reassoc_thread(std::uintptr_t)
{
    for (;;) {
        std::uint32_t flags;
        tx_event_flags_get(service.wanted, 1, TX_OR_CLEAR, &flags, TX_WAIT_FOREVER);
        // Whoever holds the lock may be leaving the network for good.
        mutex_guard guard{wlan_scan_lock()};
        dlan_interface &station = dlan_station_interface();
        if (!station.reassoc_required || dlan_adapter.removed)
            continue;
        if (!reassociate(station) && !dlan_adapter.removed)
            service.timer.start(retry_ms, wake);
    }
}

}  // namespace

void wosl_create_reassociation()
{
    tx_event_flags_create(service.wanted, "wosl_reassoc_service");
    threads_start(service.thread, "wosl_reassoc_service", wosl_reassoc_thread,
                  {.stack_size = 16384, .time_slice = 20});
}

void wosl_start_reassociation(std::uint32_t ms)
{
    service.timer.start(ms, wake);
}

void wosl_stop_reassociation()
{
    service.timer.stop();
}

void wosl_set_reassociation(dlan_interface &iface, bool on)
{
    iface.reassoc_enabled = on;
    if (!on) {
        iface.reassoc_required = false;
        wosl_stop_reassociation();
    }
}
