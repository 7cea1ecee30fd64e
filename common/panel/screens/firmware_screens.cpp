#include "common/panel/screens/firmware_screens.h"

#include "common/base/debug/logger.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/texts/panel_texts.h"
#include "common/print/parsers/acl/burn_flash.h"

namespace {

constexpr logger_log_id_t log_id = logger_id(LOG_CNTRL_PANEL);
constexpr std::uint32_t observer_acl_code_download_ID = BURNFLASH_EVENT_ID;

// The other states show nothing.
constexpr struct {
    burn_flash_state state;
    panel_text top, bottom;
} screens[] = {
    {burn_programming, panel_text::firmware_update, panel_text::no_shutdown},
    {burn_succeeded, panel_text::update_done, panel_text::please_restart},
    {burn_failed, panel_text::firmware_update_failed, panel_text::please_restart},
    {burn_restarting, panel_text::update_done, panel_text::restarting},
    {burn_downloading, panel_text::downloading_firmware, panel_text::no_shutdown},
    {burn_download_failed, panel_text::firmware_download_failed, panel_text::please_restart},
    {burn_up_to_date, panel_text::firmware_is_latest, panel_text::please_restart},
    {burn_download_refused, panel_text::firmware_update_failed, panel_text::please_restart},
    {burn_checking_version, panel_text::checking_firmware_version, panel_text::no_shutdown},
    {burn_invalid_image, panel_text::invalid_firmware, panel_text::please_restart},
};

// Meanwhile the screens draw nothing and get no keys.
void hold_screens(bool on)
{
    fw_update_running_set(on);
    panel_keys_reserve(on);
    if (!on)
        pnl_sts_event_set(UI_EVT_REFRESH);
}

void FW_update(Observer_t *observer, Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(observer, Observer_t, subject_observer_oid_key,
                        observer_acl_code_download_ID);
    burn_flash_state state = aclburnflash_get_state(subject);
    LOG_LINE(log_id, LOG_NOTICE, "FW_update: %d\n", state);
    if (state == burn_version_check_failed)
        hold_screens(false);
    for (const auto &screen : screens) {
        if (screen.state != state)
            continue;
        hold_screens(true);
        lcd_show_lines_direct(panel_text_get(screen.top), panel_text_get(screen.bottom));
    }
}

}  // namespace

void firmware_screens_init()
{
    aclburnflash_attach_observer(observer_create(observer_acl_code_download_ID, FW_update));
}
