#include "common/panel/status/panel_status.h"

#include "common/panel/display/panel_display.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/sys_status.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "testing/printer_fixture.h"

constexpr const char *copy_home = "100%";  // its first line begins with the scale

class PanelStatus : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
        board.run_for(500ms);
    }

    std::string look()
    {
        board.run_for(500ms);
        return order("panel");
    }
};

TEST_F(PanelStatus, names_an_error_and_lights_its_lamp)
{
    ui_sys_status_post("print", "paper_jam_input");
    EXPECT_EQ(look(), "Feed jam\nRestart:   Start\nlamps: copy, error\n");
}

TEST_F(PanelStatus, shows_an_error_without_a_text_by_its_number)
{
    ui_sys_status_post("scan", "scanner_error");
    static_assert(word_scanner_error == 64);
    EXPECT_THAT(look(), testing::StartsWith("UnknowErr   064\n"));
}

TEST_F(PanelStatus, shows_the_newest_error_of_many)
{
    for (int i = 0; i < 30; ++i)
        ui_sys_status_post("print", i % 2 ? "door_open" : "paper_out");
    EXPECT_THAT(look(), testing::StartsWith("Close Cover\n"));
}

TEST_F(PanelStatus, keeps_a_communication_error_until_it_is_confirmed)
{
    ui_sys_status_post("scan", "communication_err_22");
    EXPECT_THAT(look(), testing::StartsWith("Comm. Err 22\nCancel:       OK\n"));
    ui_sys_status_post("scan", "idle");
    board.run_for(100ms);
    // Once the scanner is ready again, this status stands for any message that waits for OK.
    EXPECT_EQ(sts_msg().sts, word_communication_err_21);
    order("press ok");
    EXPECT_THAT(look(), testing::StartsWith(copy_home));
}

TEST_F(PanelStatus, shows_an_unread_message_when_what_covered_it_has_gone)
{
    ui_sys_status_post("print", "door_open");
    ui_sys_status_post("scan", "memory_low");
    ui_sys_status_post("scan", "idle");
    EXPECT_THAT(look(), testing::StartsWith("Close Cover\n"));
    ui_sys_status_post("print", "idle");
    EXPECT_THAT(look(), testing::StartsWith("Low Memory:   OK\n"));
    lcd_show_lines("A notice", "");
    ui_status_show_again();
    EXPECT_THAT(look(), testing::StartsWith("Low Memory:   OK\n"));
}

TEST_F(PanelStatus, ends_a_notice_when_a_key_is_pressed)
{
    ui_sys_status_post("scan", "ADF_paper_out");
    EXPECT_THAT(look(), testing::StartsWith("ADF paper empty\n"));
    EXPECT_TRUE(notify_delay_active());
    order("press ok");
    board.run_for(200ms);
    EXPECT_FALSE(notify_delay_active());
    EXPECT_EQ(sts_msg().sts, word_idle);
}

TEST_F(PanelStatus, asks_whether_to_register_with_the_cloud)
{
    ui_status_event_set(ui_status_registration_begins);
    EXPECT_THAT(look(), testing::StartsWith("Register GCP?\nYes("));
    order("press stop");
    EXPECT_THAT(look(), testing::StartsWith(copy_home));
}

struct status_case {
    const char *name;
    JOB_TYPES job = ejob_NULL;
    const char *print = "idle", *scan = "idle", *copy = "idle";
    panel_word expected;
};

class PanelCombination : public printer_test, public testing::WithParamInterface<status_case> {};

TEST_P(PanelCombination, shows_what_matters_most)
{
    const status_case &row = GetParam();
    ui_app_status_jobtype_set(row.job);
    status_post("print", row.print);
    status_post("scan", row.scan);
    status_post("copy", row.copy);
    EXPECT_EQ(sts_msg().sts, row.expected) << panel_word_text(sts_msg().sts);
}

constexpr status_case status_cases[] = {
    {.name = "scan_before_low_toner",
     .print = "toner_low",
     .scan = "scanning",
     .expected = word_scanning},
    {.name = "print_error_first",
     .print = "paper_out",
     .scan = "paper_jam",
     .expected = word_paper_out},
    {.name = "copy_before_its_print",
     .print = "printing",
     .copy = "copying",
     .expected = word_copying},
    {.name = "print_job",
     .job = ejob_PrintIO,
     .print = "printing",
     .scan = "scan_fail",
     .expected = word_printing},
    {.name = "copy_without_paper",
     .job = ejob_Copy,
     .print = "paper_out",
     .scan = "scanning",
     .copy = "copying",
     .expected = word_paper_out},
    {.name = "copy_waits",
     .job = ejob_Copy,
     .print = "printing",
     .scan = "scanning",
     .copy = "copy_user_input",
     .expected = word_copy_user_input},
    {.name = "scan_job",
     .job = ejob_ScanToHost,
     .print = "paper_out",
     .scan = "scanning",
     .expected = word_scanning},
};
INSTANTIATE_TEST_SUITE_P(, PanelCombination, testing::ValuesIn(status_cases),
                         [](const auto &each) { return std::string{each.param.name}; });

TEST_F(PanelStatus, returns_from_a_transitory_status)
{
    ui_sys_status_post("scan", "ADF_paper_out");
    EXPECT_TRUE(wait_until([] { return scan_status_get().sts == word_ADF_paper_out; }));
    board.run_for(3100ms);
    EXPECT_EQ(scan_status_get().sts, word_idle);
}

TEST_F(PanelStatus, writes_parameters_into_its_text)
{
    static std::string heard;
    ui_sys_listener_add([](const char *text) { heard = text; });
    ui_sys_data_block_t *data = ui_sys_data_new();
    ui_sys_data_add_int(data, 7);
    ui_sys_data_add_str(data, "a b&c");
    ui_sys_status_post("scan", "scanner_error", data);
    EXPECT_EQ(heard, "scope=module&module=scan&state=scanner_error&type=MSG_ALERT&pcnt=2&pt1=int&"
                     "pv1=7&pt2=str&pv2=a%20b%26c");
}
