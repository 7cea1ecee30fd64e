// The contexts that paint nothing, and the colour queries that most contexts share.
#include "interpreter/render/display_list/color_queries.h"
#include "interpreter/render/display_list/hatch.h"
#include "interpreter/render/display_list/insideness.h"
#include "interpreter/render/testing/random_program.h"
#include "interpreter/render/testing/render_fixture.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

class Contexts : public render_test {
protected:
    // The table gets 10 rows, fewer than some tests draw into, so that different rows share a
    // chain.
    RefPtr<DLcontext> hatch_with(float spacing)
    {
        RefPtr<DLcontext> hatch = DLHatchContextCreate(colorFormatK1, space, 10);
        DLHatchSetSpacing(hatch.get(), spacing);
        return hatch;
    }

    // Each with row, x1, x2 and offset.
    static std::vector<DLhatchSpan> spans_of(const RefPtr<DLcontext> &hatch)
    {
        // Copied into a vector, so the result stays valid whatever happens to the hatch
        // afterwards.
        std::span<const DLhatchSpan> spans = DLHatchSpans(hatch.get());
        return {spans.begin(), spans.end()};
    }
};

TEST_F(Contexts, the_null_context_keeps_nothing)
{
    RefPtr<DLcontext> null = DLNullContextCreate(colorFormatK1, space);
    EXPECT_EQ(null->ClipPop(), DL_NO_CLIP);
    EXPECT_EQ(random_program(*null, {0, 0, 99, 99}, 1).run(300), DL_SUCCESS);
}

TEST_F(Contexts, hatch_lines_cross_the_rows_nearest_to_the_multiples_of_their_spacing)
{
    RefPtr<DLcontext> hatch = hatch_with(2.5f);
    // The multiples of 2.5 within rows 0 to 9 are 0, 2.5, 5 and 7.5. They give rows 0, 2, 5 and 7,
    // and the fraction left over is the offset. The right edge moves one pixel a row, so row 2
    // ends at 9 + 2 = 11 and row 7 at 16.
    hatch->DrawTrapezon({.y = 0, .xLeft = 0, .xRight = 9, .height = 10, .dxLeft = 0, .dxRight = 1});
    EXPECT_THAT(spans_of(hatch), ElementsAre(FieldsAre(0, 0, 9, 0), FieldsAre(2, 0, 11, 0.5),
                                             FieldsAre(5, 0, 14, 0), FieldsAre(7, 0, 16, 0.5)));
}

TEST_F(Contexts, hatch_spans_merge_only_where_they_touch_in_one_row)
{
    RefPtr<DLcontext> hatch = hatch_with(1);
    hatch->DrawXLine(3, 0, 9);
    hatch->DrawXLine(13, 10, 19);  // with 10 rows, in the same chain as row 3
    // Touches the span 0 to 9 of row 3, which must be found although row 13 was added to the chain
    // in between.
    hatch->DrawXLine(3, 10, 19);
    // Pixel 20 stays free, so this span must remain separate from 0 to 19.
    hatch->DrawXLine(3, 21, 29);
    EXPECT_THAT(spans_of(hatch), ElementsAre(FieldsAre(3, 0, 19, 0), FieldsAre(13, 10, 19, 0),
                                             FieldsAre(3, 21, 29, 0)));
}

TEST_F(Contexts, the_hatch_table_grows_or_says_that_it_cannot)
{
    RefPtr<DLcontext> hatch = hatch_with(0.5f);
    // Every second column is left out, so no two spans touch and none can merge: 500 rectangles of
    // 10 rows give 5000 spans.
    for (int x = 0; x < 1000; x += 2)
        ASSERT_EQ(hatch->DrawRectangle(x, 0, x, 9), DL_SUCCESS);
    EXPECT_EQ(DLHatchSpanCount(hatch.get()), 5000);
    bitfieldFailRequests(0, 1000);
    // Asks for 9990 more rows while requests for memory fail, so the table can't grow and the
    // drawing has to report it.
    EXPECT_EQ(hatch->DrawRectangle(0, 10, 0, 9999), DL_ALLOCFAIL);
    bitfieldStopFailing();
    // Taking the spans hands the block to the caller, who frees it; the hatch then counts none.
    DLAllocatorFree(DLHatchTakeSpans(hatch.get()));
    EXPECT_EQ(DLHatchSpanCount(hatch.get()), 0);
}

TEST_F(Contexts, a_hit_test_follows_the_step_bits)
{
    RefPtr<DLcontext> test = DLInsidenessContextCreate(colorFormatK1, space);
    DLInsidenessSetPoint(test.get(), 12, 9, false);
    // The lowest bit of a byte belongs to its first row, counted from row 0 here: 0x80 in the
    // first byte is row 7, and 0x01 in the second is row 8.
    const std::uint8_t steps_behind_rows_7_and_8[] = {0x80, 0x01};
    DLtrapezon shape{.y = 6, .xLeft = 0, .xRight = 10, .height = 4, .dxLeft = 0, .dxRight = 0};
    // Without step bits the right edge stays at 10, two pixels short of the point.
    test->DrawTrapezon(shape);
    shape.rightBits = steps_behind_rows_7_and_8;
    // The steps are there, but the part ends above row 9, where the point lies.
    test->DrawTrapezon(shape.rows(6, 8));
    // Covers the point's row but starts one pixel to its right.
    test->DrawRectangle(13, 0, 20, 20);
    EXPECT_FALSE(DLInsidenessResult(test.get()));
    // Both steps now count: the edge is at 11 in row 8 and at 12 in row 9. Ends are inclusive, so
    // the point is hit.
    test->DrawTrapezon(shape);
    // A miss after the hit must not take the result back.
    test->DrawXLine(0, 0, 0);
    EXPECT_TRUE(DLInsidenessResult(test.get()));
    EXPECT_EQ(test->status, DLSTATUS_ENOUGH);
}

TEST_F(Contexts, a_list_takes_a_trapezon_of_any_height)
{
    // The bits reach 5600 rows, enough for the last row of the shape, 3 + 5000 - 1 = 5002.
    std::vector<std::uint8_t> bits(700, 0x01);  // a step after every eighth row
    DLtrapezon tall{.y = 3,
                    .xLeft = 0,
                    .xRight = 9,
                    .height = 5000,
                    .dxLeft = 0,
                    .dxRight = 0,
                    .leftBits = bits.data(),
                    .rightBits = bits.data()};
    // Without a budget the list can't answer DL_COMPLEX_BUILDCONTEXT, so DL_SUCCESS is the only
    // good result.
    RefPtr<DLbuildContext> list = BuildContextCreate(colorFormatK1, space, DL_NO_BUDGET, 0, 8000);
    ASSERT_EQ(list->DrawTrapezon(tall), DL_SUCCESS);
    // A small window at the lower end, where errors in the steps would have added up. At row 5000
    // both edges have moved by 624, so the shape covers columns 624 to 633; the window also shows
    // that it stops after row 5002.
    pixel_model replayed(colorFormatK1, {600, 4990, 640, 5010}),
        direct(colorFormatK1, replayed.pixels.box);
    // Gives black whatever the fill is, so none has to be set. Both models get it directly, as the
    // list records only the shape.
    constexpr std::uint8_t rop_black = 0;
    replayed.SetRop(rop_black);
    direct.SetRop(rop_black);
    list->DLReplay(replayed);
    direct.DrawTrapezon(tall);
    // Two empty windows would be equal as well, so the shape must be seen to reach this one.
    EXPECT_THAT(direct.pixels.levels, testing::Contains(1));
    EXPECT_TRUE(same_pixels(replayed.pixels, direct.pixels));
}

TEST_F(Contexts, colour_queries_name_the_format_that_the_device_wants)
{
    constexpr DLcolorFormat cmyk8 = colorFormat(4, 8);
    constexpr DLcolorFormat interleaved = COLORFORMAT_INTERLEAVED;
    constexpr struct {
        DLquery code;
        DLcolorFormat device, given, wanted;
        DLresult result = DL_SUCCESS;
    } cases[] = {
        {DLQUERY_PATCH_COLORFORMAT, cmyk8, colorFormatW8, colorFormatK8},
        {DLQUERY_PATCH_COLORFORMAT, cmyk8, colorFormat(3, 8, COLORFORMAT_ADDITIVE), cmyk8},
        {DLQUERY_PATCH_COLORFORMAT, cmyk8, colorFormat(4, 1), colorFormat(4, 1)},
        {DLQUERY_PATTERN_COLORFORMAT, colorFormatK2, colorFormatK8, colorFormatK8, DL_UNCHANGED},
        {DLQUERY_PATTERN_COLORFORMAT, colorFormatK2, colorFormatK1, colorFormatK8},
        {DLQUERY_PATTERN_COLORFORMAT, colorFormat(3, 8, interleaved, 24), 0,
         colorFormat(3, 8, interleaved, 32)},
        {DLQUERY_PATTERN_COLORFORMAT, colorFormatIllegal, 0, 0, DL_INVALIDPARAM},
    };
    // Each case is copied, so the query can overwrite `format`. Where the result is DL_UNCHANGED
    // or DL_INVALIDPARAM, `wanted` equals `given`, which checks that the value was left alone.
    for (auto [code, device, format, wanted, result] : cases) {
        EXPECT_EQ(DLQueryColorsOpaque(device, code, &format), result);
        EXPECT_EQ(format, wanted);
    }
}

}  // namespace
