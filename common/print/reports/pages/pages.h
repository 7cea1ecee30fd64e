// pages.h: the builders of the report pages. Each appends complete jobs, counts their pages, and
// returns ipage_built or ipage_no_file. The product id makes no difference.
#pragma once

#include <cstdint>

#include "common/print/reports/writer/text.h"

struct ipage_writer;

constexpr int ipage_built = 1, ipage_no_file = -3;

int ipage_demo_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int content_printer_info_page(ipage_writer &writer, std::uint16_t product_id,
                              ipage_language language);
int content_copyer_info_page(ipage_writer &writer, std::uint16_t product_id,
                             ipage_language language);
int content_menu_setting_page(ipage_writer &writer, std::uint16_t product_id,
                              ipage_language language);
int content_system_setting_page(ipage_writer &writer, std::uint16_t product_id,
                                ipage_language language);
int content_net_config_page(ipage_writer &writer, std::uint16_t product_id,
                            ipage_language language);
int content_net_serve_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int ipage_wifi_wizard_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int ipage_wifi_config_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
// Scans first, which may take 40 s.
int ipage_wifi_list_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int ipage_contacts_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int ipage_email_list_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);
int content_mail_group_page(ipage_writer &writer, std::uint16_t product_id,
                            ipage_language language);
int ipage_ftp_list_page(ipage_writer &writer, std::uint16_t product_id, ipage_language language);

// Gives the collector these builders, and those of the fax reports.
void ipage_register_pages();

// The trace line with which several builders begin.
void ipage_log_page_start(ipage_language language);
