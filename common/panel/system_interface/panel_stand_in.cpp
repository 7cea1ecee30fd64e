// panel_stand_in.cpp: answers for the parts of the control panel that the printer doesn't have yet.
#include "common/panel/link/panel_link.h"
#include "common/panel/status/panel_calls.h"

void ui_tray_paper_sts_change_notify(tray_paper_change) {}

tray_paper_change ui_tray_paper_sts_get()
{
    return tray_paper_unchanged;
}

const char *ui_get_panel_fw_version()
{
    return panel_fw_version_text();
}

bool ui_sys_scan_wsd_running()
{
    return false;
}

bool ui_sys_warmup_flag_get()
{
    return true;
}

bool panel_copy_needs_sides()
{
    return false;
}

void panel_copy_show_prompt() {}

int gcpp_oem_registration_confirm()
{
    return -1;
}

int gcpp_registration_cancel()
{
    return -1;
}
