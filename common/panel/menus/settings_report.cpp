// settings_report.cpp: the settings of the panel's menus, for the report that prints them.
#include "common/copy/settings/copy_conf.h"
#include "common/panel/screens/scan_choices.h"
#include "common/print/reports/pages/panel_settings.h"

ipage_panel_settings ui_get_settings_for_report()
{
    const ui_scan_config_t &scan = ui_scan_config();
    const CopyConf copy = copyapp_nvram_get_saved_copy_conf();
    return {
        .scan = {scan.dpi, scan.colorMode, scan.FileFormat, scan.docsize},
        .copy = {{copy.brightness, copy.paper_size},
                 copy.quality,
                 copy.resize,
                 copy.resize_percentage,
                 copy.media_type},
        .id_card_copy = {copy.id_brightness, copy.id_paper_size},
        .bill_copy = {copy.bill_brightness, copy.bill_paper_size},
    };
}
