// Jobs that are cancelled, that break off, or that run out of memory.
#include "interpreter/alone/lacking_memory.h"
#include "interpreter/languages/pcl5/jobs_fixture.h"
#include "interpreter/runtime/memory/memory_space.h"

namespace {

using namespace pcl5_testing;

constexpr const char *small_paper = "^&l24A";  // A6
// Runs after the job under test. Its echo shows that the interpreter still takes jobs.
const std::string next_job = job("^%-12345X@PJL ECHO next\n").bytes;

// Uses everything that takes memory.
job rich_job()
{
    const bitmap_font font{.resolution = 300, .proportional = true};  // needs a derived font
    job pattern{0, 0, 1, 0, 0, 1, 0, 8, 0xf0};
    job vertical_format{0, 0, 0, 1};

    // A reset deletes temporary downloads only, so these are still held when the next job starts.
    const std::string permanent_font = "^*c5F", permanent_set = "^*c5S",
                      permanent_pattern = "^*c5Q";
    job downloads = named(HP_SET_FONT_ID, "font") + font.header() +
                    font.character(in_pixels, 8, 2, {0xff, 0x81}) + permanent_font +
                    download_100q('A', {0, 'x'}) + permanent_set + with_data("^*c", pattern) +
                    permanent_pattern + with_data("^&l", vertical_format);
    // A permanent macro, which is called and is the overlay, too.
    job macros = named(HP_SET_MACRO_ID, "form") + "^&f0X^*c90a90b4P^&f1x10x4x3X";
    // The text comes last, since it needs the downloaded symbol set and font.
    return job(small_paper) + downloads + macros + "^&l1V^(100QA" +
           named(HP_SELECT_PRIMARY, "font") + "A";
}

// The same for palettes, rasters and copied fonts.
job color_job()
{
    // Copies the current font to ID 4 and prints with the copy.
    job copied_font = "^*c4d6F^(4XA";
    job palettes =
        with_data("^*v", {0, 1, 8, 8, 8, 8}) + "^*p0P^*v128a128b128c1i1S^&p5i6c5S^*v60a60b60c2I";
    job dither_matrix = with_data("^*m", {0, 1, 0, 1, 0, 2, 64, 192});
    job image = job("^*r4s1A") + with_data("^*b", {0, 1, 2, 7}) + "^*rC";
    return job(small_paper) + copied_font + palettes + dither_matrix + image +
           "^*p1P^*v1S^*c90a90b0P";
}

// The replies need only end with the echo, as the broken job may have sent some of its own. Exit
// code, echo and leaks are checked separately, so one failure doesn't hide the others.
void expect_recovery(const interpreter_run &run)
{
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_TRUE(run.replies.ends_with("@PJL ECHO next\r\n\f"));
    EXPECT_FALSE(run.has_leaked()) << run.console;
}

TEST(Pcl5Failures, a_job_may_break_off_anywhere)
{
    const std::string whole = rich_job().bytes;
    // Cuts fall inside commands and inside the data of downloads as well as between them. The
    // whole job isn't run here.
    for (std::size_t length = 2; length < whole.size(); ++length) {
        SCOPED_TRACE(length);
        expect_recovery(interpreter_run_jobs({whole.substr(0, length), next_job}));
    }
}

void expect_same_page_or_a_message_without_memory(const job &body)
{
    const std::string job = framed(body).bytes;
    const interpreter_run whole = print(body);
    ASSERT_EQ(whole.pages.size(), 1u);

    interpreter_run_short_of_memory(job, [&](const interpreter_run &run) {
        // A message excuses whatever the page looks like. Without one, the page must match the run
        // that had enough memory, so something silently left out fails the test.
        if (run.messages.empty())
            expect_same_pages(run, whole);
    });
}

TEST(Pcl5Failures, lack_of_memory_gives_the_same_page_or_a_message)
{
    expect_same_page_or_a_message_without_memory(rich_job());
}

TEST(Pcl5Failures, lack_of_memory_gives_the_same_colors_or_a_message)
{
    expect_same_page_or_a_message_without_memory(color_job());
}

TEST(Pcl5Failures, a_long_job_may_reclaim_memory_for_each_page)
{
    // Four pages at 500 cycles make 2000, twice the allowance of one page, so a count that ran on
    // over the whole job would fail on the third page.
    constexpr int cycles_of_page = 500;  // a thousand are allowed, for each page anew
    interpreter_settings settings;
    int pages = 0;
    settings.on_page = [&](const interpreter_page &) {
        ++pages;
        for (int cycle = 0; cycle < cycles_of_page; ++cycle) {
            ASSERT_TRUE(PMBeginReclaim(&PMGlobalSpace, __FILE__, __LINE__)) << "page " << pages;
            PMEndReclaim(&PMGlobalSpace);
        }
    };
    // Three form feeds for four pages: the last one comes out at the end of the job, as it has
    // marks.
    print("x\fx\fx\fx", "", settings);
    EXPECT_EQ(pages, 4);
}

TEST(Pcl5Failures, cancel_ends_macros_that_would_play_for_days)
{
    // The macro plays itself 9000 times, three levels deep. An echo would tell that it has ended.
    job endless = macro(1, repeated(9000, "^&f2X")) + "^&f2X^*s1X";
    interpreter_settings settings{.on_start = [] { interpreter_cancel_after(5000); }};
    interpreter_run run = interpreter_run_jobs({framed(endless).bytes, next_job}, settings);
    expect_recovery(run);
    // expect_recovery() would accept other replies in front. The exact match shows that the echo
    // behind the macro call never ran.
    EXPECT_EQ(run.replies, "@PJL ECHO next\r\n\f");
}

}  // namespace
