/*
 * Counts the print jobs that guests have running and notes the network's channel when the first
 * one begins. A job object adds itself when it is built and takes itself off when it is destroyed,
 * so it must live as long as the job. While the count is above zero, scan code gets that channel
 * as its limit. One mutex guards count and channel together.
 */
#include "common/network/wifi/interface/uap_print_jobs.h"

#include "common/network/dhcp_server/dhcp_settings.h"
#include "common/network/wifi/settings/wifi_settings.h"
#include "common/network/wifi/wifi_log.h"
#include "kits/kernel/guards.h"

namespace {

struct {
    tx_mutex lock{.name = "wifi_uap_printing_uap_mutex", .inherit = true};
    unsigned count = 0;
    unsigned channel = 0;
} jobs;

bool uap_is_enabled()
{
    return wifi_intf_get_var(WIFI_INTF_UAP, WIFI_IS_ENABLED) != 0;
}

// The printer's address in its own network is that of the DHCP server.
bool comes_from_guest(const tm_sockaddr &own)
{
    return own.family == TM_AF_INET && own.ipv4 == dhcpd_var_get().serverAddress;
}

tm_sockaddr own_end_of(http_request_t request)
{
    tm_sockaddr own{};  // stays empty for USB
    http_resource_get_local_address(request, &own);
    return own;
}

}  // namespace

wifi_uap_print_job::wifi_uap_print_job(http_request_t request)
    : wifi_uap_print_job{own_end_of(request)}
{
}

// The decision is made once and kept, so the destructor takes off exactly what was added, even
// when the network is switched off in between.
wifi_uap_print_job::wifi_uap_print_job(const tm_sockaddr &own)
    : is_counted_{uap_is_enabled() && comes_from_guest(own)}
{
    if (!is_counted_)
        return;
    mutex_guard guard{jobs.lock};
    if (jobs.count++ > 0)
        return;
    WIFI_LOG(LOG_INFO, "WiFi: print job active on uAP - locking down scans\n");
    jobs.channel = wifi_intf_get_info(WIFI_INTF_UAP).channel;
}

wifi_uap_print_job::~wifi_uap_print_job()
{
    if (!is_counted_)
        return;
    mutex_guard guard{jobs.lock};
    if (--jobs.count == 0)
        WIFI_LOG(LOG_INFO,
                 "WiFi: all uAP print jobs complete - scans now unlocked to all channels\n");
}

unsigned wifi_uap_scan_channel_lock()
{
    mutex_guard guard{jobs.lock};
    // Jobs may still be counted after the network was switched off; its channel then no longer
    // limits scans.
    if (jobs.count == 0 || !uap_is_enabled())
        return 0;
    WIFI_LOG(LOG_INFO, "WIFI: Print job active on uAP - scan restricted to channel %d\n",
             jobs.channel);
    return jobs.channel;
}
