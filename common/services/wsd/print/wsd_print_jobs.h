// wsd_print_jobs.h: the operations on print jobs. The network job manager prints them.
//
//   CreatePrintJob   Pending; aborted after a minute without a document
//   SendDocument     waits for its turn, and is answered when the document has been read to its
//                    end. Its pages may still be printing.
//   AddDocument      is always refused
//   CancelJob        at any time
#pragma once

#include "common/network/web_services/web_service.h"

struct wsd_job;

soap_result wsd_print_create_job(service_call &call);
soap_result wsd_print_send_document(service_call &call);
soap_result wsd_print_add_document(service_call &call);
soap_result wsd_print_cancel_job(service_call &call);

// Finds the job that the request names. If there is none, returns a fault with this detail, where
// "%d" stands for the job's id.
soap_result wsd_print_find_job(const service_call &call, const char *detail, wsd_job &job);
