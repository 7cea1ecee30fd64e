// wsd_elements.h: what the print and the scan service do with elements of tickets and answers.
#pragma once

#include <span>

#include "common/network/web_services/web_service.h"

struct wsd_job;

// Whether the client insists on what this element of its ticket says.
bool wsd_must_honor(const xml_element_t &element);

// --- answers to requests for elements of the printer, the scanner or a job by their names

struct wsd_element {
    std::string_view name;  // without the service's prefix
    // Writes its content. Elements of the device ignore the job.
    void (*write)(xml_writer &out, const wsd_job &job);
};

// Writes the element `list` with an "ElementData" for each name in the request. Returns a fault for
// a name that isn't in the table.
soap_result wsd_write_elements(service_call &call, const web_service &service, const char *list,
                               std::span<const wsd_element> table, const wsd_job &job);
