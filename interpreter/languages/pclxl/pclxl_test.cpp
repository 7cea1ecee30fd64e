// Jobs that are cancelled or run out of memory.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/alone/lacking_memory.h"
#include "interpreter/languages/pclxl/job_fixture.h"
#include "interpreter/languages/pclxl/row_decoder.h"

namespace {

using namespace xl;

// The reply to this second job shows that the interpreter still works after the first one was
// cancelled.
const string next_job = "@PJL ECHO next\n", next_answer = "@PJL ECHO next\r\n\f";

// A small page with one of each thing that takes memory.
string busy_job()
{
    // Two grays of 8 bits, for the pixel values 0 and 1 of the indexed pattern and image.
    string palette =
        u8(ColorSpace, eGray) + u8(PaletteDepth, e8Bit) + text(PaletteData, "\x20\xc0");
    string format = u8(ColorMapping, eIndexedPixel) + u8(ColorDepth, e1Bit) + u16(SourceWidth, 8) +
                    u16(SourceHeight, 1) + size(DestinationSize, 64, 64);
    // One row of a byte, which has three bytes of padding.
    string rows = u16(StartLine, 0) + u16(BlockHeight, 1) + u8(CompressMode, eNoCompression);
    // 'U' is 0x55, or 01010101, so the pixels alternate. Only the first of the four bytes holds
    // pixels.
    string pattern = op(BeginRastPattern,
                        format + s16(PatternDefineID, 1) + u8(PatternPersistence, eTempPattern)) +
                     op(ReadRastPattern, rows) + embedded("UUUU") + op(EndRastPattern);
    // '3' is 0x33, or 00110011, which gives pairs of pixels and so differs from the pattern.
    string image = op(BeginImage, format) + op(ReadImage, rows) + embedded("3333") + op(EndImage);
    string dither =
        op(SetHalftoneMethod, u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, e8Bit) +
                                  size(DitherMatrixSize, 4, 1)) +
        embedded("\x10\x50\x90\xd0");
    // The clip region and the brush are set between PushGS and PopGS, so that they don't touch the
    // image and the text that follow.
    string shapes = op(PushGS) + op(EllipsePath, box(150, 150, 450, 450)) +
                    op(SetClipIntersect, u8(ClipRegion, eInterior)) +
                    op(SetBrushSource, s16(PatternSelectID, 1)) + rectangle(200, 120, 480, 400) +
                    op(PopGS);
    // The stream is defined ahead of the page but runs only after the pattern, whose ID 1 its
    // brush selects.
    return job(stream("shapes", shapes) +
               page(op(Comment, text(Commentdata, string(5000, 'x'))) + op(SetColorSpace, palette) +
                        dither + pattern + run_stream("shapes") + move(120, 500) + image +
                        move(300, 600) + print("XL", 50) + pcl("PCL"),
                    reals(CustomMediaSize, 1.5, 1.5) + u8(CustomMediaSizeUnits, eInch)));
}

// Cancels later and later, until the page comes out first.
TEST(XLjob, is_cancelled_at_any_point)
{
    string job = busy_job() + next_job;
    // The loop has no bound of its own. It ends when the cancel comes too late to stop the page,
    // or when an assertion fails.
    for (int points = 0;; points += 3) {
        interpreter_run run =
            interpreter_run_job(job, {.on_start = [=] { interpreter_cancel_after(points); }});
        ASSERT_EQ(run.replies, next_answer) << points;
        ASSERT_FALSE(run.has_leaked()) << points;
        if (!run.pages.empty()) {
            // A page that came out at 50 or below would mean long stretches without a look for a
            // cancel.
            EXPECT_GT(points, 50) << "the job rarely looks for a cancel";
            break;
        }
    }
}

TEST(XLjob, prints_right_or_says_that_memory_was_lacking)
{
    string job = busy_job();
    interpreter_run good = interpreter_run_job(job);
    ASSERT_EQ(good.pages.size(), 1u) << good.replies;

    interpreter_run_short_of_memory(job, [&](const interpreter_run &run) {
        // The number of pages is tested first, since a run short of memory may have none to
        // compare. A wrong or missing page is accepted only with a reply or a message.
        bool is_right = run.pages.size() == 1 && run.pages[0].pixels == good.pages[0].pixels;
        EXPECT_TRUE(is_right || !run.replies.empty() || !run.messages.empty()) << run.console;
    });
}

TEST(XLjob, needs_no_enter_language_after_the_start_switch)
{
    // The job goes from PJL straight to the PCL XL header. The switch has made "PCLXL" the default
    // pipeline, which is what lets this work.
    interpreter_run run =
        interpreter_run_job(uel + "@PJL\n" + header + session(page("")), {.switches = {"-exl"}});
    EXPECT_EQ(run.pages.size(), 1u);
}

}  // namespace
