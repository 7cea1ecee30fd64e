// main_menu.cpp: the top of the main menu, with reports and versions.
#include <cstdio>

#include "common/panel/display/panel_display.h"
#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/menus/menu.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/scan_choices.h"
#include "common/panel/screens/screen.h"
#include "common/panel/status/panel_events.h"
#include "common/print/reports/internal_page.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

// --- reports

// Drops keys until the report's job begins, for 10 s at most.
template <ipage_type_t page>
uiapp_state_t print_report(uiapp_state_t)
{
    // 100 steps of 10 ticks are 1000 ticks, which make the 10 s at 100 ticks a second.
    constexpr unsigned steps = 100;
    constexpr std::uint32_t step_ticks = 10;
    LOG_LINE(panel_log_id, LOG_NOTICE, "mfp_info_report_request:%d\n", page);
    ipage_print_request(page);
    // The request only starts the report, so the function has to watch the status messages for its
    // job. If the job is seen at once, no key is dropped and nothing is waited for.
    for (unsigned i = 0; i < steps && sts_msg().msgT != MSG_JOB; ++i) {
        panel_key_get();
        tx_thread_sleep(step_ticks);
    }
    // Set in both cases, whether the job has begun or the time has run out.
    pnl_sts_event_set(UI_EVT_REFRESH);
    return UI_STATE_STAY;
}

// The order here is the order on the display, and the numbers follow from what is shown. A model
// with neither network nor Wi-Fi shows 4 reports, one with Ethernet alone 9, and one with Wi-Fi
// all 11, because menu_has_network() is true for Wi-Fi as well.
constexpr panel_menu_item report_items[] = {
    {.text = panel_text::print_demo_page, .run = print_report<ipage_demo>},
    {.text = panel_text::print_info_page, .run = print_report<ipage_information>},
    {.text = panel_text::print_menu_frame, .run = print_report<ipage_menu_structure>},
    {.text = panel_text::print_menu_settings, .run = print_report<ipage_menu_settings>},
    {.text = panel_text::print_network_configuration,
     .is_shown = menu_has_network,
     .run = print_report<ipage_network_configuration>},
    {.text = panel_text::print_network_services,
     .is_shown = menu_has_network,
     .run = print_report<ipage_network_services>},
    {.text = panel_text::print_email_addresses,
     .is_shown = menu_has_network,
     .run = print_report<ipage_email_list>},
    {.text = panel_text::print_mail_groups,
     .is_shown = menu_has_network,
     .run = print_report<ipage_mail_groups>},
    {.text = panel_text::print_ftp_addresses,
     .is_shown = menu_has_network,
     .run = print_report<ipage_ftp_list>},
    {.text = panel_text::print_wifi_hotspots,
     .is_shown = menu_has_wifi,
     .run = print_report<ipage_wifi_list>},
    {.text = panel_text::print_wifi_configuration,
     .is_shown = menu_has_wifi,
     .run = print_report<ipage_wifi_configuration>},
};
constexpr panel_menu report_menu = {panel_text::info_report, report_items};

// --- versions

void show_panel_version()
{
    char line[24];
    std::snprintf(line, sizeof line, "V%s", panel_fw_version_text());
    // An empty version text would leave a bare "V" on the display. It is taken to mean that the
    // panel hasn't told its version, and the failure is shown instead.
    bool is_known = panel_fw_version_text()[0] != '\0';
    lcd_show_lines(panel_text_get(panel_text::panel_version),
                   is_known ? line : panel_text_get(panel_text::communication_failed));
}

void show_main_version()
{
    // Both texts begin empty, so that snprintf() has a valid string to print even if a call fills
    // in nothing.
    const char *version = "";
    char model[plat_model_word_size] = "";
    char line[48];
    plat_get_firmware_version(&version);
    plat_get_model_word(model);
    // The version is cut or padded to exactly 8 characters, so the model word begins in the tenth
    // column: "1.2.3" gives "V1.2.3", three blanks, and then the model.
    std::snprintf(line, sizeof line, "V%-8.8s%s", version, model);
    lcd_show_lines(panel_text_get(panel_text::main_version), line);
}

constexpr panel_menu_item version_items[] = {
    {.text = panel_text::panel_version, .run = panel_page<show_panel_version>},
    {.text = panel_text::main_version, .run = panel_page<show_main_version>},
};
constexpr panel_menu version_menu = {panel_text::version_info, version_items};

// --- copies

template <copy_kind_t kind>
uiapp_state_t set_copies(uiapp_state_t state)
{
    // The reset has to come first, because copy_menu() returns the menu for the copies that are
    // chosen at that moment.
    copy_choices_reset(kind);
    return panel_menu_run(copy_menu(), state);
}

constexpr panel_menu_item copy_kind_items[] = {
    {.text = panel_text::ordinary_copy, .run = set_copies<copy_kind_normal>},
    {.text = panel_text::id_card_copy, .run = set_copies<copy_kind_id_card>},
    {.text = panel_text::bill_copy, .run = set_copies<copy_kind_bill>},
};
constexpr panel_menu copy_kinds_menu = {panel_text::copy_setting, copy_kind_items};

// While the user passes over an error, only reports and versions can be reached.
bool is_sound()
{
    return !ignore_err_get();
}

// Hidden items take no number. While an error is passed over, the first three are gone, so the
// reports become item 1 instead of 4 and the versions item 2 instead of 5.
constexpr panel_menu_item main_items[] = {
    {.text = panel_text::copy_setting, .is_shown = is_sound, .submenu = &copy_kinds_menu},
    {.text = panel_text::scan_setting, .is_shown = is_sound, .submenu = &scan_settings_menu},
    {.text = panel_text::system_set, .is_shown = is_sound, .submenu = &system_menu},
    {.text = panel_text::info_report, .submenu = &report_menu},
    {.text = panel_text::version_info, .submenu = &version_menu},
};

}  // namespace

// The extern declaration in menu.h gives this constant external linkage. Without it, a constexpr
// object would be private to this file, and other users of main_menu would not link.
constexpr panel_menu main_menu = {panel_text::menu_setting, main_items};

// Runs the main menu until something leads out of it. UI_STATE_MENU comes from the menu key at any
// depth and means the top of this menu, so the loop runs it again with the cursor on the first
// item. UI_STATE_STAY means that the user went back from the top, and leads to the home that
// belongs to `state`. Any other state is passed on as it is.
uiapp_state_t mfp_uiapp_mainmenu_level1(uiapp_state_t state)
{
    ui_mode_set(ui_mode_menu);
    scan_choices.merges = false;  // scans that START begins here are of single pages
    wifimgr_event_post(led_menu);
    for (;;) {
        uiapp_state_t next = panel_menu_run(main_menu, state);
        if (next != UI_STATE_MENU)
            return next == UI_STATE_STAY ? panel_home_of(state).state : next;
    }
}
