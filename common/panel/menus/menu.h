// menu.h: the panel's menus are tables, which one loop shows.
//
// An item's number is its place among the items that are shown. An item leads to another menu, does
// something, or is a choice: then the menu has a getter and a setter, and marks the present choice.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "common/panel/screens/ui_state.h"
#include "common/panel/texts/panel_texts.h"

struct panel_menu;
class panel_screen;

struct panel_menu_item {
    panel_text text;
    int value = 0;                 // of a choice
    bool (*is_shown)() = nullptr;  // always, when null
    const panel_menu *submenu = nullptr;
    // Does the item's work and returns the next state: UI_STATE_STAY to stay in the menu. `state`
    // is the one that the menu was run with.
    uiapp_state_t (*run)(uiapp_state_t state) = nullptr;
};

struct panel_menu {
    panel_text title;
    std::span<const panel_menu_item> items;
    int (*get)() = nullptr;  // the present choice
    void (*set)(int value) = nullptr;
    // The items are levels, such as of brightness, and have no numbers. The menu begins at the
    // present one, and the up key raises it.
    bool has_levels = false;
    // What the START key does, here and in the menus below.
    void (*start)() = nullptr;

    // A question takes no keys but its own, and ends with one of the events, or with an error.
    bool is_question = false;
    std::uint32_t ending_events = 0;            // bits of panel_event
    const panel_menu *next_question = nullptr;  // comes after a choice
};

// Shows the menu until it is left. `state` is that of the screen from which it is opened. Returns
// UI_STATE_STAY for its caller to go on, UI_STATE_MENU for the top of the main menu, or another
// next state.
uiapp_state_t panel_menu_run(const panel_menu &menu, uiapp_state_t state);

// The same from a home, which goes on, or leaves when the menu leads elsewhere.
void panel_menu_open(const panel_menu &menu, panel_screen &screen);

// What START does in the innermost open menu that has an action for it. For screens that a menu's
// item runs.
void panel_menu_start();

// Shows what `draw` draws, anew after each event, until it is left. Returns like panel_menu_run().
uiapp_state_t panel_page_run(const std::function<void()> &draw, uiapp_state_t state);
template <void (*draw)()>
uiapp_state_t panel_page(uiapp_state_t state)
{
    return panel_page_run(draw, state);
}

// What switches a setting off and on, which the panel calls "Close" and "Open".
inline constexpr panel_menu_item panel_switches[] = {
    {panel_text::close, 0},
    {panel_text::open, 1},
};

// --- for is_shown: what the model has

bool menu_has_network();  // Ethernet or Wi-Fi
bool menu_has_wifi();
bool menu_has_feeder();

// --- the menus

extern const panel_menu main_menu;  // the whole tree
extern const panel_menu system_menu;
extern const panel_menu network_settings_menu;
extern const panel_menu network_information_menu;
extern const panel_menu scan_settings_menu;
// What OK opens in the scan homes.
extern const panel_menu single_scan_menu;
extern const panel_menu merge_scan_menu;
extern const panel_menu mailbox_menu;
// The list of FTP servers for the next scan.
uiapp_state_t panel_choose_server(uiapp_state_t state);
// The paper in the tray.
extern const panel_menu paper_menu;
extern const std::span<const panel_menu_item> paper_type_items;
// "Reset paper?", and then its size and type.
extern const panel_menu paper_question;

// The settings of the copies that are chosen: see copy_choices.h.
const panel_menu &copy_menu();

// The screen of the states UI_STATE_MENU_FROM_COPY to UI_STATE_MENU.
uiapp_state_t mfp_uiapp_mainmenu_level1(uiapp_state_t state);

// Looks for newer firmware, and has it stored when the user agrees.
uiapp_state_t mfp_uiapp_fw_upgrade(uiapp_state_t state);
