#include "common/network/wifi/w5j2/ioctls/station_wext.h"

#include <algorithm>
#include <cstring>

#include "common/base/text/str.h"
#include "common/network/wifi/w5j2/access_point/uap_wext.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"

namespace {

// --- channel and mode

constexpr std::size_t channel_at = 4, mhz_at = 8;

// The caller gives a frequency, with 1 as the exponent, or a channel.
int set_frequency(dlan_interface &iface, wireless_request &request)
{
    const auto &wanted = request.frequency;
    dlan_request_rec channel{WLAN_REQ_CHANNEL, DLAN_SET};
    if (wanted.exponent == 1)
        channel.set(mhz_at, static_cast<std::uint32_t>(wanted.mantissa / wext_mhz));
    else
        channel.set(channel_at, static_cast<std::uint32_t>(wanted.mantissa));
    if (wosl_request_ioctl(iface, channel) != 0)
        return -EFAULT;
    return error_of(wosl_adhoc_channel_change(iface, channel.get(channel_at)));
}

int get_frequency(dlan_interface &iface, wireless_request &request)
{
    dlan_request_rec channel{WLAN_REQ_CHANNEL, DLAN_GET};
    if (wosl_request_ioctl(iface, channel) != 0)
        return -EFAULT;
    request.frequency = {.mantissa = static_cast<std::int32_t>(channel.get(mhz_at)) * wext_mhz,
                         .exponent = 1,
                         .index = static_cast<std::uint8_t>(channel.get(channel_at)),
                         .flags = IW_FREQ_FIXED};
    return 0;
}

int set_mode(dlan_interface &iface, wireless_request &request)
{
    // In the order in which the extensions number them.
    constexpr wlan_bss_mode modes[] = {WLAN_ANY_MODE, WLAN_IBSS, WLAN_INFRASTRUCTURE};
    if (request.mode >= std::size(modes))
        return -EINVAL;
    return error_of(wosl_set_value(iface, WLAN_REQ_BSS_MODE, modes[request.mode]));
}

int get_mode(dlan_interface &iface, wireless_request &request)
{
    request.mode = wosl_req_bss_mode(iface);
    return 0;
}

// --- single values

template <wlan_request sub_id, std::uint32_t low, std::uint32_t high>
int set_threshold(dlan_interface &iface, wireless_request &request)
{
    auto value =
        request.parameter.disabled ? high : static_cast<std::uint32_t>(request.parameter.value);
    if (value < low || value > high)
        return -EINVAL;
    return error_of(wosl_set_value(iface, sub_id, value));
}

template <wlan_request sub_id, std::uint32_t low, std::uint32_t high>
int get_threshold(dlan_interface &iface, wireless_request &request)
{
    std::uint32_t value = 0;
    if (wosl_get_value(iface, sub_id, value) != 0)
        return -EFAULT;
    request.parameter = {.value = static_cast<std::int32_t>(value),
                         .fixed = 1,
                         .disabled = value < low || value > high,
                         .flags = 0};
    return 0;
}

int set_retries(dlan_interface &iface, wireless_request &request)
{
    if (request.parameter.flags != IW_RETRY_LIMIT)
        return -EOPNOTSUPP;
    return error_of(
        wosl_req_retry_limit(iface, static_cast<std::uint32_t>(request.parameter.value)));
}

int get_retries(dlan_interface &iface, wireless_request &request)
{
    std::uint32_t limit = 0;
    if (wosl_get_value(iface, WLAN_REQ_RETRY_LIMIT, limit) != 0)
        return -EFAULT;
    request.parameter.disabled = 0;
    if (request.parameter.flags == 0) {
        request.parameter.flags = IW_RETRY_LIMIT;
        request.parameter.value = static_cast<std::int32_t>(limit);
    }
    return 0;
}

// --- rate, in bits per second

int set_rate(dlan_interface &iface, wireless_request &request)
{
    constexpr std::int32_t automatic = -1;
    bool is_automatic = request.parameter.value == automatic;
    dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_SET};
    rate.set(rate_automatic_at, is_automatic);
    rate.set(rate_kind_at, rate_in_half_megabits);
    if (!is_automatic)
        rate.set(rate_value_at,
                 static_cast<std::uint32_t>(request.parameter.value / wlan_rate_unit));
    return error_of(wosl_request_ioctl(iface, rate));
}

int get_rate(dlan_interface &iface, wireless_request &request)
{
    dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_GET};
    rate.set(rate_kind_at, rate_in_half_megabits);
    if (wosl_request_ioctl(iface, rate) != 0)
        return -EFAULT;
    request.parameter.fixed = rate.get(rate_automatic_at) == 0;
    request.parameter.value = static_cast<std::int32_t>(rate.get(rate_value_at)) * wlan_rate_unit;
    return 0;
}

// --- transmit power. When it is disabled, the radio is off.

int set_tx_power(dlan_interface &iface, wireless_request &request)
{
    const auto &wanted = request.parameter;
    wosl_set_radio(iface, !wanted.disabled);
    if (wanted.disabled)
        return 0;
    dlan_request_rec power{WLAN_REQ_TX_POWER, DLAN_SET};
    power.set(power_automatic_at, !wanted.fixed);
    if (wanted.fixed)
        power.set(power_dbm_at, static_cast<std::uint32_t>(wanted.value));
    return error_of(wosl_request_ioctl(iface, power));
}

int get_tx_power(dlan_interface &iface, wireless_request &request)
{
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    dlan_request_rec power{WLAN_REQ_TX_POWER, DLAN_GET};
    if (wosl_request_ioctl(iface, power) != 0)
        return -EFAULT;
    request.parameter = {.value = static_cast<std::int32_t>(power.get(power_dbm_at)),
                         .fixed = power.get(power_automatic_at) == 0,
                         .disabled = info.radio_on == 0,
                         .flags = IW_TXPOW_DBM};
    return 0;
}

// Only switches sleep between beacons on or off. Whoever wants a certain period is refused.
int set_power_save(dlan_interface &iface, wireless_request &request)
{
    const auto &wanted = request.parameter;
    std::uint16_t type = wanted.flags & IW_POWER_TYPE;
    if (!wanted.disabled && (type == IW_POWER_PERIOD || type == IW_POWER_TIMEOUT))
        return -EFAULT;
    return error_of(wosl_set_value(iface, WLAN_REQ_PS_MODE, !wanted.disabled));
}

int get_power_save(dlan_interface &iface, wireless_request &request)
{
    std::uint32_t on = 0;
    int status = wosl_get_value(iface, WLAN_REQ_PS_MODE, on);
    request.parameter.disabled = on == 0;
    request.parameter.value = 0;
    return error_of(status);
}

// --- the nickname, which only the driver keeps

int set_nickname(dlan_interface &iface, wireless_request &request)
{
    if (request.data.length > sizeof iface.nickname)
        return -E2BIG;
    std::ranges::fill(iface.nickname, 0);
    std::copy_n(static_cast<const char *>(request.data.pointer), request.data.length,
                iface.nickname);
    return 0;
}

int get_nickname(dlan_interface &iface, wireless_request &request)
{
    std::string_view name{iface.nickname, strnlen(iface.nickname, sizeof iface.nickname)};
    auto *out = static_cast<char *>(request.data.pointer);
    std::ranges::copy(name, out);
    out[name.size()] = 0;
    request.data.length = static_cast<std::uint16_t>(name.size() + 1);
    return 0;
}

// --- what the station can do

int get_range(dlan_interface &iface, wireless_request &request)
{
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    std::vector<iw_freq> channels;
    for (const dlan_channel &channel : wosl_req_channel_list(iface))
        channels.push_back({.m = static_cast<std::int32_t>(channel.frequency_mhz) * wext_mhz,
                            .e = 1,
                            .i = static_cast<std::uint8_t>(channel.number)});
    auto &range = *static_cast<iw_range *>(request.data.pointer);
    range = {};
    wext_fill_range(range, wosl_req_supported_rates(iface), channels);
    range.max_qual.qual = 5;  // as wosl_rssi_to_quality() counts
    range.avg_qual.qual = 3;
    range.txpower_capa = IW_TXPOW_RANGE;
    range.num_txpower = 2;
    range.txpower[0] = static_cast<std::int32_t>(info.min_power_dbm);
    range.txpower[1] = static_cast<std::int32_t>(info.max_power_dbm);
    request.data.length = sizeof range;
    return 0;
}

constexpr auto set_rts = set_threshold<WLAN_REQ_RTS_THRESHOLD, 0, dlan_largest_rts>;
constexpr auto get_rts = get_threshold<WLAN_REQ_RTS_THRESHOLD, 0, dlan_largest_rts>;
constexpr auto set_fragment =
    set_threshold<WLAN_REQ_FRAG_THRESHOLD, dlan_smallest_fragment, dlan_largest_fragment>;
constexpr auto get_fragment =
    get_threshold<WLAN_REQ_FRAG_THRESHOLD, dlan_smallest_fragment, dlan_largest_fragment>;

constexpr wext_row station_rows[] = {
    {SIOCSIWCOMMIT, wext_accept},
    {SIOCGIWNAME, wext_get_name},
    {SIOCSIWFREQ, set_frequency},
    {SIOCGIWFREQ, get_frequency},
    {SIOCSIWMODE, set_mode},
    {SIOCGIWMODE, get_mode},
    {SIOCSIWSENS, wext_accept},
    // A sensitivity is accepted, but not kept.
    {SIOCGIWSENS, [](dlan_interface &, wireless_request &) { return -1; }},
    {SIOCGIWRANGE, get_range},
    {SIOCSIWPRIV, wosl_wext_set_priv},
    {SIOCSIWAP, wosl_wext_set_wap},
    {SIOCGIWAP, wosl_wext_get_wap},
    {SIOCSIWMLME, wosl_wext_set_mlme},
    {SIOCSIWSCAN, wosl_wext_set_scan},
    {SIOCGIWSCAN, wosl_wext_get_scan},
    {SIOCSIWESSID, wosl_wext_set_essid},
    {SIOCGIWESSID, wosl_wext_get_essid},
    {SIOCSIWNICKN, set_nickname},
    {SIOCGIWNICKN, get_nickname},
    {SIOCSIWRATE, set_rate},
    {SIOCGIWRATE, get_rate},
    {SIOCSIWRTS, set_rts},
    {SIOCGIWRTS, get_rts},
    {SIOCSIWFRAG, set_fragment},
    {SIOCGIWFRAG, get_fragment},
    {SIOCSIWTXPOW, set_tx_power},
    {SIOCGIWTXPOW, get_tx_power},
    {SIOCSIWRETRY, set_retries},
    {SIOCGIWRETRY, get_retries},
    {SIOCSIWENCODE, wosl_wext_set_encode},
    {SIOCGIWENCODE, wosl_wext_get_encode},
    {SIOCSIWPOWER, set_power_save},
    {SIOCGIWPOWER, get_power_save},
    {SIOCSIWGENIE, wosl_wext_set_genie},
    {SIOCGIWGENIE, wosl_wext_get_genie},
    {SIOCSIWAUTH, wosl_wext_set_auth},
    {SIOCGIWAUTH, wosl_wext_get_auth},
    {SIOCSIWENCODEEXT, wosl_wext_set_encode_ext},
    {SIOCGIWENCODEEXT, wext_refuse},
    {SIOCSIWPMKSA, wext_refuse},
};

}  // namespace

int wosl_wireless_request(dlan_interface &iface, std::uint32_t number, wireless_request &request)
{
    std::span<const wext_row> rows = iface.is_station() ? station_rows : wosl_uap_wext_rows();
    auto row = std::ranges::find(rows, number, &wext_row::number);
    return row == rows.end() ? -EOPNOTSUPP : row->run(iface, request);
}

iw_statistics wosl_get_wireless_stats(dlan_interface &iface)
{
    // Where the module's counters have what the extensions ask for.
    constexpr struct {
        std::size_t fragment, retries, misc;
    } of_station{
        .fragment = COUNTED_DAMAGED, .retries = COUNTED_RETRIES, .misc = COUNTED_MISSING_ACKS},
        of_access_point{.fragment = UAP_COUNTED_FRAGMENTS,
                        .retries = UAP_COUNTED_RETRIES,
                        .misc = UAP_COUNTED_OTHERS};
    const auto &places = iface.is_station() ? of_station : of_access_point;
    iw_statistics told{};
    dlan_counters counters{};
    wosl_req_stats(iface, counters);
    told.discard.fragment = counters[places.fragment];
    told.discard.retries = counters[places.retries];
    told.discard.misc = counters[places.misc];
    told.status =
        iface.is_station() ? static_cast<std::uint16_t>(wosl_req_bss_mode(iface)) : IW_MODE_MASTER;
    dlan_signal signal;  // unused: the request also sets the levels in `iface`
    if (!iface.is_station() || !iface.media_connected || wosl_req_signal(iface, signal) != 0)
        return told;
    told.qual = {.qual = wosl_rssi_to_quality(static_cast<std::int8_t>(iface.signal_level)),
                 .level = iface.signal_level,
                 .noise = iface.noise_level ? iface.noise_level : wext_unknown_noise,
                 .updated = IW_QUAL_ALL_UPDATED};
    return told;
}

int wext_accept(dlan_interface &, wireless_request &)
{
    return 0;
}

int wext_refuse(dlan_interface &, wireless_request &)
{
    return -EOPNOTSUPP;
}

int wext_get_name(dlan_interface &, wireless_request &request)
{
    str_copy(request.text, sizeof request.text, "IEEE 802.11-DS");
    return 0;
}

// From -89 dBm on, one more for each 10 dB. 0 dBm means that nothing was measured.
std::uint8_t wosl_rssi_to_quality(int dbm)
{
    if (dbm <= -90 || dbm == 0)
        return 0;
    return static_cast<std::uint8_t>(std::clamp((dbm + 99) / 10, 1, 5));
}

void wext_fill_range(iw_range &range, std::span<const std::uint8_t> rates,
                     std::span<const iw_freq> channels)
{
    for (std::uint8_t rate : rates.first(std::min<std::size_t>(rates.size(), IW_MAX_BITRATES)))
        range.bitrate[range.num_bitrates++] = (rate & wlan_rate_without_mark) * wlan_rate_unit;

    std::size_t count = std::min<std::size_t>(channels.size(), IW_MAX_FREQUENCIES);
    std::ranges::copy(channels.first(count), range.freq);
    std::ranges::sort(std::span{range.freq}.first(count), {}, &iw_freq::i);
    range.num_channels = static_cast<std::uint16_t>(count);
    range.num_frequency = static_cast<std::uint8_t>(count);
    range.throughput = count < 3 ? 1'500'000 : 5'000'000;  // a rough guess, in bits per second

    range.max_rts = dlan_largest_rts;
    range.min_frag = dlan_smallest_fragment;
    range.max_frag = dlan_largest_fragment;
    range.encoding_size[0] = dlan_wep40_key_size;
    range.encoding_size[1] = dlan_wep104_key_size;
    range.num_encoding_sizes = 2;
    range.max_encoding_tokens = 4;
    // Periods and time-outs of the power management, in us.
    range.min_pmp = 1'000'000;
    range.max_pmp = 120'000'000;
    range.min_pmt = 1'000;
    range.max_pmt = 1'000'000;
    range.pmp_flags = IW_POWER_PERIOD;
    range.pmt_flags = IW_POWER_TIMEOUT;
    range.pm_capa = IW_POWER_PERIOD | IW_POWER_TIMEOUT | IW_POWER_ALL_R;
    range.we_version_compiled = 22;
    range.we_version_source = 15;
    range.retry_capa = IW_RETRY_LIMIT;
    range.retry_flags = IW_RETRY_LIMIT | IW_RETRY_MAX;
    range.max_retry = dlan_most_retries;
}
