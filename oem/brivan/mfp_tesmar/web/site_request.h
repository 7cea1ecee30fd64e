// site_request.h: what the site's handlers share. Each handler answers its request before it
// returns.
#pragma once

#include "common/network/http/http_reply.h"
#include "common/network/web/includes.h"
#include "common/network/web/web_values.h"

struct site_request {
    http_request_t handle;
    request_head head;
    const char *page;  // the file that it shows, or that holds its form; null: none
};

// Answers with the request's page. Adds the variables that all pages know, and those of this page.
void site_show(const site_request &request, page_context context = {},
               http_status_t status = http_ok);
// Shows the form's page again with the fault and what the user had entered, as a bad request.
void site_show_fault(const site_request &request, const web_fault &fault,
                     const http_pairs &entered = {});
// Sends the browser back to the form's page, which then has the variable `done`.
void site_show_done(const site_request &request, std::string_view done);

// Reads the fields that the browser has sent. Nothing when the request has been answered with an
// error.
std::optional<http_pairs> site_read_form(const site_request &request);
// Saves the request's form. Returns false when it has answered with an error.
bool site_save_form(const site_request &request);

// --- network_page.cpp

void site_save_network(const site_request &request);
void site_restore_network(const site_request &request);

// --- address_page.cpp

// The lists of addresses.html: contacts, groups and FTP servers.
std::vector<page_list> site_address_lists();
void site_save_contact(const site_request &request);
void site_save_group(const site_request &request);
void site_save_ftp_server(const site_request &request);

// --- email_page.cpp

// The variables of email.html: whether a test mail is on its way, and how the last one ended.
http_pairs site_email_variables();
void site_send_test_mail(const site_request &request);

// --- admin_page.cpp

// The variables of admin.html: what the printer's certificate says.
http_pairs site_certificate_variables();
void site_change_password(const site_request &request);
void site_send_certificate(const site_request &request);
void site_send_signing_request(const site_request &request);
void site_import_certificate(const site_request &request);
void site_renew_certificate(const site_request &request);
void site_upload_firmware(const site_request &request);
