// control_commands.cpp: private commands that act on the interface, or on the whole module.
#include <algorithm>
#include <string>

#include "common/base/debug/dbg.h"
#include "common/network/wifi/w5j2/ioctls/command_handlers.h"
#include "common/network/wifi/w5j2/ioctls/station_queries.h"

namespace {

void reply(wireless_request &request, std::uint32_t value)
{
    *static_cast<std::uint32_t *>(request.data.pointer) = value;
    request.data.length = 1;
}

}  // namespace

int run_nothing(dlan_interface &, wireless_request &)
{
    return 0;
}

int run_usb_suspend(dlan_interface &, wireless_request &)
{
    return wosl_suspend_card();
}

int run_version(dlan_interface &, wireless_request &request)
{
    std::string text = wosl_fw_version_text();
    if (request.data.pointer)
        std::ranges::copy(text, static_cast<char *>(request.data.pointer));
    request.data.length = static_cast<std::uint16_t>(text.size());
    return 0;
}

// Brings the module and the driver back to where they were after the start.
int run_warm_reset(dlan_interface &iface, wireless_request &)
{
    int result = wosl_reset_connections(iface, true);
    wosl_reset_priv_state(dlan_station_interface());
    wosl_reset_priv_state(dlan_uap_interface());
    dlan_request_rec reset{WLAN_REQ_WARM_RESET, DLAN_SET};
    return ask(iface, reset) == 0 ? result : -EFAULT;
}

// "deauth" may name a station. "STOP", which has no sub-command, takes no arguments.
int run_disconnect(dlan_interface &iface, wireless_request &request, const private_command &command)
{
    constexpr std::size_t address_at = 2;  // in a socket address
    wifi_address peer{};
    if (command.sub != 0 && request.data.length != 0)
        std::copy_n(static_cast<const std::uint8_t *>(request.data.pointer) + address_at,
                    peer.size(), peer.begin());
    return wosl_req_disconnect(iface, peer) == 0 ? 0 : -EFAULT;
}

int run_wps_session(dlan_interface &iface, wireless_request &request)
{
    const auto *bytes = static_cast<const std::uint8_t *>(request.data.pointer);
    bool on = request.data.length != 0 && bytes[0] == 1;
    return wosl_set_value(iface, WLAN_REQ_WPS_SESSION, on) == 0 ? 0 : -EFAULT;
}

// 0 for the station, 1 for the printer's own network. Unlike with reply(), the caller's length
// stays as it is.
int run_bss_type(dlan_interface &iface, wireless_request &request)
{
    *static_cast<std::uint32_t *>(request.data.pointer) = iface.if_index;
    return 0;
}

int run_radio(dlan_interface &iface, wireless_request &request)
{
    if (request.data.length != 0)
        return wosl_set_radio(iface, static_cast<std::uint8_t>(integers_of(request)[0]));
    dlan_connection_info info{};
    wosl_req_bss_info(iface, info);
    reply(request, info.radio_on);
    return 0;
}

// Whether the station comes back by itself to a network that it has lost.
int run_reassociation(dlan_interface &iface, wireless_request &request)
{
    if (request.data.length != 0)
        wosl_set_reassociation(iface, integers_of(request)[0] != 0);
    else
        reply(request, iface.reassoc_enabled);
    return 0;
}

int run_rate(dlan_interface &iface, wireless_request &request)
{
    constexpr std::uint32_t automatic = dlan_interface::automatic_rate;
    if (request.data.length == 0) {
        dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_GET};
        int result = ask(iface, rate);
        if (result == 0)
            reply(request, rate.get(rate_automatic_at) ? automatic : rate.get(rate_value_at));
        return result;
    }
    auto value = static_cast<std::uint32_t>(integers_of(request)[0]);
    if (!is_rate_number(value))
        return -EINVAL;
    dlan_request_rec rate{WLAN_REQ_RATE_CONFIG, DLAN_SET};
    rate.set(rate_automatic_at, value == automatic);
    rate.set(rate_value_at, value);
    int result = ask(iface, rate);
    if (result == 0)
        iface.fixed_rate = static_cast<std::uint16_t>(value);
    return result;
}

int run_statistics(dlan_interface &iface, wireless_request &request)
{
    constexpr const char *names[] = {
        "mcasttxframe",   "failed",         "retry",          "multiretry",
        "framedup",       "rtssuccess",     "rtsfailure",     "ackfailure",
        "rxfrag",         "mcastrxframe",   "fcserror",       "txframe",
        "wepicverrcnt-1", "wepicverrcnt-2", "wepicverrcnt-3", "wepicverrcnt-4"};
    dlan_counters counters{};
    if (wosl_req_stats(iface, counters) != 0)
        return -EFAULT;
    if (!request.data.pointer)
        return 0;
    auto *text = static_cast<char *>(request.data.pointer);
    int length = dbg_snprintf(text, statistics_text_size, "\n");
    for (unsigned i = 0; i < counters.size(); ++i)
        length += dbg_snprintf(text + length, statistics_text_size - length, "%-16s %lu\n",
                               names[i], counters[i]);
    request.data.length = static_cast<std::uint16_t>(length + 1);
    return 0;
}
