// scan_home.cpp: the home screens for scans: of single pages, and of several into one file.
#include <string>

#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"

namespace {

// The digits number the two choices, 1 for single pages and 2 for merging, between which UP and
// DOWN switch.
void scan_idle_show()
{
    std::string line = scan_choices.merges ? "2." : "1.";
    line += panel_text_get(scan_choices.merges ? panel_text::merge_scan : panel_text::single_page);
    lcd_show_lines(panel_text_get(panel_text::single_or_merge), std::string_view{line});
}

void handle_key(panel_screen &screen)
{
    switch (screen.key) {
    case KEY_UP:
    case KEY_DOWN:
        // With two choices both keys do the same: they leave for the other state, and scan_idle()
        // then sets `merges` anew from that state.
        screen.leave(scan_choices.merges ? UI_STATE_SCAN_IDLE : UI_STATE_SCAN_MERGE_IDLE);
        break;
    case KEY_OK:
        panel_menu_open(scan_choices.merges ? merge_scan_menu : single_scan_menu, screen);
        break;
    case KEY_START:
        start_pushscan();
        break;
    case KEY_MENU:
        screen.leave(screen.home().menu);
        break;
    default:
        break;
    }
}

}  // namespace

uiapp_state_t scan_idle(uiapp_state_t state)
{
    ui_mode_set(state == UI_STATE_SCAN_MERGE_IDLE ? ui_mode_scan_merge_home : ui_mode_scan_home);
    // The state decides, so that the flag can't differ from the screen. It outlives the screen,
    // and the scan that START begins reads it.
    scan_choices.merges = state == UI_STATE_SCAN_MERGE_IDLE;
    wifimgr_event_post(led_redraw);
    panel_screen screen{state, screen_is_home};
    while (screen.next()) {
        if (uiapp_state_t next = panel_home_tell_of_paper(screen); next != UI_STATE_STAY) {
            // After leave() the next call of next() returns false, so `continue` ends the loop
            // without handling the key or drawing.
            screen.leave(next);
            continue;
        }
        // During the warm-up the keys of this screen are dropped; those that all homes share were
        // already handled in next().
        if (warmflg_get() != warmup_runs)
            handle_key(screen);
        if (screen.draws())
            scan_idle_show();
    }
    return screen.result();
}
