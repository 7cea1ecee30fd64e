// system_menu.cpp: the settings of the machine.
#include "common/devices/usb/usb_device.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/menus/menu.h"
#include "common/panel/panel_log.h"
#include "common/panel/screens/language.h"
#include "common/panel/screens/screen.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

// ThreadX counts sleep in ticks, so this is two seconds whatever the tick rate.
constexpr std::uint32_t notice_ticks = 2 * TX_TICKS_PER_SECOND;

// The variable starts at 0, so the item stays hidden unless the platform reports the switch as
// enabled.
bool has_power_switch()
{
    std::uint8_t enable = 0;
    plat_get_power_off_enable(&enable);
    return enable != 0;
}

// Says so when a job runs, and returns whether one does.
bool warn_of_running_job()
{
    // Only a message of type MSG_JOB counts as a running job; with any other the function returns
    // at once, without drawing or waiting.
    if (sts_msg().msgT != MSG_JOB)
        return false;
    panel_show(panel_text::system_busy);
    // Holds the calling thread for two seconds so that the notice can be read before the menu
    // draws over it.
    tx_thread_sleep(notice_ticks);
    return true;
}

constexpr panel_menu toner_menu = {panel_text::toner_save_set, panel_switches,
                                   [] { return int{ui_sys_get_ink_saving()}; },
                                   [](int on) { ui_sys_set_ink_saving(on); }};
constexpr panel_menu paper_tip_menu = {panel_text::load_paper_tip, panel_switches,
                                       [] { return int{ui_sys_get_paper_inform()}; },
                                       [](int on) { ui_sys_set_paper_inform(on); }};

constexpr panel_menu_item languages[] = {
    {panel_text::chinese, language_chinese},
    {panel_text::english, language_english},
    {panel_text::italian, language_italian},
    {panel_text::russian, language_russian},
    {panel_text::french, language_french},
    {panel_text::spanish, language_spanish},
    {panel_text::traditional_chinese, language_traditional_chinese},
    {panel_text::japanese, language_japanese},
    {panel_text::turkish, language_turkish},
    {panel_text::german, language_german},
    {panel_text::portuguese, language_portuguese},
    {panel_text::arabic, language_arabic},
};
// The items' values are language codes that must fit in 8 bits, because the setter narrows them.
constexpr panel_menu language_menu = {
    panel_text::language_set, languages, [] { return int{mfp_panel_language_get()}; },
    [](int code) { mfp_panel_language_set(static_cast<std::uint8_t>(code), false); }};

// In seconds.
constexpr panel_menu_item sleep_times[] = {
    {panel_text::minutes_1, 60},    {panel_text::minutes_5, 300},   {panel_text::minutes_15, 900},
    {panel_text::minutes_30, 1800}, {panel_text::minutes_60, 3600},
};
// Values are seconds, so 15 minutes is stored as 900.
constexpr panel_menu sleep_menu = {panel_text::sleep_time_set, sleep_times,
                                   [] { return int{ui_sys_get_sleep_delay()}; },
                                   [](int seconds) {
                                       // While a job runs the choice is dropped: the user sees the
                                       // notice and the old delay remains.
                                       if (!warn_of_running_job())
                                           ui_sys_set_sleep_delay(seconds);
                                   }};

constexpr panel_menu_item off_conditions[] = {
    {panel_text::not_connected, AUTO_OFF_NOT_CONNECTED},
    {panel_text::idle_state, AUTO_OFF_IDLE},
};
// The condition and the delay below are stored separately, so changing one leaves the other as it
// was.
constexpr panel_menu off_condition_menu = {
    panel_text::off_condition, off_conditions, [] { return int{ui_sys_get_auto_off_condition()}; },
    [](int condition) { ui_sys_set_auto_off_condition(condition); }};
// In minutes.
constexpr panel_menu_item off_delays[] = {
    {panel_text::hours_2, 120},
    {panel_text::hours_4, 240},
    {panel_text::hours_8, 480},
    {panel_text::always_on, 0},
};
// "Always on" is stored as 0, so 0 here means no switching off and not a delay of zero minutes.
constexpr panel_menu off_delay_menu = {panel_text::off_delay, off_delays,
                                       [] { return int{ui_sys_get_auto_off_delay()}; },
                                       [](int minutes) { ui_sys_set_auto_off_delay(minutes); }};
constexpr panel_menu_item off_items[] = {
    {.text = panel_text::off_condition, .submenu = &off_condition_menu},
    {.text = panel_text::off_delay, .submenu = &off_delay_menu},
};
constexpr panel_menu off_menu = {panel_text::auto_off_set, off_items};

// --- restore of the defaults, which the next start carries out

// Models with Ethernet and Wi-Fi offer IPP over USB afterwards.
[[noreturn]] void mfp_restore_default()
{
    constexpr std::uint32_t step_ticks = 10;
    // Set before the first message and not taken back here, since this function ends only with a
    // restart.
    fw_update_running_set(true);
    panel_show(panel_text::restoring, panel_text::no_shutdown);
    tx_thread_sleep(notice_ticks);
    // Only marks the restore as pending; the settings themselves are still the old ones when the
    // panel asks for the restart.
    plat_set_restore_pending(1);
    // Both interfaces are required; a model with just one of them keeps its setting for IPP over
    // USB.
    if (plat_net_supported() && plat_wifi_supported()) {
        constexpr std::uint32_t enable = 1;
        usb_ippdevice_set_enable(&enable);
    }
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: restore default SUCCESS========\n", __func__);
    panel_show(panel_text::restored, panel_text::please_restart);
    // Keeps the request to restart on the display, as control never returns to the menu. The short
    // sleep in each turn leaves the processor to other threads.
    for (;;)
        tx_thread_sleep(step_ticks);
}

// The values are the answer itself: the setter takes 1 as consent, and 0 does nothing.
constexpr panel_menu_item restore_items[] = {
    {panel_text::yes, 1},
    {panel_text::no, 0},
};
// "No" carries the mark of the present choice.
constexpr panel_menu restore_menu = {panel_text::restore_set, restore_items, [] { return 0; },
                                     [](int yes) {
                                         // The answer is tested first, so "No" never brings up the
                                         // busy notice. With "Yes" during a job, the notice is
                                         // shown and nothing is restored.
                                         if (yes && !warn_of_running_job())
                                             mfp_restore_default();
                                     }};

// The conditions are asked per item, so one table serves all models. Without a network and a power
// switch, four items remain: toner, language, restore and sleep time.
constexpr panel_menu_item system_items[] = {
    {.text = panel_text::toner_save_set, .submenu = &toner_menu},
    {.text = panel_text::language_set, .submenu = &language_menu},
    {.text = panel_text::restore_set, .submenu = &restore_menu},
    {.text = panel_text::sleep_time_set, .submenu = &sleep_menu},
    {.text = panel_text::auto_off_set, .is_shown = has_power_switch, .submenu = &off_menu},
    // The menu of models without a network ends here.
    {.text = panel_text::network_set,
     .is_shown = menu_has_network,
     .submenu = &network_settings_menu},
    {.text = panel_text::network_info,
     .is_shown = menu_has_network,
     .submenu = &network_information_menu},
    {.text = panel_text::paper_setting, .is_shown = menu_has_network, .submenu = &paper_menu},
    {.text = panel_text::load_paper_tip, .is_shown = menu_has_network, .submenu = &paper_tip_menu},
    {.text = panel_text::fw_update, .is_shown = menu_has_network, .run = mfp_uiapp_fw_upgrade},
};

}  // namespace

// Joins the tables above with menus from other files; like those, it stands outside the unnamed
// namespace so that other code can link to it.
constexpr panel_menu system_menu = {panel_text::system_set, system_items};
