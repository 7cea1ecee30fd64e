// ui_state.h: the states of the panel's screens, and the flags by which they and the rest of the
// panel know of each other.
#pragma once

#include <cstdint>

// What screens are entered with. "_FROM_COPY" and the like name the home that the screen returns
// to. Those that cancel, and the warm-up, are only answers of jobsts_new().
enum uiapp_state_t : std::uint8_t {
    UI_STATE_INIT = 0,
    UI_STATE_PRINTING_MENU = 3,  // nothing enters it
    UI_STATE_BACK = 6,           // an answer: to the home screen
    UI_STATE_PWRSAVE = 7,
    UI_STATE_COPYING = 9,
    UI_STATE_COPYING_ID = 10,
    UI_STATE_COPYING_BILL = 11,
    UI_STATE_COPY_CANCELING = 12,
    UI_STATE_SCAN_START = 13,
    UI_STATE_SCANNING = 14,
    UI_STATE_SCANNING_MERGE = 15,
    UI_STATE_SCANNING_FROM_COPY = 16,
    UI_STATE_SCANNING_FROM_ID = 17,
    UI_STATE_SCANNING_FROM_BILL = 18,
    UI_STATE_SCANNING_FROM_MENU = 19,  // nothing enters it
    UI_STATE_SCAN_CANCELING = 20,
    UI_STATE_WARMUP = 21,
    UI_STATE_STAY = 23,  // an answer: stay in the calling screen
    UI_STATE_COPY_IDLE = 25,
    UI_STATE_IDCOPY_IDLE = 26,
    UI_STATE_BILLCOPY_IDLE = 27,
    UI_STATE_SCAN_IDLE = 28,
    UI_STATE_SCAN_MERGE_IDLE = 29,
    UI_STATE_MENU_FROM_COPY = 30,
    UI_STATE_MENU_FROM_ID = 31,
    UI_STATE_MENU_FROM_BILL = 32,
    UI_STATE_MENU_FROM_SCAN = 33,
    UI_STATE_MENU_FROM_SCAN_MERGE = 34,
    UI_STATE_MENU = 35,
    UI_STATE_PRINTING = 36,
    UI_STATE_PRINTING_FROM_COPY = 37,
    UI_STATE_PRINTING_FROM_ID = 38,
    UI_STATE_PRINTING_FROM_BILL = 39,
    UI_STATE_PRINTING_FROM_SCAN = 40,
    UI_STATE_PRINTING_FROM_SCAN_MERGE = 41,
    UI_STATE_PRINT_CANCELING = 43,
    UI_STATE_PWRSAVE_FROM_COPY = 121,
    UI_STATE_PWRSAVE_FROM_ID = 122,
    UI_STATE_PWRSAVE_FROM_BILL = 123,
    UI_STATE_PWRSAVE_FROM_SCAN = 124,
};

// The screen on show. That of a home has the number of the home's state.
enum ui_mode : std::uint8_t {
    ui_mode_none = 0,  // until one of the others is shown
    ui_mode_power_save = 7,
    ui_mode_copying = 8,
    ui_mode_scanning = 13,
    ui_mode_copy_home = UI_STATE_COPY_IDLE,
    ui_mode_id_copy_home = UI_STATE_IDCOPY_IDLE,
    ui_mode_bill_copy_home = UI_STATE_BILLCOPY_IDLE,
    ui_mode_scan_home = UI_STATE_SCAN_IDLE,
    ui_mode_scan_merge_home = UI_STATE_SCAN_MERGE_IDLE,
    ui_mode_menu = 35,
    ui_mode_printing = 36,
    ui_mode_next_page = 45,  // a copy or scan waits for the next original
};
ui_mode ui_mode_get();
void ui_mode_set(ui_mode mode);
// Whether the power-save screen is on show.
bool ui_mode_is_pwrsave();

enum ui_warmup : std::uint8_t { warmup_not_started, warmup_runs, warmup_done };
ui_warmup warmflg_get();
void warmflg_set(ui_warmup state);

// The copy home has been shown since the start: the panel is ready.
bool ui_idle_reached_get();
void ui_idle_reached_set(bool reached);

// While a firmware update or a restore of the settings runs, the screens draw nothing.
bool fw_update_running_get();
void fw_update_running_set(bool running);
