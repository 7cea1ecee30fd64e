// panel_stand_in.cpp: answers for the control panel, which the printer doesn't have yet.
#include "common/pages/status/panel_notices.h"

void ui_tray_paper_sts_change_notify(tray_paper_change) {}

const char *ui_get_panel_fw_version()
{
    return "";
}
