// station.cpp: hands the station's requests to the sources that know them, and carries out those
// for bands, antennas and 802.11d.
#include "common/network/wifi/w5j2/station/station.h"

#include "common/network/wifi/w5j2/data/data.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

wlan_station_state station_state;

namespace {

// --- requests that concern the radio's bands and the domain

// See dlan_bands (../commands/records.h).
int band_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_bands;
    if (request.op == DLAN_GET) {
        request.set(station_at, dlan_adapter.sta_band_set);
        request.set(adhoc_at, dlan_adapter.adhoc_band_set);
        request.set(adhoc_channel_at, priv.ibss_channel);
        request.set(adhoc_second_channel_at, dlan_adapter.ibss_sec_chan);
        request.set(module_at, dlan_adapter.chip_band_set);
        return DLAN_DONE;
    }
    std::uint32_t station = request.get(station_at), channel = request.get(adhoc_channel_at);
    std::uint32_t ad_hoc =
        request.get(adhoc_at) ? request.get(adhoc_at) : dlan_adapter.adhoc_band_set;
    if ((station | ad_hoc) & ~std::uint32_t{dlan_adapter.chip_band_set})
        return request.fail(DLAN_BAD_ARGUMENT);
    if (wlan_region_setup_tables(station_state.channels,
                                 static_cast<std::uint8_t>(dlan_adapter.region_id),
                                 static_cast<std::uint8_t>(station | ad_hoc)) != 0)
        return request.fail(DLAN_REGION_REFUSES);
    dlan_adapter.sta_band_set = static_cast<std::uint8_t>(station);
    dlan_adapter.adhoc_band_set = static_cast<std::uint8_t>(ad_hoc);
    dlan_adapter.ibss_sec_chan =
        static_cast<dlan_second_channel>(request.get(adhoc_second_channel_at));
    dlan_adapter.ibss_11n_on = ad_hoc & WLAN_BANDS_HT;
    priv.ibss_chan_stale = false;
    auto is_there = [](unsigned wanted) {
        return wlan_region_lookup_channel(dlan_adapter.adhoc_band_set, wanted).has_value();
    };
    if (channel != 0 && !is_there(channel))
        return request.fail(DLAN_BAD_ARGUMENT);
    if (channel != 0)
        priv.ibss_channel = static_cast<std::uint8_t>(channel);
    else if (!is_there(priv.ibss_channel))  // it stays: the answer only proposes another one
        request.set(adhoc_channel_at,
                    ad_hoc & WLAN_BANDS_5GHZ ? wlan_usual_5ghz_channel : wlan_usual_2ghz_channel);
    return DLAN_DONE;
}

// A set of antennas (4), or 0xFFFF for any of several.
int antenna_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::uint32_t any = 0xFFFF;
    std::uint32_t antennas = request.get(dlan_first_value), count = dlan_adapter.antenna_count;
    bool is_known = antennas == any ? count > 1 : antennas != 0 && antennas >> count == 0;
    if (request.op == DLAN_SET && !is_known)
        return request.fail(DLAN_BAD_ARGUMENT);
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_ANTENNA,
                               .action = request.op == DLAN_SET ? dlan_action_set : dlan_action_get,
                               .data = request.bytes(dlan_first_value, 4)},
                              &request);
}

int radio_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    switch (request.sub_id()) {
    case WLAN_REQ_RADIO:
        return wlan_radio_ioctl_radio_control(priv, request);
    case WLAN_REQ_BANDS:
        return band_request(priv, request);
    case WLAN_REQ_ANTENNA:
        return antenna_request(priv, request);
    default:
        return request.fail(DLAN_UNSUPPORTED);
    }
}

int domain_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    switch (request.sub_id()) {
    case WLAN_REQ_DOMAIN_ENABLED:
        if (request.op == DLAN_GET || priv.dot11d_wanted == (request.get(dlan_first_value) != 0))
            return wlan_value_request(priv.dot11d_wanted, request);
        return wlan_domain_enable(priv, request.get(dlan_first_value) != 0, &request);
    case WLAN_REQ_DOMAIN_FORGET:
        station_state.learned_channels.clear();
        return DLAN_DONE;
    case WLAN_REQ_DOMAIN:
        return wlan_domain_ioctl_set(priv, request);
    default:
        return request.fail(DLAN_UNSUPPORTED);
    }
}

constexpr struct {
    wlan_request_group group;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
} groups[] = {
    {WLAN_GROUP_SCAN, wlan_scan_request},
    {WLAN_GROUP_BSS, wlan_bss_request},
    {WLAN_GROUP_RADIO, radio_request},
    {WLAN_GROUP_MIB, wlan_misc_request},
    {WLAN_GROUP_INFORMATION, wlan_information_request},
    {WLAN_GROUP_SECURITY, wlan_security_request},
    {WLAN_GROUP_RATE, wlan_rate_request},
    {WLAN_GROUP_TX_POWER, wlan_tx_power_request},
    {WLAN_GROUP_POWER, wlan_power_request},
    {WLAN_GROUP_WMM, wlan_wmm_request},
    {WLAN_GROUP_WPS, wlan_wps_request},
    {WLAN_GROUP_11N, wlan_11n_request},
    {WLAN_GROUP_11D, domain_request},
    {WLAN_GROUP_SPECTRUM, wlan_spectrum_request},
    {WLAN_GROUP_MISC, wlan_misc_request},
};

}  // namespace

int wlan_ops_sta_handle_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (std::optional<int> status = wlan_issue_mapped_request(priv, request))
        return *status;
    for (const auto &row : groups)
        if (row.group == request.group())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}

std::span<const dlan_command_row> wlan_station_commands()
{
    static const std::vector<dlan_command_row> all = [] {
        std::vector<dlan_command_row> rows;
        for (auto table :
             {wlan_scan_commands(), wlan_association_commands(), wlan_adhoc_commands(),
              wlan_sleep_commands(), wlan_rate_commands(), wlan_custom_element_commands(),
              wlan_domain_commands(), wlan_spectrum_commands()})
            rows.insert(rows.end(), table.begin(), table.end());
        return rows;
    }();
    return all;
}

void wlan_station_reset()
{
    station_state = {};
    for (const dlan_priv_rec &priv : dlan_adapter.ifaces)
        wlan_custom_elements_reset(priv);
}

// Each band has the channels of its own region.
int wlan_region_apply()
{
    std::uint8_t bands = dlan_adapter.sta_band_set | dlan_adapter.adhoc_band_set;
    const struct {
        std::uint8_t region, bands;
    } parts[] = {{dlan_adapter.region_id_bg, WLAN_BANDS_2GHZ},
                 {dlan_adapter.region_id_a, WLAN_BANDS_5GHZ}};
    wlan_channel_tables tables;
    std::size_t used = 0;
    for (const auto &part : parts) {
        std::uint8_t used_bands = bands & part.bands;
        wlan_channel_tables found;
        if (used_bands == 0)
            continue;
        if (wlan_region_setup_tables(found, part.region, used_bands) != 0)
            return -1;
        tables[used++] = std::move(found[0]);
    }
    station_state.channels = std::move(tables);
    return wlan_domain_apply_region(dlan_station(), dlan_adapter.sta_band_set);
}
