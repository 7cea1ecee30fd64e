// station_join.cpp: joins networks by name or by address, and leaves them.
//
// wosl_req_find_bss() fills in a network's place in the scan table, by which it is then joined.
#include <algorithm>

#include "common/network/wifi/frames/headers.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"
#include "common/network/wifi/w5j2/station/station.h"
#include "kits/kernel/guards.h"

namespace {

// Keeps what the station returns to after a lost link.
int remember_network(dlan_interface &iface)
{
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return -EFAULT;
    iface.saved_ssid = info.ssid;
    iface.saved_bssid = info.bssid;
    return 0;
}

// --- by name

// As wosl_req_find_bss(), but only in a table that a scan has filled a moment ago.
bool is_in_fresh_table(dlan_interface &iface, dlan_network &network)
{
    constexpr std::uint32_t fresh_seconds = 30;
    std::uint32_t now = tx_time_get() / TX_TICKS_PER_SECOND;
    return wlan_last_scan_seconds() + fresh_seconds >= now &&
           wosl_req_find_bss(iface, network) == 0;
}

// Channel by channel, so that others get their turn between.
int scan_channels(dlan_interface &iface, const dlan_ssid &ssid)
{
    constexpr std::uint32_t pause_ticks = 2;
    user_scan_config scan{};
    std::ranges::copy(ssid.name(), scan.ssids[0].text);
    for (std::uint8_t channel = 1; channel <= wifi_last_channel; ++channel) {
        scan.channels[0].number = channel;
        if (wosl_user_scan(iface, dlan_bytes_of(scan)) != 0)
            return -EFAULT;
        tx_thread_sleep(pause_ticks);
        scan.keep_previous = 1;
    }
    return 0;
}

// Joins this network, or the best one when it has no name. An ad hoc one is started when nobody has
// done so.
int associate(dlan_interface &iface, dlan_network &network)
{
    wosl_req_disconnect(iface);
    bool is_found = wosl_req_find_bss(iface, network) == 0;
    if (!is_found && wosl_req_bss_mode(iface) != IW_MODE_ADHOC)
        return -EFAULT;
    if (!is_found)
        wosl_req_join_wait(iface);  // the station starts a network itself, unless it finds radar
    network.bssid = {};  // if the table has shrunk meanwhile, any access point of that name will do
    if (wosl_req_bss_start(iface, network) != 0)
        return -EFAULT;
    return remember_network(iface);
}

}  // namespace

// With wext_join_any and no name, the station only forgets the network to which it would return.
int wosl_wext_set_essid(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t longest = wifi_max_ssid + 1;  // with a zero at the end
    const auto &name = request.data;

    mutex_guard guard{wlan_scan_lock()};
    iface.reassoc_required = false;
    if (name.length > longest)
        return -E2BIG;
    if (name.flags == wext_join_any && name.length == 0) {
        iface.saved_ssid = {};
        iface.saved_bssid = {};
        return 0;
    }
    if (name.length == 0)
        return -EINVAL;
    dlan_network network{};
    if (name.flags != wext_join_any) {
        network.ssid.length = std::min<std::uint32_t>(name.length, sizeof network.ssid.bytes);
        std::copy_n(static_cast<const std::uint8_t *>(name.pointer), network.ssid.length,
                    network.ssid.bytes);
    }
    bool needs_scan = name.flags == wext_join_any ||
                      (name.flags != wext_join_without_scan && !is_in_fresh_table(iface, network));
    if (needs_scan && scan_channels(iface, network.ssid) != 0)
        return -EFAULT;
    return associate(iface, network);
}

int wosl_wext_get_essid(dlan_interface &iface, wireless_request &request)
{
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return -EFAULT;
    byte_span name = info.media_connected ? info.ssid.name() : byte_span{};
    name = name.first(std::min<std::size_t>(name.size(), request.data.length));
    std::ranges::copy(name, static_cast<std::uint8_t *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(name.size());
    // Above 0 also for a network that isn't in the table: 0 would stand for any network.
    request.data.flags = (info.table_index_plus_one + 1) & 0xFF;
    return 0;
}

// --- by address. The broadcast address stands for the best network, and zeros for none.

int wosl_wext_set_wap(dlan_interface &iface, wireless_request &request)
{
    if (request.address.family != wext_ethernet)
        return -EINVAL;
    mutex_guard guard{wlan_scan_lock()};
    wifi_address wanted;
    std::copy_n(request.address.bytes, wanted.size(), wanted.begin());
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return -EFAULT;
    iface.reassoc_required = false;
    if (wanted == wifi_address{}) {
        wosl_req_disconnect(iface);
        return 0;
    }
    dlan_network network{};
    if (wanted != wifi_broadcast) {
        if (info.media_connected && wanted == info.bssid)
            return 0;
        if (info.media_connected)
            wosl_req_disconnect(iface);
        network.bssid = wanted;
    }
    if (wosl_req_find_bss(iface, network) != 0)
        return -ENETUNREACH;
    network.ssid = {};  // with its name, the core would stay in an ad hoc network of the same name
    if (wosl_req_bss_start(iface, network) != 0)
        return -EFAULT;
    return remember_network(iface);
}

int wosl_wext_get_wap(dlan_interface &iface, wireless_request &request)
{
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    request.address = {.family = wext_ethernet};
    if (info.media_connected)
        std::ranges::copy(info.bssid, request.address.bytes);
    return 0;
}

int wosl_wext_set_mlme(dlan_interface &iface, wireless_request &request)
{
    const auto &order = *static_cast<const iw_mlme *>(request.data.pointer);
    if (order.cmd != IW_MLME_DEAUTH && order.cmd != IW_MLME_DISASSOC)
        return 0;
    wifi_address peer;
    std::copy_n(order.addr.sa_data, peer.size(), peer.begin());
    return error_of(wosl_req_disconnect(iface, peer));
}

// --- scans, which fill the driver's table of networks

int wosl_wext_set_scan(dlan_interface &iface, wireless_request &request)
{
    if (dlan_adapter.scan_running)
        return 0;
    mutex_guard guard{wlan_scan_lock()};
    iface.wext_scan_pending = true;
    dlan_ssid ssid;
    if (request.data.flags & IW_SCAN_THIS_ESSID && request.data.length == sizeof(iw_scan_req)) {
        const auto &wanted = *static_cast<const iw_scan_req *>(request.data.pointer);
        if (wanted.essid_len > sizeof ssid.bytes)
            return 0;
        ssid.length = wanted.essid_len;
        std::copy_n(wanted.essid, wanted.essid_len, ssid.bytes);
    }
    if (wosl_req_scan(iface, &ssid) != 0)
        return -EFAULT;
    wosl_send_scan_event();
    return 0;
}
