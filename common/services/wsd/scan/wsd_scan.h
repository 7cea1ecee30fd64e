// wsd_scan.h: the scan service of Web Services on Devices: computers scan without a driver, and can
// be chosen at the printer as the place where a scan goes (see wsd_scanto_api.h).
#pragma once

#include "common/network/web_services/web_service.h"
#include "kits/kernel/kernel.h"

struct wsd_job;

extern const web_service wsd_scan_service;

// During start-up, before the device is found.
void wsd_scan_init();

// Cancels a job on behalf of the printer's user. Returns 0, or -1: no such job runs.
int wsd_scan_cancel_job(std::uint32_t job_id);

// --- between the parts of the service

// The operations that clients call.
soap_result wsd_scan_create_scan_job(service_call &call);
soap_result wsd_scan_retrieve_image(service_call &call);
soap_result wsd_scan_cancel_scan_job(service_call &call);
soap_result wsd_scan_validate_ticket(service_call &call);

soap_result wsd_scan_get_job_elements(service_call &call);
soap_result wsd_scan_get_active_jobs(service_call &call);
soap_result wsd_scan_get_job_history(service_call &call);
soap_result wsd_scan_get_scanner_elements(service_call &call);

// "CoverOpen" or "MediaJam", or null. What stops the feeder stops all scans, since the user has to
// see to it.
const char *wsd_scan_get_condition();
// The same condition, or "AttentionRequired" while the scanner is out of service, or null: it takes
// jobs.
const char *wsd_scan_get_stop_reason();

// How long a request waits for the scanner to become free. Clients give up after 5 s.
constexpr std::uint32_t wsd_scan_longest_wait_ticks = 3 * TX_TICKS_PER_SECOND;

extern const soap_fault wsd_scan_job_id_not_found;
// The job that the request names, if there is one.
std::optional<wsd_job> wsd_scan_find_job(const service_call &call);
// Writes "JobState", its reason, and "ScansCompleted".
void wsd_scan_write_job_state(xml_writer &out, const wsd_job &job);
