// uap_print_jobs.h: while guests print over the printer's own network, scans stay on its channel.
// Elsewhere the module would hear nothing of them.
#pragma once

#include "common/network/http/http_resource.h"
#include "kits/tcpip/address.h"

// Counts a guest's print job while it lives.
class wifi_uap_print_job {
public:
    // `own` is the printer's end of the connection that brings the job. A job that comes another
    // way doesn't count.
    explicit wifi_uap_print_job(const tm_sockaddr &own);
    // The request that brings the job.
    explicit wifi_uap_print_job(http_request_t request);
    ~wifi_uap_print_job();
    wifi_uap_print_job(const wifi_uap_print_job &) = delete;
    wifi_uap_print_job &operator=(const wifi_uap_print_job &) = delete;

private:
    const bool is_counted_;
};

// The only channel that may be scanned now, or 0 when all may.
unsigned wifi_uap_scan_channel_lock();
