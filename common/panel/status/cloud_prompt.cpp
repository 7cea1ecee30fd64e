#include "common/panel/status/cloud_prompt.h"

#include "common/panel/link/panel_keys.h"
#include "common/panel/panel_log.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/status/status_display.h"
#include "common/services/cloud/cloud.h"
#include "common/system/power/pwr_mgr.h"

namespace {

struct {
    bool is_active = false;
    ui_status_rec status;
    JOB_TYPES job_type = {};
} prompt;

}  // namespace

bool cloud_prompt_active()
{
    return prompt.is_active;
}

void cloud_prompt_begin()
{
    prompt = {true, sts_msg(), ui_app_status_jobtype_get()};
    pwr_mgr_start_idle_timer();
    gcp_register_prompt();
}

void cloud_prompt_end()
{
    if (!prompt.is_active)
        return;
    prompt.is_active = false;
    LOG_LINE(panel_log_id, LOG_NOTICE, "gcp_timer:exit,update UI\n");
    ui_status_event_set(ui_status_reevaluate);
    pnl_sts_event_set(UI_EVT_GCP);
}

void cloud_prompt_take_key()
{
    panel_key key = panel_key_get();
    if (key == KEY_START) {
        gcpp_oem_registration_confirm();
        LOG_LINE(panel_log_id, LOG_NOTICE, "gcp_timer:START\n");
    } else if (key == KEY_STOP) {
        int result = gcpp_registration_cancel();
        LOG_LINE(panel_log_id, LOG_NOTICE, "gcp_timer:STOP,ret:%d\n", result);
    } else {
        return;
    }
    cloud_prompt_end();
}

void cloud_prompt_check_status()
{
    ui_status_rec status = sts_msg();
    if (status.msgT != prompt.status.msgT || status.sts != prompt.status.sts ||
        ui_app_status_jobtype_get() != prompt.job_type)
        cloud_prompt_end();
}
