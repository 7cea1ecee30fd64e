// services.cpp: the network services that start once the interfaces exist, and the SNMP agent's
// settings.
#include "common/network/applications/net_app.h"
#include "common/network/dns/dns.h"
#include "common/network/ttcp/ttcp.h"
#include "common/services/channels/net_io.h"
#include "common/services/lpd/lpd.h"
#include "common/services/raw/raw_io.h"
#include "common/services/snmp/snmp.h"

void net_app_start_services()
{
    net_io_init();
    net_raw_print_init();
    net_raw_scan_init();
    dns_init();
    net_lpd_init();
    ttcp_init();
}

// The agent's defaults suit this product.
void net_snmp_oem_config(net_snmp_config *) {}
