/*
 * Works the panel as a person in front of the printer would, and compares the display, the copy
 * choices, the modes and the sheets that come out. Keys arrive in two ways: order("tap ...") gives
 * one at once, whatever the display shows, while press() waits until the panel has a use for it,
 * and returns what is then shown. Jobs of other people are made by test_job, and statuses that are
 * hard to bring about are posted directly. The screens run in a thread of their own, so many
 * results are awaited with wait_until() instead of being read at once. Further fixtures start from
 * a passed-over error, from made-up scans, or from a key during warm-up.
 */
#include "common/copy/application/copyapp.h"
#include "common/devices/usb/usb_protocol.h"
#include "common/panel/screens/copy_choices.h"
#include "common/panel/screens/firmware_screens.h"
#include "common/panel/screens/panel_fixture.h"
#include "common/panel/status/message_task.h"
#include "common/panel/status/panel_status.h"
#include "common/panel/status/sys_status.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/scan/to_host/push_scan.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/engine/print_engine.h"
#include "testing/test_job.h"

// Its helpers leave something unfinished for a test to interrupt: a long copy, or a scan that the
// computer was asked for.
class Screens : public panel_test {
protected:
    // Returns when the first one is out, or false when none comes.
    bool begin_99_copies()
    {
        // The large number matters: with 99 copies the job is still at work after its first sheet,
        // so that a test can stop it halfway.
        make_up_scans();
        press("down");  // from 1 to 99
        order("tap start");
        return wait_for_sheets(1);
    }

    // The computer takes the order, and does nothing by itself.
    void ask_computer_to_scan()
    {
        constexpr unsigned order_endpoint = 3;
        auto ignore = [](const machine::usb_result &) {};
        // The callback holds its own share of the flag, so the flag stays valid even if the
        // callback is called after this function has returned.
        auto is_attached = std::make_shared<bool>();
        board.usb().plug({.attached = [=](bool) { *is_attached = true; }});
        ASSERT_TRUE(wait_until([=] { return *is_attached; }));
        // USB allows transfers on endpoints other than 0 only after a configuration was set, so
        // this request must come before the next one.
        board.usb().submit({.setup = {usb_to_device, usb_set_configuration, 1}, .done = ignore});
        // Takes the scan order from the printer. Its result is ignored and no scan is begun, which
        // leaves the panel waiting for an answer.
        board.usb().submit({.endpoint = {.number = order_endpoint, .is_in = true},
                            .wanted = sizeof(push_scan_cmd_t),
                            .done = ignore});
        press("scan");
        order("tap start");
    }
};

TEST_F(Screens, begin_with_the_copy_home)
{
    EXPECT_EQ(look(), "100%          01\n▮▮▮▯▯ Auto    A4");
}

TEST_F(Screens, count_copies_from_1_to_99)
{
    // The number wraps at both ends: one step down from 1 gives 99, and one step up from there
    // gives 1 again.
    EXPECT_THAT(press("down"), testing::StartsWith("100%          99"));
    EXPECT_THAT(press("up"), testing::StartsWith("100%          01"));
    // Four steps up from 1 make 5. On the home, STOP then sets the number back to 1.
    press("up 4");
    EXPECT_EQ(copy_choices.copies, 5);
    press("stop");
    EXPECT_EQ(copy_choices.copies, 1);
}

TEST_F(Screens, change_by_the_mode_keys)
{
    EXPECT_THAT(press("id"), testing::HasSubstr("ID"));
    EXPECT_THAT(press("bill"), testing::HasSubstr("Bill"));
    EXPECT_EQ(press("scan"), "Sig. scan/Merge\n1.Single page");
    EXPECT_EQ(press("down"), "Sig. scan/Merge\n2.Merge scan");
    EXPECT_THAT(press("copy"), testing::HasSubstr("Auto"));
}

TEST_F(Screens, keep_the_copies_that_were_chosen_when_the_copy_key_leaves_the_menu)
{
    // Two steps up from 1 make 3, which the home must still show as "03" after the menu was left
    // by the copy key.
    press("up 2");
    press("ok");
    EXPECT_THAT(press("copy"), testing::StartsWith("100%          03"));
}

TEST_F(Screens, return_from_the_menu_to_its_home)
{
    // The ID home is chosen first, since a return to the plain copy home would not show whether
    // the menu remembers where it came from.
    press("id");
    EXPECT_THAT(press("menu"), testing::StartsWith("Menu setting"));
    EXPECT_THAT(press("back"), testing::HasSubstr("ID"));
}

TEST_F(Screens, show_a_print_job_and_cancel_it)
{
    // The 200 pages keep the job running until STOP is pressed. Fewer sheets prove that it was cut
    // short, and the ID home at the end that the job's screen leads back to where it was entered.
    order("load auto");
    press("id");
    test_job job{std::vector<test_page>(200)};
    EXPECT_TRUE(wait_until([this] { return look().starts_with("Printing..."); }));
    press("stop");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_LT(sheets.size(), 200);
    EXPECT_TRUE(wait_until([] { return ui_mode_get() == ui_mode_id_copy_home; }));
}

TEST_F(Screens, go_on_after_paper_ran_out)
{
    // One sheet for three pages: the job halts after the first, and START prints the other two
    // once there is paper, which makes 3.
    order("load a4 1");
    test_job job{std::vector<test_page>(3)};
    ASSERT_TRUE(wait_until([this] { return look().starts_with("Paper empty"); }));
    order("load auto");
    order("tap start");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 3);
    EXPECT_TRUE(wait_until([] { return ui_mode_get() == ui_mode_copy_home; }));
}

TEST_F(Screens, name_an_open_cover)
{
    order("open");
    EXPECT_THAT(look(), testing::StartsWith("Close Cover"));
    order("close");
    EXPECT_TRUE(wait_until([this] { return look().starts_with("100%"); }));
}

TEST_F(Screens, name_an_error_again_when_a_notice_has_covered_it)
{
    auto shows = [this](const char *text) {
        // Six seconds outlast a notice of panel_inform(), which takes three at most, so the error
        // has time to come back.
        return wait_until([=, this] { return look().starts_with(text); }, 6s);
    };
    order("unplug");
    order("open");
    ASSERT_TRUE(shows("Close Cover"));
    order("tap wifi long");
    EXPECT_TRUE(shows("Pre. WPS on rou."));
    EXPECT_TRUE(shows("Close Cover"));
    panel_inform(panel_text::connection_failed);
    EXPECT_TRUE(shows("Close Cover"));
}

TEST_F(Screens, scan_while_the_engine_stopped_at_warming_up)
{
    // The statuses are posted in the engine's place. The missing cartridge takes over from the
    // warm-up, and must not keep the user from the scan home.
    ui_sys_status_post("print", "warm_up");
    EXPECT_THAT(look(), testing::StartsWith("Warming up..."));
    ui_sys_status_post("print", "no_toner");
    EXPECT_THAT(look(), testing::StartsWith("No Cartridge"));
    EXPECT_THAT(press("scan"), testing::StartsWith("Sig. scan/Merge"));
    // No computer is plugged in by this test, so this message shows that START did reach the scan
    // instead of being held up by the engine's error.
    EXPECT_THAT(press("start"), testing::StartsWith("USB Comm No Resp"));
}

TEST_F(Screens, say_that_the_computer_has_not_answered_also_when_a_key_came_meanwhile)
{
    ask_computer_to_scan();
    // The key comes 3 s after the order and the display is read at 11 s. The key must neither call
    // off the wait nor take the message away.
    board.run_for(3s);
    order("tap start");
    board.run_for(8s);
    EXPECT_THAT(look(), testing::StartsWith("PC unresponsive"));
}

TEST_F(Screens, notice_that_the_computer_scans_while_somebody_else_prints)
{
    order("load auto");
    ask_computer_to_scan();
    board.run_for(1s);
    // With 400 pages this job outlasts the wait below, so the scan has to be noticed while a print
    // status is present too.
    test_job of_somebody_else{std::vector<test_page>(400)};
    ASSERT_TRUE(wait_until([] { return print_status_get().msgT == MSG_JOB; }));
    ui_sys_status_post("scan", "scanning");
    // Fails if the message turns up at any look within 11 s, the span after which the test before
    // this one expects it.
    EXPECT_FALSE(wait_until([this] { return look().starts_with("PC unresponsive"); }, 11s));
    press("stop");
    ASSERT_TRUE(wait_until_idle());
}

TEST_F(Screens, stop_a_copy_that_began_in_an_error)
{
    make_up_scans();
    order("open");
    look();
    // Started by a call, because during an error the keys serve the error and not the copy home.
    ASSERT_TRUE(copyapp_start_job());
    ASSERT_TRUE(wait_until([] { return panel_has_job(); }));
    press("stop");
    EXPECT_TRUE(wait_until([] { return !panel_has_job(); }));
}

TEST_F(Screens, keep_the_scanners_message_until_ok)
{
    ui_sys_status_post("scan", "email_size_over_server_limit");
    EXPECT_EQ(look(), "Mail size exceed\nserver limit: OK");
    // The message must outlive the status that brought it: neither the cancelling nor the idle
    // scanner may clear it before OK does.
    for (const char *next : {"canceling_scan", "idle"}) {
        ui_sys_status_post("scan", next);
        EXPECT_EQ(look(), "Mail size exceed\nserver limit: OK");
    }
    EXPECT_THAT(press("ok"), testing::StartsWith("100%"));
}

TEST_F(Screens, end_an_attempt_to_join_a_network)
{
    order("unplug");
    order("press wifi long");
    board.run_for(6s);
    // The order "panel" answers with a text that names the blinking lamps; below, the attempt
    // counts as ended when those words are gone from it.
    EXPECT_THAT(order("panel"), testing::HasSubstr("wifi blinks"));
    press("stop");
    EXPECT_TRUE(wait_until(
        [this] { return order("panel").find("wifi blinks") == std::string::npos; }, 1min));
}

TEST_F(Screens, sleep_and_wake_by_the_power_key)
{
    order("press power");
    // The power manager's state and the screen's mode are checked separately, as the screen learns
    // of the change through an event.
    EXPECT_TRUE(wait_until([] { return pwr_mgr_get_state() == pwr_mgr_low_e; }));
    EXPECT_EQ(ui_mode_get(), ui_mode_power_save);
    board.run_for(3s);
    press("power");
    board.run_for(700ms);
    EXPECT_THAT(look(), testing::StartsWith("100%"));
}

TEST_F(Screens, ask_about_paper_that_was_put_in)
{
    // The tray is emptied first, and given a second, so that the paper loaded next counts as newly
    // put in.
    order("unload");
    board.run_for(1s);
    order("load a4 10");
    ASSERT_TRUE(wait_until([this] { return look().starts_with("Reset paper?"); }));
    // Three OKs in a row: the first accepts the question and opens the list, the second takes A4,
    // and the third leads back to the home.
    EXPECT_EQ(press("ok"), "Paper size\n1.A4           *");
    press("ok");
    EXPECT_THAT(press("ok"), testing::StartsWith("100%"));
}

TEST_F(Screens, forget_the_question_about_paper_in_an_error)
{
    order("unload");
    board.run_for(1s);
    order("load a4 10");
    ASSERT_TRUE(wait_until([this] { return look().starts_with("Reset paper?"); }));
    order("open");
    EXPECT_THAT(look(), testing::StartsWith("Close Cover"));
    order("close");
    // The question must not return after the error: closing the cover leads to the home.
    EXPECT_TRUE(wait_until([this] { return look().starts_with("100%"); }));
}

TEST_F(Screens, forget_a_key_that_came_during_a_notice_about_firmware)
{
    aclburnflash_notify_observers(burn_failed);
    // A tap, since press() would wait for the notice to end. If the key were kept until then, the
    // number of copies would be 2 instead of 1.
    order("tap up");
    EXPECT_TRUE(wait_until([this] { return look().starts_with("100%"); }, 5s));
    EXPECT_EQ(copy_choices.copies, 1);
}

TEST_F(Screens, go_on_after_an_update_that_failed)
{
    aclburnflash_notify_observers(burn_programming);
    EXPECT_EQ(look(), "Firmware update\nNo Shutdown");
    aclburnflash_notify_observers(burn_failed);
    EXPECT_EQ(look(), "FW update failed\n");
    EXPECT_TRUE(wait_until([this] { return look().starts_with("100%"); }, 5s));
}

TEST_F(Screens, take_no_key_for_an_answer_that_came_before_the_question)
{
    aclburnflash_notify_observers(burn_checking_version);
    // START is given before there is a question. False means that nobody agreed, so the early key
    // was not taken for consent.
    order("tap start");
    EXPECT_EQ(look(), "Checking FW ver.\nNo Shutdown");
    EXPECT_FALSE(firmware_screens_ask(panel_text::ask_download_firmware));
}

TEST_F(Screens, say_that_somebody_else_has_ended_a_copy)
{
    make_up_scans();
    order("tap start");
    ASSERT_TRUE(wait_until([] { return ui_mode_get() == ui_mode_copying; }));
    // Ends the copy without the STOP key, which is what makes CP_has_lost_copies() true and brings
    // up the notice.
    sjm_cancel_current_job();
    EXPECT_TRUE(wait_until([this] { return look().ends_with("Job cancel!"); }));
    EXPECT_THAT(press("copy"), testing::StartsWith("100%"));
}

TEST_F(Screens, say_that_copies_are_missing_when_nothing_covers_that_any_more)
{
    make_up_scans();
    order("tap start");
    ASSERT_TRUE(wait_until([] { return ui_mode_get() == ui_mode_copying; }));
    order("open");
    sjm_cancel_current_job();
    ASSERT_TRUE(wait_until([] { return !panel_has_job(); }));
    // These keys go to the open cover, which hides the loss. None of them may count as the user
    // having read of it.
    for (const char *key : {"start", "ok", "stop"}) {
        order(std::string{"tap "} + key);
        EXPECT_THAT(look(), testing::StartsWith("Close Cover"));
    }
    order("close");
    EXPECT_TRUE(wait_until([this] { return look().ends_with("Job cancel!"); }));
    {
        // The loss is still unread here. Neither another person's page nor a new copy may make the
        // panel forget it, so the notice has to be back after both. Sheets are counted over the
        // whole test: the page is the first, the new copy the second.
        test_job of_somebody_else{{test_page{}}};
        ASSERT_TRUE(wait_for_sheets(1));
    }
    ASSERT_TRUE(copyapp_start_job());
    ASSERT_TRUE(wait_for_sheets(2));
    EXPECT_TRUE(wait_until([this] { return look() == "Copies:\nJob cancel!"; }));
    order("tap ok");
    EXPECT_THAT(look(), testing::StartsWith("100%"));
}

TEST_F(Screens, say_nothing_of_copies_that_were_stopped_while_others_wait_to_print)
{
    ASSERT_TRUE(begin_99_copies());
    test_job of_somebody_else{{test_page{}}};
    // Stopped by the user's own key, so there is no loss to tell of. A second later the home must
    // be shown, though another job was waiting.
    order("tap stop");
    ASSERT_TRUE(wait_until([] { return !panel_has_job(); }));
    board.run_for(1s);
    EXPECT_THAT(look(), testing::StartsWith("100%"));
}

TEST_F(Screens, go_on_with_the_copy_that_waited_for_the_one_that_was_stopped)
{
    ASSERT_TRUE(begin_99_copies());
    // The second job is accepted while the first still runs. STOP ends the first alone; the second
    // then asks for the back side, and needs a STOP of its own.
    ASSERT_TRUE(copyapp_id_copy_start_job());
    press("stop");
    EXPECT_TRUE(wait_until([this] { return look().starts_with("Back side: Start"); }));
    press("stop");
    EXPECT_TRUE(wait_until([this] { return look().starts_with("100%"); }));
    EXPECT_LT(sheets.size(), 99u);
}

// --- an error that was passed over in order to scan

class PassedError : public panel_test {
protected:
    // Opens the cover and passes over the error with the scan key. The step to "Merge scan" proves
    // that the scan home takes keys again. A failed ASSERT here keeps the test itself from
    // running.
    void SetUp() override
    {
        panel_test::SetUp();
        order("open");
        ASSERT_THAT(look(), testing::StartsWith("Close Cover"));
        ASSERT_THAT(press("scan"), testing::StartsWith("Sig. scan/Merge"));
        ASSERT_THAT(press("down"), testing::EndsWith("Merge scan"));
    }
};

TEST_F(PassedError, is_shown_again_to_whoever_wants_to_copy)
{
    EXPECT_THAT(press("copy"), testing::StartsWith("Close Cover"));
}

TEST_F(PassedError, is_shown_while_a_job_waits_which_can_be_stopped)
{
    // The page cannot be printed with the cover open. The job brings the error back on the
    // display, and STOP must still cancel it.
    test_job job{{test_page{}}};
    EXPECT_THAT(look(), testing::StartsWith("Close Cover"));
    press("stop");
    EXPECT_TRUE(wait_until([&] { return job.is_over(); }));
}

TEST_F(PassedError, hides_no_other)
{
    // Passing over the open cover covers that error alone. One from the scanner is shown, and when
    // it ends the scan home returns, with the cover still passed over.
    ui_sys_status_post("scan", "ADF_cover_open");
    EXPECT_THAT(look(), testing::StartsWith("Close ADF cover"));
    ui_sys_status_post("scan", "idle");
    EXPECT_THAT(look(), testing::StartsWith("Sig. scan/Merge"));
    ui_sys_status_post("print", "no_toner");
    EXPECT_THAT(look(), testing::StartsWith("No Cartridge"));
    // Another engine error has come in between, so the open cover counts as new and is shown
    // again.
    ui_sys_status_post("print", "door_open");
    EXPECT_THAT(look(), testing::StartsWith("Close Cover"));
}

// --- the order "press"

class PressedKeys : public panel_test {
protected:
    void SetUp() override
    {
        panel_test::SetUp();
        make_up_scans();
    }
};

TEST_F(PressedKeys, wake_the_printer)
{
    // Nobody touches the printer, so it falls asleep by itself. Both keys are then given in one
    // order, which has to wake the panel before "copy" can have an effect.
    ASSERT_TRUE(wait_until([] { return pwr_mgr_get_state() == pwr_mgr_low_e; }, 1h));
    press("copy start");
    EXPECT_TRUE(wait_for_sheets(1));
}

TEST_F(PressedKeys, are_not_lost_to_a_notice_or_to_the_screen_of_a_finished_copy)
{
    ui_sys_status_post("scan", "ADF_paper_out");
    ASSERT_TRUE(wait_until([] { return notify_delay_active(); }));
    // Each START follows the sheet before it, when the copying screen may still be on the display.
    // A key lost there would leave the total short.
    for (unsigned copies = 1; copies <= 3; ++copies) {
        press("start");
        ASSERT_TRUE(wait_for_sheets(copies));
    }
}

TEST_F(PressedKeys, are_not_lost_to_a_notice_that_waits_for_a_key)
{
    order("tap start");
    ASSERT_TRUE(wait_until([] { return ui_mode_get() == ui_mode_copying; }));
    sjm_cancel_current_job();
    ASSERT_TRUE(wait_until([this] { return look().ends_with("Job cancel!"); }));
    // The cancelled copy may or may not have put out a sheet, so the new one is counted from here.
    const std::size_t before = sheets.size();
    press("start");
    EXPECT_TRUE(wait_for_sheets(before + 1));
}

TEST_F(PressedKeys, are_refused_when_they_have_no_effect)
{
    // Hands the keys over and waits until the person is done or has given up; an empty complaint
    // would mean that they were taken.
    auto complaint_about = [this](const char *keys) {
        auto given = board.person().carry_out(keys);
        EXPECT_TRUE(wait_until(given.is_over));
        return given.complaint();
    };
    order("open");
    EXPECT_EQ(complaint_about("press copy start"),
              "The panel shows \"Close Cover\", and doesn't take the key \"copy\".\n");
    order("close");
    // START would make a copy once the job has ended.
    test_job job{std::vector<test_page>(20)};
    ASSERT_TRUE(wait_for_sheets(1));
    EXPECT_THAT(complaint_about("press start"), testing::HasSubstr("Printing..."));
}

class KeysAtTheStart : public panel_test {
protected:
    void SetUp() override
    {
        // Speed and key are set before the base SetUp(), during which the printer starts. The key
        // then falls at 3 s, in the middle of the warm-up.
        board.engine().set_speed(1);  // as slow as a real one, which still warms up after 3 s
        machine::event press{[this] { board.person().carry_out("tap up"); }};
        press.after(3s);
        panel_test::SetUp();
    }
};

TEST_F(KeysAtTheStart, have_no_effect_later)
{
    // The first screen throws away keys that come during warm-up; a key kept for the home would
    // have made this 2.
    EXPECT_EQ(copy_choices.copies, 1);
}
