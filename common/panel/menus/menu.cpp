/*
 * Turns the keys and events of a panel_screen into moves of a cursor over a menu's table, and
 * draws the item where the cursor stands. Opening a submenu or a following question calls
 * panel_menu_run() again, so the open menus are nested calls. The state that a call returns steers
 * the one around it: UI_STATE_STAY lets it go on, and anything else makes it leave with the same
 * state. The action for START is shared by all of them through one pointer, which each call saves
 * and puts back.
 */
#include "common/panel/menus/menu.h"

#include <array>
#include <cstdio>

#include "common/panel/display/panel_display.h"
#include "common/panel/screens/screen.h"
#include "common/system/platform/platform.h"

namespace {

void (*start_action)() = nullptr;  // of the innermost menu that has one

// Lives as long as one run of a menu and restores the outer action however the run ends. A menu
// without an action changes nothing, so the outer one stays in force below it. It can't be copied,
// since a second destructor would restore the pointer at the wrong time.
class start_guard {
public:
    explicit start_guard(const panel_menu &menu) : outer_{start_action}
    {
        if (menu.start)
            start_action = menu.start;
    }
    ~start_guard() { start_action = outer_; }
    start_guard(const start_guard &) = delete;
    start_guard &operator=(const start_guard &) = delete;

private:
    void (*outer_)();
};

// Moves among the items that are shown.
class menu_cursor {
public:
    // The menu must have at least one item, as the first is looked at right away. If that one is
    // hidden, the cursor moves on to the first that is shown.
    explicit menu_cursor(const panel_menu &menu) : menu_{menu}
    {
        if (!is_shown(place_))
            move(1);
        // A menu of levels must have a getter, which is called without a test for null. If no
        // level has its value, the cursor stays on the first item shown.
        if (!menu.has_levels)
            return;
        for (std::size_t i = 0; i < menu.items.size(); ++i)
            if (menu.items[i].value == menu.get())
                place_ = static_cast<int>(i);
    }

    // Steps are 1 or -1, and the ends are joined. Adding `count` keeps the sum from being
    // negative: with 5 items, up from place 0 gives (0 - 1 + 5) % 5 = 4. If no item is shown, the
    // loop ends after one round, back where it began.
    void move(int step)
    {
        int count = static_cast<int>(menu_.items.size());
        for (int tries = 0; tries < count; ++tries) {
            place_ = (place_ + step + count) % count;
            if (is_shown(place_))
                return;
        }
    }

    const panel_menu_item &item() const { return menu_.items[place_]; }

    // Counts the shown items up to the cursor. At place 2 with place 1 hidden, the number is 2.
    unsigned number() const
    {
        unsigned number = 0;
        for (int i = 0; i <= place_; ++i)
            if (is_shown(i))
                ++number;
        return number;
    }

private:
    bool is_shown(int place) const
    {
        auto *condition = menu_.items[place].is_shown;
        return !condition || condition();
    }

    const panel_menu &menu_;
    int place_ = 0;
};

void draw(const panel_menu &menu, const menu_cursor &cursor)
{
    std::array<char, 64> line;
    const char *text = panel_text_get(cursor.item().text);
    if (menu.has_levels)
        std::snprintf(line.data(), line.size(), "%s", text);
    else
        std::snprintf(line.data(), line.size(), "%u.%s", cursor.number(), text);
    bool is_marked = menu.get && menu.get() == cursor.item().value;
    lcd_show_lines(panel_text_get(menu.title), {std::string_view{line.data()}, is_marked});
}

// A submenu goes before an action, and an action before a choice; the setter is called only for
// items that have neither.
uiapp_state_t choose(const panel_menu &menu, const panel_menu_item &item, uiapp_state_t state)
{
    if (item.submenu)
        return panel_menu_run(*item.submenu, state);
    if (item.run)
        return item.run(state);
    // Stored before the next question is shown, so leaving that one doesn't undo this choice.
    if (menu.set)
        menu.set(item.value);
    if (menu.next_question)
        return panel_menu_run(*menu.next_question, state);
    return menu.is_question ? UI_STATE_BACK : UI_STATE_STAY;
}

}  // namespace

void panel_menu_start()
{
    if (start_action)
        start_action();
}

uiapp_state_t panel_menu_run(const panel_menu &menu, uiapp_state_t state)
{
    start_guard start{menu};
    menu_cursor cursor{menu};
    // The up key goes to the item before, but among levels to the next higher one.
    int up = menu.has_levels ? 1 : -1;
    panel_screen screen{state, menu.is_question ? screen_is_question : screen_is_menu};
    while (screen.next()) {
        // Ending with UI_STATE_BACK instead of UI_STATE_STAY makes a question that led here end as
        // well.
        if (screen.events & menu.ending_events || (menu.is_question && screen.shows_error())) {
            screen.leave(UI_STATE_BACK);
            continue;
        }
        switch (screen.key) {
        case KEY_DOWN:
        case KEY_DOWN_HOLD:
            cursor.move(-up);
            break;
        case KEY_UP:
        case KEY_UP_HOLD:
            cursor.move(up);
            break;
        case KEY_OK:
            // A submenu left with the return key gives UI_STATE_STAY, so this menu goes on at the
            // same item.
            if (uiapp_state_t next = choose(menu, cursor.item(), state); next != UI_STATE_STAY)
                screen.leave(next);
            break;
        case KEY_RETURN:
            screen.leave(UI_STATE_STAY);
            break;
        case KEY_MENU:
            if (!menu.is_question)
                screen.leave(UI_STATE_MENU);
            break;
        case KEY_START:
            panel_menu_start();
            break;
        default:
            break;
        }
        if (screen.draws())
            draw(menu, cursor);
    }
    return screen.result();
}

void panel_menu_open(const panel_menu &menu, panel_screen &screen)
{
    const panel_home &home = screen.home();
    uiapp_state_t next = panel_menu_run(menu, home.state);
    // The home doesn't leave for its own state: it would begin anew, and forget what was chosen for
    // the next job.
    if (next != UI_STATE_STAY && next != home.state)
        screen.leave(next == UI_STATE_MENU ? home.menu : next);
}

uiapp_state_t panel_page_run(const std::function<void()> &draw, uiapp_state_t state)
{
    panel_screen screen{state, screen_is_menu};
    while (screen.next()) {
        if (screen.key == KEY_RETURN)
            screen.leave(UI_STATE_STAY);
        else if (screen.key == KEY_MENU)
            screen.leave(UI_STATE_MENU);
        if (screen.draws())
            draw();
    }
    return screen.result();
}

bool menu_has_network()
{
    return plat_net_supported() || plat_wifi_supported();
}

bool menu_has_wifi()
{
    return plat_wifi_supported();
}

bool menu_has_feeder()
{
    return plat_adf_supported();
}
