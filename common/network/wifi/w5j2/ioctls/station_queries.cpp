#include "common/network/wifi/w5j2/ioctls/station_queries.h"

#include <algorithm>

#include "common/network/wifi/w5j2/ioctls/station_wext.h"

int wosl_req_stats(dlan_interface &iface, dlan_counters &counters)
{
    dlan_request_rec request{WLAN_REQ_STATISTICS, DLAN_GET};
    int status = wosl_request_ioctl(iface, request);
    if (status == 0)
        counters = request.read<dlan_counters>();
    return status;
}

std::vector<std::uint8_t> wosl_req_supported_rates(dlan_interface &iface)
{
    constexpr std::size_t most = 32;
    dlan_request_rec request{WLAN_REQ_SUPPORTED_RATES, DLAN_GET};
    if (wosl_request_ioctl(iface, request) != 0)
        return {};
    auto rates = request.bytes(dlan_first_value, most);
    return {rates.begin(), std::ranges::find(rates, 0)};
}

std::vector<dlan_channel> wosl_req_channel_list(dlan_interface &iface)
{
    constexpr std::size_t most = 128;
    dlan_request_rec request{WLAN_REQ_CHANNEL_LIST, DLAN_GET};
    if (wosl_request_ioctl(iface, request) != 0)
        return {};
    // The answer has the number of channels (4), and then their records.
    constexpr std::size_t records_at = dlan_first_value + 4;
    std::vector<dlan_channel> channels(std::min<std::size_t>(request.get(dlan_first_value), most));
    for (std::size_t i = 0; i < channels.size(); ++i)
        channels[i] = request.read<dlan_channel>(records_at + i * sizeof(dlan_channel));
    return channels;
}

std::uint32_t wosl_req_bss_mode(dlan_interface &iface)
{
    std::uint32_t mode = iface.core().net_mode;
    wosl_get_value(iface, WLAN_REQ_BSS_MODE, mode);
    return mode == WLAN_INFRASTRUCTURE ? IW_MODE_INFRA
           : mode == WLAN_IBSS         ? IW_MODE_ADHOC
                                       : IW_MODE_AUTO;
}

int wosl_set_radio(dlan_interface &iface, std::uint8_t on)
{
    if (on > 1)
        return -EINVAL;
    return error_of(wosl_set_value(iface, WLAN_REQ_RADIO, on));
}

int wosl_user_scan(dlan_interface &iface, byte_span plan)
{
    if (wosl_wait_for_scan() != 0)
        return -1;
    dlan_request_rec scan{WLAN_REQ_SCAN_BY_PLAN, DLAN_SET};
    auto room = scan.bytes(scan_plan_at, sizeof(user_scan_config));
    std::ranges::copy(plan.first(std::min(plan.size(), room.size())), room.begin());
    int status = wosl_request_ioctl(iface, scan);
    if (status == 0)
        wosl_send_scan_event();
    return status;
}
