// radio_test.cpp: the command "wifitest", for measuring the module's radio: it sends without a
// pause, or counts what it receives.
#include <charconv>
#include <cstdio>
#include <optional>
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/network/wifi/arvo2100/control/api.h"
#include "common/network/wifi/arvo2100/control/control.h"
#include "common/network/wifi/arvo2100/messages/wsm.h"
#include "common/network/wifi/arvo2100/station/station_parts.h"

namespace {

constexpr int last_channel = 14, first_wide = 3, last_wide = 11;
constexpr int tone_rate = 65;
constexpr std::uint8_t tone_index = 4;

struct {
    bool is_sending = false, is_receiving = false;
    bool scans = false;  // the module's scan, which repeats, is the test's
} test;

struct settings {
    int channel = 0, rate = 0, is_wide = 0;
};

// In 100 kbit/s.
std::optional<std::uint8_t> rate_index(int rate)
{
    constexpr int rates[] = {10,  20,  55,  110, 0,   0,   60,  90,  120, 180, 240,
                             360, 480, 540, 65,  130, 195, 260, 390, 520, 585, 650};
    for (std::uint8_t i = 0; i < std::size(rates); ++i) {
        if (rate != 0 && rates[i] == rate)
            return i;
    }
    return std::nullopt;
}

const char *find_fault(const settings &wanted)
{
    constexpr std::uint8_t last_narrow_rate = 13;
    std::optional<std::uint8_t> index = rate_index(wanted.rate);
    if (wanted.is_wide != 0 && wanted.is_wide != 1)
        return "invalid 40M or 20M (0:20M 1:40M)";
    if (wanted.channel < 1 || wanted.channel > last_channel)
        return "invalid channel!only support channel 1~14(edge included)!";
    if (!index)
        return "invalid rate!\n";
    if (wanted.is_wide && *index <= last_narrow_rate)
        return "invalid 40M rate, this rate don't support 40M bandwidth";
    if (wanted.is_wide && (wanted.channel < first_wide || wanted.channel > last_wide))
        return "invalid 40M rate,channel value range:3~11(edge included)";
    return nullptr;
}

int set_channel(bool start, const settings &wanted)
{
    constexpr std::uint8_t test_mode = 0x80;
    constexpr std::uint32_t ht40_plus = 3;
    return wsm_request(WSM_SET_CHANNEL_TYPE, 0, [&](byte_writer &out) {
        out.u8(0);
        out.u8(start ? test_mode : 0);
        out.le16(static_cast<std::uint16_t>(wanted.is_wide ? wanted.channel - 2 : wanted.channel));
        out.le32(wanted.is_wide ? ht40_plus : 0);
    });
}

int arvo_etf_tx_scan(std::uint8_t rate, const settings &wanted)
{
    int channel = wanted.is_wide ? wanted.channel - 2 : wanted.channel;
    return wsm_request(WSM_SCAN, 0, [&](byte_writer &out) {
        out.fill(3);
        out.u8(rate);
        out.be32(0x007800BA);
        out.u8(255);
        out.u8(2);
        out.u8(1);
        out.u8(1);
        for (int i = 0; i < 2; ++i) {
            out.le32(static_cast<std::uint32_t>(channel));
            out.le32(10);
            out.le32(11);
            out.le32(0);
        }
        out.le32(4);
        out.text("tttt");
        out.fill(28);
    });
}

settings running;

int begin_to_send(const settings &wanted, std::uint8_t rate)
{
    running = wanted;
    test.is_sending = test.scans = true;
    int error = set_channel(true, wanted);
    if (error == 0)
        error = wsm_set_template(TEMPLATE_PROBE_REQUEST, arvowifi_probe_req_build(arvo_station()),
                                 0, rate);
    if (error == 0)
        error = arvo_etf_tx_scan(rate, wanted);
    return error;
}

int arvo_etf_start_tx(const settings &wanted)
{
    if (const char *fault = find_fault(wanted)) {
        cmd_printf("%s\n", fault);
        return ARVO_EINVAL;
    }
    return begin_to_send(wanted, *rate_index(wanted.rate));
}

int arvo_etf_single_tone(const settings &wanted)
{
    if (wanted.rate != tone_rate) {
        cmd_printf("invalid rate! %d, single tone(sgt) only support rate=65!\n", wanted.rate);
        return ARVO_EINVAL;
    }
    settings checked = wanted;
    checked.is_wide = 0;
    const char *fault = find_fault(wanted.is_wide ? wanted : checked);
    if (fault) {
        cmd_printf("%s\n", fault);
        return ARVO_EINVAL;
    }
    return begin_to_send(wanted, tone_index);
}

int arvo_etf_stop_tx(const settings &)
{
    if (!test.is_sending) {
        cmd_printf("please start tx first,then stop tx\n");
        return ARVO_EINVAL;
    }
    test.is_sending = false;
    return set_channel(false, running);
}

int write_command(const char *format, int first, int second)
{
    char text[32];
    int length = std::snprintf(text, sizeof text, format, first, second);
    WIFI_LOG(LOG_INFO, "CMD:%s\n", text);
    return wsm_write_mib(MIB_COMMAND, as_byte_span({text, static_cast<std::size_t>(length)}), 0);
}

int set_test_mode(std::uint8_t on)
{
    return wsm_write_mib(MIB_ETF_MODE, {&on, 1}, 0);
}

int arvo_etf_start_rx(const settings &wanted)
{
    bool is_good = wanted.channel >= 1 && wanted.channel <= last_channel &&
                   (wanted.is_wide == 0 ||
                    (wanted.is_wide == 1 && wanted.channel > 1 && wanted.channel <= last_wide));
    if (!is_good) {
        cmd_printf("invalid 40M rate,channel == 1 OR channel > 11 is not support\n");
        return ARVO_EINVAL;
    }
    test.is_receiving = true;
    set_test_mode(1);
    return write_command("monitor 1 %d %d ", wanted.channel, wanted.is_wide);
}

int arvo_etf_stop_rx(const settings &)
{
    if (!test.is_receiving) {
        cmd_printf("please start rx first,then stop rx\n");
        return ARVO_EINVAL;
    }
    test.is_receiving = false;
    int result = write_command("monitor 0 %d %d ", 1, 1);
    set_test_mode(0);
    return result;
}

// --- the command

// The number behind the key; the first one counts.
int find_number(int argc, char **argv, std::string_view key)
{
    for (int i = 2; i < argc; ++i) {
        std::string_view word = argv[i];
        if (!word.starts_with(key))
            continue;
        word.remove_prefix(key.size());
        int value = 0;
        std::from_chars(word.data(), word.data() + word.size(), value);
        return value;
    }
    return 0;
}

constexpr struct {
    std::string_view name;
    int (*run)(const settings &wanted);
    bool starts;
} tests[] = {
    {"startTX", arvo_etf_start_tx, true}, {"stopTX", arvo_etf_stop_tx, false},
    {"startRX", arvo_etf_start_rx, true}, {"stopRX", arvo_etf_stop_rx, false},
    {"sgt", arvo_etf_single_tone, true},
};

void arvo_etf_reset_sta_mode()
{
    arvo_wifi_off(WIFI_INTF_UAP);
    arvo_wifi_off(WIFI_INTF_STA);
    arvo_wifi_on(WIFI_INTF_STA);
}

int run_tuning(std::string_view name, int argc, char **argv)
{
    constexpr int most_power = 16;
    bool is_power = name.starts_with("power");
    if (!is_power && !name.starts_with("adaptive"))
        return CMD_OK;
    int value = find_number(std::min(argc, 3), argv, is_power ? "pwr" : "adap");
    if (is_power && std::abs(value) > most_power) {
        cmd_printf("power level is not supported!\nonly support -16~16(integer, interval:1)!\n");
        return -1;
    }
    arvo_etf_reset_sta_mode();
    write_command(is_power ? "set_rate_txpower_mode %d " : "set_adaptive %d ", value, 0);
    return CMD_OK;
}

int wifi_constfreqtest(int argc, char **argv)
{
    if (argc < 2 || !arvo_wifi_is_ready()) {
        cmd_printf("priv==NULL\n");
        return CMD_OK;
    }
    settings wanted{find_number(argc, argv, "ch"), find_number(argc, argv, "rt"),
                    find_number(argc, argv, "bw")};
    std::string_view name = argv[1];
    for (const auto &known : tests) {
        if (!name.starts_with(known.name))
            continue;
        if (known.starts && (test.is_sending || test.is_receiving)) {
            cmd_printf("Error! already ETF_bStartRx/ETF_bStartTx, please stop first!\n");
            return CMD_OK;
        }
        if (known.starts)
            arvo_etf_reset_sta_mode();
        known.run(wanted);
        return CMD_OK;
    }
    return run_tuning(name, argc, argv);
}

}  // namespace

bool arvo_radio_test_scan_ended()
{
    if (!test.scans)
        return false;
    test.scans = test.is_sending;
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
