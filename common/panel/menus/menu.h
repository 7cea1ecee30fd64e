// menu.h: the panel's menus are tables, which one loop shows.
//
// An item's number is its place among the items that are shown. An item leads to another menu, does
// something, or is a choice: then the menu has a getter and a setter, and marks the present choice.
#pragma once

#include <cstdint>
#include <span>

#include "common/panel/screens/ui_state.h"
#include "common/panel/texts/panel_texts.h"

struct panel_menu;

struct panel_menu_item {
    panel_text text;
    int value = 0;                 // of a choice
    bool (*is_shown)() = nullptr;  // always, when null
    const panel_menu *submenu = nullptr;
    // Does the item's work and returns the next state: UI_STATE_STAY to stay in the menu.
    uiapp_state_t (*run)(uiapp_state_t state) = nullptr;
};

struct panel_menu {
    panel_text title;
    std::span<const panel_menu_item> items;
    int (*get)() = nullptr;  // the present choice
    void (*set)(int value) = nullptr;
};

// Shows the menu until it is left. Returns the next state, or UI_STATE_STAY for its caller to go
// on.
uiapp_state_t panel_menu_run(const panel_menu &menu, uiapp_state_t state);
