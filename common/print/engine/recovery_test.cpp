// recovery_test.cpp: whatever happens to the engine, each sheet comes out once.
#include <cstdlib>
#include <random>

#include "common/base/memory/memory.h"
#include "common/pages/status/print_status.h"
#include "machine/engine/print_engine.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

namespace {

std::vector<test_page> numbered_pages(unsigned count, media_size_t size, unsigned first_seed = 0)
{
    std::vector<test_page> pages;
    // Consecutive seeds make each page's image its own, so a sheet that is lost, doubled or out of
    // order doesn't match.
    for (unsigned i = 0; i < count; ++i)
        pages.push_back({.size = size, .seed = first_seed + i, .top = 2000, .rows = 400});
    return pages;
}

// `cause` is given as one order, while `remedy` may be several, separated by semicolons.
struct mishap {
    const char *name;
    const char *cause;
    print_status status;
    const char *remedy;
};

// GoogleTest finds this by the argument's namespace, and then prints the name instead of the bytes
// of the struct.
void PrintTo(const mishap &row, std::ostream *out)
{
    *out << row.name;
}

// Letter stands for paper that is too short: its 279 mm are 18 less than those of A4, and the
// engine tolerates 4. With the open cover, the paper is cleared before closing, or it would be
// found inside.
constexpr mishap mishaps[] = {
    {"tray_empty", "unload", status_paper_out, "load a4 9"},
    {"cover_open", "open", status_cover_open, "clear;close"},
    {"jam_at_feed", "jam feed", status_jam_at_feed, "clear"},
    {"jam_at_top_sensor", "jam top", status_jam_at_top_sensor, "clear"},
    {"jam_before_exit", "jam middle", status_jam_before_exit, "clear"},
    {"jam_at_exit", "jam exit", status_jam_at_exit, "clear"},
    {"sheet_too_short", "load letter 9", status_sheet_too_short, "load auto;clear"},
    {"fuser_slow", "break fuser", status_fuser_slow, "repair"},
    {"fuser_too_hot", "break triac", status_fuser_too_hot, "repair"},
    {"fuser_sensor", "break thermistor", status_fuser_sensor_broken, "repair"},
    {"no_mirror_lock", "break laser", status_no_mirror_lock, "repair"},
    {"no_beam", "break diode", status_no_beam, "repair"},
    {"motor", "break motor", status_motor_failed, "repair"},
    {"no_cartridge", "cartridge out", status_no_cartridge, "cartridge new"},
    {"foreign_cartridge", "cartridge foreign", status_cartridge_mismatch, "cartridge new"},
    {"empty_cartridge", "cartridge empty", status_cartridge_life_end, "cartridge low"},
};

}  // namespace

class Recovery : public printer_test {
protected:
    void orders(const std::string &list)
    {
        std::istringstream text{list};
        // "clear;close" becomes two orders, in that sequence.
        for (std::string each; std::getline(text, each, ';');)
            order(each);
    }

    void expect_all_sheets(const std::vector<test_page> &pages)
    {
        ASSERT_TRUE(wait_until_idle());
        // The exact count shows lost and doubled sheets, and has to hold before the loop may index
        // `sheets` by page.
        ASSERT_EQ(sheets.size(), pages.size());
        for (std::size_t i = 0; i < pages.size(); ++i)
            EXPECT_TRUE(same_sheet(sheets[i], expected_sheet(pages[i]))) << "sheet " << i;
        // The next job of the same test counts from 0 again.
        sheets.clear();
    }
};

class Mishap : public Recovery, public testing::WithParamInterface<mishap> {
protected:
    void see_status_and_recover(const std::vector<test_page> &pages)
    {
        ASSERT_TRUE(wait_for_status(GetParam().status));
        // After another second the status must still be there and the heater off, so the printer
        // doesn't get over the mishap without its remedy.
        board.run_for(1s);
        EXPECT_EQ(pec_get_current_printstatus(), GetParam().status);
        EXPECT_FALSE(board.engine().heater_is_on());
        orders(GetParam().remedy);
        expect_all_sheets(pages);
    }
};

TEST_P(Mishap, shows_its_status_before_and_within_a_job_which_then_goes_on)
{
    std::vector<test_page> pages = numbered_pages(4, media_a4);
    ASSERT_TRUE(wait_until_idle());
    // First the mishap meets an idle printer, before there is a job, and later a job of which one
    // sheet is already out.
    order(GetParam().cause);
    test_job first{{pages[0]}};
    see_status_and_recover({pages[0]});

    test_job second{pages};
    ASSERT_TRUE(wait_for_sheets(1));
    order(GetParam().cause);
    // The first sheet is still in `sheets`, so all four are compared, including those that were
    // under way and had to be printed again.
    see_status_and_recover(pages);
    EXPECT_EQ(second.outcome(), print_job_event::completed);
}

INSTANTIATE_TEST_SUITE_P(All, Mishap, testing::ValuesIn(mishaps));

TEST_F(Recovery, finds_paper_that_was_left_inside)
{
    constexpr struct {
        const char *jam;
        print_status first, then;
    } cases[] = {{"jam middle", status_jam_before_exit, status_paper_left_inside},
                 {"jam exit", status_jam_at_exit, status_paper_left_at_exit},
                 {"jam feed", status_jam_at_feed, status_jam_at_feed}};
    std::vector<test_page> pages = numbered_pages(1, media_a6);
    for (const auto &[jam, first, then] : cases) {
        order(jam);
        test_job job{pages};
        ASSERT_TRUE(wait_for_status(first));
        order("open");
        ASSERT_TRUE(wait_for_status(status_cover_open));
        order("close");
        ASSERT_TRUE(wait_for_status(then));
        order("clear");
        expect_all_sheets(pages);
    }
}

TEST_F(Recovery, prints_on_paper_that_is_longer_than_the_page)
{
    order("load legal 1");
    // The job asks for Letter but the sheet is Legal, 356 mm instead of 279. Once the job is sent,
    // `page` is changed only to compute what that longer sheet looks like.
    test_page page{.size = media_letter};
    test_job job{{page}};
    page.size = media_legal;
    expect_all_sheets({page});
    // The only sheet is used up, but no page is waiting for paper, so the tray is merely empty.
    EXPECT_EQ(pec_get_current_printstatus(), status_tray_empty);
}

TEST_F(Recovery, forgets_a_paper_out_when_its_job_is_cancelled)
{
    // One sheet for three pages: the first comes out, the second waits for paper. After the cancel
    // nothing waits any more, and the status falls back to that of an empty tray.
    order("load a6 1");
    test_job job{numbered_pages(3, media_a6)};
    ASSERT_TRUE(wait_for_status(status_paper_out));
    EXPECT_EQ(sheets.size(), 1);
    job.cancel();
    ASSERT_TRUE(wait_for_status(status_tray_empty));
    EXPECT_EQ(job.outcome(), print_job_event::canceled);
}

TEST_F(Recovery, takes_loaded_paper_as_the_answer_to_manual_duplex)
{
    std::vector<test_page> pages = numbered_pages(4, media_a6);
    test_job job{pages, {.first_back = 2}};
    ASSERT_TRUE(wait_for_status(status_manual_duplex));
    // The extra second shows that the third page, the first back, really waits for the answer.
    board.run_for(1s);
    EXPECT_EQ(sheets.size(), 2);
    order("load auto");
    expect_all_sheets(pages);
}

// PRINTER_SOAK_JOBS and PRINTER_SOAK_SEED make a long run of it.
class RandomMishaps : public Recovery {
protected:
    static unsigned setting(const char *name, unsigned otherwise)
    {
        const char *text = std::getenv(name);
        // Text that isn't a number counts as 0.
        return text ? static_cast<unsigned>(std::atoi(text)) : otherwise;
    }
    // Gives 0 to limit - 1, so below(6) == 0 is true about once in six calls. The limit must not
    // be 0.
    unsigned below(unsigned limit) { return random_() % limit; }

    void run_job(unsigned number)
    {
        constexpr unsigned most_pages = 3;
        // Each job has seeds of its own: job 5 begins at 15 and uses at most 15 to 17, so a sheet
        // left over from another job would not match.
        std::vector<test_page> pages =
            numbered_pages(1 + below(most_pages), media_a6, number * most_pages);
        test_job_options options{.copies = 1 + below(2), .collate = below(2) == 0};
        bool is_cancelled = false;
        test_job job{pages, options};
        for (int turns = 0; !job.is_over(); ++turns) {
            // A job that hangs fails here. With 30 ms a turn on average, the limit is about 300 s
            // of the board's time.
            ASSERT_LT(turns, 10'000) << "status " << std::hex << pec_get_current_printstatus();
            board.run_for(std::chrono::microseconds{below(60'000)});
            if (below(40) == 0) {
                is_cancelled = true;
                job.cancel();
            }
            interfere();
        }
        std::size_t all = pages.size() * options.copies;
        // A cancel may come at any moment, so any number of sheets up to all is right. Those that
        // came out must still be the first ones, in order.
        if (is_cancelled)
            ASSERT_LE(sheets.size(), all);
        else
            ASSERT_EQ(sheets.size(), all);
        for (std::size_t i = 0; i < sheets.size(); ++i) {
            // With 3 pages and 2 copies the sheets are 0 1 2 0 1 2 when collated and 0 0 1 1 2 2
            // when not. So sheet 3 is page 3 % 3 = 0 or page 3 / 2 = 1.
            const test_page &page = pages[options.collate ? i % pages.size() : i / options.copies];
            ASSERT_TRUE(same_sheet(sheets[i], expected_sheet(page))) << "sheet " << i;
        }
        sheets.clear();
    }

private:
    void interfere()
    {
        constexpr const char *troubles[] = {"jam feed", "jam middle",  "jam top",      "jam exit",
                                            "unload",   "load a6 1",   "open",         "open;close",
                                            "clear",    "break motor", "cartridge out"};
        // A stopped printer is put right in half of the turns. Otherwise trouble may strike in one
        // turn out of six, also on top of a trouble that is still there.
        if (print_status_is_stopped(pec_get_current_printstatus()) && below(2) == 0)
            orders("repair;close;load auto;cartridge new");
        else if (below(6) == 0)
            orders(troubles[below(std::size(troubles))]);
    }

    // The fixed default seed makes each run draw the same numbers.
    std::minstd_rand random_{setting("PRINTER_SOAK_SEED", 1)};
};

TEST_F(RandomMishaps, lose_no_sheet_double_none_and_leak_nothing)
{
    auto free_memory = [this] {
        orders("repair;close;load auto;cartridge new");
        // EXPECT, because ASSERT can't be used in a function that returns a value.
        EXPECT_TRUE(wait_until_idle());
        board.run_for(10s);  // the counters are written
        return mem_get_free_size();
    };
    // One job runs before the first measurement, so that memory which is taken once and kept
    // doesn't look like a leak.
    ASSERT_NO_FATAL_FAILURE(run_job(0));
    std::uint32_t before = free_memory();
    for (unsigned number = 1; number <= setting("PRINTER_SOAK_JOBS", 15); ++number)
        ASSERT_NO_FATAL_FAILURE(run_job(number)) << "job " << number;
    EXPECT_EQ(free_memory(), before);
}
