/*
 * Sends blank documents through the real parser, job manager and print manager, and compares what
 * comes out as strings. A page's letter is coded in its paper length; receive() turns the length
 * of a delivered sheet back into the letter and adds it to `printed`, while the port's events go
 * to `events`. send_job() returns while the job is still running, so a test has to wait for a
 * status, for a sheet or for the idle printer before it compares. Since TearDown() compares the
 * memory in use with that at the start, a test must also bring its jobs to an end.
 */
#include "common/print/manager/job_mgr.h"

#include "common/pages/job/print_job_api.h"
#include "common/pages/job/print_job_info.h"
#include "common/pages/settings/page_counters.h"
#include "common/print/manager/print_memory.h"
#include "common/print/manager/print_mgr.h"
#include "common/print/parsers/support/documents_fixture.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/printer_fixture.h"

namespace {

// Pages are blank, and known by the length of their paper. Lengths are in dots.
constexpr unsigned shortest_paper = 3700;
constexpr unsigned length_step = 60;
constexpr unsigned paper_width = 2364;
constexpr unsigned image_width = 64, image_rows = 8;

std::uint32_t paper_length(char name)
{
    // So 'a' is 3700 dots long and 'c' 3820.
    return shortest_paper + static_cast<unsigned>(name - 'a') * length_step;
}

// Takes the nearest, since a sheet's length may be a dot off.
char name_of_paper(std::uint32_t length)
{
    // Half a step is added before the division, which rounds down. A 'b' of 3760 dots that arrives
    // as 3759 gives (3759 + 30 - 3700) / 60 = 1, and so 'b' again.
    return static_cast<char>('a' + (length + length_step / 2 - shortest_paper) / length_step);
}

// The printer takes an image to lie in the middle of custom paper, so its place gives the paper's
// size.
std::string page(char name, const std::string &coded = white_stripe)
{
    const std::uint32_t length = paper_length(name);
    // For 'a' the image lies at x = (2364 - 64) / 2 = 1150 and y = (3700 - 8) / 2 = 1846. The
    // length step is even, so the halves stay exact for the other letters too.
    return zj_page({{zj_item::paper, media_custom},
                    {zj_item::offset_x, (paper_width - image_width) / 2},
                    {zj_item::offset_y, (length - image_rows) / 2}},
                   zj_image(image_width, image_rows, coded));
}

// Each page is made longer by `bytes_each` zeros behind its stripe, which the decoder ignores.
std::string pages(std::string_view names, std::size_t bytes_each = 0)
{
    std::string all;
    for (char name : names)
        all += page(name, white_stripe + std::string(bytes_each, '\0'));
    return all;
}

// In the order of print_job_event.
constexpr const char *event_names[] = {"started ",  "paused ", "completed ", "aborted ",
                                       "canceled ", "sheet ",  "resumed ",   "interrupted "};

}  // namespace

class JobManager : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        // Taken after the base class has set up the printer, so that memory the printer itself
        // holds isn't counted as a leak.
        in_use_ = print_mlimiter()->current;
    }

    void TearDown() override
    {
        EXPECT_EQ(print_mlimiter()->current, in_use_);
        printer_test::TearDown();
    }

    void receive(const machine::sheet &sheet) override
    {
        printed += name_of_paper(sheet.size().length);
    }

    // Its events are added to `events`.
    PrintJobInfo_t &send_job(const std::string &pages, std::uint32_t collated_copies = 1)
    {
        // The hosts stay in a list until the fixture is destroyed, because a job goes on reading
        // from its pipe after this method has returned. A list also leaves the earlier hosts at
        // their addresses when another is added.
        host &sender =
            hosts_.emplace_back(zj_document_bytes(pages, {{zj_item::quantity, collated_copies}}));
        sender.piece = 64 * KiB;
        PrintJobInfo_t *info = print_job_info_create(sender.pipe);
        // The listener is set before the pipe is connected, so that the first event can't be
        // missed. Events of several jobs land in the same string, in the order in which they
        // happen.
        print_job_info_listen(
            info,
            [](print_job_event event, PrintJobInfo_t *, void *events) {
                *static_cast<std::string *>(events) += event_names[static_cast<int>(event)];
            },
            &events);
        PipeConnect(sender.pipe, true);
        return *info;
    }

    // Leaves so much above the parsers' reserve.
    static mem_owner<void> take_memory_but(std::uint32_t bytes)
    {
        // With 3 MiB asked for, 16 + 3 = 19 MiB of headroom remain. The headroom must be larger
        // than that sum at the call, as the subtraction below is unsigned.
        std::uint32_t left = mem_get_limiter_headroom(print_mlimiter());
        return mem_owner<void>{
            mem_malloc_for(print_mlimiter(), left - print_memory_reserve - bytes)};
    }

    std::string printed;
    std::string events;

private:
    std::list<host> hosts_;
    std::uint32_t in_use_ = 0;
};

TEST_F(JobManager, tells_the_port_of_each_step_and_counts_the_sheets)
{
    // Without paper the job pauses before its first sheet, which fixes the place of `paused` and
    // `resumed` among the events.
    order("unload");
    send_job(pages("ab"), 2);
    ASSERT_TRUE(wait_for_status(status_paper_out));
    order("load auto");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "abab");
    EXPECT_EQ(events, "started paused resumed sheet sheet sheet sheet completed ");
    EXPECT_EQ(page_counters_get(pages_other), 4u);
}

TEST_F(JobManager, collates_in_runs_when_memory_is_short)
{
    mem_owner<void> taken = take_memory_but(3 * MiB);
    // A page takes a little over 600 KiB, so 3 MiB hold about five. The parser then pauses and
    // reports the shortage, whereupon the job manager must end the run and print its second pass
    // to get memory back.
    send_job(pages("abcdefghijkl", 600 * KiB), 2);
    ASSERT_TRUE(wait_until_idle());
    // Some five pages fit into the memory at once.
    EXPECT_THAT(printed, testing::MatchesRegex("(abcd?e?f?){2}.*"));
    for (char name = 'a'; name <= 'l'; ++name)
        EXPECT_EQ(std::ranges::count(printed, name), 2) << printed;
    // With two copies, a run of one page would show as a doubled letter.
    EXPECT_THAT(printed, testing::Not(testing::ContainsRegex("gg|hh|ii")))
        << "later runs are as long as the first";
}

TEST_F(JobManager, collates_whole_sets_in_memory_that_others_give_back)
{
    // The print jobs' budget is computed while somebody else has nearly all memory.
    mem_owner<void> taken{mem_malloc(mem_get_free_size() - 20 * MiB)};
    mlimiter_recompute(nullptr);
    taken.reset();
    // The twelve pages take about 7 MiB. The stale budget is computed anew when the headroom looks
    // too small, and a set that was split all the same would repeat its first letters before 'l'.
    send_job(pages("abcdefghijkl", 600 * KiB), 2);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "abcdefghijklabcdefghijkl");
}

TEST_F(JobManager, gives_up_collating_when_the_scanner_lacks_memory)
{
    // The document is left without an end, so the job manager can't know that the set is complete.
    // Its run stays open after the first pass.
    host sender{std::string{zj_signature} +
                zj_chunk_bytes(zj_chunk_type::start_document, {{zj_item::quantity, 2}}) +
                pages("ab")};
    sender.has_left = false;
    PipeConnect(sender.pipe, true);
    ASSERT_TRUE(wait_until([&] { return printed == "ab"; }));
    board.run_for(5s);
    EXPECT_EQ(printed, "ab") << "the next set begins when all pages have come";

    mlimiter_t *scan = mlimiter_by_name("scan");
    mlimiter_start(scan);
    mem_owner<void> taken{mem_malloc(mem_get_free_size() - 8 * MiB)};
    // Too little is free for 10 MiB, so the limiter's strategy for scans is asked. It reports the
    // shortage to the job manager, which ends the open run, and gives up at once instead of
    // waiting; hence the null here and the second set below.
    EXPECT_FALSE(mem_malloc_for(scan, 10 * MiB));
    EXPECT_TRUE(wait_until([&] { return printed == "abab"; }));
    taken.reset();
    mlimiter_stop(scan);
    // More pages could still come, so the job wouldn't end by itself.
    sjm_cancel_current_job();
    ASSERT_TRUE(wait_until_idle());
}

TEST_F(JobManager, cancels_a_job_whose_parser_waits_for_memory)
{
    mem_owner<void> taken = take_memory_but(2 * MiB);
    order("unload");
    send_job(pages("abcdefgh", MiB));
    ASSERT_TRUE(wait_for_status(status_paper_out));
    board.run_for(2s);
    // The job began with 16 + 2 = 18 MiB of headroom. All eight pages would leave about 10 MiB,
    // under the 13 MiB asked for here, while a parser that pauses may overshoot the reserve by
    // less than 3 MiB.
    EXPECT_GT(mem_get_limiter_headroom(print_mlimiter()), print_memory_reserve - 3 * MiB)
        << "the parser has paused";
    // That is 22 + 18 - 4 = 36 MiB, taken from the heap and given back at once.
    EXPECT_TRUE(mem_owner<void>{mem_malloc(memory_beside_printing - 4 * MiB)})
        << "there is room for a scan";
    sjm_cancel_current_job();
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(events, "started paused canceled ");

    // A second job shows that the parser, the memory and the printer are free again, and that no
    // sheet of the cancelled job is left behind.
    order("load auto");
    send_job(pages("k"));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "k");
}

TEST_F(JobManager, lets_a_port_cancel_a_job_that_waits_for_another)
{
    order("unload");
    send_job(pages("a"));
    ASSERT_TRUE(wait_for_status(status_paper_out));
    PrintJobInfo_t &second = send_job(pages("b"));
    board.run_for(1s);
    // Drops the events of the first job, which has the printer and waits for paper. What follows
    // belongs to the second, which hears of its start only together with its end.
    events.clear();
    print_job_info_cancel(&second);
    board.run_for(1s);
    EXPECT_EQ(events, "started canceled ");
    order("load auto");
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "a");
}

TEST_F(JobManager, interrupts_a_job_when_the_printer_is_switched_off)
{
    PrintJobInfo_t &job = send_job(pages("abcdefgh"));
    ASSERT_TRUE(wait_until([&] { return !printed.empty(); }));
    sys_job_mgr_cancel_all();
    // There is no wait before this check: the port must have been told by the time the call
    // returns.
    EXPECT_THAT(events, testing::MatchesRegex("started (sheet )+interrupted "));
    EXPECT_EQ(job.end_reason, print_end_interrupted);
}

TEST_F(JobManager, completes_a_job_whose_last_sheet_is_on_its_way_at_the_switch_off)
{
    send_job(pages("a"));
    // Long enough for the sheet to be under way, too short for it to be delivered.
    board.run_for(10ms);
    EXPECT_EQ(events, "started ");
    sys_job_mgr_cancel_all();
    EXPECT_EQ(events, "started sheet completed ");
}

TEST_F(JobManager, never_completes_a_job_that_was_cut_short)
{
    // The second page breaks off after 50 bytes. The first is printed to its end, yet the job must
    // not count as completed.
    send_job(page('a') + page('b').substr(0, 50));
    board.run_for(10ms);
    EXPECT_EQ(events, "started ");
    sys_job_mgr_cancel_all();
    EXPECT_EQ(events, "started sheet interrupted ");
}

TEST_F(JobManager, aborts_a_job_at_a_page_that_cannot_be_decoded)
{
    // The bad page makes the print manager drop the sheets behind it, so 'c' is lost with 'b',
    // while the next job prints as usual.
    PrintJobInfo_t &damaged = send_job(page('a') + page('b', aborted_stripe) + page('c'));
    send_job(page('d'));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "ad");
    EXPECT_EQ(damaged.end_reason, print_end_format_error);
    EXPECT_THAT(events, testing::StartsWith("started sheet aborted "));
}

TEST_F(JobManager, takes_both_answers_to_the_duplex_prompt)
{
    const std::string duplex = pages("ab") + zj_chunk_bytes(zj_chunk_type::pause) + pages("cd");
    // The pause ends the run, so both copies of the first side come out before the prompt. In one
    // run the order would be "abcdabcd".
    send_job(duplex, 2);
    ASSERT_TRUE(wait_for_status(status_manual_duplex));
    EXPECT_EQ(printed, "abab");
    print_mgr_get_prompt_continue()(nullptr, 0, 0);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "ababcdcd");

    printed.clear();
    send_job(duplex);
    ASSERT_TRUE(wait_for_status(status_manual_duplex));
    print_mgr_get_prompt_cancel()(nullptr);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(printed, "ab");
    // Only the end is compared, because the events of the first job are still in the string.
    EXPECT_THAT(events, testing::EndsWith("paused canceled "));
}
