// misc_requests.cpp: requests for transmit power, and those without a source of their own.
//
// What a request carries after its number stands above the function that handles it.
#include <algorithm>

#include "common/devices/ethernet/eth_frame.h"
#include "common/network/wifi/w5j2/commands/driver_parts.h"
#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

// --- transmit power

// Without groups, the module chooses the power.
int send_power(dlan_priv_rec &priv, std::span<const wlan_power_group> groups,
               dlan_request_rec &request)
{
    constexpr std::size_t most_groups = 4;
    std::array<std::uint8_t, wlan_power_header_size + wlan_tlv_header_size +
                                 most_groups * sizeof(wlan_power_group)>
        body;
    byte_writer out{body};
    out.le16(dlan_action_set);
    out.le16(0);
    out.le32(!groups.empty());
    if (!groups.empty()) {
        out.le16(WLAN_TLV_POWER_GROUPS);
        out.le16(static_cast<std::uint16_t>(groups.size_bytes()));
    }
    for (const wlan_power_group &group : groups)
        out.bytes(dlan_bytes_of(group));
    return wlan_issue_command(
        priv, {.code = WLAN_CMD_POWER_TABLE, .action = dlan_action_set, .data = out.written()},
        &request);
}

int set_power_for_all(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.get(power_automatic_at))
        return send_power(priv, {}, request);
    std::uint32_t dbm = request.get(power_dbm_at);
    if (dbm < priv.tx_power_min_dbm || dbm > priv.tx_power_max_dbm)
        return request.fail(DLAN_BAD_ARGUMENT);
    auto power = static_cast<std::int8_t>(dbm);
    const wlan_power_group groups[] = {
        {.kind = WLAN_DSSS_RATES, .last = 3, .lowest = power, .highest = power},
        {.kind = WLAN_OFDM_RATES, .last = 7, .lowest = power, .highest = power},
        {.kind = WLAN_HT_RATES, .last = 32, .lowest = power, .highest = power},
        {.kind = WLAN_HT_RATES, .last = 32, .lowest = power, .highest = power, .is_40_mhz = 1}};
    return send_power(priv, groups, request);
}

// how many values follow (4) | rate (4), bit 7: 40 MHz | dBm (4) | greatest dBm (4) | step (4)
int set_power_for_one(dlan_priv_rec &priv, dlan_request_rec &request)
{
    enum : std::uint32_t { automatic = 1, fixed = 2, range = 4 };  // by the number of values
    constexpr std::uint32_t all_rates = 255;
    constexpr std::size_t count_at = 4, rate_at = 8, dbm_at = 12, greatest_dbm_at = 16,
                          step_at = 20;
    std::uint32_t count = request.get(count_at), rate = request.get(rate_at) & 0x7F;
    if (count == automatic && request.get(rate_at) == all_rates)
        return send_power(priv, {}, request);
    if (count != fixed && count != range)
        return request.fail(DLAN_BAD_ARGUMENT);
    bool is_40_mhz = request.get(rate_at) & 0x80;
    wlan_rate_class rates = rate < wlan_first_ofdm_rate  ? WLAN_DSSS_RATES
                            : rate < wlan_first_mcs_rate ? WLAN_OFDM_RATES
                                                         : WLAN_HT_RATES;
    if (is_40_mhz && rates != WLAN_HT_RATES)
        return request.fail(DLAN_COMMAND_FAILED);
    auto first = static_cast<std::uint8_t>(rate - wlan_first_rate_of(rates));
    auto power = static_cast<std::int8_t>(request.get(dbm_at));
    wlan_power_group group{.kind = rates,
                           .first = first,
                           .last = first,
                           .lowest = power,
                           .highest = power,
                           .is_40_mhz = is_40_mhz};
    if (count == range) {
        group.highest = static_cast<std::int8_t>(request.get(greatest_dbm_at));
        group.step = static_cast<std::uint8_t>(request.get(step_at));
    }
    return send_power(priv, {&group, 1}, request);
}

// --- elements

// See dlan_generic_ie.
int element_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    using namespace dlan_generic_ie;
    std::uint32_t kind = request.get(kind_at), length = request.get(length_at);
    std::span<std::uint8_t> element = request.bytes(bytes_at, length);
    if (kind == for_host_sleep) {
        dlan_adapter.hs_extra_tlv.clear();
        if (length > wlan_longest_wake_tlvs)
            return request.fail(DLAN_BAD_ARGUMENT);
        if (length >= wlan_shortest_tlv)
            dlan_adapter.hs_extra_tlv.assign(element.begin(), element.end());
        return DLAN_DONE;
    }
    if (kind != for_association)
        return request.fail(DLAN_BAD_ARGUMENT);
    if (request.op == DLAN_SET)
        return wlan_set_assoc_elem(priv, element);
    request.set(length_at, static_cast<std::uint32_t>(priv.sec_wpa_elem.size()));
    std::ranges::copy(priv.sec_wpa_elem, request.bytes(bytes_at, priv.sec_wpa_elem.size()).begin());
    return DLAN_DONE;
}

// --- regions

int apply_region(dlan_request_rec &request, dlan_result failure)
{
    return wlan_region_apply() == 0 ? DLAN_DONE : request.fail(failure);
}

// A region, as regions.h numbers them (4).
int region_request(dlan_priv_rec &, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return wlan_value_request(dlan_adapter.region_id, request);
    if (!wlan_region_is_known(request.get(dlan_first_value)))
        return request.fail(DLAN_BAD_ARGUMENT);
    dlan_adapter.region_id = static_cast<std::uint16_t>(request.get(dlan_first_value));
    dlan_adapter.region_id_bg = dlan_adapter.region_id_a =
        static_cast<std::uint8_t>(dlan_adapter.region_id);
    return apply_region(request, DLAN_REGION_REFUSES);
}

// Regions for 2.4 GHz (4) and for 5 GHz (4); 0 keeps what is set. That for 5 GHz may be a
// wlan_5ghz_part.
int band_regions_request(dlan_priv_rec &, dlan_request_rec &request)
{
    constexpr std::size_t bg_at = 4, a_at = 8;
    std::uint8_t &bg = dlan_adapter.region_id_bg, &a = dlan_adapter.region_id_a;
    if (request.op == DLAN_GET) {
        request.set(bg_at, bg);
        request.set(a_at, a);
        return DLAN_DONE;
    }
    std::uint32_t new_bg = request.get(bg_at) ? request.get(bg_at) : bg;
    std::uint32_t new_a = request.get(a_at) ? request.get(a_at) : a;
    if (!wlan_region_is_known(new_bg) ||
        (!wlan_region_is_known(new_a) && new_a > WLAN_5GHZ_WITHOUT_RADAR))
        return request.fail(DLAN_BAD_ARGUMENT);
    bg = static_cast<std::uint8_t>(new_bg);
    a = static_cast<std::uint8_t>(new_a);
    dlan_adapter.region_id = bg == a ? bg : 0;
    return apply_region(request, DLAN_BAD_ARGUMENT);
}

// --- what wakes the sleeping printer: conditions (4) | number of filters (2) | filters, which are
// written in a language of the module

constexpr std::uint8_t arp_filter[] = {
    0x01, 0x10, 0x30, 0x00, 0x06, 0x00, 0x00, 0x00, 0x01, 0xff, 0x01, 0x02, 0x00,
    0x00, 0x00, 0x00, 0x01, 0x41, 0x01, 0x00, 0x00, 0x00, 0x01, 0x08, 0x06, 0x02,
    0x02, 0x14, 0x00, 0x00, 0x00, 0x01, 0x41, 0x44, 0x01, 0x00, 0x00, 0x00, 0x01,
    0xc0, 0xa8, 0x00, 0x68, 0x04, 0x02, 0x2e, 0x00, 0x00, 0x00, 0x01, 0x41, 0x44};
constexpr std::size_t address_in_arp_filter = 39;
constexpr std::uint8_t multicast_filter[] = {
    0x02, 0x00, 0x2f, 0x00, 0x01, 0x00, 0x00, 0x00, 0x01, 0x01, 0x00, 0x5e, 0x03,
    0x02, 0x00, 0x00, 0x00, 0x00, 0x01, 0x41, 0x06, 0x00, 0x00, 0x00, 0x01, 0xff,
    0x01, 0x02, 0x00, 0x00, 0x00, 0x00, 0x01, 0x41, 0x45, 0x01, 0x00, 0x00, 0x00,
    0x01, 0x33, 0x33, 0x02, 0x02, 0x00, 0x00, 0x00, 0x00, 0x01, 0x41, 0x45};

// As a whole command, with a header.
int send_wake_filter(dlan_priv_rec &priv, byte_span body, dlan_request_rec &request)
{
    std::vector<std::uint8_t> command(wlan_command_header + body.size());
    byte_writer out{command};
    out.le16(WLAN_CMD_WAKE_FILTER);
    out.le16(static_cast<std::uint16_t>(command.size()));
    out.le32(0);
    out.bytes(body);
    return wlan_issue_command(priv, {.code = dlan_whole_command, .data = command}, &request);
}

// With an empty filter, only the conditions.
int send_one_filter(dlan_priv_rec &priv, std::uint32_t conditions, byte_span filter,
                    dlan_request_rec &request)
{
    std::vector<std::uint8_t> body(6 + filter.size());
    byte_writer out{body};
    out.le32(conditions);
    out.le16(!filter.empty());
    out.bytes(filter);
    return send_wake_filter(priv, body, request);
}

// which filter (4) | for an own one: length (4) | the command's body
int wake_filter_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    enum : std::uint32_t { off = 0, multicast = 1, empty = 2, own = 0xFFFF };
    constexpr std::size_t which_at = 4, length_at = 8, body_at = 12;
    if (request.op == DLAN_GET)
        return DLAN_DONE;
    switch (request.get(which_at)) {
    case off:
        return send_one_filter(priv, 0, {}, request);
    case multicast:
        return send_one_filter(priv, DLAN_WAKE_BROADCAST | DLAN_WAKE_MULTICAST, multicast_filter,
                               request);
    case empty:
        return send_wake_filter(priv, {}, request);
    case own:
        return send_wake_filter(priv, request.bytes(body_at, request.get(length_at)), request);
    default:
        return request.fail(DLAN_BAD_ARGUMENT);
    }
}

// --- the sleeping printer's address: the module answers ARP for it, or wakes the printer

enum offload_bit : std::uint32_t { ANSWER_ARP = 1, WAKE_ON_ARP = 2 };

// Has the module answer ARP:
//
//     type (2) | length (2) | 1 (2) | Ethernet type of ARP (2), IPv4 address
//         | 2 (2) | broadcast address | 3 (2) | the same
std::vector<std::uint8_t> wlan_auto_arp_tlv(byte_span ipv4)
{
    constexpr std::uint16_t tlv_auto_arp = 0x0115;
    std::vector<std::uint8_t> tlv(28);
    byte_writer out{tlv};
    out.le16(tlv_auto_arp);
    out.le16(24);
    out.le16(1);
    out.be16(ETH_TYPE_ARP);
    out.bytes(ipv4);
    for (std::uint8_t kind : {2, 3}) {
        out.le16(kind);
        out.fill(6, 0xFF);
    }
    return tlv;
}

// bits (4) | type and number of addresses (4 each), not read | addresses (16): IPv4 in the first 4
int address_offload_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    constexpr std::size_t bits_at = 4, addresses_at = 16;
    std::uint32_t bits = request.get(bits_at), old_bits = station_state.offload_ip_ops;
    std::span<std::uint8_t> addresses =
        request.bytes(addresses_at, station_state.offload_ip_cfg.size());
    if (request.op == DLAN_GET) {
        request.set(bits_at, old_bits);
        std::ranges::copy(station_state.offload_ip_cfg, addresses.begin());
        return DLAN_DONE;
    }
    byte_span ipv4 = addresses.first(4);
    if (bits != 0 && request.get(addresses_at) == 0)
        return request.fail(DLAN_BAD_ARGUMENT);
    if (bits & ANSWER_ARP)
        dlan_adapter.hs_extra_tlv = wlan_auto_arp_tlv(ipv4);
    else if (old_bits & ANSWER_ARP)
        dlan_adapter.hs_extra_tlv.clear();
    int status = DLAN_DONE;
    if (bits & WAKE_ON_ARP) {
        std::array<std::uint8_t, sizeof arp_filter> filter;
        std::ranges::copy(arp_filter, filter.begin());
        std::ranges::copy(ipv4, filter.begin() + address_in_arp_filter);
        status = send_one_filter(priv, dlan_adapter.host_sleep_conditions & ~DLAN_WAKE_EVENT,
                                 filter, request);
    } else if (old_bits & WAKE_ON_ARP) {
        status = send_one_filter(priv, 0, {}, request);
    }
    if (status == DLAN_FAILED)
        return status;
    station_state.offload_ip_ops = bits;
    std::ranges::copy(addresses, station_state.offload_ip_cfg.begin());
    return status;
}

// --- the rest

// length (4) | a whole command
int host_command_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return wlan_issue_command(
        priv,
        {.code = dlan_whole_command,
         .data = request.bytes(dlan_whole_bytes_at, request.get(dlan_whole_length_at))},
        &request);
}

// The rx_filter_bits of dlan_priv_rec (4).
int filter_bits_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    wlan_value_request(priv.rx_filter_bits, request);
    if (request.op == DLAN_GET)
        return DLAN_DONE;
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_PACKET_FILTER,
                               .action = dlan_action_set,
                               .data = dlan_bytes_of(priv.rx_filter_bits)},
                              &request);
}

// The value of a wlan_mib_object (4).
template <wlan_mib_object number>
int mib_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        return wlan_set_mib(priv, number, request.get(dlan_first_value), &request);
    return wlan_issue_command(priv, {.code = WLAN_CMD_MIB_VALUE, .sub_id = number}, &request);
}

int temperature_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    return request.op == DLAN_SET ? DLAN_FAILED : mib_request<WLAN_MIB_TEMPERATURE>(priv, request);
}

constexpr struct {
    wlan_request sub_id;
    int (*handle)(dlan_priv_rec &priv, dlan_request_rec &request);
} requests[] = {
    {WLAN_REQ_RTS_THRESHOLD, mib_request<WLAN_MIB_RTS_THRESHOLD>},
    {WLAN_REQ_FRAG_THRESHOLD, mib_request<WLAN_MIB_FRAG_THRESHOLD>},
    {WLAN_REQ_RETRY_LIMIT, mib_request<WLAN_MIB_RETRY_LIMIT>},
    {WLAN_REQ_GENERIC_IE, element_request},
    {WLAN_REQ_REGION, region_request},
    {WLAN_REQ_WARM_RESET,
     [](dlan_priv_rec &, dlan_request_rec &request) {
         return wlan_misc_ioctl_warm_reset(request);
     }},
    {WLAN_REQ_HOST_COMMAND, host_command_request},
    {WLAN_REQ_WORLDWIDE_SAFE, mib_request<WLAN_MIB_WORLDWIDE_SAFE>},
    {WLAN_REQ_FUNC_INIT, wlan_misc_func_init_shutdown},
    {WLAN_REQ_CUSTOM_IE, wlan_misc_ioctl_custom_ie_list},
    {WLAN_REQ_ADDRESS_OFFLOAD, address_offload_request},
    {WLAN_REQ_RX_FILTER, filter_bits_request},
    {WLAN_REQ_WAKE_FILTER, wake_filter_request},
    {WLAN_REQ_BAND_REGIONS, band_regions_request},
    {WLAN_REQ_TEMPERATURE, temperature_request},
};

}  // namespace

int wlan_set_mib(dlan_priv_rec &priv, std::uint32_t number, std::uint32_t value,
                 dlan_request_rec *request)
{
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_MIB_VALUE,
                               .action = dlan_action_set,
                               .sub_id = number,
                               .data = dlan_bytes_of(value)},
                              request);
}

int wlan_tx_power_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_GET)
        return wlan_issue_command(priv, {.code = WLAN_CMD_POWER_TABLE}, &request);
    return request.sub_id() == WLAN_REQ_TX_POWER ? set_power_for_all(priv, request)
                                                 : set_power_for_one(priv, request);
}

int wlan_misc_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    for (const auto &row : requests)
        if (row.sub_id == request.sub_id())
            return row.handle(priv, request);
    return request.fail(DLAN_UNSUPPORTED);
}
