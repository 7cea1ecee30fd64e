// pages.cpp: the demo page and the fax reports, and the table of builders.
#include "common/print/reports/pages/pages.h"

#include "common/print/reports/collector.h"
#include "common/print/reports/internal_page.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/platform.h"
#include "common/system/platform/product.h"

namespace {

constexpr std::string_view fax_titles[] = {
    "[  Fax Activity Page ]",      "[  Fax TX Page ]",         "[  Fax Power Failure Page ]",
    "[  Fax Configuration Page ]", "[  Fax phone book Page ]",
};

// A head and an empty section, in English whatever the language.
template <int title>
int ipage_fax_report_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log_page_start(language);
    ipage_begin_report_job(writer, language);
    ipage_draw_head_rules(writer);
    ipage_draw_title(writer, ipage_english, fax_titles[title]);
    ipage_draw_page_label(writer, 1);
    ipage_sections{writer, ipage_english}.section(ipage_first_section_y, "Fax Information");
    return ipage_report_tail(writer);
}

// The last four types have the same title.
constexpr ipage_builder fax_builders[ipage_last_fax_report - ipage_first_fax_report + 1] = {
    ipage_fax_report_page<0>, ipage_fax_report_page<1>, ipage_fax_report_page<2>,
    ipage_fax_report_page<3>, ipage_fax_report_page<4>, ipage_fax_report_page<4>,
    ipage_fax_report_page<4>, ipage_fax_report_page<4>,
};

int information_pages(ipage_writer &writer, std::uint16_t product_id, ipage_language language)
{
    content_printer_info_page(writer, product_id, language);
    return content_copyer_info_page(writer, product_id, language);
}

}  // namespace

int ipage_demo_page(ipage_writer &writer, std::uint16_t, ipage_language)
{
    const char *path = product_find_row(product.demo_pages, plat_get_machine_type()).path;
    ipage_log("Internal Page:demo file path = %s\n", path);
    int size = ipage_append_file(writer, path);
    if (size < 0) {
        ipage_log("Internal Page:error\n");
        return ipage_no_file;
    }
    ipage_log("Internal Page:demo prn file size = %d\n", size);
    ipage_page_count += 1;
    ipage_log_buffer(writer);
    return ipage_built;
}

void ipage_register_pages()
{
    ipage_set_builder(ipage_demo, ipage_demo_page);
    ipage_set_builder(ipage_information, information_pages);
    ipage_set_builder(ipage_network_configuration, content_net_config_page);
    ipage_set_builder(ipage_network_services, content_net_serve_page);
    ipage_set_builder(ipage_wifi_list, ipage_wifi_list_page);
    ipage_set_builder(ipage_wifi_wizard, ipage_wifi_wizard_page);
    ipage_set_builder(ipage_wifi_configuration, ipage_wifi_config_page);
    ipage_set_builder(ipage_menu_settings, content_menu_setting_page);
    ipage_set_builder(ipage_system_settings, content_system_setting_page);
    ipage_set_builder(ipage_contacts, ipage_contacts_page);
    ipage_set_builder(ipage_email_list, ipage_email_list_page);
    ipage_set_builder(ipage_mail_groups, content_mail_group_page);
    ipage_set_builder(ipage_ftp_list, ipage_ftp_list_page);
    std::uint8_t type = ipage_first_fax_report;
    for (ipage_builder builder : fax_builders)
        ipage_set_builder(type++, builder);
}

void ipage_log_page_start(ipage_language language)
{
    ipage_log(language == ipage_chinese
                  ? "Internal Page:start collect printer info page for chinese\n"
                  : "Internal Page:start collect printer info page for english\n");
}
