// domain.cpp: 802.11d: the module learns from networks which channels it may use, and with how much
// power.
#include <algorithm>

#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

std::uint8_t learned_band(const bss_entry &network)
{
    return network.is_5ghz() ? WLAN_BAND_A : WLAN_BAND_G;
}

std::optional<wlan_learned_channels> announced_by(const bss_entry &network)
{
    return wlan_domain_parse_country(network.element(WIFI_ELEMENT_COUNTRY), learned_band(network));
}

int send_domain(dlan_priv_rec &priv, const wlan_learned_channels &channels)
{
    station_state.domain = {
        wlan_domain_region_to_country(static_cast<std::uint8_t>(dlan_adapter.region_id)),
        wlan_domain_compress(channels)};
    return wlan_issue_command(priv, {.code = WLAN_CMD_COUNTRY_DOMAIN, .action = dlan_action_set}) ==
                   DLAN_FAILED
               ? -1
               : 0;
}

// action (2) | element id (2) | its length (2) | country (3) | first, number, power | ...
bool wlan_cmd_country_domain(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    const auto &[country, triplets] = station_state.domain;
    body.le16(order.action);
    if (order.action != dlan_action_set || triplets.empty())
        return true;
    body.le16(WIFI_ELEMENT_COUNTRY);
    body.le16(static_cast<std::uint16_t>(country.size() + 3 * triplets.size()));
    body.text({country.data(), country.size()});
    for (const wlan_country_triplet &triplet : triplets) {
        body.u8(triplet.first);
        body.u8(triplet.count);
        body.u8(triplet.max_power);
    }
    return true;
}

constexpr dlan_command_row rows[] = {{WLAN_CMD_COUNTRY_DOMAIN, wlan_cmd_country_domain, nullptr}};

}  // namespace

std::span<const dlan_command_row> wlan_domain_commands()
{
    return rows;
}

wlan_channel_tables wlan_channels_in_force(std::uint8_t band_set)
{
    return dlan_station().dot11d_state ? wlan_region_universal_tables(band_set)
                                       : station_state.channels;
}

std::optional<wlan_channel> wlan_region_lookup_channel(std::uint8_t band_set, unsigned channel)
{
    return wlan_region_find_channel(wlan_channels_in_force(band_set), band_set, channel);
}

int wlan_domain_enable(dlan_priv_rec &priv, bool on, dlan_request_rec *request)
{
    int status = wlan_set_mib(priv, WLAN_MIB_802_11D, on, request);
    if (status != DLAN_FAILED)
        station_state.learned_channels.clear();
    return status;
}

int wlan_domain_apply_region(dlan_priv_rec &priv, std::uint8_t band_set)
{
    if (!priv.dot11d_state)
        return 0;
    for (const wlan_band_channels &table : station_state.channels) {
        if (!table.serves(band_set))
            continue;
        wlan_learned_channels channels;
        for (const wlan_channel &channel : table.channels)
            channels.push_back({channel.channel, table.band, channel.max_power});
        return send_domain(priv, channels);
    }
    return -1;
}

int wlan_domain_apply_bss(dlan_priv_rec &priv, const bss_entry *network)
{
    if (!priv.dot11d_state)
        return 0;
    wlan_learned_channels channels = station_state.learned_channels;
    if (network)
        if (std::optional<wlan_learned_channels> announced = announced_by(*network))
            wlan_domain_limit(channels, *announced);
    return send_domain(priv, channels);
}

void wlan_domain_learn_from_scan(dlan_priv_rec &priv)
{
    const std::vector<bss_entry> &networks = station_state.networks.entries();
    if (!priv.dot11d_state || networks.empty())
        return;
    wlan_learned_channels &learned = station_state.learned_channels;
    for (const bss_entry &network : networks) {
        wlan_domain_note_bss_channel(learned, network.channel, learned_band(network));
        if (std::optional<wlan_learned_channels> announced = announced_by(network))
            wlan_domain_merge(learned, *announced);
    }
    std::ranges::stable_sort(learned, {}, &wlan_learned_channel::channel);
    wlan_domain_apply_bss(priv, priv.link_up ? &priv.joined_bss : nullptr);
}

bool wlan_domain_allows_probes(const dlan_priv_rec &priv, const wlan_channel &channel,
                               std::uint8_t band)
{
    for (const wlan_learned_channel &known : station_state.learned_channels)
        if (known.channel == channel.channel && known.band == band)
            // Where radar may be, only a network that was heard shows that there is none.
            return known.seen || band != WLAN_BAND_A ||
                   !wlan_spectrum_radar_flag(priv, channel.channel);
    return false;
}

// The payload: number of the request (4) | country (3) | band (1), not read | number of triplets
// (1) | triplets
int wlan_domain_ioctl_set(dlan_priv_rec &priv, dlan_request_rec &request)
{
    byte_reader in{byte_span{request.payload}.subspan(4)};
    wlan_country country{};
    std::ranges::copy(in.text(country.size()), country.begin());
    in.skip(1);
    std::vector<wlan_country_triplet> triplets(in.u8());
    for (wlan_country_triplet &triplet : triplets)
        triplet = {in.u8(), in.u8(), in.u8()};
    if (in.failed() || triplets.size() > wlan_max_triplets)
        return request.fail(DLAN_BAD_ARGUMENT);
    if (std::optional<std::uint8_t> region = wlan_domain_country_to_region(country)) {
        dlan_adapter.region_id = *region;
        if (wlan_region_setup_tables(station_state.channels, *region, dlan_adapter.chip_band_set) !=
            0)
            return request.fail(DLAN_REGION_REFUSES);
    }
    station_state.domain = {country, std::move(triplets)};
    return wlan_issue_command(priv, {.code = WLAN_CMD_COUNTRY_DOMAIN, .action = dlan_action_set},
                              &request);
}
