// wifitest_cmd.cpp: the command "wifitest", for measuring the module's radio: it sends without a
// pause, or counts what it receives.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <optional>
#include <span>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/network/wifi/arvo2100/control/api.h"
#include "common/network/wifi/arvo2100/control/control.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/frames/headers.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr int first_middle = 3, last_middle = 11;  // the channels in the middle of 40 MHz
constexpr int tone_rate = 65;                      // how a single tone is asked for
// The index that means a single tone to the module. wsm_rates has no rate there.
constexpr std::uint8_t tone_index = 4;
constexpr std::uint32_t last_scan_ticks = 10;

struct settings {
    int channel = 0;
    int rate = 0;       // in 100 kbit/s
    int bandwidth = 0;  // 0: 20 MHz, 1: 40 MHz; others are refused

    bool is_wide() const { return bandwidth == 1; }
    // A wide channel is named by its middle, and begins two channels lower.
    int first_channel() const { return is_wide() ? channel - 2 : channel; }
};

struct {
    bool has_radio = false;  // the station and the printer's own network wait until it ends
    bool is_sending = false, is_receiving = false;
    settings signal;         // that is being sent
    bool owns_scan = false;  // the module's scan, which repeats, is the test's
} test;

// The index in wsm_rates, or nothing.
std::optional<std::uint8_t> rate_index(int rate)
{
    for (std::uint8_t i = 0; i < std::size(wsm_rates); ++i) {
        if (rate != 0 && wsm_rates[i] == rate)
            return i;
    }
    return std::nullopt;
}

// --- what a test can't do

// A test's checks are made in order, so each may rely on those before it.
struct check {
    bool (*fails)(const settings &wanted);
    const char *text;
    int settings::*shown = &settings::bandwidth;  // for the text's %d, if it has one
};

bool has_no_width(const settings &wanted)
{
    return wanted.bandwidth != 0 && wanted.bandwidth != 1;
}

bool has_no_channel(const settings &wanted)
{
    return wanted.channel < 1 || wanted.channel > wifi_last_channel;
}

bool has_no_rate(const settings &wanted)
{
    return !rate_index(wanted.rate);
}

// The rates from before 802.11n have no channels of 40 MHz.
bool has_narrow_rate(const settings &wanted)
{
    return wanted.is_wide() && *rate_index(wanted.rate) < wsm_first_ht_rate;
}

bool is_no_tone(const settings &wanted)
{
    return wanted.rate != tone_rate;
}

bool is_at_the_edge(const settings &wanted)
{
    return wanted.is_wide() && (wanted.channel < first_middle || wanted.channel > last_middle);
}

bool cannot_be_received(const settings &wanted)
{
    return wanted.is_wide() && (wanted.channel == 1 || wanted.channel > last_middle);
}

constexpr check sending[] = {
    {has_no_width, "invalid 40M or 20M %d(0:20M 1:40M)\n"},
    {has_no_channel, "invalid channel!only support channel 1~14(edge included)!\n"},
    {has_no_rate, "invalid rate!\n"},
    {has_narrow_rate, "invalid 40M rate, this rate don't support 40M bandwidth\n"},
    {is_at_the_edge, "invalid 40M rate,channel value range:3~11(edge included)\n"},
};
constexpr check tone[] = {
    {has_no_width, "invalid 40M or 20M bandwidth:%d(0:20M 1:40M)\n"},
    {has_no_channel, "invalid channel,only support 1~14(edge included)!\n"},
    {is_no_tone, "invalid rate! %d, single tone(sgt) only support rate=65!\n", &settings::rate},
    {is_at_the_edge, "invalid 40M rate,channel value range:3~11(edge included)\n"},
};
constexpr check receiving[] = {
    {has_no_width, "invalid 40M or 20M bandwidth(0:20M 1:40M)\n"},
    {has_no_channel, "invalid channel!only support channel 1~14(edge included)!\n"},
    {cannot_be_received, "invalid 40M rate,channel == 1 OR channel > 11 is not support\n"},
};

bool is_possible(std::span<const check> checks, const settings &wanted)
{
    auto failed = std::ranges::find_if(checks, [&](const check &c) { return c.fails(wanted); });
    if (failed != checks.end())
        cmd_printf(failed->text, wanted.*failed->shown);
    return failed == checks.end();
}

// --- the tests

void return_to_networks()
{
    test.has_radio = false;
    startApplyStaTimer();
    startApplyUapTimer();
}

int set_channel(wsm_channel_use use, const settings &wanted)
{
    int channel = wanted.first_channel();
    wsm_channel_type type = wanted.is_wide() ? CHANNEL_HT40_PLUS : CHANNEL_WITHOUT_HT;
    WIFI_LOG(LOG_INFO, "etf_channel = %d etf_channel_type %d\n", channel, type);
    return wsm_set_channel_type(static_cast<unsigned>(channel), type, WIFI_INTF_STA, use);
}

// The test signal is made of the probe requests of a scan that repeats. The layout is in
// ../station/scan.cpp.
int arvo_etf_tx_scan(std::uint8_t rate, const settings &wanted)
{
    constexpr std::uint8_t probes = 255, channels = 2, names = 1, probe_pause = 1;
    constexpr std::uint32_t scan_pause = 0xBA007800;  // what it says is the maker's secret
    constexpr std::uint32_t least_ms = 10, most_ms = 11;
    constexpr std::string_view name = "tttt";
    int channel = wanted.first_channel();
    return wsm_request(WSM_SCAN, WIFI_INTF_STA, [&](byte_writer &out) {
        out.fill(3);
        out.u8(rate);
        out.le32(scan_pause);
        out.u8(probes);
        out.u8(channels);
        out.u8(names);
        out.u8(probe_pause);
        for (int i = 0; i < channels; ++i) {  // the same one each time
            out.le32(static_cast<std::uint32_t>(channel));
            out.le32(least_ms);
            out.le32(most_ms);
            out.le32(0);
        }
        out.le32(name.size());
        out.text(name);
        out.fill(wifi_max_ssid - name.size());
    });
}

int begin_to_send(const settings &wanted, std::uint8_t rate)
{
    test.signal = wanted;
    test.is_sending = test.owns_scan = true;
    int error = set_channel(CHANNEL_FOR_RADIO_TEST, wanted);
    if (error == 0)
        error = wsm_set_template(TEMPLATE_PROBE_REQUEST, arvowifi_probe_req_build(arvo_station()),
                                 WIFI_INTF_STA, rate);
    if (error == 0)
        error = arvo_etf_tx_scan(rate, wanted);
    if (error != 0) {
        test.is_sending = test.owns_scan = false;
        set_channel(CHANNEL_FOR_NETWORKS, wanted);
    }
    return error;
}

int arvo_etf_start_tx(const settings &wanted)
{
    return begin_to_send(wanted, *rate_index(wanted.rate));
}

int arvo_etf_single_tone(const settings &wanted)
{
    return begin_to_send(wanted, tone_index);
}

int arvo_etf_stop_tx(const settings &)
{
    if (!test.is_sending) {
        cmd_printf("please start tx first,then stop tx\n");
        return ARVO_EINVAL;
    }
    test.is_sending = false;
    int result = set_channel(CHANNEL_FOR_NETWORKS, test.signal);
    tx_thread_sleep(last_scan_ticks);  // the module refuses another scan until then
    return_to_networks();
    return result;
}

int write_command(unsigned if_id, const char *format, int first = 0, int second = 0)
{
    char text[32];
    int length = std::snprintf(text, sizeof text, format, first, second);
    WIFI_LOG(LOG_INFO, "CMD:%s\n", text);
    return wsm_write_mib(MIB_COMMAND, as_byte_span({text, static_cast<std::size_t>(length)}),
                         if_id);
}

int set_test_mode(std::uint8_t on)
{
    return wsm_write_mib(MIB_ETF_MODE, {&on, 1}, WIFI_INTF_STA);
}

int arvo_etf_start_rx(const settings &wanted)
{
    test.is_receiving = true;
    set_test_mode(1);
    int error = write_command(WIFI_INTF_STA, "monitor 1 %d %d ", wanted.channel, wanted.bandwidth);
    if (error != 0) {
        test.is_receiving = false;
        set_test_mode(0);
    }
    return error;
}

int arvo_etf_stop_rx(const settings &)
{
    if (!test.is_receiving) {
        cmd_printf("please start rx first,then stop rx\n");
        return ARVO_EINVAL;
    }
    test.is_receiving = false;
    int result = write_command(WIFI_INTF_STA, "monitor 0 1 1 ");
    set_test_mode(0);
    return_to_networks();
    return result;
}

// --- the command

int number_behind(std::string_view word, std::string_view key)
{
    word.remove_prefix(key.size());
    int value = 0;
    std::from_chars(word.data(), word.data() + word.size(), value);
    return value;
}

// Each setting is one word: "ch6". The first one counts.
settings read_settings(std::span<char *const> words)
{
    static constexpr struct {
        std::string_view key;
        const char *name;
        int settings::*value;
    } parameters[] = {{"ch", "channel", &settings::channel},
                      {"rt", "rate", &settings::rate},
                      {"bw", "bandwidth", &settings::bandwidth}};
    settings read;
    for (const auto &[key, name, value] : parameters) {
        bool is_set = false;
        for (std::string_view word : words) {
            if (!word.starts_with(key))
                continue;
            if (is_set) {
                cmd_printf("command line have more than 1 %s parameter!Please only set once! \n",
                           name);
                continue;
            }
            is_set = true;
            read.*value = number_behind(word, key);
            WIFI_LOG(LOG_INFO, "%s %s:%d\n", __func__, name, read.*value);
        }
    }
    return read;
}

constexpr struct {
    std::string_view name;
    std::span<const check> checks;  // none: it ends a test
    int (*run)(const settings &wanted);
} tests[] = {
    {"startTX", sending, arvo_etf_start_tx},   {"stopTX", {}, arvo_etf_stop_tx},
    {"startRX", receiving, arvo_etf_start_rx}, {"stopRX", {}, arvo_etf_stop_rx},
    {"sgt", tone, arvo_etf_single_tone},
};

void arvo_etf_reset_sta_mode()
{
    arvo_wifi_off(WIFI_INTF_UAP);
    arvo_wifi_off(WIFI_INTF_STA);
    arvo_wifi_on(WIFI_INTF_STA);
    // The module refuses a test while it scans.
    arvo_wait_for_scan();
}

int start_test(std::span<const check> checks, int (*run)(const settings &), const settings &wanted)
{
    if (test.has_radio) {
        cmd_printf("Error! already ETF_bStartRx/ETF_bStartTx, please stop first!\n"
                   "When Rx/Tx is start,you can't start it again!\n");
        return CMD_OK;
    }
    if (!is_possible(checks, wanted))
        return CMD_OK;
    test.has_radio = true;
    arvo_etf_reset_sta_mode();
    if (int error = run(wanted); error != 0) {
        cmd_printf("The module refuses the test (%d)\n", error);
        return_to_networks();
    }
    return CMD_OK;
}

int run_tuning(std::string_view name, std::string_view word)
{
    constexpr int most_power = 16;
    bool is_power = name.starts_with("power");
    if (!is_power && !name.starts_with("adaptive"))
        return CMD_OK;
    std::string_view key = is_power ? "pwr" : "adap";
    int value = word.starts_with(key) ? number_behind(word, key) : 0;
    WIFI_LOG(LOG_INFO, is_power ? "%s pwr:%d\n" : "%s adap_enable:%d\n", __func__, value);
    if (is_power && (value < -most_power || value > most_power)) {
        cmd_printf("power level is not supported!\nonly support -16~16(integer, interval:1)!\n");
        return CMD_ERROR;
    }
    arvo_etf_reset_sta_mode();
    for (unsigned if_id = 0; if_id < arvo_vifs; ++if_id)
        write_command(if_id, is_power ? "set_rate_txpower_mode %d " : "set_adaptive %d ", value);
    if (!test.has_radio)
        return_to_networks();
    return CMD_OK;
}

int wifi_constfreqtest(int argc, char **argv)
{
    if (argc < 2 || !arvo_wifi_is_ready()) {
        cmd_printf("priv==NULL\n");
        return CMD_OK;
    }
    std::string_view name = argv[1];
    std::span<char *const> words{argv + 2, argv + argc};
    auto known =
        std::ranges::find_if(tests, [&](const auto &each) { return name.starts_with(each.name); });
    if (known == std::end(tests))
        return run_tuning(name, words.empty() ? "" : words[0]);
    settings wanted = read_settings(words);
    if (!known->checks.empty())
        return start_test(known->checks, known->run, wanted);
    known->run(wanted);
    return CMD_OK;
}

}  // namespace

bool arvo_radio_test_is_running()
{
    return test.has_radio;
}

bool arvo_radio_test_scan_ended()
{
    if (!test.owns_scan)
        return false;
    test.owns_scan = test.is_sending;  // then the module begins anew
    return true;
}

void arvo_radio_test_reset()
{
    test = {};
}

void arvo_radio_test_register()
{
    cmd_register("wifitest", "wifi constant frequency test", nullptr,
                 "This command is intended to be used for wifi constant frequency test",
                 wifi_constfreqtest);
}
