// site_request.h: what the site's handlers share. Each handler answers its request before it
// returns.
#pragma once

#include "common/network/http/http_reply.h"
#include "common/network/web/includes.h"
#include "common/network/web/web_values.h"

struct site_request {
    http_request_t handle;
    request_head head;
    const char *page;  // the file that it shows, or that holds its form
};

// Adds the variables that all pages know.
void site_show(const site_request &request, page_context context = {},
               http_status_t status = http_ok);
// Shows the form's page again, with the fault.
void site_show_fault(const site_request &request, const web_fault &fault,
                     const http_pairs &entered = {});
// Sends the browser back to the form's page, which then has the variable `done`.
void site_show_done(const site_request &request, std::string_view done);

// Nothing when the request has been answered with an error.
std::optional<http_pairs> site_read_form(const site_request &request);
// Saves the request's form. Returns false when it has answered with an error.
bool site_save_form(const site_request &request);

// --- network_page.cpp

void site_save_network(const site_request &request);
void site_restore_network(const site_request &request);

// --- address_page.cpp

std::vector<page_list> site_address_lists();
void site_save_contact(const site_request &request);
void site_save_group(const site_request &request);
void site_save_ftp_server(const site_request &request);

// --- email_page.cpp

http_pairs site_email_variables();
void site_send_test_mail(const site_request &request);

// --- admin_page.cpp

http_pairs site_certificate_variables();
void site_change_password(const site_request &request);
void site_send_certificate(const site_request &request);
void site_send_signing_request(const site_request &request);
void site_import_certificate(const site_request &request);
void site_renew_certificate(const site_request &request);
void site_upload_firmware(const site_request &request);
