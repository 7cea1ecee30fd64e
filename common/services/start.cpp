/*
 * Lists the functions that start the network services, in two tables whose order counts: jobs come
 * before the services that make them, and WSD itself after the services it offers.
 */
#include "common/services/start.h"

#include "common/services/airprint/airprint.h"
#include "common/services/alerts/alerts.h"
#include "common/services/discovery/llmnr/llmnr.h"
#include "common/services/discovery/mdns/mdns.h"
#include "common/services/discovery/nbns/nbns.h"
#include "common/services/discovery/slp/slp.h"
#include "common/services/escl/escl.h"
#include "common/services/ipp/ipp.h"
#include "common/services/jobs/smjob.h"
#include "common/services/snmp/snmp.h"
#include "common/services/update/http_client.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/scan/wsd_scan.h"
#include "common/services/wsd/wsd.h"

namespace {

// clang-format off
constexpr void (*discovery[])() = {
    net_mdns_init,
    net_nbns_init,
    net_slp_init,
    net_llmnr_init,
    net_snmp_init,
};

constexpr void (*network_job[])() = {
    smjob_init,  // before those that make jobs
    airprint_init,
    ipp_init,
    escl_scan_init,
    wsd_print_init,
    wsd_scan_init,
    net_wsd_init,  // after its services
    email_init,
    http_client_init,
};
// clang-format on

}  // namespace

// start.h declares both tables extern, and has to be included here: a constexpr object would
// otherwise be local to this source, and other code couldn't link to it.
constexpr start_table discovery_services = discovery;
constexpr start_table network_job_services = network_job;
