#include "common/print/reports/menu/menu_report.h"

#include <algorithm>

#include "common/base/debug/dbg.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/menu/menu_files.h"
#include "common/print/reports/menu/menu_layout.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/platform.h"

namespace {

constexpr int prebuilt_page = 2;

// How the log calls the pages.
constexpr struct {
    const char *word, *in_name;
} page_names[menu_page_count] = {{"one", "one"},   {"two", "two"},  {"three", "thr"},
                                 {"four", "four"}, {"five", "fiv"}, {"six", "six"}};

menu_model model_of_machine(ipage_language language)
{
    std::uint8_t region, country;
    plat_get_region(&region);
    plat_get_country_code(&country);
    const bool has_ethernet = plat_net_supported(), has_wifi = plat_wifi_supported();
    auto when = [](bool holds, menu_model feature) { return holds ? feature : 0; };
    return when(plat_adf_supported(), menu_feeder) | when(has_ethernet, menu_ethernet) |
           when(has_wifi, menu_wifi) | when(has_ethernet || has_wifi, menu_network) |
           when(region == plat_region_europe, menu_europe) |
           when(country == country_china, menu_sold_in_china) |
           when(language == ipage_chinese, menu_in_chinese);
}

// Such as "content_menu_struct_FB_en_pg_thr_u". "_u" marks the variants without a network, which
// page 3 has, and on models without a feeder also pages 4 and 5.
void log_page_start(int number, menu_model model)
{
    const int last_variant = model & menu_feeder ? 3 : 5;
    const bool is_variant = !(model & menu_network) && number >= 3 && number <= last_variant;
    char name[48];
    dbg_snprintf(name, sizeof name, "content_menu_struct_%s_%s_pg_%s%s",
                 model & menu_feeder ? "ADF" : "FB", model & menu_in_chinese ? "ch" : "en",
                 page_names[number - 1].in_name, is_variant ? "_u" : "");
    ipage_log("Internal Page %s:%s\n", page_names[number - 1].word, name);
}

void count_page(const ipage_writer &writer, int number)
{
    ipage_page_count += 1;
    ipage_log("Internal Page %s:pdev buffer address = 0x%08x,length = %d\n",
              page_names[number - 1].word, writer.buffer, writer.used);
}

void generate_page(ipage_writer &writer, const menu_page &page, menu_model model)
{
    if (!menu_write_page(writer, page, model, ipage_series_name(plat_get_machine_type()))) {
        ipage_log("Internal Page %s:open file logo error,end page\n",
                  page_names[page.number - 1].word);
    }
    count_page(writer, page.number);
}

void append_page_2(ipage_writer &writer, menu_model model)
{
    const menu_file_family &family =
        *std::ranges::find_if(menu_page_2_files, [model](const menu_file_family &files) {
            return files.features == (model & menu_feeder) &&
                   (files.machine_type == 0 || files.machine_type == plat_get_machine_type());
        });
    menu_file_path path = menu_path_of(family, model);
    ipage_log("Internal Page two:file path = %s\n", path.text);
    int size = ipage_append_file(writer, path.text);
    if (size < 0) {
        ipage_log("Internal Page two:error\n");
        return;
    }
    ipage_log("Internal Page two:file size = %d\n", size);
    count_page(writer, prebuilt_page);
}

// It is the same in every region.
int append_whole_chart(ipage_writer &writer, menu_model model)
{
    menu_file_path path = menu_path_of(menu_whole_chart_files, model & menu_in_chinese);
    ipage_log("Internal Page:content_menu_struct_page\n");
    ipage_log("Internal Page:file path = %s\n", path.text);
    int size = ipage_append_file(writer, path.text);
    if (size < 0) {
        ipage_log("Internal Page: content_menu_struct_page error\n");
        return ipage_no_file;
    }
    ipage_log("Internal Page:file size = %d\n", size);
    ipage_page_count += 1;
    ipage_log_buffer(writer);
    return ipage_built;
}

}  // namespace

int content_menu_struct_page(ipage_writer &writer, std::uint16_t, ipage_language language)
{
    const menu_model model = model_of_machine(language);
    if (!(model & menu_feeder) && !plat_fb_supported())
        return append_whole_chart(writer, model);

    const int last_page = model & menu_network ? menu_page_count : menu_page_count - 1;
    for (int number = 1; number <= last_page; ++number) {
        log_page_start(number, model);
        if (number == prebuilt_page)
            append_page_2(writer, model);
        else
            generate_page(writer, menu_get_page(number), model);
    }
    return ipage_built;
}
