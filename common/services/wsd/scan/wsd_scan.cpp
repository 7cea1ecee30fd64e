#include "common/services/wsd/scan/wsd_scan.h"

#include "common/services/wsd/scan/wsd_scan_commands.h"
#include "common/services/wsd/scan/wsd_scan_events.h"
#include "common/services/wsd/scan/wsd_scan_ticket.h"
#include "common/services/wsd/scan/wsd_scanapp.h"
#include "common/services/wsd/scan/wsd_scanto_api.h"
#include "common/services/wsd/wsd_config.h"

namespace {

constexpr service_operation operations[] = {
    {"CreateScanJob", wsd_scan_create_scan_job},
    {"RetrieveImage", wsd_scan_retrieve_image},
    {"CancelJob", wsd_scan_cancel_scan_job},
    {"ValidateScanTicket", wsd_scan_validate_ticket},
    {"GetScannerElements", wsd_scan_get_scanner_elements},
    {"GetJobElements", wsd_scan_get_job_elements},
    {"GetActiveJobs", wsd_scan_get_active_jobs},
    {"GetJobHistory", wsd_scan_get_job_history},
};

}  // namespace

const web_service wsd_scan_service{
    .path = "/scanner",
    .name_space = wsd_scan_namespace,
    .prefix = "wscn",
    .type = "ScannerServiceType",
    .device_type = "ScanDeviceType",
    .id = wsd_oem_get_config().scanner_id,
    .operations = operations,
    .wsdl = "WSDScanService.wsdl",
    .on_subscribe = wsd_scanto_subscribe,
    .on_unsubscribe = wsd_scanto_unsubscribe,
};

void wsd_scan_init()
{
    wsd_scan_events_init();
    wsd_scanapp_init();
    wsd_scan_cmd_register();
    web_service_register(wsd_scan_service);
}
