// Reports on the whole printer, from the request to the sheet.
#include "common/print/reports/internal_page.h"

#include "common/base/memory/mlimiter.h"
#include "common/pages/settings/printvar.h"
#include "common/print/parsers/acl/block_fixture.h"
#include "common/print/reports/pages/qr_code.h"
#include "common/print/reports/report_fixture.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/host_fixture.h"
#include "common/system/platform/platform.h"
#include "testing/command.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

using testing::HasSubstr;

namespace {

// Both at 600 dpi: letter is 8.5 * 600 = 5100 by 11 * 600 = 6600 dots.
constexpr machine::paper_size a4{4961, 7016}, letter{5100, 6600};
// Not a type of any real report, but below ipage_no_page, so that it can be given a builder.
constexpr std::uint8_t test_type = 100;

}  // namespace

class Reports : public printer_test {
protected:
    // Returns the number of sheets that came out.
    std::size_t settle()
    {
        // Gives the request time to become a job. Without this the printer could still look idle,
        // and the wait would end before the report began.
        board.run_for(2s);
        EXPECT_TRUE(wait_until_idle());
        return sheets.size();
    }

    std::size_t print(std::uint8_t type)
    {
        // Drops earlier sheets, so the result counts this report alone. A refused request shows as
        // 0 sheets.
        sheets.clear();
        ipage_print_request(type);
        return settle();
    }
};

// The interpreter reports an error on a page of its own, which has no rule under its head.
TEST_F(Reports, come_out_whole_in_both_languages)
{
    constexpr struct {
        std::uint8_t type;
        std::size_t pages;
    } reports[] = {{ipage_information, 2}, {ipage_menu_structure, 6}, {ipage_last_fax_report, 1}};
    // In dots: from the sheet's top to the reports' origin, and from there to the middle of the
    // thick rule under their head: see writer/frame.cpp.
    constexpr unsigned origin = 96, within_thick_rule = 566;
    for (bool is_chinese : {false, true}) {
        plat_set_country_code(is_chinese ? country_china : country_with_english_reports);
        for (const auto &report : reports) {
            ASSERT_EQ(print(report.type), report.pages);
            for (const machine::sheet &sheet : sheets) {
                // The menu structure has the Chinese job head in English, too.
                EXPECT_EQ(sheet.size(),
                          is_chinese || report.type == ipage_menu_structure ? a4 : letter);
                // Row 96 + 566 = 662 lies in the thick rule. A page that reports an error has none
                // there, so the right number of sheets isn't enough to pass.
                EXPECT_EQ(sheet.dot(2000, origin + within_thick_rule), 1u);
            }
        }
    }
}

TEST_F(Reports, fit_letter_when_that_is_the_printers_paper)
{
    ASSERT_EQ(print(ipage_demo), 1u);
    const std::uint64_t toner_on_a4 = sheets[0].toner();

    const std::uint32_t paper = media_letter;
    printvar_set_default_media_size(&paper);
    order("load letter 10");
    ASSERT_EQ(print(ipage_demo), 1u);
    EXPECT_EQ(sheets[0].size(), letter);
    // The same amount of toner on the shorter sheet shows that nothing was cut off.
    EXPECT_EQ(sheets[0].toner(), toner_on_a4);
}

TEST_F(Reports, are_asked_for_by_command_and_by_a_host)
{
    EXPECT_THAT(run_command("ipage print"), HasSubstr("Usage"));
    // 22 follows the last fax report and has no builder, so the command refuses it without sending
    // a request.
    EXPECT_THAT(run_command("ipage print 22"), HasSubstr("Usage"));
    run_command("ipage config");
    // The sheets aren't cleared between these steps, so the counts add up: 2 for the printer
    // information, 3 with the demo page, 4 with the host's request.
    EXPECT_EQ(settle(), 2u);
    run_command("ipage print 0");
    ASSERT_EQ(settle(), 3u);

    // The type is in the upper half of the command's first parameter.
    auto ask = [&](std::uint32_t type) {
        host &pc = send(enter_acl + acl_block(acl_report_page, type << 16) + exit_language);
        settle();
        return pc.answer.at(acl_status_byte);
    };
    // The answer is a success, because the demo page was queued in place of the type that was
    // asked for.
    EXPECT_EQ(ask(ipage_network_services), 1);
    ASSERT_EQ(sheets.size(), 4u);
    EXPECT_TRUE(same_sheet(sheets[3], sheets[2])) << "not offered to hosts, so the demo page";
}

TEST_F(Reports, leave_nothing_behind_whatever_they_come_to)
{
    // Writes until the buffer is full, which marks the writer as failed. The lambda captures
    // nothing, as a builder is a plain function pointer.
    ipage_set_builder(test_type, [](ipage_writer &writer, std::uint16_t, ipage_language) {
        while (!writer.failed)
            ipage_put_job_head(writer);
        return 1;
    });
    ASSERT_EQ(print(ipage_system_settings), 1u);
    // Measured after a complete report, so that memory which the first one may take for good
    // doesn't count as lost.
    const std::uint32_t free_before = mem_get_free_size();
    EXPECT_EQ(print(test_type), 0u) << "too large";
    // This job and the next are empty rather than failed: they are collected, and their buffer is
    // freed by the interpreter's first read, which returns 0 bytes.
    EXPECT_EQ(print(ipage_last_fax_report + 1), 0u) << "it has no builder";
    EXPECT_EQ(print(ipage_no_page), 0u);
    EXPECT_EQ(mem_get_free_size(), free_before);
}

TEST_F(Reports, take_the_memory_that_others_give_back)
{
    // Leaves 4 MiB, too little for the report to start. The request is accepted all the same, and
    // its thread keeps looking for memory until the block is released.
    mem_owner<void> taken{mem_malloc(mem_get_free_size() - 4 * MiB)};
    EXPECT_EQ(ipage_print_request(ipage_system_settings), 0);
    board.run_for(5s);
    EXPECT_EQ(sheets.size(), 0u);
    taken.reset();
    EXPECT_TRUE(wait_for_sheets(1));
}

TEST_F(Reports, come_out_all_when_a_host_asks_for_several)
{
    std::string job = enter_acl;
    for (std::uint32_t type : {ipage_system_settings, ipage_information, ipage_menu_settings})
        job += acl_block(acl_report_page, type << 16);
    send(job + exit_language);
    // One sheet of system settings, two of printer information and one of menu settings.
    EXPECT_TRUE(wait_for_sheets(1 + 2 + 1));
}

TEST_F(Reports, are_refused_when_too_many_wait_for_paper)
{
    order("unload");
    unsigned kept = 0;
    // The second after each request lets the thread take it from the queue. The limit of 100 ends
    // the loop if requests are never refused.
    while (kept < 100 && ipage_print_request(ipage_system_settings) == 0) {
        board.run_for(1s);
        ++kept;
    }
    // More than the queue's 10 places, since reports that have left the queue also wait for paper.
    EXPECT_GT(kept, 10u);
    EXPECT_LT(kept, 100u);
    order("load auto");
    // A request that was accepted must be printed, however long it had to wait.
    EXPECT_TRUE(wait_for_sheets(kept));
}

TEST_F(Reports, follow_one_another_without_a_pause)
{
    ASSERT_EQ(print(ipage_system_settings), 1u);
    ipage_print_request(ipage_system_settings);
    // The first report is completely done, so the second must become a job almost at once, with no
    // wait left over from the one before.
    EXPECT_TRUE(wait_until([] { return sjm_get_active_job_count() > 0; }, 150ms));
}

TEST_F(Reports, wait_their_turn_between_other_jobs)
{
    const test_page first{.seed = 1}, last{.seed = 2};
    test_job before{{first, first}};
    ipage_print_request(ipage_information);
    ASSERT_TRUE(wait_for_sheets(3));
    test_job after{{last}};
    ASSERT_EQ(settle(), 5u);
    // Sheets 0 and 1 are the first job, 2 and 3 the report, and 4 the last job. The seeds make the
    // two jobs' pages differ, so a wrong order would show.
    EXPECT_TRUE(same_sheet(sheets[1], expected_sheet(first)));
    EXPECT_EQ(sheets[3].size(), letter);
    EXPECT_TRUE(same_sheet(sheets[4], expected_sheet(last)));
}

TEST_F(Reports, go_on_after_a_cancelled_one)
{
    ipage_print_request(ipage_menu_structure);
    ASSERT_TRUE(wait_until([] { return sjm_get_active_job_count() > 0; }));
    sjm_cancel_current_job();
    // Fewer than the 6 sheets of the whole report. The next one can be collected only if the
    // cancelled job has released the buffer and the interpreter has taken it up or given it up.
    EXPECT_LT(settle(), 6u);
    EXPECT_EQ(print(ipage_information), 2u);
}

TEST_F(Reports, print_at_the_end_of_the_cartridges_life)
{
    order("cartridge empty");
    ASSERT_TRUE(wait_for_status(status_cartridge_life_end));
    EXPECT_EQ(print(ipage_information), 2u);
    // Printing the report must not make the printer forget that the cartridge is used up.
    EXPECT_TRUE(wait_for_status(status_cartridge_life_end));
}

TEST_F(Reports, carry_qr_codes_that_a_reader_understands)
{
    // Static, so that the lambda below can use it without a capture. The builder reads it in the
    // reports' thread, and it isn't changed until print() has returned.
    static std::string text;
    ipage_set_builder(test_type, [](ipage_writer &writer, std::uint16_t, ipage_language language) {
        ipage_begin_job(writer, language);
        EXPECT_TRUE(ipage_draw_qr_code(writer, 300, 300, text.c_str()));
        ipage_end_job(writer);
        return 1;
    });
    for (std::size_t length : {10, 200}) {  // coarse modules, and fine ones
        // The fixed part has 28 characters, so the codes carry 38 and 228.
        text = "http://printer.example/?Key=" + std::string(length, 'x');
        ASSERT_EQ(print(test_type), 1u);
        EXPECT_EQ(read_qr_code(sheets[0]), text + "\n");
    }
}
