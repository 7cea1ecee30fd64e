#include "common/panel/screens/identify.h"

#include "common/panel/link/panel_keys.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/services/ipp/identify.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t limit_ticks = 30 * TX_TICKS_PER_SECOND;

bool is_asking = false;

}  // namespace

bool identify_is_asking()
{
    return is_asking;
}

int airprn_identify()
{
    if (is_asking || panel_has_job() || panel_keys_reserved_get())
        return -1;
    is_asking = true;
    panel_keys_reserve(true);
    pnl_sts_event_set(UI_EVT_REFRESH);
    pwr_mgr_start_idle_timer();
    panel_show(panel_text::identify, panel_text::yourself_ok);
    LOG_LINE(panel_log_id, LOG_NOTICE, "airprn_identify:T:%d\n", tx_time_get());

    panel_word state = combined_sts_get();
    bool is_confirmed = false;
    for (std::uint32_t start = tx_time_get(); tx_time_get() - start < limit_ticks;) {
        is_confirmed = panel_key_get_modal() == KEY_OK;
        // Waking from power saving also changes the status.
        bool is_disturbed = state != word_sleep && combined_sts_get() != state;
        if (is_confirmed || is_disturbed || panel_has_job())
            break;
        tx_thread_sleep(1);
    }
    is_asking = false;
    panel_keys_reserve(false);
    ui_status_event_set(ui_status_reevaluate);
    pnl_sts_event_set(UI_EVT_REFRESH);
    return is_confirmed ? 0 : -1;
}
