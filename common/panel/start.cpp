#include "common/panel/start.h"

#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/link/panel_update.h"
#include "common/panel/screens/ui_app.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/system_interface/ui_sys.h"

namespace {

// clang-format off
constexpr void (*panel[])() = {
    panel_events_init,
    panel_status_init,
    panel_display_init,
    panel_link_init,
    panel_update_init,
    msg_task_start,
    ui_sys_init,
    wifimgr_start,
    panel_app_init,
};
// clang-format on

}  // namespace

constexpr start_table panel_services = panel;
