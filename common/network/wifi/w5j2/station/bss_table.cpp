#include "common/network/wifi/w5j2/station/bss_table.h"

#include <algorithm>

namespace {

// How long an element's body may be. A frame that breaks one of these limits is ignored.
struct element_limits {
    std::uint8_t id, least, most;
};
constexpr element_limits limits[] = {
    {WIFI_ELEMENT_SSID, 0, 32},
    {WIFI_ELEMENT_RATES, 0, wlan_max_rates},
    {WIFI_ELEMENT_COUNTRY, 3, 252},
};

bool elements_are_sound(byte_span elements)
{
    std::size_t visited_bytes = 0;  // without an element that is cut off
    bool are_in_limits = true;
    wifi_visit_elements(elements, [&](std::uint8_t id, byte_span whole) {
        visited_bytes += whole.size();
        for (const element_limits &limit : limits)
            if (limit.id == id && (whole[1] < limit.least || whole[1] > limit.most))
                are_in_limits = false;
    });
    return are_in_limits && visited_bytes == elements.size();
}

wlan_rates rates_of(const wifi_elements &elements)
{
    wlan_rates rates{elements.rates.begin(), elements.rates.end()};
    if (!rates.empty())
        rates.insert(rates.end(), elements.more_rates.begin(), elements.more_rates.end());
    rates.resize(std::min(rates.size(), wlan_max_rates));
    return rates;
}

}  // namespace

std::optional<bss_entry> wlan_parse_bss_descriptor(byte_span descriptor)
{
    bss_entry entry;
    byte_reader in{descriptor};
    std::ranges::copy(in.bytes(entry.bssid.size()), entry.bssid.begin());
    entry.signal_weakness = in.u8();
    entry.beacon.assign(in.rest().begin(), in.rest().end());
    entry.beacon_timestamp = in.le64();
    entry.beacon_period = in.le16();
    entry.capability = in.le16();
    if (in.failed() || !elements_are_sound(in.rest()))
        return std::nullopt;

    wifi_elements elements = wifi_read_elements(in.rest());
    entry.ssid = as_text(elements.ssid);
    entry.rates = rates_of(elements);
    if (wifi_has(elements.channel))
        entry.channel = elements.channel[0];
    constexpr std::size_t element_header = 2;
    if (byte_span ibss = entry.element(WIFI_ELEMENT_IBSS); ibss.size() >= element_header + 2)
        entry.atim_window = byte_reader{ibss.subspan(element_header)}.le16();
    return entry;
}

unsigned wlan_bss_table::weakness(const bss_entry &entry) const
{
    return !wanted_.empty() && entry.ssid == wanted_ ? 0 : entry.signal_weakness;
}

void wlan_bss_table::store(bss_entry entry)
{
    auto known = std::ranges::find_if(entries_, [&](const bss_entry &other) {
        return other.bssid == entry.bssid && other.ssid == entry.ssid;
    });
    if (known != entries_.end()) {
        *known = std::move(entry);
    } else if (entries_.size() < capacity) {
        entries_.push_back(std::move(entry));
    } else {
        // Of several equal ones the last, so the table is searched from its end.
        auto weakest =
            std::ranges::max_element(entries_.rbegin(), entries_.rend(), {},
                                     [this](const bss_entry &other) { return weakness(other); });
        if (weakness(entry) <= weakness(*weakest))
            *weakest = std::move(entry);
    }
}

void wlan_bss_table::forget(const std::string &ssid)
{
    std::erase_if(entries_, [&](const bss_entry &entry) { return entry.ssid == ssid; });
}

void wlan_bss_table::shift_clocks(std::uint64_t by)
{
    for (bss_entry &entry : entries_)
        entry.tsf += by;
}

const bss_entry *wlan_bss_table::find(const wifi_address &bssid, const std::string &ssid) const
{
    for (const bss_entry &entry : entries_)
        if (entry.bssid == bssid && entry.ssid == ssid)
            return &entry;
    return nullptr;
}
