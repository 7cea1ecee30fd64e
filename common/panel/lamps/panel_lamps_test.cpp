#include "common/panel/lamps/panel_lamps.h"

#include "common/panel/lamps/wifi_manager.h"
#include "common/panel/screens/panel_fixture.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/status/sys_status.h"
#include "common/system/platform/platform.h"
#include "oem/brivan/common/platform/machine_config.h"

class PanelLamps : public panel_test {
protected:
    // The last line of what the panel shows, with this screen and after this request.
    std::string look(ui_mode mode, wifimgr_request request)
    {
        ui_mode_set(mode);
        wifimgr_event_post(request);
        return look();
    }

    std::string look()
    {
        board.run_for(500ms);
        std::string shown = order("panel");
        return shown.substr(shown.find("lamps"));
    }
};

TEST_F(PanelLamps, tell_what_the_printer_does)
{
    EXPECT_EQ(look(ui_mode_copy_home, led_redraw), "lamps: copy, ready\n");
    EXPECT_EQ(look(ui_mode_scan_home, led_redraw), "lamps: scan, ready\n");
    // A job leaves the lamps of copy and scan as they are.
    EXPECT_EQ(look(ui_mode_printing, led_working), "lamps: scan, ready blinks slowly\n");
    EXPECT_EQ(look(ui_mode_printing, led_error), "lamps: scan, error\n");
    EXPECT_EQ(look(ui_mode_power_save, led_redraw), "lamps: sleep\n");
}

TEST_F(PanelLamps, show_work_again_after_an_error)
{
    look(ui_mode_printing, led_working);
    ui_sys_status_post("print", "paper_out");
    EXPECT_EQ(look(), "lamps: copy, error\n");
    ui_sys_status_post("print", "printing");
    EXPECT_EQ(look(), "lamps: copy, ready blinks slowly\n");
}

TEST_F(PanelLamps, show_an_error_that_ends_the_question_for_the_next_page)
{
    ui_sys_status_post("scan", "ADF_cover_open");
    EXPECT_EQ(look(), "lamps: copy, error\n");
    EXPECT_EQ(look(ui_mode_scanning, led_working), "lamps: copy, error\n");
}

TEST_F(PanelLamps, end_their_test_on_whatever_screen_comes)
{
    EXPECT_EQ(look(ui_mode_none, led_test), "lamps: first, copy, scan, wifi, ready, last\n");
    EXPECT_EQ(look(ui_mode_copy_home, led_test_ends), "lamps: copy, ready\n");
}

TEST_F(PanelLamps, show_toner_save_on_a_printer_without_wifi)
{
    const std::uint32_t model = series_ks4000 | machine_has_fb;
    ASSERT_EQ(plat_set_config_item(PLAT_CONFIG_WORD, &model, sizeof model), 0);
    press_WiFi(KEY_WIFI);
    EXPECT_EQ(look(ui_mode_copy_home, led_redraw), "lamps: copy, wifi, ready\n");
}

class PanelTimers : public panel_test {};

TEST_F(PanelTimers, end_menus_a_minute_after_the_last_key)
{
    pnl_sts_event_clear(~0u);
    pnl_timeout_event_set(MENU_TIMEOUT_CNT_START_EVT);
    board.run_for(40s);
    pnl_timeout_event_set(MENU_TIMEOUT_CNT_RESTART_EVT);
    std::uint32_t start = tx_time_get();
    while (!(pnl_sts_event_wait() & UI_EVT_MENU_TIMEOUT))
        continue;
    EXPECT_NEAR(tx_time_get() - start, 60 * TX_TICKS_PER_SECOND, 10);
}
