// wsd_print_elements.h: what clients read about the printer and its jobs.
#pragma once

#include "common/network/web_services/web_service.h"
#include "common/pages/status/status_words.h"

struct wsd_job;

soap_result wsd_print_get_printer_elements(service_call &call);
soap_result wsd_print_get_job_elements(service_call &call);

// --- parts that events have, too

// The printer's state and its reasons, as both "PrinterStatus" and "StatusSummary" have them.
void wsd_print_write_state(xml_writer &out, print_status word);
// The content of "JobStatus", of "JobSummary", and of "JobEndState".
void wsd_print_get_job_status(xml_writer &out, const wsd_job &job);
void wsd_print_write_job_summary(xml_writer &out, const wsd_job &job);
void wsd_print_write_job_end(xml_writer &out, const wsd_job &job);
// A "ConsumableEntry". Consumables are numbered from 0.
void wsd_print_fill_consumable(xml_writer &out, unsigned consumable, unsigned percent_left);
// Its colour, such as "Black", or "unknown".
const char *wsd_print_consumable_name(unsigned consumable);
