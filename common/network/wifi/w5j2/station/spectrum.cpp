// spectrum.cpp: 802.11h, which keeps 5 GHz networks away from radar. The module does the work; here
// is when it has to, and what the station says of itself.
#include <algorithm>
#include <utility>

#include "common/network/wifi/w5j2/station/station_parts.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint16_t tlv_power_constraint = 0x0020, tlv_power_capability = 0x0021;
constexpr std::uint8_t element_constraint = 32, element_power_capability = 33,
                       element_tpc_report = 35, element_supported_channels = 36, element_quiet = 40,
                       element_ibss_dfs = 41;

// What a measurement has found on a channel: bits of the report's field "map".
constexpr std::uint8_t radar = 0x08, not_measured = 0x10;

// On 5 GHz, the next channel is four numbers further.
struct channel_run {
    std::uint8_t first, count;
};
struct supported_row {
    std::uint8_t region;  // such as wifi_region_us, or a wlan_5ghz_part; 0: all others
    std::vector<channel_run> runs;
};
// For the element "supported channels". In some regions that isn't quite what regions.cpp allows.
const supported_row supported_2ghz[] = {
    {wifi_region_europe, {{1, 13}}},
    {wifi_region_france, {{1, 13}}},
    {wifi_region_japan_without_14, {{1, 13}}},
    {wifi_region_china, {{1, 13}}},
    {wifi_region_japan_only_14, {{14, 1}}},
    {wifi_region_japan, {{1, 13}, {14, 1}}},
    {0, {{1, 11}}},
};
const supported_row supported_5ghz[] = {
    {WLAN_5GHZ_36_TO_48, {{36, 4}}},
    {WLAN_5GHZ_52_TO_64, {{52, 4}}},
    {WLAN_5GHZ_100_TO_140, {{100, 11}}},
    {WLAN_5GHZ_149_TO_165, {{149, 5}}},
    {wifi_region_china, {{149, 5}}},
    {WLAN_5GHZ_WITHOUT_RADAR, {{36, 4}, {149, 5}}},
    {wifi_region_us, {{36, 4}, {52, 4}, {100, 11}, {149, 5}}},
    {wifi_region_canada, {{36, 4}, {52, 4}, {100, 11}, {149, 5}}},
    {wifi_region_france, {{36, 4}, {52, 4}, {100, 11}, {149, 5}}},
    {wifi_region_japan_only_14, {{8, 3}, {36, 4}, {52, 4}, {100, 11}}},
    {wifi_region_japan_without_14, {{8, 3}, {36, 4}, {52, 4}, {100, 11}}},
    {wifi_region_japan, {{8, 3}, {36, 4}, {52, 4}, {100, 11}}},
    {0, {{36, 4}, {52, 4}, {100, 11}}},
};

const std::vector<channel_run> &supported_channels(bool is_5ghz)
{
    std::uint8_t region = is_5ghz ? dlan_adapter.region_id_a : dlan_adapter.region_id_bg;
    if (dlan_adapter.region_id != 0)  // both bands have the same
        region = static_cast<std::uint8_t>(dlan_adapter.region_id);
    std::span<const supported_row> rows =
        is_5ghz ? std::span<const supported_row>{supported_5ghz} : std::span{supported_2ghz};
    return std::ranges::find_if(
               rows,
               [=](const supported_row &row) { return row.region == region || row.region == 0; })
        ->runs;
}

bool uses_spectrum_management(const bss_entry &network)
{
    constexpr std::uint8_t elements[] = {element_constraint, element_power_capability,
                                         element_tpc_report, WIFI_ELEMENT_CHANNEL_SWITCH,
                                         element_quiet,      element_ibss_dfs};
    return network.capability & WIFI_CAPABILITY_SPECTRUM ||
           std::ranges::any_of(elements,
                               [&](std::uint8_t id) { return !network.element(id).empty(); });
}

// --- TLVs

void append_power(byte_writer &out, std::uint8_t channel, std::uint8_t constraint)
{
    const std::uint8_t capability[] = {station_state.min_power, station_state.max_power};
    const std::uint8_t limit[] = {channel, constraint};
    wlan_append_tlv(out, tlv_power_capability, capability);
    wlan_append_tlv(out, tlv_power_constraint, limit);
}

// How far below the channel's limit the network's members must stay, in dB.
std::uint8_t constraint_of(const bss_entry &network)
{
    byte_span element = network.element(element_constraint);
    return element.size() > 2 ? element[2] : 0;
}

void append_supported_channels(byte_writer &out, bool is_5ghz)
{
    const std::vector<channel_run> &runs = supported_channels(is_5ghz);
    out.le16(WLAN_TLV_EXTRA_IE);
    out.le16(static_cast<std::uint16_t>(2 + 2 * runs.size()));
    out.u8(element_supported_channels);
    out.u8(static_cast<std::uint8_t>(2 * runs.size()));
    for (const channel_run &run : runs) {
        out.u8(run.first);
        out.u8(run.count);
    }
}

// Who watches for radar, and which channels there are:
//
//     owner (6) | recovery time (1) | for each channel: number (1), what was measured there (1)
//
// After radar, the others give the owner the recovery time, in beacon intervals, to choose another
// channel.
void append_ibss_dfs(byte_writer &out, const dlan_priv_rec &priv, const bss_entry *network)
{
    constexpr std::size_t most_channels = 25, owner_and_recovery = 7;
    constexpr std::uint8_t recovery_beacon_intervals = 100;
    const wlan_learned_channels &channels = station_state.learned_channels;
    std::size_t count = std::min(channels.size(), most_channels);
    if (count == 0)
        return;
    out.le16(element_ibss_dfs);
    out.le16(static_cast<std::uint16_t>(owner_and_recovery + 2 * count));
    byte_span theirs = network ? network->element(element_ibss_dfs) : byte_span{};
    if (theirs.size() >= 2 + owner_and_recovery) {
        out.bytes(theirs.subspan(2, owner_and_recovery));
    } else {
        out.bytes(priv.mac_addr);
        out.u8(recovery_beacon_intervals);
    }
    for (std::size_t i = 0; i < count; ++i) {
        out.u8(channels[i].channel);
        out.u8(not_measured);
    }
}

void append_ad_hoc(byte_writer &out, const dlan_priv_rec &priv, std::uint8_t channel,
                   const bss_entry *network)
{
    append_ibss_dfs(out, priv, network);
    byte_span quiet = network ? network->element(element_quiet) : byte_span{};
    if (!quiet.empty())
        wlan_append_tlv(out, element_quiet, quiet.subspan(2));
    append_power(out, channel, network ? constraint_of(*network) : station_state.power_constraint);
}

// --- commands

// The order's data is the body, of at most this size.
template <std::size_t size>
bool copy_record(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.bytes(order.data.first(std::min(size, order.data.size())));
    return true;
}

// The order's data is a channel (1) and its limit (1).
bool build_power_limits(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    const std::uint8_t capability[] = {station_state.min_power, station_state.max_power};
    wlan_append_tlv(body, tlv_power_constraint, order.data.first(2));
    wlan_append_tlv(body, tlv_power_capability, capability);
    return true;
}

constexpr std::size_t peer_power_size = 9, channel_switch_size = 3;

bool answer_peer_power(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    if (request)
        std::ranges::copy(body.bytes(peer_power_size),
                          request->bytes(dlan_first_value, peer_power_size).begin());
    return true;
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_POWER_LIMITS, build_power_limits, nullptr},
    {WLAN_CMD_PEER_POWER_QUERY, copy_record<peer_power_size>, answer_peer_power},
    {WLAN_CMD_CHANNEL_SWITCH_NOTICE, copy_record<channel_switch_size>, nullptr},
};

}  // namespace

std::span<const dlan_command_row> wlan_spectrum_commands()
{
    return rows;
}

bool wlan_spectrum_saw_radar()
{
    constexpr std::size_t map_at = 20;
    return (wlan_measurement_report()[map_at] & (radar | not_measured)) == radar;
}

bool wlan_spectrum_radar_flag(const dlan_priv_rec &priv, unsigned channel)
{
    if (priv.link_up && priv.joined_bss.channel == channel)
        return false;
    std::optional<wlan_channel> found =
        wlan_region_find_channel(station_state.channels, WLAN_BAND_A, channel);
    return found && found->radar;
}

std::uint8_t wlan_spectrum_start_channel(const dlan_priv_rec &priv)
{
    if (!(dlan_adapter.adhoc_band_set & WLAN_BANDS_5GHZ))
        return wlan_usual_2ghz_channel;
    // Any of the region's channels, by chance.
    if (priv.dot11h_enabled)
        for (const wlan_band_channels &table : station_state.channels)
            if (table.band == WLAN_BAND_A)
                return table.channels[tx_time_get() % table.channels.size()].channel;
    return wlan_usual_5ghz_channel;
}

int wlan_spectrum_activate(dlan_priv_rec &priv, bool on)
{
    if (wlan_set_mib(priv, WLAN_MIB_802_11H, on) == DLAN_FAILED)
        return -1;
    priv.dot11h_active = on;
    return 0;
}

bool wlan_spectrum_prepare_join(byte_writer &out, dlan_priv_rec &priv, std::uint16_t &capability,
                                const bss_entry &network)
{
    bool is_used = uses_spectrum_management(network);
    if (priv.link_up)
        return priv.dot11h_active == is_used;
    if (is_used && !priv.dot11d_state) {
        wlan_domain_enable(priv, true);
        wlan_domain_apply_bss(priv, &network);
    }
    wlan_spectrum_activate(priv, is_used);
    capability &= static_cast<std::uint16_t>(~WIFI_CAPABILITY_SPECTRUM);
    if (!is_used)
        return true;
    capability |= WIFI_CAPABILITY_SPECTRUM;
    if (network.mode() == WLAN_IBSS) {
        append_ad_hoc(out, priv, network.channel, &network);
    } else {
        append_power(out, network.channel, constraint_of(network));
        append_supported_channels(out, network.is_5ghz());
    }
    return true;
}

void wlan_spectrum_prepare_start(byte_writer &out, dlan_priv_rec &priv, std::uint16_t &capability,
                                 std::uint8_t channel)
{
    bool is_used = priv.dot11h_enabled && dlan_adapter.adhoc_band_set & WLAN_BANDS_5GHZ;
    if (is_used && !priv.dot11d_state) {
        wlan_domain_enable(priv, true);
        wlan_domain_apply_region(priv, dlan_adapter.adhoc_band_set);
    }
    wlan_spectrum_activate(priv, is_used);
    capability &= static_cast<std::uint16_t>(~WIFI_CAPABILITY_SPECTRUM);
    if (!is_used)
        return;
    capability |= WIFI_CAPABILITY_SPECTRUM;
    append_ad_hoc(out, priv, channel, nullptr);
}

void wlan_spectrum_tx_stop(dlan_priv_rec &priv)
{
    if (!std::exchange(priv.tx_blocked, true))
        wlan_raise_os_event(priv, DLAN_EVENT_TX_STOPPED);
}

void wlan_spectrum_tx_resume(dlan_priv_rec &priv)
{
    if (std::exchange(priv.tx_blocked, false))
        wlan_raise_os_event(priv, DLAN_EVENT_TX_RESUMED);
}

void wlan_spectrum_channel_switch(dlan_priv_rec &priv)
{
    wlan_request_disconnect(priv, nullptr);
    if (priv.dot11d_state)
        station_state.learned_channels.clear();
}

// WLAN_REQ_RADAR_CHECK looks for radar on the ad hoc networks' channel, and fails where that isn't
// needed. WLAN_REQ_DFS_TEST sets or gets a value that is only kept.
int wlan_spectrum_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.sub_id() == WLAN_REQ_DFS_TEST)
        return wlan_value_request(station_state.dfs_test, request);
    if (request.sub_id() != WLAN_REQ_RADAR_CHECK)
        return request.fail(DLAN_UNSUPPORTED);
    if (!(dlan_adapter.adhoc_band_set & WLAN_BANDS_5GHZ))
        return DLAN_FAILED;
    if (std::exchange(priv.ibss_chan_stale, false))
        priv.ibss_channel = wlan_spectrum_start_channel(priv);
    if (!wlan_spectrum_radar_flag(priv, priv.ibss_channel))
        return DLAN_FAILED;
    wlan_spectrum_activate(priv, true);
    constexpr std::uint16_t duration = 60000;  // a minute
    return wlan_send_report_request(
        priv, {.mac_addr = priv.mac_addr, .channel = priv.ibss_channel, .duration = duration},
        &request);
}
