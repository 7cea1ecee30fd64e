// ui_sys_test.cpp: what the printer does reaches the panel, and the user's answers reach the
// printer.
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/pages/job/copier_state.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys.h"
#include "common/panel/system_interface/ui_sys_copy.h"
#include "common/panel/system_interface/ui_sys_jobs.h"
#include "common/panel/system_interface/ui_sys_network.h"
#include "common/panel/system_interface/ui_sys_print.h"
#include "common/panel/system_interface/ui_sys_scan.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/manager/scanman_obs.h"
#include "common/scan/support/scan_config.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

class SystemInterface : public printer_test {
protected:
    testing::AssertionResult wait_for_state(panel_word state)
    {
        return wait_until([state] { return sts_msg().sts == state; })
               << "\nthe panel shows " << panel_word_text(sts_msg().sts);
    }
};

struct panel_mishap {
    const char *name;
    const char *cause;
    panel_word state;
    const char *remedy;
};

void PrintTo(const panel_mishap &row, std::ostream *out)
{
    *out << row.name;
}

class PanelMishap : public SystemInterface, public testing::WithParamInterface<panel_mishap> {};

INSTANTIATE_TEST_SUITE_P(
    All, PanelMishap,
    testing::Values(panel_mishap{"tray_empty", "unload", word_paper_out, "load a6 9"},
                    panel_mishap{"cover_open", "open", word_door_open, "close"},
                    panel_mishap{"jam_at_feed", "jam feed", word_paper_jam_input, "clear"},
                    panel_mishap{"jam_at_exit", "jam exit", word_paper_jam_output, "clear"},
                    panel_mishap{"no_cartridge", "cartridge out", word_no_toner, "cartridge new"}));

TEST_P(PanelMishap, is_named_until_it_is_remedied)
{
    order(GetParam().cause);
    test_job job{{test_page{}}};
    EXPECT_TRUE(wait_for_state(GetParam().state));
    EXPECT_NE(ui_sys_current_job_id(), 0u);
    order(GetParam().remedy);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1u);
    EXPECT_TRUE(wait_for_state(word_idle));
    EXPECT_EQ(ui_sys_current_job_id(), 0u);
}

TEST_F(SystemInterface, tells_again_of_a_tray_that_is_emptied_again)
{
    for (int i = 0; i < 2; ++i) {
        order("unload");
        EXPECT_TRUE(wait_for_state(word_paper_out_all));
        order("load a4 9");
        EXPECT_TRUE(wait_for_state(word_idle));
    }
}

TEST_F(SystemInterface, tells_again_of_an_empty_tray_when_another_error_has_ended)
{
    order("unload");
    ASSERT_TRUE(wait_for_state(word_paper_out_all));
    order("open");
    ASSERT_TRUE(wait_for_state(word_door_open));
    order("close");
    EXPECT_TRUE(wait_for_state(word_paper_out_all));
}

TEST_F(SystemInterface, tells_of_an_empty_tray_when_a_job_is_stopped_between_its_sides)
{
    test_job job{std::vector<test_page>(4), {.first_back = 2}};
    ASSERT_TRUE(wait_for_state(word_manual_duplex));
    order("unload");
    board.run_for(1s);
    EXPECT_EQ(sts_msg().sts, word_manual_duplex);
    panel_cancel_job();
    EXPECT_TRUE(wait_for_state(word_paper_out_all));
}

TEST_F(SystemInterface, forgets_the_paper_out_of_a_cancelled_job)
{
    order("load a6 1");
    test_job job{{test_page{}, test_page{}}};
    ASSERT_TRUE(wait_for_state(word_paper_out));
    panel_cancel_job();
    ASSERT_TRUE(wait_until([&] { return job.is_over(); }));
    EXPECT_EQ(job.outcome(), print_job_event::canceled);
    order("load auto");
    EXPECT_TRUE(wait_for_state(word_idle));

    order("unload");
    test_job next{{test_page{}}};
    EXPECT_TRUE(wait_for_state(word_paper_out));
    order("load auto");
    ASSERT_TRUE(wait_until_idle());
}

TEST_F(SystemInterface, turns_the_stack_when_the_user_says_so)
{
    test_job job{std::vector<test_page>(4), {.first_back = 2}};
    ASSERT_TRUE(wait_for_state(word_manual_duplex));
    board.run_for(1s);
    EXPECT_EQ(sheets.size(), 2u);
    panel_user_input();
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 4u);
}

TEST_F(SystemInterface, tries_to_feed_again_when_the_user_says_so)
{
    order("jam feed");
    test_job job{{test_page{}}};
    ASSERT_TRUE(wait_for_status(status_jam_at_feed));
    panel_user_err_recovery();
    EXPECT_TRUE(wait_for_status(status_printing));
    ASSERT_TRUE(wait_for_status(status_jam_at_feed));  // the sheet is still stuck
    order("unload");
    order("load auto");
    panel_user_err_recovery();
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1u);
}

TEST_F(SystemInterface, names_an_open_feeder)
{
    ASSERT_TRUE(wait_for_scanner());
    scanman_obs_set_status(SCANMAN_ADF_COVER_OPEN, 1);
    EXPECT_TRUE(wait_for_state(word_ADF_cover_open));
    scanman_obs_set_status(SCANMAN_ADF_COVER_OPEN, 0);
    EXPECT_TRUE(wait_for_state(word_idle));
}

TEST_F(SystemInterface, starts_one_copy_at_a_time_and_counts_its_sheets)
{
    ASSERT_TRUE(wait_for_scanner());
    scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    CopyConf conf = copyapp_nvram_get_saved_copy_conf();
    conf.copies = 2;
    ASSERT_TRUE(ui_sys_copy_startjob(conf));
    EXPECT_FALSE(ui_sys_copy_startjob(conf));
    EXPECT_TRUE(wait_for_state(word_copying));
    EXPECT_EQ(ui_sys_copy_get_progress().sheet, 1u);
    ASSERT_TRUE(wait_for_sheets(1));
    EXPECT_TRUE(wait_until([] { return ui_sys_copy_get_progress().sheet == 2; }));
    EXPECT_EQ(ui_sys_copy_get_progress().copy, 2u);
    EXPECT_EQ(ui_sys_copy_get_progress().sheets, 2u);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_TRUE(wait_for_state(word_idle));
    EXPECT_TRUE(ui_sys_copy_startjob(conf));
    EXPECT_EQ(ui_sys_copy_response("cancel"), 1);
    EXPECT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; }));
    EXPECT_TRUE(wait_for_state(word_idle));
}

TEST_F(SystemInterface, cancels_a_copy_that_is_scanned_and_waits_for_paper)
{
    ASSERT_TRUE(wait_for_scanner());
    scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    order("unload");
    ASSERT_TRUE(ui_sys_copy_startjob(copyapp_nvram_get_saved_copy_conf()));
    ASSERT_TRUE(wait_until([] { return copyapp_is_copy_job(); }));
    ASSERT_TRUE(wait_until([] { return !copyapp_is_copy_job(); }));
    ASSERT_TRUE(wait_for_state(word_paper_out));
    EXPECT_EQ(ui_sys_copy_response("cancel"), 1);
    EXPECT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; }));
}

TEST_F(SystemInterface, forgets_a_copy_that_is_cancelled_before_its_turn)
{
    ASSERT_TRUE(wait_for_scanner());
    order("unload");
    test_job job{{test_page{}}};
    ASSERT_TRUE(wait_for_state(word_paper_out));
    ASSERT_TRUE(copyapp_start_job());
    board.run_for(500ms);
    copyapp_copy_input(copy_answer_cancel);
    order("load auto");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_TRUE(wait_for_state(word_idle));
}

TEST_F(SystemInterface, sends_events_with_their_parameters)
{
    static std::string heard;
    ui_sys_listener_add([](const char *text) { heard = text; });
    send_cal_graph_end_ui_event();
    EXPECT_EQ(heard, "scope=module&module=scan&event=cal_graph_end&pcnt=1&pt1=int&pv1=1");
}

TEST_F(SystemInterface, changes_the_network_settings_of_the_chosen_interface)
{
    constexpr std::uint8_t also_main = 1, own_network = 5;
    EXPECT_EQ(ui_sys_net_get_ipv4_addr(ui_sys_main_interface), ui_sys_net_get_ipv4_addr(also_main));
    ui_sys_net_set_manual_gateway(ui_sys_main_interface, "192.0.2.1");
    EXPECT_EQ(ui_sys_net_get_manual_gateway(ui_sys_main_interface), "192.0.2.1");
    EXPECT_NE(ui_sys_net_get_manual_gateway(own_network), "192.0.2.1");
    ui_sys_net_set_manual_gateway(ui_sys_main_interface, "192.0.2");
    EXPECT_EQ(ui_sys_net_get_manual_gateway(ui_sys_main_interface), "0.0.0.0");
}

TEST(CopyPosition, follows_the_order_of_the_sheets)
{
    auto list = [](std::uint32_t sheets, std::uint32_t copies, std::uint32_t pages, bool collated) {
        std::string text;
        for (std::uint32_t i = 0; i < sheets; ++i) {
            auto [page, copy] = ui_sys_copy_position(i, copies, pages, collated);
            text += std::to_string(page) + "/" + std::to_string(copy) + " ";
        }
        return text;
    };
    // Page and copy of each sheet.
    EXPECT_EQ(list(6, 3, 2, false), "1/1 1/2 1/3 2/1 2/2 2/3 ");
    EXPECT_EQ(list(4, 2, 2, true), "1/1 2/1 1/2 2/2 ");
}
