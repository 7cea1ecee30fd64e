// network_requests.cpp: requests to join and to leave networks, and questions on the present one.
//
// What a request carries after its number stands above the function that handles it. Statistics,
// signals and version texts come from the module: see ../commands/common_commands.cpp.
#include <algorithm>

#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

std::string name_of(const dlan_ssid &ssid)
{
    return std::string{as_text(ssid.name())};
}

dlan_ssid ssid_record(const std::string &name)
{
    dlan_ssid ssid;
    ssid.length = static_cast<std::uint32_t>(std::min(name.size(), sizeof ssid.bytes));
    std::copy_n(name.begin(), ssid.length, ssid.bytes);
    return ssid;
}

std::uint32_t index_plus_one(const bss_entry *network)
{
    const std::vector<bss_entry> &networks = station_state.networks.entries();
    return network ? static_cast<std::uint32_t>(network - networks.data() + 1) : 0;
}

// --- joining and leaving

// By its place in the table, or else by its name, address or both.
const bss_entry *choose(const dlan_priv_rec &priv, const dlan_network &wanted, wlan_bss_mode mode)
{
    const std::vector<bss_entry> &networks = station_state.networks.entries();
    if (wanted.table_index_plus_one != 0 && wanted.table_index_plus_one <= networks.size()) {
        const bss_entry &network = networks[wanted.table_index_plus_one - 1];
        return wlan_is_network_usable(priv, network, mode) ? &network : nullptr;
    }
    bool has_bssid = wanted.bssid != wifi_address{};
    if (wanted.ssid.length != 0)
        return wlan_find_by_ssid(priv, name_of(wanted.ssid), has_bssid ? &wanted.bssid : nullptr,
                                 mode);
    return wlan_find_by_bssid(priv, wanted.bssid, mode);
}

int join_ad_hoc(dlan_priv_rec &priv, const dlan_network &wanted, dlan_request_rec &request)
{
    if (priv.link_up && wanted.ssid.length != 0 && priv.joined_bss.ssid == name_of(wanted.ssid))
        return DLAN_DONE;
    wlan_request_disconnect(priv, nullptr);
    priv.ibss_peer_seen = false;
    const bss_entry *network = choose(priv, wanted, WLAN_IBSS);
    int status = network ? wlan_request_adhoc_join(priv, request, *network)
                         : wlan_request_adhoc_start(priv, request, wanted.ssid);
    if (status == DLAN_PENDING)
        wlan_reinstall_ibss_key(priv);
    return status;
}

// A dlan_network.
int join_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    auto wanted = request.read<dlan_network>();
    priv.eapol_port_open = priv.scan_held = false;
    if (priv.net_mode != WLAN_INFRASTRUCTURE)
        return join_ad_hoc(priv, wanted, request);
    if (wlan_request_disconnect(priv, nullptr) == DLAN_FAILED)
        return request.fail(DLAN_COMMAND_NOT_SENT);
    const bss_entry *network = choose(priv, wanted, WLAN_INFRASTRUCTURE);
    return network ? wlan_request_associate(priv, request, *network)
                   : request.fail(DLAN_BAD_ARGUMENT);
}

// The address that the module says goodbye to (6); zeros: that of its network.
int leave_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return wlan_request_disconnect(priv, &request, request.read<wifi_address>());
}

// A wlan_bss_mode (4).
int mode_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    auto mode = static_cast<wlan_bss_mode>(request.get(dlan_first_value));
    if (request.op == DLAN_GET || mode == priv.net_mode || mode == WLAN_ANY_MODE)
        return wlan_value_request(priv.net_mode, request);
    int status = wlan_request_disconnect(priv, nullptr);
    if (priv.sec_auth_mode != DLAN_AUTH_AUTOMATIC)
        priv.sec_auth_mode = DLAN_AUTH_OPEN;
    priv.net_mode = mode;
    priv.eapol_port_ctrl = false;
    return status == DLAN_FAILED
               ? request.fail(DLAN_COMMAND_NOT_SENT)
               : wlan_issue_command(priv, {.code = WLAN_CMD_BSS_MODE, .action = dlan_action_set},
                                    &request);
}

// A dlan_network with a name, an address or both. The network found comes back; without either it
// is the strongest usable one.
int find_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    auto wanted = request.read<dlan_network>();
    wanted.table_index_plus_one = 0;
    bool is_any = wanted.ssid.length == 0 && wanted.bssid == wifi_address{};
    const bss_entry *found =
        is_any ? wlan_find_best_network(priv) : choose(priv, wanted, priv.net_mode);
    if (!found)
        return request.fail(DLAN_BAD_ARGUMENT);
    request.write(dlan_network{.ssid = ssid_record(found->ssid),
                               .bssid = found->bssid,
                               .table_index_plus_one = index_plus_one(found)});
    return DLAN_DONE;
}

// --- channels

// Places in WLAN_REQ_CHANNEL. To set a channel, the frequency (in MHz) is read if the number is 0.
// Both come back.
constexpr std::size_t number_at = 4, frequency_at = 8;

int set_ad_hoc_channel(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::uint8_t b_and_g = WLAN_BAND_B | WLAN_BAND_G;
    std::uint32_t number = request.get(number_at), frequency = request.get(frequency_at);
    std::uint8_t &bands = dlan_adapter.adhoc_band_set;
    if (number == 0 && frequency == 0)
        return request.fail(DLAN_BAD_ARGUMENT);
    auto find = [=](std::uint8_t band) {
        wlan_channel_tables tables = wlan_channels_in_force(band);
        return number ? wlan_region_find_channel(tables, band, number)
                      : wlan_region_find_frequency(tables, band, frequency);
    };
    if (bands & WLAN_BAND_AN)
        bands = b_and_g | WLAN_BAND_GN;
    else if (bands & WLAN_BAND_A)
        bands = b_and_g;
    std::optional<wlan_channel> channel = find(WLAN_BAND_G);
    if (!channel) {
        channel = find(WLAN_BAND_A);
        bands = dlan_adapter.ibss_11n_on ? WLAN_BAND_A | WLAN_BAND_AN : WLAN_BAND_A;
    }
    if (!channel)
        return request.fail(DLAN_BAD_ARGUMENT);
    priv.ibss_channel = channel->channel;
    priv.ibss_chan_stale = false;
    request.set(number_at, channel->channel);
    request.set(frequency_at, channel->frequency);
    return DLAN_DONE;
}

// A get is for the network that the station is in.
int channel_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        return set_ad_hoc_channel(priv, request);
    std::optional<wlan_channel> channel =
        wlan_region_lookup_channel(priv.conn_band, priv.joined_bss.channel);
    if (!channel)
        return request.fail(DLAN_BAD_ARGUMENT);
    request.set(number_at, channel->channel);
    request.set(frequency_at, channel->frequency);
    return DLAN_DONE;
}

// how many (4) | number, frequency in MHz (4 each) | ...
int channels_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::uint32_t most_channels = 128;
    constexpr std::size_t count_at = 4, list_at = 8;
    if (request.op == DLAN_SET)
        return request.fail(DLAN_UNSUPPORTED);
    std::uint32_t count = 0;
    auto add = [&](unsigned channel, unsigned frequency) {
        if (count == most_channels)
            return;
        request.set(list_at + 8 * count, channel);
        request.set(list_at + 8 * count + 4, frequency);
        ++count;
    };
    std::optional<wlan_learned_channels> announced;
    if (priv.dot11d_state && priv.link_up)
        announced = wlan_domain_parse_country(priv.joined_bss.element(WIFI_ELEMENT_COUNTRY),
                                              priv.joined_bss.band);
    if (announced) {
        for (const wlan_learned_channel &known : *announced)
            if (auto channel = wlan_region_lookup_channel(priv.joined_bss.band, known.channel))
                add(channel->channel, channel->frequency);
    } else {
        for (const wlan_band_channels &table : station_state.channels)
            for (const wlan_channel &channel : table.channels)
                add(channel.channel, channel.frequency);
    }
    request.set(count_at, count);
    return DLAN_DONE;
}

// The number of the channel for ad hoc networks (4).
int ibss_channel_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET && !priv.link_up)
        return wlan_value_request(priv.ibss_channel, request);
    if (request.op == DLAN_GET)
        return wlan_issue_command(priv, {.code = WLAN_CMD_RF_CHANNEL}, &request);
    priv.ibss_channel = static_cast<std::uint8_t>(request.get(dlan_first_value));
    priv.ibss_chan_stale = false;
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_RF_CHANNEL,
                               .action = dlan_action_set,
                               .data = request.bytes(dlan_first_value, 2)},
                              &request);
}

// --- addresses and filters

// The interface's address (6).
int mac_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET) {
        request.write(priv.mac_addr);
        return DLAN_DONE;
    }
    priv.mac_addr = request.read<wifi_address>();
    return wlan_issue_command(priv, {.code = WLAN_CMD_MAC_ADDRESS, .action = dlan_action_set},
                              &request);
}

// See dlan_multicast_list.
int multicast_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_multicast_list;
    constexpr std::uint16_t promiscuous = 0x0080, all_multicast = 0x0100;  // in rx_filter_bits
    if (request.op == DLAN_GET)
        return request.fail(DLAN_UNSUPPORTED);
    std::uint32_t mode = request.get(mode_at), count = request.get(count_at);
    std::uint16_t old_bits = priv.rx_filter_bits;
    priv.rx_filter_bits &= static_cast<std::uint16_t>(~(promiscuous | all_multicast));
    if (mode == DLAN_ALL_FRAMES)
        priv.rx_filter_bits |= promiscuous;
    else if (mode == DLAN_ALL_GROUPS)
        priv.rx_filter_bits |= all_multicast;
    bool has_list = mode != DLAN_ALL_FRAMES && mode != DLAN_ALL_GROUPS && count != 0;
    bool has_new_bits = priv.rx_filter_bits != old_bits;

    int status = DLAN_DONE;
    if (has_list)
        status = wlan_issue_command(priv,
                                    {.code = WLAN_CMD_MULTICAST_LIST,
                                     .action = dlan_action_set,
                                     .data = request.bytes(mode_at, request.payload.size())},
                                    has_new_bits ? nullptr : &request);
    if (has_new_bits)
        status = wlan_issue_command(priv,
                                    {.code = WLAN_CMD_PACKET_FILTER,
                                     .action = dlan_action_set,
                                     .data = dlan_bytes_of(priv.rx_filter_bits)},
                                    &request);
    return status;
}

// A get while the station is in a network reads the value of that; otherwise it is the one that the
// next ad hoc network of the station will have (4).
template <std::uint16_t dlan_priv_rec::*own, std::uint16_t bss_entry::*present>
int ad_hoc_value(dlan_priv_rec &priv, dlan_request_rec &request)
{
    bool asks_for_present = request.op == DLAN_GET && priv.link_up;
    return wlan_value_request(asks_for_present ? priv.joined_bss.*present : priv.*own, request);
}

// --- questions

// A dlan_connection_info.
int connection_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    const bss_entry &network = priv.joined_bss;
    dlan_connection_info info{};
    info.net_mode = priv.net_mode;
    info.ssid = ssid_record(network.ssid);
    if (priv.link_up)
        info.table_index_plus_one =
            index_plus_one(station_state.networks.find(network.bssid, network.ssid));
    info.channel = network.channel;
    info.band = priv.conn_band;
    info.region = dlan_adapter.region_id;
    info.media_connected = priv.link_up;
    info.radio_on = dlan_adapter.radio_on;
    info.max_power_dbm = priv.tx_power_max_dbm;
    info.min_power_dbm = priv.tx_power_min_dbm;
    info.ibss_state = priv.ibss_state;
    info.noise_floor = priv.signal.data_noise;
    info.wep_on = priv.sec_wep_state == WEP_ON;
    info.host_sleep_configured = dlan_adapter.host_sleep_configured;
    info.bssid = network.bssid;
    info.listen_interval = priv.listen_interval;
    byte_reader response{priv.assoc_response};
    response.skip(4);  // capabilities and status
    info.association_id = response.le16();
    std::copy_n(network.rates.begin(), std::min(network.rates.size(), wlan_max_rates), info.rates);
    request.write(info);
    return DLAN_DONE;
}

// See dlan_fw_info.
int firmware_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_fw_info;
    request.set(release_at, dlan_adapter.fw_release);
    request.write(priv.mac_addr, address_at);
    request.set(mcs_at, dlan_adapter.ht_mcs_chip, 1);
    return DLAN_DONE;
}

int signal_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return priv.link_up ? wlan_issue_command(priv, {.code = WLAN_CMD_SIGNAL_INFO}, &request)
                        : request.fail(DLAN_UNSUPPORTED);
}

struct request_row {
    wlan_request sub_id;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
};

constexpr request_row network_requests[] = {
    {WLAN_REQ_BSS_START, join_request},
    {WLAN_REQ_BSS_STOP, leave_request},
    {WLAN_REQ_BSS_MODE, mode_request},
    {WLAN_REQ_CHANNEL, channel_request},
    {WLAN_REQ_CHANNEL_LIST, channels_request},
    {WLAN_REQ_MAC_ADDRESS, mac_request},
    {WLAN_REQ_MULTICAST_LIST, multicast_request},
    {WLAN_REQ_BSS_FIND, find_request},
    {WLAN_REQ_BEACON_PERIOD,
     ad_hoc_value<&dlan_priv_rec::ibss_beacon_period, &bss_entry::beacon_period>},
    {WLAN_REQ_ATIM_WINDOW, ad_hoc_value<&dlan_priv_rec::ibss_atim_window, &bss_entry::atim_window>},
    {WLAN_REQ_ADHOC_CHANNEL, ibss_channel_request},
};

constexpr request_row information_requests[] = {
    {WLAN_REQ_STATISTICS,
     [](dlan_priv_rec &priv, dlan_request_rec &request) {
         return wlan_issue_command(priv, {.code = WLAN_CMD_STATISTICS}, &request);
     }},
    {WLAN_REQ_SIGNAL, signal_request},
    {WLAN_REQ_FW_INFO, firmware_request},
    {WLAN_REQ_VERSION_TEXT,
     [](dlan_priv_rec &priv, dlan_request_rec &request) {
         return wlan_issue_command(
             priv, {.code = WLAN_CMD_VERSION_EXT, .data = request.bytes(dlan_first_value, 4)},
             &request);
     }},
    {WLAN_REQ_BSS_INFO, connection_request},
};

int handle(std::span<const request_row> rows, dlan_priv_rec &priv, dlan_request_rec &request)
{
    for (const request_row &row : rows)
        if (row.sub_id == request.sub_id())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}

}  // namespace

int wlan_bss_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return handle(network_requests, priv, request);
}

int wlan_information_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return handle(information_requests, priv, request);
}
