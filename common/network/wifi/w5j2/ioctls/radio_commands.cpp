// radio_commands.cpp: private commands for transmit power, signal, 802.11n, bands and sleep. Most
// become a dlan_request_rec, whose first value is at place 4.
#include <algorithm>
#include <array>

#include "common/network/wifi/w5j2/data/ht_capabilities.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"

namespace {

constexpr int not_connected = -523;  // which only "getsignal" returns

bool is_among(std::span<const std::int32_t> accepted, std::int32_t value)
{
    return std::ranges::find(accepted, value) != accepted.end();
}

void reply(wireless_request &request, std::span<const std::int32_t> values)
{
    std::ranges::copy(values, static_cast<std::int32_t *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(values.size());
}

}  // namespace

// --- transmit power: 255 for automatic; or a rate and its power in dBm; or a rate, its lowest and
// its highest power, and a step

namespace {

bool is_tx_power_valid(std::span<const std::int32_t> values, std::uint32_t lowest,
                       std::uint32_t highest)
{
    constexpr std::int32_t automatic = 255;
    auto power = [&](unsigned i) { return static_cast<std::uint32_t>(values[i]); };
    switch (values.size()) {
    case 1:
        return values[0] == automatic;
    case 2:
        return values[0] != automatic && power(1) >= lowest;
    case 4:
        return values[0] != automatic && power(1) >= lowest && power(2) <= highest &&
               values[3] >= 0 && values[2] >= values[1] && values[2] - values[1] >= values[3];
    default:
        return false;
    }
}

}  // namespace

int run_tx_power(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t count_at = 4, list_at = 8, longest_reply = 16;
    auto values = integers_of(request);
    if (values.empty()) {
        dlan_request_rec power{WLAN_REQ_TX_POWER_OF_RATE, DLAN_GET};
        if (int result = ask(iface, power); result != 0)
            return result;
        std::array<std::int32_t, longest_reply> list;
        std::size_t count = std::min<std::size_t>(power.get(count_at), list.size());
        for (std::size_t i = 0; i < count; ++i)
            list[i] = static_cast<std::int32_t>(power.get(list_at + 4 * i));
        reply(request, std::span{list}.first(count));
        return 0;
    }
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    if (!is_tx_power_valid(values, info.min_power_dbm, info.max_power_dbm))
        return -EINVAL;
    dlan_request_rec power{WLAN_REQ_TX_POWER_OF_RATE, DLAN_SET};
    power.set(count_at, static_cast<std::uint32_t>(values.size()));
    for (std::size_t i = 0; i < values.size(); ++i)
        power.set(list_at + 4 * i, static_cast<std::uint32_t>(values[i]));
    return ask(iface, power);
}

// --- signal: three groups (strength, signal to noise, noise) of four values: of the last beacon,
// of beacons on average, of the last data, of data on average

int run_signal(dlan_interface &iface, wireless_request &request)
{
    constexpr std::size_t group_size = 4, groups = 3;
    if (!iface.media_connected)
        return not_connected;
    auto wanted = integers_of(request);
    unsigned group = !wanted.empty() ? static_cast<unsigned>(wanted[0]) : 1;
    unsigned value = wanted.size() == 2 ? static_cast<unsigned>(wanted[1]) : 1;
    if (wanted.size() > 2 || group < 1 || group > groups || value < 1 || value > group_size)
        return -EINVAL;

    dlan_signal signal;
    if (wosl_req_signal(iface, signal) != 0)
        return -EFAULT;
    std::vector<std::int32_t> all;
    for (const auto &part : {signal.strength, signal.above_noise, signal.noise})
        all.insert(all.end(), part, part + group_size);
    std::size_t first = (group - 1) * group_size + (value - 1);
    std::size_t count = wanted.empty() ? all.size() : wanted.size() == 1 ? group_size : 1;
    reply(request, std::span{all}.subspan(first, count));
    return 0;
}

// --- heartbeat: the printer's period, the module's, and the module's value: see dlan_idle_timers.
// -1 keeps a period; 0 and -2 end it.

int run_heartbeat(dlan_interface &iface, wireless_request &request)
{
    using namespace dlan_idle_timers;
    constexpr struct {
        std::size_t period, end;
        std::uint16_t when_ended;  // the period that is sent for -2
    } places[] = {{.period = period_at, .end = end_at, .when_ended = keep_period},
                  {.period = module_period_at, .end = module_end_at, .when_ended = 0}};

    auto values = integers_of(request);
    if (!values.empty() && values.size() != 3)
        return -EINVAL;
    dlan_request_rec timers{WLAN_REQ_IDLE_TIMERS, values.empty() ? DLAN_GET : DLAN_SET};
    std::int32_t sent[] = {keep_period, keep_period};
    if (!values.empty()) {
        for (unsigned i = 0; i < 2; ++i) {
            std::int32_t value = values[i];
            if (value < -2 || value > 65534 || (value >= 1 && value <= 9))
                return -EINVAL;
            sent[i] = value == -2 ? places[i].when_ended : value == -1 ? keep_period : value;
            timers.set(places[i].period, static_cast<std::uint32_t>(sent[i]), 2);
            timers.set(places[i].end, value == -2, 2);
        }
        timers.set(module_value_at, static_cast<std::uint32_t>(values[2]), 2);
    }

    if (int result = ask(iface, timers); result != 0)
        return result;
    for (unsigned i = 0; i < 2; ++i)
        if (sent[i] != keep_period)
            iface.heartbeat_flags[i] = sent[i] != 0;
    reply(request, std::array{static_cast<std::int32_t>(timers.get(places[0].period, 2)),
                              static_cast<std::int32_t>(timers.get(places[1].period, 2))});
    return 0;
}

// --- 802.11n settings: a value, and a dlan_ht_bands

int run_ht_setting(dlan_interface &iface, wireless_request &request, const private_command &command)
{
    constexpr std::size_t band_at = 8;
    const command_field &field = command.fields[0];
    auto values = integers_of(request);
    std::uint32_t band =
        values.size() == 2 ? static_cast<std::uint32_t>(values[1]) : DLAN_HT_BOTH_BANDS;
    if (values.size() > 2 || band > DLAN_HT_5GHZ)
        return -EINVAL;
    if (!values.empty()) {
        dlan_request_rec setting{command.core_command, DLAN_SET};
        setting.set(field.at, static_cast<std::uint32_t>(values[0]), field.width);
        setting.set(band_at, band);
        int result = ask(iface, setting);
        if (result == 0)
            values[0] = static_cast<std::int32_t>(setting.get(field.at, field.width));
        return result;
    }
    std::vector<std::int32_t> settings;
    for (dlan_ht_bands each : {DLAN_HT_2GHZ, DLAN_HT_5GHZ}) {
        dlan_request_rec setting{command.core_command, DLAN_GET};
        setting.set(band_at, each);
        if (int result = ask(iface, setting); result != 0)
            return result;
        settings.push_back(static_cast<std::int32_t>(setting.get(field.at, field.width)));
    }
    if (settings[0] == settings[1])
        settings.pop_back();
    reply(request, settings);
    return 0;
}

// --- bands: those of the station, those of an ad hoc network, its channel, and its
// dlan_second_channel. Bands are sets of wlan_band.

int run_bands(dlan_interface &iface, wireless_request &request)
{
    constexpr std::int32_t b = WLAN_BAND_B, g = WLAN_BAND_G, a = WLAN_BAND_A, gn = WLAN_BAND_GN,
                           an = WLAN_BAND_AN;
    constexpr std::int32_t station_bands[] = {
        b,     b | g, g,         gn,    b | g | gn,          g | gn,
        a,     a | b, a | b | g, a | g, a | b | g | gn | an, a | g | gn | an,
        a | an};
    constexpr std::int32_t ad_hoc_bands[] = {b, b | g, g, gn, b | g | gn, g | gn, a, an, a | an};
    constexpr std::int32_t second_channels[] = {DLAN_NO_SECOND_CHANNEL, DLAN_SECOND_CHANNEL_ABOVE,
                                                DLAN_SECOND_CHANNEL_BELOW};
    constexpr std::int32_t with_second_channel = gn | an;

    auto values = integers_of(request);
    if (values.size() > 4)
        return -EINVAL;
    dlan_request_rec bands{WLAN_REQ_BANDS, values.empty() ? DLAN_GET : DLAN_SET};
    if (values.empty()) {
        if (int result = ask(iface, bands); result != 0)
            return result;
        std::int32_t answer[4];
        for (unsigned i = 0; i < 4; ++i)
            answer[i] = static_cast<std::int32_t>(bands.get(dlan_first_value + 4 * i));
        reply(request, std::span{answer}.first(answer[1] & with_second_channel ? 4 : 3));
        return 0;
    }
    if (iface.media_connected)
        return -EOPNOTSUPP;
    if (!is_among(station_bands, values[0]) ||
        (values.size() >= 2 && !is_among(ad_hoc_bands, values[1])) ||
        (values.size() >= 3 && values[2] == 0) ||
        (values.size() == 4 &&
         (!(values[1] & with_second_channel) || !is_among(second_channels, values[3]))))
        return -EINVAL;
    for (unsigned i = 0; i < values.size(); ++i)
        bands.set(dlan_first_value + 4 * i, static_cast<std::uint32_t>(values[i]));
    return ask(iface, bands);
}

// --- host sleep: the conditions that wake the printer, a pin and a delay

int request_host_sleep(dlan_interface &iface, dlan_op action, bool apply,
                       std::array<std::uint32_t, 3> &words)
{
    dlan_request_rec sleep{WLAN_REQ_HOST_SLEEP, action};
    sleep.set(dlan_host_sleep::apply_at, apply);
    for (unsigned i = 0; i < words.size(); ++i)
        sleep.set(dlan_host_sleep::conditions_at + 4 * i, words[i]);
    int result = ask(iface, sleep);
    if (result == 0 && action == DLAN_GET)
        for (unsigned i = 0; i < words.size(); ++i)
            words[i] = sleep.get(dlan_host_sleep::conditions_at + 4 * i);
    return result;
}

// "hscfg" also puts the settings in force, and can read them. "hssetpara" only stores them.
int run_host_sleep(dlan_interface &iface, wireless_request &request, const private_command &command)
{
    constexpr std::int32_t cancel = -1;
    bool apply = command.name == std::string_view{"hscfg"};
    auto values = integers_of(request);
    std::array<std::uint32_t, 3> words{};
    if (values.size() > words.size() || (values.empty() && !apply))
        return -EINVAL;
    if (values.empty()) {
        int result = request_host_sleep(iface, DLAN_GET, apply, words);
        if (result == 0)
            reply(request, std::array{static_cast<std::int32_t>(words[0]),
                                      static_cast<std::int32_t>(words[1]),
                                      static_cast<std::int32_t>(words[2])});
        return result;
    }
    if (!apply || values[0] != cancel) {
        dlan_connection_info info{};
        wosl_req_bss_info(iface, info);
        if (info.host_sleep_configured)
            return -EFAULT;
    }
    if (values.size() < words.size())
        request_host_sleep(iface, DLAN_GET, apply, words);
    std::ranges::copy(values, words.begin());
    // The core applies what it has stored.
    constexpr bool only_store = false;
    int result = request_host_sleep(iface, DLAN_SET, only_store, words);
    if (result != 0 || !apply)
        return result;
    return request_host_sleep(iface, DLAN_SET, apply, words);
}

// New power-save settings are in force once power save is switched on again.
int run_power_save(dlan_interface &iface, wireless_request &request, const private_command &command)
{
    bool is_set = request.data.length != 0;
    int result = run_value_command(iface, request, command);
    if (result == 0 && is_set) {
        dlan_request_rec on{WLAN_REQ_PS_MODE, DLAN_SET};
        on.set(dlan_first_value, 1);
        ask(iface, on);
    }
    return result;
}

// --- the module's clocks: the current one, those that are configured, and those that it supports.
// A request asks for one of the two lists.

int run_clock(dlan_interface &iface, wireless_request &request)
{
    enum list_type : std::uint32_t { CONFIGURED, SUPPORTED };
    constexpr std::size_t current_at = 4, type_at = 6, count_at = 8, list_at = 10, longest = 16;
    auto values = integers_of(request);
    if (values.size() > longest)
        return -EINVAL;
    if (!values.empty()) {
        dlan_request_rec clocks{WLAN_REQ_CLOCKS, DLAN_SET};
        clocks.set(count_at, static_cast<std::uint32_t>(values.size()), 2);
        for (std::size_t i = 0; i < values.size(); ++i)
            clocks.set(list_at + 2 * i, static_cast<std::uint32_t>(values[i]), 2);
        return ask(iface, clocks);
    }
    std::vector<std::int32_t> answer;
    for (list_type type : {CONFIGURED, SUPPORTED}) {
        dlan_request_rec clocks{WLAN_REQ_CLOCKS, DLAN_GET};
        clocks.set(type_at, type, 2);
        if (int result = ask(iface, clocks); result != 0)
            return result;
        if (type == CONFIGURED)
            answer.push_back(static_cast<std::int32_t>(clocks.get(current_at, 2)));
        std::size_t count = std::min<std::size_t>(clocks.get(count_at, 2), longest);
        for (std::size_t i = 0; i < count; ++i)
            answer.push_back(static_cast<std::int32_t>(clocks.get(list_at + 2 * i, 2)));
    }
    reply(request, answer);
    return 0;
}
