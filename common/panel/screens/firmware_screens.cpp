#include "common/panel/screens/firmware_screens.h"

#include "common/panel/display/panel_display.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_events.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

// The name that the assertion in FW_update() prints.
constexpr std::uint32_t observer_acl_code_download_ID = BURNFLASH_EVENT_ID;

constexpr std::uint32_t reading_ticks = 3 * TX_TICKS_PER_SECOND;

// The states that neither table has show nothing.
constexpr struct {
    burn_flash_state state;
    panel_text top, bottom;
} screens[] = {
    {burn_checking_version, panel_text::checking_firmware_version, panel_text::no_shutdown},
    {burn_downloading, panel_text::downloading_firmware, panel_text::no_shutdown},
    {burn_programming, panel_text::firmware_update, panel_text::no_shutdown},
    {burn_succeeded, panel_text::update_done, panel_text::please_restart},
    {burn_restarting, panel_text::update_done, panel_text::restarting},
};

constexpr struct {
    burn_flash_state state;
    panel_text reason;
} ends[] = {
    {burn_failed, panel_text::firmware_update_failed},
    {burn_download_failed, panel_text::firmware_download_failed},
    {burn_up_to_date, panel_text::firmware_is_latest},
    {burn_download_refused, panel_text::firmware_update_failed},
    {burn_invalid_image, panel_text::invalid_firmware},
};

tx_timer reading_time;

// While they are held, the screens draw nothing and get no keys.
void hold_screens(bool on)
{
    tx_timer_deactivate(reading_time);
    fw_update_running_set(on);
    panel_keys_reserve(on);
    if (on)
        return;
    ui_status_event_set(ui_status_reevaluate);  // an error may have come meanwhile
    pnl_sts_event_set(UI_EVT_REFRESH);
}

void FW_update(Observer_t *observer, Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(observer, Observer_t, subject_observer_oid_key,
                        observer_acl_code_download_ID);
    burn_flash_state state = aclburnflash_get_state(subject);
    LOG_LINE(panel_log_id, LOG_NOTICE, "FW_update: %d\n", state);
    if (state == burn_version_check_failed)
        hold_screens(false);
    for (const auto &screen : screens) {
        if (screen.state != state)
            continue;
        hold_screens(true);
        lcd_show_lines_direct(panel_text_get(screen.top), panel_text_get(screen.bottom));
    }
    for (const auto &end : ends) {
        if (end.state == state)
            firmware_screens_end(end.reason);
    }
}

}  // namespace

void firmware_screens_init()
{
    tx_timer_create(
        reading_time, "firmware notice", [](std::uintptr_t) { hold_screens(false); }, 0,
        reading_ticks, 0, false);
    aclburnflash_attach_observer(observer_create(observer_acl_code_download_ID, FW_update));
}

bool firmware_screens_ask(panel_text question)
{
    constexpr std::uint32_t limit_ticks = 120 * TX_TICKS_PER_SECOND;
    hold_screens(true);
    fw_update_running_set(false);  // while it is set, only STOP has an effect
    panel_key key = KEY_NONE;
    for (std::uint32_t waited = 0; waited < limit_ticks; waited += panel_pass_ticks) {
        // An error or a notice may have covered it, while START still means yes.
        lcd_show_lines(panel_text_get(question), panel_text_get(panel_text::yes_start_no_stop));
        key = panel_key_get_modal();
        if (key == KEY_START || key == KEY_STOP)
            break;
        pwr_mgr_start_idle_timer();
        tx_thread_sleep(panel_pass_ticks);
    }
    panel_keys_reserve(false);
    if (key != KEY_START)
        firmware_screens_end(panel_text::update_cancelled);
    return key == KEY_START;
}

void firmware_screens_end(panel_text reason)
{
    hold_screens(true);
    lcd_show_lines_direct(panel_text_get(reason), "");
    tx_timer_activate(reading_time);
}
