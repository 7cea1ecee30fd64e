// copy_home.cpp: the home screens for copies, for ID cards and for bills.
//
//     100%          01
//     ▮▮▮▯▯ T+I     A4
#include <algorithm>
#include <cstdio>
#include <iterator>

#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/menus/menu.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/language.h"
#include "common/panel/screens/screen.h"
#include "common/panel/screens/screens.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/system/power/pwr_mgr.h"

namespace {

constexpr int step_when_held = 10;

copy_kind_t kind_of(uiapp_state_t home)
{
    if (home == UI_STATE_IDCOPY_IDLE)
        return copy_kind_id_card;
    return home == UI_STATE_BILLCOPY_IDLE ? copy_kind_bill : copy_kind_normal;
}

const char *brightness_text(std::uint32_t brightness)
{
    constexpr panel_text bars[] = {panel_text::bars_1, panel_text::bars_2, panel_text::bars_3,
                                   panel_text::bars_4, panel_text::bars_5};
    return panel_text_get(brightness < std::size(bars) ? bars[brightness] : panel_text::automatic);
}

const char *quality_text(std::uint8_t quality)
{
    switch (quality) {
    case copy_quality_text:
        return panel_text_get(panel_text::text);
    case copy_quality_film:
    case copy_quality_picture:
        return panel_text_get(panel_text::image);
    case copy_quality_auto:
        return panel_text_get(panel_text::automatic);
    default:
        return panel_text_get(panel_text::text_and_image);
    }
}

const char *paper_text(std::uint32_t size)
{
    constexpr struct {
        std::uint32_t size;
        const char *text;
    } papers[] = {
        {media_letter, "LTR"}, {media_jis_b5, "B5"},       {media_a5, "A5"},
        {media_a6, "A6"},      {media_legal, "LGL"},       {media_executive, "Ex."},
        {media_folio, "FOL"},  {media_folio_alias, "FOL"},
    };
    for (const auto &paper : papers)
        if (paper.size == size)
            return paper.text;
    return "A4";
}

void cp_idle_draw()
{
    const CopyConf &conf = copy_choices.conf;
    char top[32];
    std::snprintf(top, sizeof top, "%-14s%02u", panel_percentage(copy_zoom_percentage()).c_str(),
                  unsigned{copy_choices.copies});
    switch (copy_choices.kind) {
    case copy_kind_id_card:
        lcd_show_fields(top, brightness_text(conf.id_brightness),
                        panel_text_get(panel_text::id_card), paper_text(conf.id_paper_size));
        break;
    case copy_kind_bill:
        lcd_show_fields(top, brightness_text(conf.bill_brightness),
                        panel_text_get(panel_text::bill), paper_text(conf.bill_paper_size));
        break;
    default:
        lcd_show_fields(top, brightness_text(conf.brightness), quality_text(conf.quality),
                        paper_text(conf.paper_size));
    }
}

// Past either end, the number starts again at the other.
void change_copies(int step)
{
    int copies = static_cast<int>(copy_choices.copies) + step;
    copy_choices.copies = copies < 1                               ? most_copies
                          : copies > static_cast<int>(most_copies) ? 1
                                                                   : copies;
}

void handle_key(panel_screen &screen)
{
    switch (screen.key) {
    case KEY_UP:
        change_copies(1);
        break;
    case KEY_DOWN:
        change_copies(-1);
        break;
    case KEY_UP_HOLD:
        change_copies(step_when_held);
        break;
    case KEY_DOWN_HOLD:
        change_copies(-step_when_held);
        break;
    case KEY_OK:
        panel_menu_open(copy_menu(), screen);
        break;
    case KEY_START:
        CP_start();
        break;
    case KEY_STOP:
        copy_choices.copies = 1;
        press_WiFi(KEY_STOP);  // ends an attempt to connect
        break;
    case KEY_MENU:
        screen.leave(screen.home().menu);
        break;
    default:
        break;
    }
}

}  // namespace

// Models without a network have neither this question nor the menu of the tray's paper.
bool panel_asks_about_paper(std::uint32_t events)
{
    bool has_paper =
        events & UI_EVT_TRAY_PAPER_PRESENT || ui_tray_paper_sts_get() == tray_paper_put_in;
    return has_paper && ui_sys_get_paper_inform() && menu_has_network();
}

uiapp_state_t panel_home_tell_of_paper(const panel_screen &screen)
{
    if (screen.status.msgT != MSG_READY || screen.shows_error())
        return UI_STATE_STAY;
    if (screen.status.sts == word_paper_present && screen.events & UI_EVT_ADF_PAPER) {
        pwr_mgr_start_idle_timer();
        panel_inform(panel_text::feeder_loaded);
    }
    if (!panel_asks_about_paper(screen.events))
        return UI_STATE_STAY;
    pwr_mgr_start_idle_timer();
    uiapp_state_t next = UI_STATE_STAY;
    while (next == UI_STATE_STAY)  // the return key doesn't end the question, which wants an answer
        next = panel_menu_run(paper_question, screen.home().state);
    ui_tray_paper_sts_change_notify(tray_paper_unchanged);
    return next == UI_STATE_BACK ? UI_STATE_STAY : next;
}

uiapp_state_t CP_idle(uiapp_state_t state)
{
    ui_mode_set(ui_mode{state});
    wifimgr_event_post(led_redraw);
    copy_choices_reset(kind_of(state));
    panel_screen screen{state, screen_is_home};
    while (screen.next()) {
        if (warmflg_get() != warmup_done) {
            if (screen.draws())
                panel_show(panel_text::warming_up);
            continue;
        }
        ui_idle_reached_set(true);
        if (uiapp_state_t next = panel_home_tell_of_paper(screen); next != UI_STATE_STAY) {
            screen.leave(next);
            continue;
        }
        handle_key(screen);
        if (screen.draws())
            cp_idle_draw();
    }
    return screen.result();
}
