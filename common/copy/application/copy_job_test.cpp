// Copies on the whole printer, from the simulated glass to the sheets.
#include <list>
#include <random>
#include <vector>

#include "common/base/memory/mlimiter.h"
#include "common/copy/application/copy_setup.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/imaging/generators/nup_layout.h"
#include "common/print/manager/job_mgr.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

// Tests of single copies and of series. The scan is faked, the copier's events pile up in
// events.seen, and each sheet that comes out adds to sheet_count.
class Copies : public printer_test {
protected:
    void SetUp() override
    {
        // The base class brings the printer up first. The observer is attached last, so
        // events.seen begins with what the test itself causes.
        printer_test::SetUp();
        ASSERT_TRUE(wait_for_scanner());
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
        events.subject_observer_oid_key = COPYAPP_OBSERVER_ID;
        // The observer pointer leads back to the list, because event_list derives from Observer_t.
        // The subject is cast to the copier's own data, so this observer must be attached to no
        // other subject.
        events.update = [](Observer_t *observer, Subject_t *subject) {
            static_cast<event_list *>(observer)->seen.push_back(
                static_cast<copyapp_observer_data_t *>(subject)->event);
        };
        copyapp_observer_attach(&events);
    }

    void receive(const machine::sheet &) override { ++sheet_count; }

    // Both conditions are needed: copyapp_is_copy_job() is false already while a scanned copy
    // still waits for paper, as can_be_cancelled_while_they_wait_for_another shows.
    static bool all_jobs_have_ended()
    {
        return !copyapp_is_copy_job() && sjm_get_active_job_count() == 0;
    }
    testing::AssertionResult wait_for_end() { return wait_until(all_jobs_have_ended, 300s); }

    // The heap's free size may differ by so much when nothing of a copy is left.
    static constexpr std::uint32_t negligible_bytes = 2000;

    struct event_list : Observer_t {
        std::vector<copyapp_event> seen;
    };
    event_list events;
    // Never set back during a test, so later expectations are totals.
    unsigned sheet_count = 0;
};

TEST_F(Copies, begin_with_the_users_choices_and_keep_them)
{
    CopyConf choices = copyapp_nvram_get_saved_copy_conf();
    choices.copies = 2;
    ASSERT_TRUE(copyapp_nvram_set_job_copy_conf(choices));
    ASSERT_TRUE(copyapp_start_job());
    // The copy has been requested with 2 copies, so this 3 must not reach it.
    copyapp_nvram_set_num_copies(3);  // somebody else changes a setting before the scan begins
    ASSERT_TRUE(wait_for_end());
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheet_count, 2u);
    // Pages count once for each copy and scans once for each original: 2 copies of one original
    // give 2 and 1.
    EXPECT_EQ(copyapp_get_total_copy_pages(), 2u);
    EXPECT_EQ(copyapp_get_copy_flatbed_scans(), 1u);
    // The exact list: two copies of one original bring a single copyapp_page.
    EXPECT_THAT(events.seen, testing::ElementsAre(copyapp_requested, copyapp_copying, copyapp_page,
                                                  copyapp_ended));
}

TEST_F(Copies, use_the_users_choices_only_once)
{
    CopyConf choices = copyapp_nvram_get_saved_copy_conf();
    choices.copies = 2;
    ASSERT_TRUE(copyapp_nvram_set_job_copy_conf(choices));
    // These are totals. The choice for this job gives 2 sheets; the second start must have fallen
    // back to the saved setting of one copy, which makes 2 + 1 = 3.
    for (unsigned sheets : {2u, 3u}) {
        ASSERT_TRUE(copyapp_start_job());
        ASSERT_TRUE(wait_for_end());
        ASSERT_TRUE(wait_until_idle());
        EXPECT_EQ(sheet_count, sheets);
    }
}

class CopiesAtPowerOn : public printer_test {
protected:
    // Set in the constructor because SetUp() runs after it. Unlike Copies, this fixture doesn't
    // wait for the scanner, so a copy can be requested before it is ready.
    CopiesAtPowerOn() { has_scan_mechanism = true; }
};

TEST_F(CopiesAtPowerOn, begin_at_once_and_scan_when_the_scanner_has_tested_itself)
{
    scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    // Takes the area by value while the scan runs, then waits until the job is over, so that the
    // next call sees a scan of its own. The checks are EXPECTs because an ASSERT can't be used in
    // a function that returns a value.
    auto area_of_copy = [this] {
        EXPECT_TRUE(wait_until(
            [] { return scanman_get_state() == SMSTATE_SCANNING && scanvar_peek() != nullptr; }));
        const scan_rectangle area = scanvar_get_area(*scanvar_peek());
        EXPECT_TRUE(wait_until([] { return sjm_get_active_job_count() == 0; }));
        return area;
    };
    ASSERT_TRUE(copyapp_start_job());
    ASSERT_TRUE(wait_until(copyapp_is_copy_job)) << "or else STOP doesn't end it";
    // Shows that the copy was accepted before the scanner had any state to offer.
    EXPECT_EQ(scanman_get_state(), SMSTATE_NONE);
    const scan_rectangle early = area_of_copy();
    ASSERT_TRUE(copyapp_start_job());
    // The second copy finds the scanner ready. An equal area means that the early one wasn't
    // planned with half-known dimensions.
    EXPECT_EQ(area_of_copy(), early);
}

TEST_F(Copies, can_be_cancelled_while_they_wait_for_another)
{
    // Without paper the first copy is scanned but stays in the printer, and so holds up the
    // second.
    order("unload");
    ASSERT_TRUE(copyapp_start_job());
    ASSERT_TRUE(wait_for_status(status_paper_out));
    // Repeated until the copier accepts the request, which it may refuse while the first copy is
    // still being dealt with.
    ASSERT_TRUE(wait_until([] { return copyapp_start_job(); }));
    // Gives the second copy time to begin, which it mustn't do while the first one waits for
    // paper.
    board.run_for(1s);
    ASSERT_FALSE(copyapp_is_copy_job());
    // Has to hit the waiting request and spare the sheet of the first copy, hence one sheet at the
    // end.
    copyapp_copy_input(copy_answer_cancel);
    order("load auto");
    ASSERT_TRUE(wait_for_end());
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheet_count, 1u);
}

// The second request comes after 40 s, so copies begin until 100 s.
TEST_F(Copies, go_on_for_the_time_that_was_asked_for_last)
{
    // A number other than one, to see at the end that copying for a time leaves this setting
    // alone.
    copyapp_nvram_set_num_copies(3);
    copyapp_set_fp_paper_size(media_a6);
    copy_continuous_start(1);
    board.run_for(40s);
    copy_continuous_start(1);
    board.run_for(30s);
    // Now 70 s have passed, more than the first request's minute. More sheets after this point can
    // only come from the second request.
    const unsigned after_a_minute = sheet_count;
    board.run_for(50s);
    // At 120 s the end at 100 s is past and the last sheets have had 20 s to come out, so the
    // count must stay the same for the 30 s that follow.
    const unsigned after_two = sheet_count;
    EXPECT_GT(after_two, after_a_minute);
    board.run_for(30s);
    EXPECT_EQ(sheet_count, after_two);
    EXPECT_EQ(copyapp_nvram_get_job_copy_conf().copies, 3u);
    EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().copies, 3u);
}

TEST_F(Copies, that_cannot_be_scanned_leave_the_printer_free)
{
    // Uses up the supply of scanvars until scanvar_new() returns null, so that the copy finds none
    // for its scan.
    std::vector<scanvar *> others;
    while (scanvar *other = scanvar_new())
        others.push_back(other);
    ASSERT_TRUE(copyapp_start_job());
    // The copy must end by itself here. If it kept the printer's resources, the next one could not
    // print.
    ASSERT_TRUE(wait_for_end());
    for (scanvar *other : others)
        scanvar_delete(other);
    ASSERT_TRUE(copyapp_start_job());
    ASSERT_TRUE(wait_for_end());
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheet_count, 1u);
}

TEST_F(Copies, of_all_sizes_can_be_scanned)
{
    // Makes the scanner's settings for a plan and checks them. copy_make_scanvar() can return
    // null, hence the condition before the delete.
    auto expect_fit = [](const copy_plan &plan) {
        scanvar *settings = copy_make_scanvar(plan);
        EXPECT_TRUE(scanvar_is_fit(settings))
            << media_size_name(plan.paper) << ", resize code " << int{plan.resize} << ", "
            << plan.percentage << "%, kind " << plan.copied.kind << ", quality " << plan.quality;
        if (settings)
            scanvar_delete(settings);
    };
    CopyConf conf;
    for (const media_size_row &paper : media_sizes) {
        // apply_kind() reads a different paper field for each kind, so the three are set together.
        conf.paper_size = conf.id_paper_size = conf.bill_paper_size = paper.code;
        for (copy_quality_t quality : {copy_quality_auto, copy_quality_text}) {
            conf.quality = quality;
            // The setting itself is the loop's variable. It is left at copy_resize_custom, the
            // code with which resize_percentage counts in the loop below.
            for (conf.resize = 0; conf.resize < copy_resize_custom; ++conf.resize) {
                copy_plan plan = copy_make_plan({.conf = conf});
                expect_fit(plan);
                // copy_make_plan() chooses the feeder only when paper lies in it, so the flag is
                // set by hand to try the feeder's limits too.
                plan.copied.from_feeder = true;
                expect_fit(plan);
            }
            // The two ends of the range to which apply_resize() clamps a percentage.
            for (std::uint32_t percentage : {copy_min_percentage, copy_max_percentage}) {
                conf.resize_percentage = percentage;
                expect_fit(copy_make_plan({.conf = conf}));
            }
        }
        // Cards and bills ignore the resize code and have a quality of their own, so one plan for
        // each paper is enough.
        expect_fit(copy_make_plan({.conf = conf, .kind = copy_kind_id_card}));
        expect_fit(copy_make_plan({.conf = conf, .kind = copy_kind_bill}));
    }
}

TEST_F(Copies, that_are_enlarged_fill_paper_longer_than_the_glass)
{
    CopyConf conf;
    conf.paper_size = media_legal;
    conf.resize = copy_resize_custom;
    conf.resize_percentage = 200;
    const copy_plan plan = copy_make_plan({.conf = conf});
    scanvar *settings = copy_make_scanvar(plan);
    ASSERT_TRUE(settings);
    constexpr int legal_height = 1400, margins = 50;  // in hundredths of an inch
    // At 200 % the area counts twice: it has to be higher than 675 hundredths, half of 1400 - 50,
    // or the end of the sheet would stay empty.
    EXPECT_GT(2 * copy_scan_area(plan, *settings).height, legal_height - margins);
    scanvar_delete(settings);
}

TEST_F(Copies, of_several_images_lie_where_the_engine_prints)
{
    constexpr std::uint32_t dots_per_hinch = print_dots_per_inch / 100;
    CopyConf conf;
    for (media_size_t paper : {media_a4, media_letter, media_jis_b5, media_a5}) {
        conf.paper_size = paper;
        // The last dot that can be printed: the paper's width less the margins of both sides, as
        // in sheet_dots().
        const std::uint32_t end =
            media_to_dots(media_size_find(paper)->dims.width) - 2 * print_margin_dots;
        // Relies on the codes between these two being consecutive.
        for (conf.resize = copy_resize_4up; conf.resize <= copy_resize_clone_4x4; ++conf.resize) {
            copy_plan plan = copy_make_plan({.conf = conf});
            plan.copied.from_feeder = true;
            scanvar *settings = copy_make_scanvar(plan);
            ASSERT_TRUE(settings);
            const std::uint32_t hinches = copy_scan_area(plan, *settings).width;
            const media_dims sheet = plan.sheet_dots();
            PAGE_DATA page;
            // Only the fields that the position is calculated from are filled in.
            page.nup = {.images = static_cast<std::uint16_t>(plan.images),
                        .sheet_width = sheet.width,
                        .sheet_height = sheet.height};
            // The left edge of the image with the highest number, plus its width on paper, must
            // not pass the end. At 47 %, an area 800 hundredths wide takes the dots of 376
            // hundredths.
            EXPECT_LE(calc_nup_image_position(page, plan.images).x +
                          hinches * dots_per_hinch * plan.percentage / 100,
                      end)
                << media_size_name(paper) << ", resize code " << int{conf.resize};
            scanvar_delete(settings);
        }
    }
}

// With the scanner's mechanism, whose feeder gives several pages.
class CopiesFromFeeder : public Copies {
protected:
    // Must be set before SetUp() brings up the printer.
    CopiesFromFeeder() { has_scan_mechanism = true; }

    void SetUp() override
    {
        Copies::SetUp();
        // Undoes the faked scan of the base class, so that the rows come from the simulated
        // mechanism.
        scan_set_debug_flags(0);
        // At 10 dots per inch, 85 by 40 dots make an original of 8.5 by 4 inches.
        constexpr unsigned width = 85, height = 40, channels = 1, dots_per_inch = 10;
        constexpr std::uint8_t grey = 128;
        auto sheet = std::make_shared<machine::picture>(
            width, height, channels, std::vector<std::uint8_t>(width * height, grey));
        sheet->set_resolution(dots_per_inch);
        // The same picture lies in the feeder three times.
        board.scanner().document_feeder().load({original_count, sheet});
        // The copier asks the paper sensor when it makes its plan. The levers must have moved, and
        // the second after them must have passed, before a test starts a copy.
        board.scanner().touch_levers();
        board.run_for(1s);
    }

    static constexpr unsigned original_count = 3;
};

TEST_F(CopiesFromFeeder, wait_for_memory_as_long_as_sheets_wait_for_paper)
{
    order("unload");
    ASSERT_TRUE(copyapp_start_job());
    // Memory may be taken away only when a page is already held for want of paper. Without such a
    // page the copy could give up, which is another case.
    ASSERT_TRUE(wait_until(job_mgr_holds_pages));
    // Leaves pieces that are too small for a band, but enough for everybody else: every other one
    // of the last blocks.
    constexpr std::size_t piece_size = 64 * KiB, pieces = 16;
    // Takes the heap in pieces of 64 KiB until none is left.
    std::vector<void *> others;
    while (void *other = mem_malloc(piece_size))
        others.push_back(other);
    // Frees 16 of the last 32 blocks, 1 MiB in all, but with a used block between one gap and the
    // next. The null left behind keeps the loop at the end from freeing a block twice.
    for (std::size_t i = others.size() - 2 * pieces; i < others.size(); i += 2)
        mem_free(std::exchange(others[i], nullptr));
    // The held pages can still be printed, so the copy has to outlast a quarter of an hour instead
    // of giving up.
    board.run_for(15min);
    EXPECT_TRUE(copyapp_is_copy_job());
    EXPECT_THAT(events.seen, testing::Contains(copyapp_memory_low));

    for (void *other : others)
        mem_free(other);
    order("load auto");
    ASSERT_TRUE(wait_for_end());
    ASSERT_TRUE(wait_until_idle());
    // No original may be lost or printed twice through the long wait.
    EXPECT_EQ(sheet_count, original_count);
}

struct short_memory_case {
    const char *name;
    std::uint32_t free_megabytes;  // too little for the copy
    void (*choose)();
    bool (*start)();
};

// Runs each kind twice: first with too little memory, then with enough.
class CopiesInShortMemory : public Copies, public testing::WithParamInterface<short_memory_case> {};

INSTANTIATE_TEST_SUITE_P(
    Kinds, CopiesInShortMemory,
    testing::Values(short_memory_case{"two_in_one", 6,
                                      [] { copyapp_set_layout_resize(copy_layout_2in1); },
                                      copyapp_start_job},
                    short_memory_case{"poster", 6, [] { copyapp_set_fp_Poster(copy_poster_2x2); },
                                      copyapp_start_job},
                    short_memory_case{"straightened_card", 12, [] {}, copyapp_start_id_job}),
    [](const auto &test) { return test.param.name; });

TEST_P(CopiesInShortMemory, end_and_say_why)
{
    std::vector<void *> others;
    // Takes half a megabyte at a time, so with a limit of 6 about 5.5 to 6 MiB stay free.
    while (mem_get_free_size() > GetParam().free_megabytes * MiB)
        others.push_back(mem_malloc(MiB / 2));
    // Measured with the blocks still held, as the comparison after the failed copy is too.
    const std::uint32_t free_before = mem_get_free_size();
    GetParam().choose();
    ASSERT_TRUE(GetParam().start());
    auto answer_until_the_end = [] {
        // Sent at each look, since the moment when a copy waits for its next side or image isn't
        // known here. An answer that nobody waits for is ignored.
        copyapp_copy_input(copy_answer_next);
        return all_jobs_have_ended();
    };
    // No answers are given this time: the copy must not stop to ask for another original when it
    // can't print.
    ASSERT_TRUE(wait_until(all_jobs_have_ended)) << "nobody should scan on in vain";
    EXPECT_THAT(events.seen, testing::Contains(copyapp_memory_low));
    EXPECT_EQ(sheet_count, 0u);
    EXPECT_NEAR(mem_get_free_size(), free_before, negligible_bytes);

    for (void *other : others)
        mem_free(other);
    ASSERT_TRUE(GetParam().start());
    ASSERT_TRUE(wait_until(answer_until_the_end));
    ASSERT_TRUE(wait_until_idle());
    EXPECT_GT(sheet_count, 0u);
}

// Cancels, answers and disturbances come at any moment of a copy. Afterwards the next one is whole.
class CopyMishaps : public Copies, public testing::WithParamInterface<unsigned> {};

INSTANTIATE_TEST_SUITE_P(Seeds, CopyMishaps, testing::Range(1u, 5u));

TEST_P(CopyMishaps, leave_the_next_copy_whole)
{
    // The seed fixes the whole sequence, so a failing case can be run again.
    std::mt19937 chance{GetParam()};
    // From 0 to count - 1; one_of(6) == 0 is thus true about once in six times.
    auto one_of = [&](unsigned count) { return chance() % count; };
    // Whoever waits for the user gets an answer, and paper that got stuck is taken out.
    auto help_until_idle = [&] {
        // At most 60 looks of 5 s, the same 300 s as in wait_for_end().
        for (int looks = 0; looks < 60 && !all_jobs_have_ended(); ++looks) {
            copyapp_copy_input(copy_answer_finish);
            order("clear");
            board.run_for(5s);
        }
        ASSERT_TRUE(all_jobs_have_ended());
        ASSERT_TRUE(wait_until_idle());
    };
    auto copy_well = [&] {
        ASSERT_TRUE(wait_until([] { return copyapp_start_job(); }));
        help_until_idle();
    };
    // One copy before the measurement, so that memory which is kept from the first use on doesn't
    // look like a loss.
    copy_well();
    const std::uint32_t free_before = mem_get_free_size();

    constexpr int rounds = 5;
    // A list, because its elements stay where they are when others are added while they print.
    std::list<test_job> prints;
    for (int round = 0; round < rounds; ++round) {
        copyapp_set_copy_kind(one_of(6) == 0 ? copy_kind_id_card : copy_kind_normal);
        copyapp_set_layout_resize(one_of(3) == 0 ? copy_layout_2in1 : copy_layout_none);
        if (one_of(5) == 0)
            order("unload");
        if (one_of(6) == 0)
            order("jam exit");
        // The result doesn't matter: a refused request is one of the mishaps.
        copyapp_start_job();
        // None to three steps, each up to 4 s long, with a print job in about a quarter of them
        // and an answer in each.
        for (unsigned step = one_of(4); step > 0; --step) {
            board.run_for(std::chrono::milliseconds{one_of(4000)});
            if (one_of(4) == 0)
                prints.emplace_back(std::vector<test_page>{{}});
            copyapp_copy_input(one_of(3));  // any copy_answer
        }
        board.run_for(std::chrono::milliseconds{one_of(6000)});
        // Paper and path are put right before the end is awaited; otherwise a round could never
        // become idle.
        order("clear");
        order("load auto");
        if (one_of(2) == 0)
            copyapp_copy_input(copy_answer_cancel);
        // An ASSERT inside the lambda leaves only the lambda, so its failure has to be passed on
        // here.
        ASSERT_NO_FATAL_FAILURE(help_until_idle()) << "round " << round;
        prints.clear();
        // Kind and layout hold for one copy and must have fallen back, however this one ended.
        ASSERT_EQ(copyapp_get_copy_kind(), copy_kind_normal);
        ASSERT_EQ(copyapp_get_layout_resize(), copy_layout_none);

        // How many sheets a round gives depends on chance, so the good copy is counted from here.
        const unsigned before = sheet_count;
        copy_well();
        ASSERT_EQ(sheet_count, before + 1) << "round " << round;
    }
    // Compares after five rounds, so that even a small loss in each adds up.
    EXPECT_NEAR(mem_get_free_size(), free_before, negligible_bytes);
}
