#include "common/network/wifi/w5j2/station/regions.h"

#include <algorithm>

namespace {

constexpr std::uint8_t any_region = 0xFF, universal_power = 10;

// Channels with the same limit of power, in dBm. See wlan_channel for the last field.
struct channel_range {
    std::uint8_t region, first, last, power;
    bool radar = false;
};

constexpr channel_range ranges_2ghz[] = {
    {wifi_region_us, 1, 11, 20},
    {wifi_region_canada, 1, 11, 20},
    {wifi_region_europe, 1, 13, 20},
    {wifi_region_france, 1, 9, 20},
    {wifi_region_france, 10, 13, 10},
    {wifi_region_japan_only_14, 14, 14, 20},
    {wifi_region_japan_without_14, 1, 13, 20},
    {wifi_region_china, 1, 13, 20},
    {wifi_region_japan, 1, 14, 20},
};
// In steps of four channels.
constexpr channel_range ranges_5ghz[] = {
    {wifi_region_us, 36, 48, 20},
    {wifi_region_us, 52, 64, 20, true},
    {wifi_region_us, 100, 140, 20, true},
    {wifi_region_us, 149, 165, 20},
    {wifi_region_canada, 36, 48, 20},
    {wifi_region_canada, 52, 64, 20, true},
    {wifi_region_canada, 100, 116, 20, true},
    {wifi_region_canada, 132, 140, 20, true},
    {wifi_region_canada, 149, 165, 20},
    {wifi_region_europe, 36, 48, 20},
    {wifi_region_europe, 52, 64, 20, true},
    {wifi_region_europe, 100, 140, 20, true},
    {wifi_region_france, 36, 48, 20},
    {wifi_region_france, 52, 64, 20, true},
    {wifi_region_france, 100, 140, 20, true},
    {wifi_region_france, 149, 165, 20},
    {wifi_region_japan_only_14, 36, 48, 23},
    {wifi_region_japan_only_14, 52, 64, 23, true},
    {wifi_region_japan_only_14, 100, 140, 23, true},
    {wifi_region_japan_without_14, 36, 48, 23},
    {wifi_region_japan_without_14, 52, 64, 23, true},
    {wifi_region_japan_without_14, 100, 140, 23, true},
    {wifi_region_china, 149, 165, 33},
    {wifi_region_japan, 36, 48, 23},
    {wifi_region_japan, 52, 64, 23, true},
    {wifi_region_japan, 100, 140, 23, true},
    {WLAN_5GHZ_36_TO_48, 36, 48, 20},
    {WLAN_5GHZ_52_TO_64, 52, 64, 20, true},
    {WLAN_5GHZ_100_TO_140, 100, 140, 20, true},
    {WLAN_5GHZ_149_TO_165, 149, 165, 20},
    {WLAN_5GHZ_WITHOUT_RADAR, 36, 48, 20},
    {WLAN_5GHZ_WITHOUT_RADAR, 149, 165, 20},
};
// A triplet of a network's country element gives a first channel and a count. It stands for so many
// channels in this order.
constexpr std::uint8_t universal_5ghz[] = {8,   12,  16,  34,  38,  42,  46,  36,  40,  44,  48,
                                           52,  56,  60,  64,  100, 104, 108, 112, 116, 120, 124,
                                           128, 132, 136, 140, 149, 153, 157, 161, 165};

void append(std::vector<wlan_channel> &channels, const channel_range &range, bool is_5ghz)
{
    for (unsigned channel = range.first; channel <= range.last; channel += is_5ghz ? 4 : 1) {
        unsigned frequency = is_5ghz ? 5000 + 5 * channel : wifi_channel_to_frequency(channel);
        channels.push_back({static_cast<std::uint8_t>(channel), range.power, range.radar,
                            static_cast<std::uint16_t>(frequency)});
    }
}

std::uint8_t band_of_2ghz(std::uint8_t band_set)
{
    return band_set & (WLAN_BAND_G | WLAN_BAND_GN) ? WLAN_BAND_G : WLAN_BAND_B;
}

wlan_band_channels channels_of(std::uint8_t region, std::uint8_t band)
{
    bool is_5ghz = band == WLAN_BAND_A;
    wlan_band_channels table{region, band, {}};
    for (const channel_range &range :
         is_5ghz ? std::span<const channel_range>{ranges_5ghz} : std::span{ranges_2ghz})
        if (range.region == region)
            append(table.channels, range, is_5ghz);
    return table;
}

}  // namespace

bool wlan_band_channels::serves(std::uint8_t band_set) const
{
    if (channels.empty())
        return false;
    return band_set & WLAN_BANDS_5GHZ ? band == WLAN_BAND_A && !(band_set & WLAN_BANDS_2GHZ)
                                      : band != WLAN_BAND_A;
}

bool wlan_region_is_known(std::uint32_t code)
{
    return std::ranges::find(wifi_region_codes, code) != wifi_region_codes.end();
}

int wlan_region_setup_tables(wlan_channel_tables &tables, std::uint8_t region,
                             std::uint8_t band_set)
{
    tables = {};
    std::size_t used = 0;
    if (band_set & WLAN_BANDS_2GHZ)
        tables[used++] = channels_of(region, band_of_2ghz(band_set));
    if (band_set & WLAN_BANDS_5GHZ)
        tables[used++] = channels_of(region, WLAN_BAND_A);
    for (std::size_t i = 0; i < used; ++i)
        if (tables[i].channels.empty()) {
            tables = {};
            return -1;
        }
    return 0;
}

wlan_channel_tables wlan_region_universal_tables(std::uint8_t band_set)
{
    wlan_channel_tables tables;
    std::size_t used = 0;
    if (band_set & WLAN_BANDS_2GHZ) {
        tables[used] = {any_region, band_of_2ghz(band_set), {}};
        append(tables[used++].channels, {any_region, 1, 14, universal_power}, false);
    }
    if (band_set & WLAN_BANDS_5GHZ) {
        tables[used] = {any_region, WLAN_BAND_A, {}};
        for (std::uint8_t channel : universal_5ghz)
            append(tables[used].channels, {any_region, channel, channel, universal_power}, true);
    }
    return tables;
}

namespace {

template <typename Matches>
std::optional<wlan_channel> find(const wlan_channel_tables &tables, std::uint8_t band_set,
                                 Matches matches)
{
    for (const wlan_band_channels &table : tables)
        if (table.serves(band_set))
            for (const wlan_channel &channel : table.channels)
                if (matches(channel))
                    return channel;
    return std::nullopt;
}

}  // namespace

std::optional<wlan_channel> wlan_region_find_channel(const wlan_channel_tables &tables,
                                                     std::uint8_t band_set, unsigned channel)
{
    return find(tables, band_set, [=](const wlan_channel &entry) {
        return channel == wlan_any_channel || entry.channel == channel;
    });
}

std::optional<wlan_channel> wlan_region_find_frequency(const wlan_channel_tables &tables,
                                                       std::uint8_t band_set, unsigned frequency)
{
    return find(tables, band_set,
                [=](const wlan_channel &entry) { return entry.frequency == frequency; });
}

std::uint8_t wlan_region_max_power(unsigned channel)
{
    std::uint8_t lowest = 0;
    auto look = [&](std::span<const channel_range> ranges, unsigned step) {
        for (const channel_range &range : ranges)
            if (channel >= range.first && channel <= range.last &&
                (channel - range.first) % step == 0)
                lowest = lowest ? std::min(lowest, range.power) : range.power;
    };
    look(ranges_2ghz, 1);
    look(ranges_5ghz, 4);
    return lowest;
}

// --- rates

namespace {

// In units of 500 kbit/s, by the module's number of a rate. There is no rate with number 4.
constexpr std::uint16_t rates_by_number[32] = {2,  4,   11,  22, 0,   12,  18,  24,  36,  48,  72,
                                               96, 108, 144, 13, 26,  39,  52,  78,  104, 117, 130,
                                               12, 27,  54,  81, 108, 162, 216, 243, 270, 0};
// By the guard interval (long, short), the width (20 MHz, 40 MHz) and the MCS.
constexpr std::uint16_t ht_rates[2][2][8] = {
    {{13, 26, 39, 52, 78, 104, 117, 130}, {27, 54, 81, 108, 162, 216, 243, 270}},
    {{14, 28, 43, 57, 86, 115, 130, 144}, {30, 60, 90, 120, 180, 240, 270, 300}},
};
constexpr unsigned duplicate_mcs = 32;  // the slowest, on both halves of 40 MHz

// Bit 7 marks a rate that every member must know.
constexpr std::uint8_t infrastructure_b[] = {0x02, 0x04, 0x0B, 0x16},
                       infrastructure_g[] = {0x0C, 0x12, 0x18, 0x24, 0x30, 0x48, 0x60, 0x6C},
                       infrastructure_bg[] = {0x02, 0x04, 0x0B, 0x0C, 0x12, 0x16,
                                              0x18, 0x24, 0x30, 0x48, 0x60, 0x6C},
                       infrastructure_a[] = {0x0C, 0x12, 0x18, 0x24, 0xB0, 0x48, 0x60, 0x6C},
                       infrastructure_n[] = {0x02, 0x04}, ad_hoc_b[] = {0x82, 0x84, 0x8B, 0x96},
                       ad_hoc_ga[] = {0x8C, 0x12, 0x98, 0x24, 0xB0, 0x48, 0x60, 0x6C},
                       ad_hoc_bg[] = {0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12,
                                      0x18, 0x24, 0x30, 0x48, 0x60, 0x6C};

constexpr std::uint8_t b = WLAN_BAND_B, g = WLAN_BAND_G, a = WLAN_BAND_A, gn = WLAN_BAND_GN,
                       an = WLAN_BAND_AN;
struct rate_row {
    bool is_infrastructure;
    std::uint8_t band_set;
    byte_span rates;
};
constexpr rate_row rate_rows[] = {
    {true, b, infrastructure_b},
    {true, g, infrastructure_g},
    {true, g | gn, infrastructure_g},
    {true, b | g, infrastructure_bg},
    {true, b | a, infrastructure_bg},
    {true, b | g | a, infrastructure_bg},
    {true, b | g | gn, infrastructure_bg},
    {true, b | g | a | gn | an, infrastructure_bg},
    {true, a, infrastructure_a},
    {true, g | a, infrastructure_a},
    {true, an, infrastructure_a},
    {true, a | an, infrastructure_a},
    {true, g | a | gn | an, infrastructure_a},
    {true, gn, infrastructure_n},
    {false, b, ad_hoc_b},
    {false, g, ad_hoc_ga},
    {false, g | gn, ad_hoc_ga},
    {false, b | g, ad_hoc_bg},
    {false, b | g | gn, ad_hoc_bg},
    {false, a, ad_hoc_ga},
    {false, an, ad_hoc_ga},
    {false, a | an, ad_hoc_ga},
};

}  // namespace

std::uint16_t wlan_rate_from_index(std::uint8_t index, std::uint8_t flags)
{
    if (!(flags & WLAN_RATE_HT))
        return rates_by_number[index < std::size(rates_by_number) ? index : 0];
    const bool is_short_guard = flags & WLAN_RATE_SHORT_GUARD, is_40_mhz = flags & WLAN_RATE_40_MHZ;
    if (index == duplicate_mcs)
        return is_short_guard ? 13 : 12;
    return index < std::size(ht_rates[0][0]) ? ht_rates[is_short_guard][is_40_mhz][index]
                                             : rates_by_number[0];
}

std::uint8_t wlan_rate_to_index(std::uint16_t rate)
{
    auto found = std::ranges::find(rates_by_number, rate);
    return rate == 0 || found == std::end(rates_by_number)
               ? 0
               : static_cast<std::uint8_t>(found - rates_by_number);
}

byte_span wlan_rates_supported(bool is_infrastructure, std::uint8_t band_set)
{
    for (const rate_row &row : rate_rows)
        if (row.is_infrastructure == is_infrastructure && row.band_set == band_set)
            return row.rates;
    return {};
}
