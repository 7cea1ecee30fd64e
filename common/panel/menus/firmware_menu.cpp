// firmware_menu.cpp: looks for newer firmware, and has it stored when the user agrees. What happens
// is on the display by itself: see firmware_screens.h.
#include "common/panel/link/panel_update.h"
#include "common/panel/menus/menu.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_network.h"
#include "common/panel/system_interface/ui_sys_wireless.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/services/update/http_client.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

// The limit is in kernel ticks, so it stays at 360 seconds whatever the tick rate is, while the
// length of one step depends on that rate.
constexpr std::uint32_t step_ticks = 10, limit_ticks = 360 * TX_TICKS_PER_SECOND;

// Keeps printer and menu awake meanwhile. Returns false after six minutes.
template <typename Condition>
bool wait_for(Condition is_over)
{
    // The condition is tested before each sleep, so a result that is already there costs no delay.
    // Only the sleeps are counted; time that the condition itself takes comes on top of the limit.
    for (std::uint32_t waited = 0; waited < limit_ticks; waited += step_ticks) {
        if (is_over())
            return true;
        pwr_mgr_start_idle_timer();
        pnl_timeout_event_set(MENU_TIMEOUT_CNT_RESTART_EVT);
        tx_thread_sleep(step_ticks);
    }
    LOG_LINE(panel_log_id, LOG_NOTICE, "FW download fail timeout:%ds\n",
             limit_ticks / TX_TICKS_PER_SECOND);
    return false;
}

// Asks for the server's answer and waits until it has come. A refused request, a timeout and any
// final state other than http_config_done all give false, and the caller treats them alike.
bool load_configuration()
{
    // Starts with a value that isn't http_config_done, so that success has to come from the OID.
    std::uint32_t state = http_config_downloading;
    if (http_client_get_config() != 0)
        return false;
    // A read that returns something other than 0 ends the wait at once, and `state` is then judged
    // as it stands.
    bool is_over = wait_for([&] {
        return oid_get_uint32(OID_HTTPC_UPGRADE_CFG_DOWNLOADED, 0, &state) != 0 ||
               state != http_config_downloading;
    });
    return is_over && state == http_config_done;
}

// Starts the upgrade and follows it to its end. The start, a refusal and a failure are reported
// from here; a finished download is not.
void download()
{
    if (http_client_start_upgrade() != 0) {
        aclburnflash_notify_observers(burn_download_refused);
        return;
    }
    aclburnflash_notify_observers(burn_downloading);
    bool is_over = wait_for([] {
        http_download_state state = http_download_firmware();
        return state == http_download_done || state == http_download_failed;
    });
    // wait_for() tells only that the wait is over, not how the download ended, so the state is
    // asked for once more. Running out of time counts as a failure, too.
    if (!is_over || http_download_firmware() == http_download_failed)
        aclburnflash_notify_observers(burn_download_failed);
}

}  // namespace

// Blocks its caller while it waits for the server, for the user's answer and for the download.
// Each way out returns UI_STATE_STAY, so the menu that ran it goes on.
uiapp_state_t mfp_uiapp_fw_upgrade(uiapp_state_t)
{
    // One link is enough: the user is told to check the network only when both the cable and the
    // wireless station are without one.
    if (!ui_sys_eth_link_state() && ui_sys_wireless_station_get_link_status() != Link_Connected) {
        panel_inform(panel_text::check_network);
        return UI_STATE_STAY;
    }
    aclburnflash_notify_observers(burn_checking_version);
    if (!load_configuration()) {
        aclburnflash_notify_observers(burn_version_check_failed);
        panel_inform(panel_text::check_network);
        return UI_STATE_STAY;
    }
    // Begins at 0, so that a read which leaves it alone counts as no newer firmware.
    std::uint32_t is_newer = 0;
    oid_get_uint32(OID_HTTPC_UPGRADE_NEED_EXEC, 0, &is_newer);
    if (!is_newer)
        aclburnflash_notify_observers(burn_up_to_date);
    else if (FW_download_confirm() == 0)
        download();
    return UI_STATE_STAY;
}
