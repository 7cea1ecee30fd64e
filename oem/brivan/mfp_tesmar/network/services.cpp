// services.cpp: the network services that start once the interfaces exist.
#include "common/network/applications/net_app.h"
#include "common/network/channels/net_io.h"
#include "common/network/services/dns/dns.h"
#include "common/network/services/ttcp/ttcp.h"

// In this order: the channels, the raw print and scan ports, DNS, LPD, the throughput test.
void net_app_start_services()
{
    net_io_init();
    dns_init();
    ttcp_init();
}
