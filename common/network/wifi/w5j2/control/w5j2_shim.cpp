/*
 * Turns calls of the control code into requests to the driver. Those of the Wireless Extensions go
 * through w5j2_send_request, private commands go by name through w5j2_station_command, and the
 * module's own commands travel inside the private command "hostcmd". Attempts to join a network
 * end in follow_station, which stores the channel that the station has got, or counts the failure.
 * `shim` keeps what has to last between calls: the mode, the failures and the channels.
 */
#include "common/network/wifi/w5j2/control/w5j2_shim.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "common/base/bytes/byte_writer.h"
#include "common/base/text/str.h"
#include "common/devices/config/wifi_config.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/configuration/wifi_config.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/w5j2/commands/command_codes.h"
#include "common/network/wifi/w5j2/ioctls/private_commands.h"
#include "common/network/wifi/w5j2/ioctls/station_wext.h"
#include "common/network/wifi/wifi_log.h"

namespace {

constexpr std::uint16_t sequence_number = 3;  // until the driver writes its own

constexpr unsigned failures_before_move = 5;

struct {
    // The last mode that the driver accepted; WlanSetEssid goes by it.
    wifi_comm_mode_t mode = WIFI_INFRASTRUCTURE;
    // Failed associations in a row, while the printer's own network keeps the module on a channel.
    unsigned failures = 0;
    std::uint8_t target_channel = 0, moved_for_channel = 0;
} shim;

// While the printer's own network runs, the station can't reach networks on other channels. So
// after some failures, the printer's network moves to that channel, once for each.
void count_failure()
{
    if (!wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED) || shim.target_channel == 0)
        return;
    ++shim.failures;
    // Five failures in a row pass; the sixth resets the count and may move the network.
    if (shim.failures <= failures_before_move)
        return;
    shim.failures = 0;
    if (shim.moved_for_channel == shim.target_channel)
        return;
    // Another move for this channel needs a successful join first, or a move for a different
    // channel.
    shim.moved_for_channel = shim.target_channel;
    WIFI_LOG(LOG_INFO, "\nUAP Failed STA Association Countermeasure\n\n");
    startApplyUapTimer();
}

// The module is on one channel at a time, so the printer's own network follows the station.
void wifi_intf_store_current_channel(std::uint8_t channel)
{
    // Compared before the loop below stores the new channel, after which no difference would be
    // left.
    if (wifi_intf_get_var(WIFI_INTF_UAP, WIFI_CHANNEL) != channel)
        startApplyUapTimer();
    for (std::uint8_t iface = 0; iface < WIFI_INTF_NUM; ++iface)
        if (iface == WIFI_INTF_STA || wifi_intf_get_var(iface, WIFI_IS_ENABLED))
            wifi_intf_set_var(iface, WIFI_CHANNEL, channel);
}

// Goes on after an attempt to join the station's network, which gave this result. Returns 0 or -1.
int follow_station(int result)
{
    if (result != 0) {
        count_failure();
        return -1;
    }
    // After a success, and once a target is set again, a new series of failures may move the
    // printer's network even for the same channel.
    shim.target_channel = shim.moved_for_channel = 0;
    shim.failures = 0;
    int channel = WlanGetChannel();
    WIFI_LOG(LOG_INFO, "WlanSetEssid: STA channel set to %d\n", channel);
    // WlanGetChannel gives -1 when the driver refuses. In all these cases nothing is stored, and
    // the caller gets -1 although the driver accepted the join.
    if (channel <= 0 || channel >= first_5ghz_channel) {
        WIFI_LOG(LOG_WARNING, "WlanSetEssid ERROR Scan restriction in place!\n");
        return -1;
    }
    wifi_intf_store_current_channel(static_cast<std::uint8_t>(channel));
    return 0;
}

}  // namespace

int w5j2_send_request(std::uint32_t number, wireless_request &request)
{
    str_copy(request.name, sizeof request.name, station_interface);
    return w5j2_current_driver().request(number, request) == 0 ? 0 : -1;
}

int w5j2_command(const char *iface, std::uint32_t number, std::uint16_t sub, void *data,
                 std::uint16_t length)
{
    wireless_request request;
    str_copy(request.name, sizeof request.name, iface);
    request.data = {data, length, sub};
    int result = w5j2_current_driver().command(number, request);
    if (result != 0)
        WIFI_LOG(LOG_WARNING, "Failed WlanIoctl command 0x%X for %s\n", number, iface);
    // This is the length as the driver left it. It may be 0 after a success, so callers test for
    // less than 0.
    return result == 0 ? request.data.length : -1;
}

// `length` counts in the unit of the command: bytes for "hostcmd" and "getscantable", but numbers
// of 32 bits for "getsignal" and "regrdwr".
int w5j2_station_command(std::string_view name, void *data, std::uint16_t length)
{
    const private_command &command = wosl_private_command(name);
    return w5j2_command(station_interface, command.number, command.sub, data, length);
}

void w5j2_set_sta_target_channel(std::uint8_t channel)
{
    shim.target_channel = channel;
}

std::uint8_t w5j2_take_sta_target_channel()
{
    // Clears the target, so that failures aren't counted until it is set again.
    return std::exchange(shim.target_channel, 0);
}

// --- the station's network

int WlanSetMode(wifi_comm_mode_t mode)
{
    bool is_ad_hoc = mode == WIFI_AD_HOC;
    WIFI_LOG(LOG_INFO, "WlanSetMode: %s\n", is_ad_hoc ? "ADHOC" : "INFRASTRUCTURE");
    // Sent whether or not there is a link, and before the mode changes. A failure is only logged.
    if (is_ad_hoc && w5j2_station_command("deauth", nullptr, 0) < 0)
        WIFI_LOG(LOG_WARNING, "WlanSetMode: set mode Ad-Hoc Stop failed\n");
    wireless_request request;
    request.mode = mode;
    if (w5j2_send_request(SIOCSIWMODE, request) != 0) {
        WIFI_LOG(LOG_ERR, "WlanSetMode: ERROR: set mode failed.\n");
        return -1;
    }
    shim.mode = mode;
    return 0;
}

int WlanSetEssid(const char *ssid, bool skip)
{
    WIFI_LOG(LOG_INFO, "WlanSetEssid = %s skip %d\n", ssid, skip);
    if (!skip && shim.mode == WIFI_AD_HOC)
        WlanSetReassocCtrl(false);
    char name[wifi_ssid_field] = {};
    str_copy(name, sizeof name, ssid);
    wireless_request request;
    request.data = {name, static_cast<std::uint16_t>(std::strlen(name)),
                    skip ? wext_join_without_scan : wext_join_this};
    int result = w5j2_send_request(SIOCSIWESSID, request);
    if (result != 0)
        WIFI_LOG(LOG_WARNING, "WlanSetEssid ERROR failed to set essid\n");
    return follow_station(result);
}

int WlanSetWAP(const wifi_address &bssid)
{
    wireless_request request;
    request.address = {.family = wext_ethernet};
    std::ranges::copy(bssid, request.address.bytes);
    return w5j2_send_request(SIOCSIWAP, request);
}

// Joins by address instead of name, with the same consequences. WlanSetWAP alone leaves the stored
// channels and the failures untouched.
int WlanJoinAccessPoint(const wifi_address &bssid)
{
    return follow_station(WlanSetWAP(bssid));
}

void WlanShimCDeauth()
{
    // Done even when there is no link, in which case no deauth follows.
    WlanSetReassocCtrl(false);
    w5j2_station state{};
    w5j2_current_driver().get_station(state);
    WIFI_LOG(LOG_INFO, "%s: media_connected = %d\n", __func__, state.link_up);
    if (state.link_up)
        w5j2_station_command("deauth", nullptr, 0);
}

int WlanSetChannel(std::uint8_t channel)
{
    constexpr std::uint8_t default_ad_hoc_channel = 7;
    wireless_request request;
    // The channel goes out in `mantissa`, while WlanGetChannel finds it in `index`. Channel 0 asks
    // for the default, 7.
    request.frequency = {.mantissa = channel ? channel : default_ad_hoc_channel};
    return w5j2_send_request(SIOCSIWFREQ, request);
}

int WlanGetChannel()
{
    wireless_request request;
    request.frequency = {};
    return w5j2_send_request(SIOCGIWFREQ, request) == 0 ? request.frequency.index : -1;
}

// --- the radio

int WlanGetRate()
{
    wireless_request request;
    request.parameter = {};
    return w5j2_send_request(SIOCGIWRATE, request) == 0 ? request.parameter.value : -1;
}

int WlanSetTxPower(int dbm, int fixed, int disabled)
{
    wireless_request request;
    request.parameter = {dbm, static_cast<std::uint8_t>(fixed), static_cast<std::uint8_t>(disabled),
                         0};
    return w5j2_send_request(SIOCSIWTXPOW, request);
}

int WlanGetTxPower()
{
    wireless_request request;
    request.parameter = {};
    return w5j2_send_request(SIOCGIWTXPOW, request) == 0 ? request.parameter.value : -1;
}

void WlanSetReassocCtrl(bool on)
{
    std::uint32_t value = on;
    w5j2_station_command("reassoctrl", &value, 1);
}

int WlanSetRegion(std::uint32_t code)
{
    return w5j2_station_command("regioncode", &code, 1) < 0 ? -1 : 0;
}

int WlanSetWwsConfig(bool on)
{
    std::uint32_t value = on;
    return w5j2_station_command("wwscfg", &value, 1) < 0 ? -1 : 0;
}

int WlanSetTxAntenna()
{
    std::uint32_t any = 0xFFFF;
    return w5j2_station_command("antcfg", &any, 1) < 0 ? -1 : 0;
}

int WlanGetSignal(std::int32_t *dbm)
{
    std::int32_t words[2] = {1, 2};  // of the strengths (1), the average of the beacons (2)
    // The driver puts its answer in place of the selection. After a failure the caller gets 0 dBm,
    // which only the result tells from a measured 0.
    int result = w5j2_station_command("getsignal", words, std::size(words));
    *dbm = result < 0 ? 0 : words[0];
    return result < 0 ? -1 : 0;
}

int WlanGetFwVersion(bool extended, char *text, std::size_t size)
{
    char answer[128] = {};  // "verext" takes one number from it: 0, for the first text
    int length = w5j2_station_command(extended ? "verext" : "version", answer, 1);
    if (length < 0)
        return -1;
    str_copy(text, size, answer);
    return 0;
}

int WlanReadRegister(std::uint32_t type, std::uint32_t offset, std::uint32_t *value)
{
    std::uint32_t words[] = {type, offset};
    // Two numbers ask for a read, and the value comes back in the first. WlanWriteRegister sends
    // three under the same name.
    int result = w5j2_station_command("regrdwr", words, std::size(words));
    *value = result < 0 ? 0 : words[0];
    return result < 0 ? -1 : 0;
}

int WlanWriteRegister(std::uint32_t type, std::uint32_t offset, std::uint32_t value)
{
    std::uint32_t words[] = {type, offset, value};
    return w5j2_station_command("regrdwr", words, std::size(words)) < 0 ? -1 : 0;
}

// --- the module's own commands: code, size, sequence number, result, and the payload

namespace {

constexpr std::size_t longest_answer = 2048;  // in bytes, as "hostcmd" counts
// WlanGetTxPwrlimitCfg hands its caller's buffer to run_host_command, which offers the driver 2048
// bytes of it.
static_assert(longest_answer <= wifi_power_limits_size);

void write_header(byte_writer &out, std::uint16_t code, std::size_t size)
{
    out.le16(code);
    // Counts the 8 bytes of this header too: 12 with a payload of 4.
    out.le16(static_cast<std::uint16_t>(size));
    out.le16(sequence_number);
    out.le16(0);
}

// The answer replaces the command, whose size stands in its header.
int run_host_command(std::uint8_t *buffer)
{
    // The length is that of the whole buffer, not of the command, so `buffer` needs 2048 bytes
    // even for a command of 12.
    return w5j2_station_command("hostcmd", buffer, longest_answer) < 0 ? -1 : 0;
}

// Drops the answer.
int send_host_command(byte_span sent)
{
    std::vector<std::uint8_t> buffer(longest_answer);
    std::ranges::copy(sent, buffer.begin());
    return run_host_command(buffer.data());
}

}  // namespace

int WlanEnableEdMAC(std::uint8_t lower, std::uint8_t upper)
{
    constexpr std::uint16_t on = 1;
    std::uint8_t bytes[12];
    byte_writer out{bytes};
    write_header(out, WLAN_CMD_ENERGY_DETECT, sizeof bytes);
    out.le16(on);
    // The upper value goes first, opposite to the order of the parameters.
    out.u8(upper);
    out.u8(lower);
    return send_host_command(bytes);
}

int WlanGetTxPwrlimitCfg(std::uint8_t *limits)
{
    constexpr std::size_t size = 12;
    constexpr std::uint16_t get = 0;
    // The command takes only 12 bytes, but `limits` must have room for the longest answer, which
    // overwrites it from the start.
    byte_writer out{std::span{limits, size}};
    write_header(out, WLAN_CMD_REGION_POWER, size);
    out.le16(get);
    out.le16(0);
    return run_host_command(limits);
}

int WlanSetTxPwrlimitCfg(std::uint8_t region)
{
    const std::uint8_t *limits;
    if (wifi_cal_config(region, &limits) != 0)
        return -1;
    // Sent as it stands, without write_header, so the stored table must begin with a header of its
    // own.
    return send_host_command({limits, wifi_cal_size});
}
