/*
 * Runs the panel's screens one after another in a single thread. A state selects a row of the
 * table, the function of that row runs until its screen is over, and the state it returns selects
 * the next. The power manager calls in from outside through PWR_save(), which leaves the screens
 * alone and sets an event for them to find. At startup, choices and language are prepared before
 * the thread starts, and the warm-up screen runs before the endless loop.
 */
#include "common/panel/screens/ui_app.h"

#include <algorithm>
#include <iterator>

#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_keys.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/menus/menu.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/firmware_screens.h"
#include "common/panel/screens/language.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

// Registration and choice of mode find the same driver by this name, so both must use it.
constexpr char power_driver_name[] = "cp__";

struct {
    tx_thread thread;
    int power_driver = 0;
} app;

// --- the power driver

int PWR_save(std::uint8_t level, std::uint8_t)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "PWR_save:level:%d\n", level);
    // The keys belong to a question or to an update: the display must stay.
    if (level == pwr_mgr_reduced_power_e && panel_keys_reserved_get())
        LOG_LINE(panel_log_id, LOG_NOTICE, "PWR_save:FW upgrading,T:%d\n", tx_time_get());
    else if (level == pwr_mgr_on_e)
        pnl_sts_event_set(UI_EVT_WAKEUP);
    else
        pnl_sts_event_set(UI_EVT_PWRSAVE);
    // Reported in all three cases, even when the display stays on because the keys are reserved.
    pwr_mgr_followed(app.power_driver, level);
    return pwr_mgr_accepted;
}

void ui_power_register()
{
    app.power_driver = pwr_mgr_register_driver(power_driver_name, PWR_save, pwr_group_panel);
    // Until the board's rules choose another mode.
    pwr_mgr_set_driver_mode(power_driver_name, pwr_mgr_off_e);
}

// --- the states

// The first screen says that the engine warms up, until that is over. It may be over already.
uiapp_state_t uiapp_init_state(uiapp_state_t)
{
    constexpr std::uint32_t first_look_ticks = 10;
    constexpr std::uint32_t status_limit_ticks = 3 * TX_TICKS_PER_SECOND;
    tx_thread_sleep(first_look_ticks);
    wifimgr_event_post(led_test);
    LOG_LINE(panel_log_id, LOG_NOTICE, "=UI init=T:%d\n", tx_time_get());
    panel_show(panel_text::warming_up);
    for (std::uint32_t start = tx_time_get();;) {
        panel_key_get();  // has no effect yet, and must not have one later
        ui_status_rec status = sts_msg();
        // Without a status the loop waits three seconds at most, then judges by what there is, so
        // that a missing report can't hold the panel here. The unsigned difference stays right
        // when the tick counter wraps.
        bool is_known = status.msgT != UNUSED || tx_time_get() - start >= status_limit_ticks;
        if (is_known && jobsts_new(UI_STATE_INIT, status) != UI_STATE_WARMUP)
            break;
        tx_thread_sleep(panel_pass_ticks);
    }
    wifimgr_event_post(led_test_ends);
    // A job that already runs needs no care here: the home's next() ends the home for it.
    return UI_STATE_COPY_IDLE;
}

// Both ends of the range belong to it.
struct screen_row {
    std::uint8_t first, last;
    uiapp_state_t (*run)(uiapp_state_t state);
};

// The first matching row wins, so ranges must not overlap. They rely on the order of the values in
// uiapp_state_t: a state inserted there may fall into a neighbour's range, and one without a row
// leads to the copy home.
constexpr screen_row screens[] = {
    {UI_STATE_INIT, UI_STATE_INIT, uiapp_init_state},
    {UI_STATE_PRINTING_MENU, UI_STATE_PRINTING_MENU, UI_printing},
    {UI_STATE_PWRSAVE, UI_STATE_PWRSAVE, UI_pwrsave},
    {UI_STATE_COPYING, UI_STATE_COPYING_BILL, CP_copying},
    {UI_STATE_SCAN_START, UI_STATE_SCAN_START, scan_idle},
    {UI_STATE_SCANNING, UI_STATE_SCANNING_FROM_MENU, mfp_uiapp_scanning},
    {UI_STATE_COPY_IDLE, UI_STATE_BILLCOPY_IDLE, CP_idle},
    {UI_STATE_SCAN_IDLE, UI_STATE_SCAN_MERGE_IDLE, scan_idle},
    {UI_STATE_MENU_FROM_COPY, UI_STATE_MENU, mfp_uiapp_mainmenu_level1},
    {UI_STATE_PRINTING, UI_STATE_PRINTING_FROM_SCAN_MERGE, UI_printing},
    {UI_STATE_PWRSAVE_FROM_COPY, UI_STATE_PWRSAVE_FROM_SCAN, UI_pwrsave},
};

uiapp_state_t run_screen(uiapp_state_t state)
{
    auto belongs = [state](const screen_row &row) {
        return state >= row.first && state <= row.last;
    };
    const screen_row *row = std::ranges::find_if(screens, belongs);
    uiapp_state_t home = panel_home_of(state).state, next = UI_STATE_COPY_IDLE;
    // The loss is told in place of a home, so it interrupts neither a menu nor a job's screen.
    if (state == home && CP_has_lost_copies())
        next = CP_tell_of_loss(state);
    else if (row != std::end(screens))
        next = row->run(state);
    // Both values become the home of the state just run: a menu entered from the ID home returns
    // there, and a home that answers "stay" is run anew.
    return next == UI_STATE_BACK || next == UI_STATE_STAY ? home : next;
}

void uiapp_task(std::uintptr_t)
{
    Language(mfp_panel_language_get());
    firmware_screens_init();
    // SysInitDone(1) answers the SysInitRegister(1) in panel_app_init(), and comes after the power
    // driver is registered.
    sys_init_wait_stage(1);
    ui_power_register();
    SysInitDone(1);

    uiapp_state_t state = run_screen(UI_STATE_INIT);
    panel_version_request();
    SysInitSetStage4();
    for (;;) {
        LOG_LINE(panel_log_id, LOG_NOTICE, "uiapp_task:uists_to:%d,T:%d\n", state, tx_time_get());
        state = run_screen(state);
        // Lets other threads run even if screens keep returning at once.
        tx_thread_sleep(panel_pass_ticks);
    }
}

}  // namespace

void panel_app_init()
{
    // The thread reads the language first of all and later reports stage 1 as done, so these calls
    // must come before its start.
    mfp_uiapp_scan_config_init();
    panel_language_init();
    SysInitRegister(1);
    threads_start(app.thread, "ui_app_task", uiapp_task, {.stack_size = 16384});
}
