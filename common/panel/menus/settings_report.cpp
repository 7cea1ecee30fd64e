// settings_report.cpp: the settings of the panel's menus, for the report that prints them.
#include "common/copy/settings/copy_conf.h"
#include "common/panel/screens/scan_choices.h"
#include "common/print/reports/pages/panel_settings.h"

// Gathers stored values without changing any. The format is the stored FileFormat, not the one
// that a required PDF would give the next scan.
ipage_panel_settings ui_get_settings_for_report()
{
    const ui_scan_config_t &scan = ui_scan_config();
    const CopyConf copy = copyapp_nvram_get_saved_copy_conf();
    // In .copy the values after the inner braces go by position, so their order must follow the
    // fields of the report's struct.
    return {
        .scan = {.resolution = scan.dpi,
                 .color = scan.colorMode,
                 .format = scan.FileFormat,
                 .scope = scan.docsize},
        .copy = {{.luminosity = copy.brightness, .paper_size = copy.paper_size},
                 copy.quality,
                 copy.resize,
                 copy.resize_percentage,
                 copy.media_type},
        .id_card_copy = {.luminosity = copy.id_brightness, .paper_size = copy.id_paper_size},
        .bill_copy = {.luminosity = copy.bill_brightness, .paper_size = copy.bill_paper_size},
    };
}
