// wsd_print_ticket.h: the print ticket: what a client may ask for, and what it gets by default.
//
// The document itself says how it is printed. So a ticket is only checked, and not kept.
#pragma once

#include <string>

#include "common/network/xml/xml.h"
#include "common/pages/settings/printvar.h"

constexpr int wsd_print_min_copies = 1, wsd_print_min_priority = 1;

// Returns the name of an element that the ticket insists on and the printer doesn't support, or
// null. Only the sides, the pages on a sheet, the quality and the resolution are checked.
const char *wsd_print_check_ticket(const xml_element_t &ticket);

// These write the content of a "PrintTicket" and of its "DocumentProcessing" with the printer's
// defaults, and the latter with all values that each element may have.
void wsd_get_print_ticket(xml_writer &out, const std::string &job_name,
                          const std::string &user_name);
void wsd_print_get_document_processing(xml_writer &out);
void wsd_print_write_allowed_processing(xml_writer &out);

// The names that Windows knows for the codes of common/pages/media/media.h. A code without a name
// gives "any" or "anySupportedType".
std::string wsd_print_size_name(std::uint32_t code);
std::string wsd_print_type_name(std::uint16_t code);

tray_config_t wsd_print_get_trays();
