// engine_test.cpp: pages become sheets, on the whole printer.
#include "common/print/engine/engine.h"

#include <unistd.h>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "machine/core/core.h"
#include "machine/engine/print_engine.h"
#include "testing/command.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

using testing::HasSubstr;

namespace {

// Its dots overhang the paper to the right and at the bottom.
test_page full_page(media_size_t size, unsigned bits_per_dot, media_dims paper = {})
{
    // The dimensions go through `paper`, so a size for which the table sets nothing keeps those
    // that the caller passed, as both media_custom pages below need.
    media_size_table_get_dims(size, &paper.width, &paper.height);
    // The seed is the size itself, so the sheets of two different sizes in the table can't be
    // taken for each other.
    return {.size = size,
            .custom_size = paper,
            .seed = size,
            .bits_per_dot = bits_per_dot,
            .width = media_to_dots(paper.width),
            .rows = media_to_dots(paper.height),
            .band_rows = 500};
}

}  // namespace

class Engine : public printer_test {
protected:
    // Asks the simulated machine and not the firmware, so a part that was left on shows even if
    // the firmware believes it to be off.
    bool is_all_off()
    {
        machine::print_engine &engine = board.engine();
        return !engine.heater_is_on() && !engine.laser().shines() &&
               !engine.laser().mirror_turns() && !engine.high_voltage_is_on() &&
               !engine.drive().is_on();
    }

    // Stops at a moment at which everything is on.
    void wait_until_all_is_on()
    {
        machine::print_engine &engine = board.engine();
        // A failed ASSERT leaves only this helper, and the test that called it goes on.
        ASSERT_TRUE(wait_until([&] {
            return engine.heater_is_on() && engine.laser().shines() && engine.high_voltage_is_on();
        }));
    }
};

class EngineSizes : public Engine, public testing::WithParamInterface<unsigned> {};

TEST_P(EngineSizes, come_out_dot_for_dot)
{
    const unsigned bits_per_dot = GetParam();
    // Two custom papers, the smallest one and one whose dimensions are no round numbers, go before
    // all sizes of the table.
    std::vector<test_page> pages = {full_page(media_custom, bits_per_dot, media_custom_min),
                                    full_page(media_custom, bits_per_dot, {12345, 23456})};
    for (int i = 0; i < media_size_table_count(); ++i)
        pages.push_back(full_page(media_size_t(media_size_table_code_at(i)), bits_per_dot));
    test_job job{pages};
    for (const test_page &page : pages) {
        // Each sheet is compared and dropped as it comes out, so sheets[0] is the one that belongs
        // to `page`.
        ASSERT_TRUE(wait_for_sheets(1));
        EXPECT_TRUE(same_sheet(sheets[0], expected_sheet(page))) << media_size_name(page.size);
        sheets.pop_front();
    }
    // Only when the printer is idle is it certain that no surplus sheet follows the last one.
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(job.outcome(), print_job_event::completed);
    EXPECT_TRUE(sheets.empty());
}

INSTANTIATE_TEST_SUITE_P(BitsPerDot, EngineSizes, testing::Values(1, 2));

TEST_F(Engine, fixes_the_toner_on_every_type_of_paper_at_every_density)
{
    std::vector<test_page> pages;
    // The first type of the table is left out. The remainder is taken before the addition, so the
    // density runs from print_density_min up to print_density_min + print_density_max - 1 and then
    // starts again.
    for (int i = 1; i < media_type_table_count(); ++i)
        pages.push_back({.seed = unsigned(i),
                         .rows = 3000,
                         .type = media_type_t(media_type_table_at(i)),
                         .density = std::uint8_t(print_density_min + i % print_density_max)});
    test_job job{pages};
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), pages.size());
    for (std::size_t i = 0; i < pages.size(); ++i) {
        const machine::sheet normal = expected_sheet(pages[i]);
        // Only the normal density can be compared dot for dot. At any other one the amount of
        // toner counts: it must exceed that of the normal sheet exactly when the density is above
        // normal.
        if (pages[i].density == print_density_normal)
            EXPECT_TRUE(same_sheet(sheets[i], normal)) << i;
        else
            EXPECT_EQ(sheets[i].toner() > normal.toner(), pages[i].density > print_density_normal)
                << i;
    }
}

TEST_F(Engine, prints_15_sheets_a_minute_and_the_first_within_14_seconds_from_cold)
{
    ASSERT_TRUE(wait_for_status(status_ready));
    board.run_for(5s);  // 500 s for the fuser, since the mechanism is 100 times as fast
    // From here on the mechanism runs at its real speed, so that the times measured below are
    // those of a real printer. The cooling before it would take too long that way.
    board.engine().set_speed(1);
    test_page page{.size = media_a4, .top = 6500, .rows = 500};  // at the end of the paper
    auto start = machine::now();
    test_job job{{page}, {.copies = 11}};
    ASSERT_TRUE(wait_for_sheets(1));
    auto first = machine::now();
    // The lower limit shows that the start really was cold and the speed real: 100 times as fast,
    // 14 seconds would shrink to 0.14.
    EXPECT_GT(first - start, 12s);
    EXPECT_LT(first - start, 14s);
    ASSERT_TRUE(wait_for_sheets(11));
    // Eleven copies have ten intervals between the first and the last, and at 15 a minute each
    // takes 60 / 15 = 4 s, so 40 s are expected, give or take 0.1.
    EXPECT_NEAR((machine::now() - first) / 1.0s, 10 * 60.0 / 15, 0.1);
    EXPECT_TRUE(same_sheet(sheets[10], expected_sheet(page)));
    ASSERT_TRUE(wait_until_idle());
}

TEST_F(Engine, prints_while_a_more_urgent_thread_takes_the_core_for_seconds)
{
    test_page page{.rows = 3000};
    test_job job{{page}, {.copies = 3}};
    wait_until_all_is_on();
    unsigned priority;
    // In ThreadX a lower number is more urgent, so at priority 1 this test's own thread holds up
    // those with greater numbers. The call stores the former priority in `priority`.
    tx_thread_priority_change(*tx_thread_identify(), 1, &priority);
    while (!job.is_over()) {
        // Spinning keeps the core busy for a whole second without giving it up. The 7 ms after it
        // are all that less urgent threads get in each turn, and still no line of a sheet may be
        // missing.
        machine::spin(1s);
        board.run_for(7ms);
    }
    ASSERT_EQ(sheets.size(), 3);
    for (const machine::sheet &printed : sheets)
        EXPECT_TRUE(same_sheet(printed, expected_sheet(page)));
}

TEST_F(Engine, sleeps_with_everything_off_and_wakes_for_the_cover)
{
    test_job job{{test_page{}}};
    ASSERT_TRUE(wait_until_idle());
    board.run_for(50s);
    ASSERT_TRUE(wait_for_status(status_sleeping));
    EXPECT_TRUE(is_all_off());
    // Opening the cover has to be noticed while everything is off, and closing it must lead back
    // to ready without a job.
    order("open");
    ASSERT_TRUE(wait_for_status(status_cover_open));
    order("close");
    ASSERT_TRUE(wait_for_status(status_ready));
}

TEST_F(Engine, switches_everything_off_when_the_cover_opens)
{
    test_job job{{test_page{}}};
    wait_until_all_is_on();
    order("open");
    // One millisecond has to do. The high voltage is checked twice, on the machine and by what the
    // firmware itself says on the console.
    board.run_for(1ms);
    EXPECT_TRUE(is_all_off());
    EXPECT_THAT(run_command("hvps"), HasSubstr("off"));
    // The sheet that was under way is taken out before the cover closes, or it would be reported
    // as left inside. Its page is then printed again, hence one sheet in all.
    order("clear");
    order("close");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 1);
}

TEST_F(Engine, switches_everything_off_in_a_halt_and_at_the_shutdown)
{
    test_job job{{test_page{}}};
    wait_until_all_is_on();
    auto halt = [this] {
        // The halt action reports through the exit code, 0 if all is off. _exit() ends the process
        // at once, without running destructors or exit handlers.
        machine::set_halt_action([this] { _exit(is_all_off() ? 0 : 1); });
        DBG_ASSERT(false);
    };
    // The halt happens in a child process of the death test. In this process the engine still
    // runs, which the shutdown below needs.
    EXPECT_EXIT(halt(), testing::ExitedWithCode(0), "");
    engine_shutdown();
    board.run_for(1s);
    EXPECT_TRUE(is_all_off());
}

TEST_F(Engine, warms_up_for_a_copy_on_plain_a4)
{
    auto heats_for = [this](media_size_t size, media_type_t type) {
        PAGE_DATA *request = page_data_create(mem_system);
        request->media_size = size;
        request->preprint_media_type = type;
        MESSAGE message{.msgType = MSG_PREPRINT, .param3 = request};
        router_send_msg(ENGINEID, &message);
        board.run_for(150ms);  // 15 s for the mechanism
        return board.engine().fuser().fixes_toner() && board.engine().laser().scans();
    };
    ASSERT_TRUE(wait_until_idle());
    // The requests that must not heat come first. After the one for plain A4 the fuser is hot, and
    // each further call would return true whatever it asked for.
    EXPECT_FALSE(heats_for(media_a5, media_type_plain));
    EXPECT_FALSE(heats_for(media_a4, media_type_thick));
    EXPECT_TRUE(heats_for(media_a4, media_type_plain));
    MESSAGE cancel{.msgType = MSG_PREPRINT_CANCEL};
    router_send_msg(ENGINEID, &cancel);
    // At 100 times the speed this is 3 s for the mechanism.
    board.run_for(30ms);
    EXPECT_TRUE(is_all_off());
}

TEST_F(Engine, shows_its_parts_on_the_console)
{
    ASSERT_TRUE(wait_until_idle());
    // Gives the fuser 500 s of its own time to cool down to the room's temperature, which the next
    // line expects.
    board.run_for(5s);
    EXPECT_THAT(run_command("fuser"), testing::ContainsRegex("heater off.* now (19|20) C"));
    // The pattern accepts 23900 to 24099 mV, so about 24 V.
    EXPECT_THAT(run_command("adc"), testing::ContainsRegex("motor supply +2(39|40).. mV"));
    EXPECT_THAT(run_command("sensor"), HasSubstr("cover      closed"));
    // Supply 1 is the developer's, and 15168 counts are a whole cycle of its PWM output.
    EXPECT_THAT(run_command("cfg_hvps 1 9000; cfg_hvps"), HasSubstr("developer  9000 of 15168"));

    run_command("lsu on; motor on; hvps on; lsu type 3");
    board.run_for(1s);
    EXPECT_THAT(run_command("lsu"), HasSubstr("lsu ready, type 3"));
    EXPECT_TRUE(board.engine().high_voltage_is_on());
    // The high voltage is not switched off by a command here, yet is_all_off() demands that it is
    // off after the wait.
    run_command("lsu off; motor off");
    board.run_for(10s);
    EXPECT_TRUE(is_all_off());
}
