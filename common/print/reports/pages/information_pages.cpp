// information_pages.cpp: the printer and copier information pages, and the system setting page.
#include <algorithm>

#include "common/pages/status/panel_notices.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"

namespace {

constexpr std::string_view information_title = "[  Printer Information Page ]";
constexpr int third_section_y = 4294;

constexpr char a4_log[] = "Internal Page:A4 and Letter pages = %d\n";
constexpr char a5_log[] = "Internal Page:A5 pages = %d\n";
constexpr char b5_log[] = "Internal Page:B5 and Executive pages = %d\n";
constexpr char others_log[] = "Internal Page:Other pages = %d\n";

// --- the printer

void draw_identity(ipage_sections &page)
{
    page.section(ipage_first_section_y, "Printer Information");
    page.text_of_oid("Product Name", OID_PLATFORM_PRINT_NAME_STRING,
                     "Internal Page:product name = %s\n");
    page.text_of_oid("USB Vender ID", OID_USB_DEVICE_VID, "Internal Page:usb verder id = %s\n");
    page.text_of_oid("Firmware Version", OID_PLATFORM_FW_VERSION,
                     "Internal Page:fw version = %s\n");
    char panel_version[panel_version_size];
    ui_get_panel_fw_version(panel_version);
    ipage_log("Internal Page:panel version = %s\n", panel_version);
    page.text("Panel Version", panel_version);
    page.number_of_oid("Memory Size", OID_MEMORY_TOTAL_SIZE_IN_MBYTES,
                       "Internal Page:memory size = %d\n", "MB");
    page.text("Printing Mode", "GDI");
    page.text_of_oid("Product Serial No.", OID_PLATFORM_PRODUCT_SERIAL_NUM,
                     "Internal Page:serial number = %s\n");
}

// The cartridge's counters by size may add up to more than its total. The shares shown never do.
void draw_cartridge_shares(ipage_sections &page, ipage_number remaining)
{
    constexpr struct {
        std::string_view label;
        oid_t counter;
        const char *log;
        bool takes_the_rest;  // when its counter is too high; the others then show 0
    } sizes[] = {
        {"A4/Letter", OID_CONSUMABLE_A4_COUNTER, a4_log, true},
        {"A5", OID_CONSUMABLE_A5_COUNTER, a5_log, false},
        {"B5", OID_CONSUMABLE_B5_COUNTER, b5_log, false},
    };
    page.begin_sub_items();
    for (const auto &size : sizes) {
        ipage_number share = remaining ? ipage_read_number(size.counter) : std::nullopt;
        if (share) {
            ipage_log(size.log, *share);
            if (*share > *remaining)
                share = size.takes_the_rest ? *remaining : 0;
            *remaining -= *share;
        }
        page.number(size.label, share);
    }
    page.number("Others", remaining, others_log);
}

void draw_cartridge(ipage_sections &page)
{
    page.section(ipage_second_section_y, "Cartridge Information");
    page.text_of_oid("Cartridge Model", OID_CONSUMABLE_MODEL_NAME,
                     "Internal Page:toner type = %s\n");
    page.number_of_oid("Remaining Amount of Toner", OID_CONSUMABLE_PERCENT_REMAINING,
                       "Internal Page:toner remain = %d\n", "%");
    ipage_number printed =
        page.number_of_oid("Actual Pages Printed", OID_CONSUMABLE_TOTAL_ACT_PRINTED,
                           "Internal Page:Actual Pages Printed = %d\n");
    page.number_of_oid("Average Coverage", OID_CONSUMABLE_PERCENT_AVERAGE,
                       "Internal Page:toner average = %d\n", "%");
    page.number_of_oid("Expected Pages Printed", OID_CONSUMABLE_TOTAL_PAGES_PRINTED,
                       "Internal Page:toner printed pages = %d\n");
    draw_cartridge_shares(page, printed);
}

void draw_print_counters(ipage_sections &page)
{
    page.section(third_section_y, "Print Information");
    page.number_of_oid("Total Pages Printed", OID_PRINT_TOTAL_PAGE_COUNT,
                       "Internal Page:total pages = %d\n");
    page.group("Pages Printed With Different Paper Types");
    page.number_of_oid("A5", OID_PRINT_A5_PAGE_COUNT, a5_log);
    page.number_of_oid("A4/Letter", OID_PRINT_A4_LETTER_PAGE_COUNT, a4_log);
    page.number_of_oid("Legal/Folio", OID_PRINT_LEGAL_FOLIO_PAGE_COUNT,
                       "Internal Page:Legal and Folio pages = %d\n");
    page.number_of_oid("B5/Executive", OID_PRINT_B5_EXECUTIVE_PAGE_COUNT, b5_log);
    page.number_of_oid("Others", OID_PRINT_OTHER_PAGE_COUNT, others_log);
}

// --- the copier and the scanner

void draw_copy_counters(ipage_sections &page)
{
    page.section(ipage_first_section_y, "Copyer Information");
    page.number_of_oid("Total Copy Pages", OID_SCAN_COPY_TOTAL_PAGE_COUNT,
                       "Internal Page:total copy pages=%d\n");
    page.group("Pages Copied With Different Paper Types");
    page.number_of_oid("A4/Letter", OID_SCAN_COPY_A4_LETTER_PAGE_COUNT,
                       "Internal Page:A4 & LTR copy pages=%d\n");
    page.number_of_oid("A5", OID_SCAN_COPY_A5_PAGE_COUNT, a5_log);
    page.number_of_oid("B5/Executive", OID_SCAN_COPY_B5_EXECUTIVE_PAGE_COUNT,
                       "Internal Page:B5 & Executive pages = %d\n");
    ipage_number other = ipage_read_number(OID_SCAN_COPY_OTHER_PAGE_COUNT);
    ipage_number legal = ipage_read_number(OID_SCAN_COPY_LEGAL_FOLIO_PAGE_COUNT);
    page.number("Others", other && legal ? ipage_number{*other + *legal} : std::nullopt,
                "Internal Page:Other & legal pages = %d\n");
}

struct scanner_rows {
    oid_t copied;
    oid_t scanned;  // for copies and everything else
    std::string_view copied_label, to_host_label;
    const char *copied_log, *to_host_log;
};

constexpr scanner_rows flatbed = {
    .copied = OID_SCAN_COPY_TOTAL_FBSCAN_PAGE_COUNT,
    .scanned = OID_SCAN_SCAN_TOTAL_FBSCAN_PAGE_COUNT,
    .copied_label = "Number of Copied Pages by Pad Scanning",
    .to_host_label = "Number of Pages by Pad Sacnning to Host",
    .copied_log = "Internal Page:FB scan pages = %d\n",
    .to_host_log = "Internal Page:FB scan to pc pages (%d-%d)=",
};
constexpr scanner_rows feeder = {
    .copied = OID_SCAN_COPY_TOTAL_ADFSCAN_PAGE_COUNT,
    .scanned = OID_SCAN_SCAN_TOTAL_ADFSCAN_PAGE_COUNT,
    .copied_label = "Number of Copied Pages by ADF Scanning",
    .to_host_label = "Number of Pages by ADF Sacnning to Host",
    .copied_log = "Internal Page:ADF scan to copy pages = %d\n",
    .to_host_log = "Internal Page:ADF scan to pc pages (%d-%d)=",
};

void draw_scanner(ipage_sections &page, const scanner_rows &rows)
{
    ipage_number copied = page.number_of_oid(rows.copied_label, rows.copied, rows.copied_log);
    ipage_number scanned = ipage_read_number(rows.scanned);
    ipage_number to_host;
    if (copied && scanned) {
        ipage_log(rows.to_host_log, *scanned, *copied);
        to_host = *scanned - std::min(*copied, *scanned);
    }
    page.number(rows.to_host_label, to_host, "%d\n");  // ends the line of `to_host_log`
}

// --- the system

void draw_basic_settings(ipage_sections &page)
{
    page.section(ipage_first_section_y, "Basic Setting");
    const std::uint16_t sleep_seconds = plat_oem_settings().sleep_delay;
    ipage_log("Internal Page:Sleep Time = %d\n", sleep_seconds / 60);
    page.minutes("Sleep Time", sleep_seconds);

    const char *toner_save = plat_oem_settings().toner_save ? "Open" : "Close";
    ipage_log("Internal Page:Toner Save = %s\n", toner_save);
    page.word("Toner Save", toner_save);
}

}  // namespace

int content_printer_info_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log_page_start(language);
    if (ipage_report_head(writer, language, information_title, 1)) {
        ipage_sections page{writer, language};
        draw_identity(page);
        draw_cartridge(page);
        draw_print_counters(page);
    }
    return ipage_report_tail(writer);
}

int content_copyer_info_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:content_copyer_info_page\n");
    ipage_log_page_start(language);
    if (ipage_report_head(writer, language, information_title, 2)) {
        ipage_sections page{writer, language};
        draw_copy_counters(page);
        page.section(ipage_second_section_y, "Scanner Information");
        draw_scanner(page, flatbed);
        if (plat_adf_supported())
            draw_scanner(page, feeder);
    }
    return ipage_report_tail(writer);
}

int content_system_setting_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    ipage_log("Internal Page:content_system_setting_page\n");
    ipage_log_page_start(language);
    if (ipage_report_head(writer, language, "[  System Setting Information Page ]", 1)) {
        ipage_sections page{writer, language};
        draw_basic_settings(page);
    }
    return ipage_report_tail(writer);
}
