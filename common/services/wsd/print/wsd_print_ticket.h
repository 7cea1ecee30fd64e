// wsd_print_ticket.h: the print ticket: what a client may ask for, and what it gets by default.
//
// The document itself says how it is printed. So a ticket is only checked, and not kept.
#pragma once

#include <string>

#include "common/network/xml/xml.h"
#include "common/pages/settings/printvar.h"

// Returns the name of an element that the ticket insists on and the printer doesn't support, or
// null.
const char *wsd_print_check_ticket(const xml_element_t &ticket);

// These write the content of a "PrintTicket", a "DocumentProcessing", and a list of what such an
// element may be.
void wsd_get_print_ticket(xml_writer &out, const std::string &job_name,
                          const std::string &user_name);
void wsd_print_get_document_processing(xml_writer &out);
void wsd_print_write_allowed_processing(xml_writer &out);

// The names that Windows knows. For what it has no name for: "any" and "anySupportedType".
std::string wsd_print_size_name(std::uint32_t code);
std::string wsd_print_type_name(std::uint16_t code);

tray_config_t wsd_print_get_trays();
