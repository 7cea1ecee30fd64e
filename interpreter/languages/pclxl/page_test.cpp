/*
 * Runs short PCL XL jobs through the interpreter and measures the pages that come out. A test
 * joins attributes and operators into a job, then compares the ink's bounding box, the paper's
 * description or the replies with fixed figures. Several tests share one mark, whose place on the
 * sheet shows how user space was moved, turned or scaled. Boxes are in dots, 600 to the inch, and
 * streams are judged by the same pages and replies.
 */
#include <gtest/gtest.h>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/languages/pclxl/job_fixture.h"

namespace {

using namespace xl;

// Drawn without a pen, so that no outline widens the ink box. Its sides differ, 60 by 100, and it
// lies near one corner, so each quarter turn gives another box.
const string mark = no_pen + rectangle(200, 300, 260, 400);
constexpr PDIibox upright_mark{200, 300, 260, 400};

TEST(XLpage, turns_with_its_orientation_which_the_next_page_keeps)
{
    // The sheet's own dots don't turn with the page. For orientation 1 a user point (x, y) lands
    // at (y, height - x), so x from 200 to 260 becomes y from height - 260 to height - 200.
    const PDIibox expected[] = {
        upright_mark,
        {300, a4_height - 260, 400, a4_height - 200},
        {a4_width - 260, a4_height - 400, a4_width - 200, a4_height - 300},
        {a4_width - 400, 200, a4_width - 300, 260},
    };
    for (int orientation = 0; orientation < 4; ++orientation) {
        // Only the first page names an orientation, and it is blank. The mark is on the second,
        // which has no attributes and so must inherit both paper and orientation.
        auto pages = pages_of(page("", u8(MediaSize, eA4Paper) + u8(Orientation, orientation)) +
                              page(mark, ""));
        EXPECT_EQ(ink_box(pages.at(1)), expected[orientation]);
    }
}

TEST(XLpage, has_the_size_that_is_asked_for)
{
    constexpr int a5_landscape = 226;
    constexpr PDIipoint letter{5100, 6600};  // the default
    // Custom sizes are converted to dots: 6.5 inches are 3900, and 1270 tenths of a millimeter are
    // 5 inches or 3000. A size that is out of range, or a name that isn't found, falls back to
    // letter with a warning and the page is still printed.
    struct {
        string attributes;
        PDIipoint size;  // in dots
        bool warns;
    } cases[] = {
        {u8(MediaSize, eLegalPaper), {5100, 8400}},
        {u8(MediaSize, eDefaultPaper), letter},
        {u8(MediaSize, a5_landscape), {4960, 3496}},
        {text(MediaSize, " a 4"), {a4_width, a4_height}},
        {text(MediaSize, "yougata2"), {2692, 3826}},
        {text(MediaSize, "B5ENV"), letter, true},  // an alias of a paper that doesn't exist
        {reals(CustomMediaSize, 4, 6.5) + u8(CustomMediaSizeUnits, eInch), {2400, 3900}},
        {size(CustomMediaSize, 1270, 2540) + u8(CustomMediaSizeUnits, eTenthOfMillimeter),
         {3000, 6000}},
        {reals(CustomMediaSize, 13, 18) + u8(CustomMediaSizeUnits, eInch), letter, true},
        {reals(CustomMediaSize, 0, -1) + u8(CustomMediaSizeUnits, eInch), letter, true},
    };
    for (const auto &[attributes, size, warns] : cases) {
        interpreter_run run = interpreter_run_job(job(page(mark, attributes)));
        const PageOutputDescription &paper = run.pages.at(0).description;
        EXPECT_EQ(paper.paperWidth, size.x);
        // The count of lines leaves out the margins at top and bottom, so both are added to get
        // the full height.
        EXPECT_EQ(paper.lines + 2 * paper.topMargin, size.y);
        EXPECT_EQ(!run.replies.empty(), warns) << run.replies;
    }
}

TEST(XLpage, follows_its_matrix_which_is_saved_with_the_graphics_state)
{
    string origin = op(SetPageOrigin, xy(PageOrigin, 1000, 1000));
    string turn = op(SetPageRotation, s16(PageAngle, 90));  // counter-clockwise
    // With the origin at 1000 and a quarter turn, (x, y) lands at (1000 + y, 1000 - x): x from 200
    // to 260 gives y from 740 to 800. At 300 by 200 units per inch a unit is 2 by 3 dots. In the
    // last case the second PopGS has no PushGS to match, and must leave the origin as it is.
    struct {
        string change;
        PDIibox expected;
    } cases[] = {
        {origin + turn, {1300, 740, 1400, 800}},
        {op(SetPageScale, reals(PageScale, 2, 0.5)), {400, 150, 520, 200}},
        {op(SetPageScale, u8(Measure, eInch) + size(UnitsPerMeasure, 300, 200)),
         {400, 900, 520, 1200}},
        {origin + turn + op(SetPageDefaultCTM), upright_mark},
        {origin + op(PushGS) + turn + op(PopGS) + op(PopGS), {1200, 1300, 1260, 1400}},
    };
    for (const auto &[change, expected] : cases)
        EXPECT_EQ(ink_box(pages_of(page(change + mark)).at(0)), expected);
}

TEST(XLpage, is_printed_as_often_as_it_says)
{
    // Zero copies drop the page altogether, while three copies are one page whose description
    // carries the count.
    auto copies = [](int count) { return op(BeginPage) + op(EndPage, u16(PageCopies, count)); };
    auto pages = pages_of(copies(0) + copies(3));
    ASSERT_EQ(pages.size(), 1u);
    EXPECT_EQ(pages[0].description.copies, 3);
}

// For each side that is printed: its mark upright (^) or upside down (v), or blank (-).
string sides_of(const std::vector<string> &attributes)
{
    string contents, sides;
    for (const string &of_page : attributes)
        contents += page(mark, of_page);
    // The blank test comes first. Ink in any place but the upright one counts as upside down.
    for (const interpreter_page &side : pages_of(contents))
        sides += ink_box(side) == PDIibox{} ? '-' : ink_box(side) == upright_mark ? '^' : 'v';
    return sides;
}

TEST(XLduplex, fills_sheets_and_completes_them_when_it_must)
{
    string long_edge = u8(DuplexPageMode, eVerticalBinding),
           short_edge = u8(DuplexPageMode, eHorizontalBinding);
    string front = u8(DuplexPageSide, eFrontSide), back = u8(DuplexPageSide, eBackSide);
    // The third page is the front of a second sheet, so the end of the job adds a blank back.
    EXPECT_EQ(sides_of({long_edge, "", ""}), "^^^-");
    EXPECT_EQ(sides_of({short_edge, back}), "^v");
    // A change of binding starts a new sheet. The first gets a blank back, and the third page then
    // fills the back of the second, upside down for the short edge.
    EXPECT_EQ(sides_of({long_edge, short_edge, ""}), "^-^v");
    // Asking for a side that isn't next prints a blank one in between: a front before the first
    // page, then a back after each front.
    EXPECT_EQ(sides_of({long_edge + back, front, front}), "-^^-^-");
    EXPECT_EQ(sides_of({long_edge, u8(SimplexPageMode, eSimplexFrontSide)}), "^-^");
    // New paper also needs a new sheet, but duplex stays on, so the third page is a back.
    EXPECT_EQ(sides_of({long_edge, u8(MediaSize, eA4Paper), ""}), "^-^^");
    // Small sheets and transparencies have no back.
    EXPECT_EQ(sides_of({long_edge, u8(MediaSize, eA5Paper)}), "^-^");
    EXPECT_EQ(sides_of({long_edge, text(MediaType, "Transparency")}), "^-^");
}

TEST(XLstreams, run_in_the_state_of_their_caller_until_they_are_defined_anew)
{
    string shift = op(SetPageOrigin, xy(PageOrigin, 100, 0));
    // The streams are defined in one session and run in the next, so they must outlive the first.
    // If the earlier definition were still run, its stray byte would cause an error reply.
    interpreter_run run = interpreter_run_job(
        wrapped(header + session(stream("mark", "\xff") + stream("mark", shift + mark)) +
                session(page(run_stream("mark") + run_stream("mark")))));
    EXPECT_EQ(run.replies, "");
    // The second run begins where the first one has left the origin.
    EXPECT_EQ(ink_box(run.pages.at(0)), (PDIibox{300, 300, 460, 400}));
}

TEST(XLstreams, that_end_in_their_header_take_no_bytes_of_their_caller)
{
    for (const char *first_line : {") HP-PCL XL;2;1;", "@PJL", "\x1b%"}) {
        // These streams stop within the header line, a PJL line and an exit sequence. A reader
        // that went on to look for the end would swallow operators of the page, and the mark would
        // be lost.
        auto pages = pages_of(stream("cut", "", first_line) + page(run_stream("cut") + mark));
        EXPECT_EQ(ink_box(pages.at(0)), upright_mark) << first_line;
    }
}

TEST(XLstreams, leave_nothing_of_an_unfinished_page_on_the_warning_page)
{
    // The stream begins a page and never ends it. The point probed below is in the middle of this
    // rectangle, so leftover marks would show on the report.
    string unfinished = stream("open", op(BeginPage) + rectangle(3000, 3000, 4000, 4000));
    string warning = op(RemoveStream, text(StreamName, "unknown"));
    interpreter_run run =
        interpreter_run_job(job(unfinished + run_stream("open") + warning, eErrorPage));
    ASSERT_EQ(run.pages.size(), 1u);
    EXPECT_FALSE(has_ink(run.pages[0], 3500, 3500));
}

TEST(XLstreams, are_found_on_mass_storage_and_stay_there)
{
    const string form = header + mark;
    // The entry points into the bytes of `form`, so that string has to live until the run is over.
    std::vector<ROMfile> volume(PDIbuiltInFiles().begin(), PDIbuiltInFiles().end());
    volume.push_back({"/pclxl/macros/form", as_byte_span(form).data(), std::uint32_t(form.size())});
    interpreter_run run = interpreter_run_job(
        job(op(RemoveStream, text(StreamName, "form")) + page(run_stream("form"))),
        {.on_start = [&] { ROMsetFiles(volume); }});
    EXPECT_EQ(run.replies, "PCL XL error\n        Warning:    MassStorageStreaNotRemoved\n");
    EXPECT_EQ(ink_box(run.pages.at(0)), upright_mark);
}

}  // namespace
