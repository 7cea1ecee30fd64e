// tx_rate.cpp: the rates that the module may choose from, and whether its radio is on.
#include <algorithm>
#include <bit>

#include "common/network/wifi/w5j2/station/station_parts.h"

namespace {

constexpr std::uint32_t last_number = wlan_first_mcs_rate + 32;  // of MCS 32

// A bit for each rate, in the order of wlan_station_state::rate_bitmaps.
using rate_bitmaps = decltype(wlan_station_state::rate_bitmaps);
constexpr rate_bitmaps all_rates{0x000F, 0x00FF, 0xFFFF, 0xFFFF, 0xFFFF,
                                 0xFFFF, 0xFFFF, 0xFFFF, 0xFFFF, 0x3FFF};

// A rate's number in requests, from the module's, which counts one rate that doesn't exist.
std::uint32_t rate_number(std::uint8_t index, std::uint8_t flags)
{
    constexpr std::uint8_t missing = 4;
    if (flags & WLAN_RATE_HT)
        return index + wlan_first_mcs_rate;
    return index > missing ? index - 1u : index;
}

// The number of the rate in bit 0 of this word.
std::uint32_t first_number(std::size_t word)
{
    if (word == 0)
        return 0;
    if (word == 1)
        return wlan_first_ofdm_rate;
    return wlan_first_mcs_rate + 16 * static_cast<std::uint32_t>(word - 2);
}

// The number of the lowest rate in the bitmaps.
std::uint32_t lowest_number(const rate_bitmaps &bitmaps)
{
    for (std::size_t word = 0; word < bitmaps.size(); ++word)
        if (bitmaps[word] != 0)
            return first_number(word) + static_cast<std::uint32_t>(std::countr_zero(bitmaps[word]));
    return 0;
}

rate_bitmaps only_number(std::uint32_t number)
{
    rate_bitmaps bitmaps{};
    std::size_t word = bitmaps.size() - 1;
    while (first_number(word) > number)
        --word;
    bitmaps[word] = static_cast<std::uint16_t>(1u << (number - first_number(word)));
    return bitmaps;
}

// --- the bitmaps: action (2) | 0 (2) | TLVs

bool wlan_cmd_tx_rate_config(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(0);
    wlan_append_tlv(body, WLAN_TLV_RATE_BITMAPS,
                    order.data.empty() ? dlan_bytes_of(station_state.rate_bitmaps) : order.data);
    body.le16(WLAN_TLV_DROP_RATES);
    body.le16(4);
    body.le32(0);
    return true;
}

bool wlan_ret_tx_rate_config(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint16_t action = body.le16();
    body.skip(6);  // 0, and the TLV's type and length
    rate_bitmaps bitmaps;
    for (std::uint16_t &word : bitmaps)
        word = body.le16();
    if (body.failed())
        return false;
    station_state.rate_bitmaps = bitmaps;
    // A fixed rate leaves rates in one word only.
    priv.rate_auto = std::ranges::count_if(bitmaps, [](auto word) { return word != 0; }) > 1;
    if (priv.rate_auto)
        station_state.data_rate = 0;
    else
        wlan_issue_command(priv, {.code = WLAN_CMD_TX_RATE_QUERY});
    if (request && action == dlan_action_get) {
        request->set(rate_automatic_at, priv.rate_auto);
        if (!priv.rate_auto)
            request->set(rate_value_at, lowest_number(bitmaps));
    }
    return true;
}

// --- the present rate

bool build_rate_query(dlan_priv_rec &, const dlan_command_order &, byte_writer &body)
{
    body.le16(0);
    return true;
}

bool wlan_ret_tx_rate_query(dlan_priv_rec &priv, byte_reader body, dlan_request_rec *request)
{
    std::uint8_t index = body.u8(), flags = body.u8();
    if (body.failed())
        return false;
    priv.tx_rate = index;
    std::uint16_t rate = wlan_rate_from_index(index, flags);
    if (!priv.rate_auto)
        station_state.data_rate = rate;
    if (!request)
        return true;
    if (request->sub_id() == WLAN_REQ_RATE_CONFIG) {  // wants one rate, in units of 500 kbit/s
        request->set(rate_value_at, rate);
        return true;
    }
    struct {
        std::uint32_t tx_number, rx_number, tx_40_mhz, tx_short_guard, rx_40_mhz, rx_short_guard;
    } rates{
        .tx_number = rate_number(index, flags),
        .rx_number = rate_number(priv.rx_rate, priv.rx_rate_flags),
        .tx_40_mhz = (flags & WLAN_RATE_40_MHZ) != 0,
        .tx_short_guard = (flags & WLAN_RATE_SHORT_GUARD) != 0,
        .rx_40_mhz = (priv.rx_rate_flags & WLAN_RATE_40_MHZ) != 0,
        .rx_short_guard = (priv.rx_rate_flags & WLAN_RATE_SHORT_GUARD) != 0,
    };
    request->write(rates);
    return true;
}

// --- the radio

bool wlan_cmd_radio_control(dlan_priv_rec &, const dlan_command_order &order, byte_writer &body)
{
    body.le16(order.action);
    body.le16(byte_reader{order.data}.le16());
    return true;
}

bool wlan_ret_radio_control(dlan_priv_rec &, byte_reader body, dlan_request_rec *request)
{
    body.skip(2);
    dlan_adapter.radio_on = body.le16() != 0;
    if (request)
        request->set(dlan_first_value, dlan_adapter.radio_on);
    return !body.failed();
}

constexpr dlan_command_row rows[] = {
    {WLAN_CMD_RADIO_CONTROL, wlan_cmd_radio_control, wlan_ret_radio_control},
    {WLAN_CMD_TX_RATE_QUERY, build_rate_query, wlan_ret_tx_rate_query},
    {WLAN_CMD_TX_RATE_CONFIG, wlan_cmd_tx_rate_config, wlan_ret_tx_rate_config},
};

// --- requests

int set_rates(dlan_priv_rec &priv, const rate_bitmaps &bitmaps, dlan_request_rec &request)
{
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_TX_RATE_CONFIG,
                               .action = dlan_action_set,
                               .data = dlan_bytes_of(bitmaps)},
                              &request);
}

// The station's lowest rate, in units of 500 kbit/s. 0 when its bands have no rates of their own.
std::uint8_t lowest_rate()
{
    byte_span rates = wlan_rates_supported(true, dlan_adapter.sta_band_set);
    return rates.empty() ? 0 : rates[0] & wlan_rate_without_mark;
}

int wlan_rate_ioctl_get_rate_value(dlan_priv_rec &priv, dlan_request_rec &request)
{
    request.set(rate_automatic_at, priv.rate_auto);
    if (priv.link_up)
        return wlan_issue_command(priv, {.code = WLAN_CMD_TX_RATE_QUERY}, &request);
    if (std::uint8_t rate = lowest_rate())
        request.set(rate_value_at, rate);
    return DLAN_DONE;
}

int wlan_rate_ioctl_set_rate_value(dlan_priv_rec &priv, dlan_request_rec &request)
{
    std::uint32_t wanted = request.get(rate_value_at) & wlan_rate_without_mark;
    wlan_rates known = wlan_rates_active(priv);
    if (std::ranges::none_of(
            known, [=](std::uint8_t rate) { return (rate & wlan_rate_without_mark) == wanted; }))
        return request.fail(DLAN_BAD_ARGUMENT);
    std::uint8_t index = wlan_rate_to_index(static_cast<std::uint16_t>(wanted));
    return set_rates(priv, only_number(rate_number(index, 0)), request);
}

int wlan_rate_ioctl_rate_config(dlan_priv_rec &priv, dlan_request_rec &request)
{
    bool is_in_half_megabits = request.get(rate_kind_at) == rate_in_half_megabits;
    if (request.op == DLAN_GET)
        return is_in_half_megabits
                   ? wlan_rate_ioctl_get_rate_value(priv, request)
                   : wlan_issue_command(priv, {.code = WLAN_CMD_TX_RATE_CONFIG}, &request);
    if (request.get(rate_automatic_at))
        return set_rates(priv, all_rates, request);
    if (is_in_half_megabits)
        return wlan_rate_ioctl_set_rate_value(priv, request);
    std::uint32_t number = request.get(rate_value_at);
    if (number > last_number)
        return request.fail(DLAN_BAD_ARGUMENT);
    return set_rates(priv, only_number(number), request);
}

// A set of wlan_band (1), and a wlan_bss_mode (1); or 0 for those of the station. The rates come
// back in their place.
int supported_rates_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    if (request.op == DLAN_SET)
        return request.fail(DLAN_UNSUPPORTED);
    constexpr std::size_t bands_at = 4, mode_at = 5, most_rates = 32;
    auto bands = static_cast<std::uint8_t>(request.get(bands_at, 1));
    std::uint32_t mode = request.get(mode_at, 1);
    if (bands == 0 || mode == 0) {
        mode = priv.net_mode;
        bands =
            mode == WLAN_INFRASTRUCTURE ? dlan_adapter.sta_band_set : dlan_adapter.adhoc_band_set;
    }
    std::ranges::fill(request.bytes(dlan_first_value, most_rates), 0);
    byte_span rates = wlan_rates_supported(mode == WLAN_INFRASTRUCTURE, bands);
    std::ranges::copy(rates, request.bytes(dlan_first_value, rates.size()).begin());
    return DLAN_DONE;
}

}  // namespace

std::span<const dlan_command_row> wlan_rate_commands()
{
    return rows;
}

int wlan_rate_request(dlan_priv_rec &priv, dlan_request_rec &request)
{
    switch (request.sub_id()) {
    case WLAN_REQ_RATE_CONFIG:
        return wlan_rate_ioctl_rate_config(priv, request);
    case WLAN_REQ_DATA_RATE:
        return request.op == DLAN_SET
                   ? DLAN_FAILED
                   : wlan_issue_command(priv, {.code = WLAN_CMD_TX_RATE_QUERY}, &request);
    case WLAN_REQ_SUPPORTED_RATES:
        return supported_rates_request(priv, request);
    default:
        return request.fail(DLAN_UNSUPPORTED);
    }
}

// Whether the radio is on (4). It can't be switched while the station is in a network.
int wlan_radio_ioctl_radio_control(dlan_priv_rec &priv, dlan_request_rec &request)
{
    bool is_set = request.op == DLAN_SET;
    if (is_set && dlan_adapter.radio_on == (request.get(dlan_first_value) != 0))
        return DLAN_DONE;
    if (is_set && priv.link_up)
        return DLAN_FAILED;
    return wlan_issue_command(priv,
                              {.code = WLAN_CMD_RADIO_CONTROL,
                               .action = is_set ? dlan_action_set : dlan_action_get,
                               .data = request.bytes(dlan_first_value, 4)},
                              &request);
}
