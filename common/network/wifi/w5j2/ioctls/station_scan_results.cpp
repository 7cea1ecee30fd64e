// station_scan_results.cpp: the table of networks as a stream of wireless events:
//
//     length (2) | number (2) | value
//     length (2) | number (2) | length of the data (2) | flags (2) | data
#include <algorithm>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/dbg.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"
#include "common/network/wifi/w5j2/station/station.h"

namespace {

constexpr std::size_t header_size = 4, point_size = 8;

// An event without room is left out, as a whole. The buffer's last byte always stays free.
bool has_room(const byte_writer &out, std::size_t size)
{
    return out.left() > size;
}

// The first form.
template <typename Value>
void add_event(byte_writer &out, std::uint16_t number, const Value &value)
{
    if (!has_room(out, header_size + sizeof value))
        return;
    out.le16(header_size + sizeof value);
    out.le16(number);
    out.bytes(dlan_bytes_of(value));
}

// The second form, which <linux/wireless.h> calls a point.
void add_point(byte_writer &out, std::uint16_t number, std::uint16_t flags, byte_span data)
{
    if (!has_room(out, point_size + data.size()))
        return;
    out.le16(static_cast<std::uint16_t>(point_size + data.size()));
    out.le16(number);
    out.le16(static_cast<std::uint16_t>(data.size()));
    out.le16(flags);
    out.bytes(data);
}

// One event with all rates.
void add_rates(byte_writer &out, const bss_entry &entry, bool is_own)
{
    constexpr std::int32_t own_rate = 11'000'000;
    std::vector<iw_param> rates;
    for (std::uint8_t rate : entry.rates)
        rates.push_back({.value = (rate & wlan_rate_without_mark) * wlan_rate_unit});
    if (is_own)
        rates.push_back({.value = own_rate});
    std::size_t size = rates.size() * sizeof(iw_param);
    if (rates.empty() || !has_room(out, header_size + size))
        return;
    out.le16(static_cast<std::uint16_t>(header_size + size));
    out.le16(SIOCGIWRATE);
    for (const iw_param &rate : rates)
        out.bytes(dlan_bytes_of(rate));
}

// Security and vendors' elements.
void add_elements(byte_writer &out, const bss_entry &entry)
{
    wifi_visit_elements(entry.elements(), [&](std::uint8_t id, byte_span element) {
        if (id == WIFI_ELEMENT_RSN || id == WIFI_ELEMENT_WAPI || id == WIFI_ELEMENT_VENDOR)
            add_point(out, IWEVGENIE, 0, element);
    });
}

struct signal_level {
    int dbm;
    std::int32_t noise_floor;
};

// `place` is the network's in the table, from 1 on. An ad hoc network that the station has started
// is its own.
void add_network(byte_writer &out, const bss_entry &entry, std::uint16_t place, signal_level signal,
                 bool is_own)
{
    sockaddr address{.sa_family = wext_ethernet};
    std::ranges::copy(entry.bssid, address.sa_data);
    add_event(out, SIOCGIWAP, address);
    add_point(out, SIOCGIWESSID, place, as_byte_span(entry.ssid));
    add_event(out, SIOCGIWMODE, entry.mode() == WLAN_IBSS ? IW_MODE_ADHOC : IW_MODE_MASTER);
    add_event(out, SIOCGIWFREQ,
              iw_freq{.m = entry.frequency * wext_mhz, .e = 1, .flags = IW_FREQ_FIXED});
    add_event(out, IWEVQUAL,
              iw_quality{.qual = wosl_rssi_to_quality(signal.dbm),
                         .level = static_cast<std::uint8_t>(signal.dbm),
                         .noise = signal.noise_floor == 0
                                      ? wext_unknown_noise
                                      : static_cast<std::uint8_t>(signal.noise_floor)});
    add_point(out, SIOCGIWENCODE, entry.has_privacy() ? IW_ENCODE_NOKEY : IW_ENCODE_DISABLED, {});
    add_rates(out, entry, is_own);
    char interval[32];
    dbg_snprintf(interval, sizeof interval, "Beacon interval=%d", entry.beacon_period);
    add_point(out, IWEVCUSTOM, 0, as_byte_span(interval));
    add_elements(out, entry);
    add_point(out, IWEVCUSTOM, 0, as_byte_span(entry.is_5ghz() ? "band=a" : "band=bg"));
}

}  // namespace

int wosl_wext_get_scan(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t default_size = 4096;
    constexpr std::size_t smallest_room = 164;  // a network is only begun when there is more
    if (dlan_adapter.scan_running)
        return -EAGAIN;
    dlan_connection_info info{};
    if (wosl_req_bss_info(iface, info) != 0)
        return -EFAULT;

    // Asked for beforehand, since the table may change while somebody waits for the module.
    dlan_signal own{};
    bool has_own = info.net_mode == WLAN_IBSS && info.ibss_state == IBSS_STARTED;
    if (has_own && wosl_req_signal(iface, own) != 0)
        return -EFAULT;

    std::size_t size = request.data.length != 0 ? request.data.length : default_size;
    byte_writer out{{static_cast<std::uint8_t *>(request.data.pointer), size}};
    int result = 0;
    std::uint16_t place = 0;
    for (const bss_entry &entry : wlan_scan_table().entries()) {
        if (out.left() <= smallest_room) {
            result = -E2BIG;
            break;
        }
        ++place;
        bool is_own = has_own && as_text(info.ssid.name()) == entry.ssid;
        signal_level signal{is_own ? own.strength[DLAN_AVERAGE_DATA] : -entry.signal_weakness,
                            info.noise_floor};
        if (entry.frequency != 0)
            add_network(out, entry, place, signal, is_own);
    }
    request.data.length = static_cast<std::uint16_t>(out.size());
    request.data.flags = 0;
    return result;
}
