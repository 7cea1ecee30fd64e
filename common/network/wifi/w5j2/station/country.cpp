#include "common/network/wifi/w5j2/station/country.h"

#include <algorithm>

namespace {

constexpr std::size_t max_learned = 40;

// The first row with a country, or with a region, counts. So Japan's region is the one with channel
// 14 alone.
constexpr struct {
    wlan_country country;
    std::uint8_t region;
} countries[] = {
    {{'U', 'S', ' '}, wifi_region_us},
    {{'C', 'A', ' '}, wifi_region_canada},
    {{'S', 'G', ' '}, wifi_region_us},
    {{'E', 'U', ' '}, wifi_region_europe},
    {{'A', 'U', ' '}, wifi_region_europe},
    {{'K', 'R', ' '}, wifi_region_europe},
    {{'F', 'R', ' '}, wifi_region_france},
    {{'J', 'P', ' '}, wifi_region_japan_only_14},
    {{'J', 'P', ' '}, wifi_region_japan_without_14},
    {{'C', 'N', ' '}, wifi_region_china},
    {{'J', 'P', ' '}, wifi_region_japan},
};

wlan_learned_channel *find(wlan_learned_channels &list, std::uint8_t channel, std::uint8_t band)
{
    auto found = std::ranges::find_if(list, [=](const wlan_learned_channel &entry) {
        return entry.channel == channel && entry.band == band;
    });
    return found == list.end() ? nullptr : &*found;
}

void append(wlan_learned_channels &list, const wlan_learned_channel &entry)
{
    if (list.size() < max_learned)
        list.push_back(entry);
}

}  // namespace

std::optional<std::uint8_t> wlan_domain_country_to_region(const wlan_country &country)
{
    for (const auto &row : countries)
        if (row.country == country)
            return row.region;
    return std::nullopt;
}

wlan_country wlan_domain_region_to_country(std::uint8_t region)
{
    for (const auto &row : countries)
        if (row.region == region)
            return row.country;
    return countries[0].country;
}

std::optional<wlan_learned_channels> wlan_domain_parse_country(byte_span element, std::uint8_t band)
{
    constexpr std::size_t other_letters = 2, triplet_size = 3;
    byte_reader in{element};
    in.skip(2);  // id and length
    std::uint8_t first_letter = in.u8();
    if (first_letter == 0 || in.left() < other_letters + triplet_size)
        return std::nullopt;
    in.skip(other_letters);
    wlan_channel_tables universal = wlan_region_universal_tables(band);
    const std::vector<wlan_channel> &order = universal[0].channels;
    wlan_learned_channels channels;
    while (in.left() >= triplet_size) {
        std::uint8_t first = in.u8(), count = in.u8(), power = in.u8();
        if (!channels.empty() && first <= channels.back().channel)
            continue;  // triplets have to be in ascending order
        auto next = std::ranges::find(order, first, &wlan_channel::channel);
        for (; count > 0 && next != order.end(); --count, ++next)
            append(channels, {next->channel, band, power});
    }
    return channels;
}

std::vector<wlan_country_triplet> wlan_domain_compress(const wlan_learned_channels &channels)
{
    std::vector<wlan_country_triplet> triplets;
    for (const wlan_learned_channel &entry : channels) {
        bool goes_on = !triplets.empty() &&
                       entry.channel == triplets.back().first + triplets.back().count &&
                       entry.max_power == triplets.back().max_power;
        if (goes_on)
            ++triplets.back().count;
        else
            triplets.push_back({entry.channel, 1, entry.max_power});
    }
    return triplets;
}

void wlan_domain_note_bss_channel(wlan_learned_channels &learned, std::uint8_t channel,
                                  std::uint8_t band)
{
    std::uint8_t power = wlan_region_max_power(channel);
    if (power == 0)
        return;
    if (wlan_learned_channel *entry = find(learned, channel, band)) {
        entry->max_power = std::min(entry->max_power, power);
        entry->seen = true;
    } else {
        append(learned, {channel, band, power, true});
    }
}

void wlan_domain_merge(wlan_learned_channels &learned, const wlan_learned_channels &announced)
{
    for (const wlan_learned_channel &entry : announced) {
        if (wlan_learned_channel *known = find(learned, entry.channel, entry.band))
            known->max_power = entry.max_power;
        else
            append(learned, entry);
    }
}

void wlan_domain_limit(wlan_learned_channels &channels, const wlan_learned_channels &announced)
{
    for (const wlan_learned_channel &entry : announced)
        if (wlan_learned_channel *known = find(channels, entry.channel, entry.band))
            known->max_power = std::min(known->max_power, entry.max_power);
}
