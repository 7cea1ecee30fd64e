// internal_page.h: the thread "internal_page", which prints the printer's own pages on request.
//
// A request is the message MSG_INTERNAL_PAGE to IPAGEID, with the page's type in param1. The pages
// are in Chinese when the panel is, and else in English. A request waits until the interpreter
// has read the report before and begun to print it, and until there is memory for the next.
// docs/reports.md has the whole picture.
#pragma once

#include <cstdint>

// A type without a builder prints nothing, and is logged.
enum ipage_type_t : std::uint8_t {
    ipage_demo = 0,
    ipage_information = 1,
    ipage_wifi_list = 2,
    ipage_network_configuration = 3,
    ipage_network_services = 4,
    ipage_wifi_wizard = 5,
    ipage_wifi_configuration = 6,
    ipage_menu_structure = 7,
    ipage_menu_settings = 8,
    ipage_system_settings = 9,
    ipage_contacts = 10,
    ipage_email_list = 11,
    ipage_mail_groups = 12,
    ipage_ftp_list = 13,
    ipage_first_fax_report = 14,
    ipage_last_fax_report = 21,
    ipage_no_page = 128,  // an empty job
};

// Sends the request. Returns 0, or the router's error when too many reports wait already.
int ipage_print_request(std::uint8_t page_type);

// Starts the thread, and registers the builders, the command "ipage" and the ACL command that asks
// for a report.
void internal_page_init();
