/*
 * Drives a page context directly and checks what it records, renders and reports. The fixture
 * starts from a page of zeros with a fill of 255, and the tests draw on it or change its state.
 * They then look at rendered surfaces, queried values, memory counters or the trace text in
 * `console`. Tests of memory shortage make requests fail on purpose or call Reclaim() by hand.
 */
#include "interpreter/render/display_list/requirements.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/render/testing/render_fixture.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr int width = 640;
constexpr int height = 300;
// The bands hold rows 0 to 127, 128 to 255 and 256 to 299, so the last one has 44.
constexpr int band_height = 128;
constexpr int row_bytes = width / 8;
// 80 bytes a row times 128 rows makes 10240 bytes, at one bit a pixel.
constexpr std::uint32_t band_bytes = row_bytes * band_height;

// A page of three bands, the last of which has fewer rows.
class Page : public render_test {
protected:
    Page() { start(colorFormatK1); }
    ~Page() override { page = nullptr; }

    // Erase() paints with the current fill colour, so the order counts: 0 is set for the
    // background, and 255 afterwards so that later shapes stand out from it.
    void start(DLcolorFormat format)
    {
        page = DLpageContextCreate(&state, format, width, height, band_height);
        page->SetFillColor({0});
        page->Erase();
        page->SetFillColor({255});
    }

    DLresult render_band(int index)
    {
        int top = index * band_height;
        // For band 2 the top is 256 and the height min(128, 44) = 44. The pixels are dropped with
        // the surface; callers get only the result code.
        test_surface band(page->colorFormat,
                          DLbox::ofSize(0, top, width, std::min(band_height, height - top)));
        return page->DLRender(&band);
    }

    std::int32_t query(DLquery code)
    {
        // A query that writes nothing leaves -1, which the test of an unknown code relies on.
        std::int32_t value = -1;
        page->DLQueryValue(code, &value);
        return value;
    }

    // A grey patch at the top of the page that compresses well.
    void draw_patch(int patch_width, int patch_height)
    {
        RefPtr<DLpatchSource> patch = DLPatchCreate(space);
        patch->surface = DLBandSurface(colorFormatK8, patch_width, 0, patch_height);
        DLsurfaceData &plane = patch->surface.surfaceData[0];
        DLAllocatePlane(&DLflatAllocator, &plane);
        // One value throughout is what makes the patch compress well. At 8 bits a pixel, 64 by 64
        // pixels take 4096 bytes.
        std::memset(plane.data, 200, plane.currentSize);
        // A failed assertion returns from this helper only; the calling test goes on.
        ASSERT_EQ(page->DrawPatch(std::move(patch)), DL_SUCCESS);
    }

    RefPtr<DLcontext> page;
};

TEST_F(Page, needs_a_size)
{
    // A size that cannot be used gives a null reference, not a result code.
    EXPECT_FALSE(DLpageContextCreate(&state, colorFormatK1, 0, 10, 128));
    EXPECT_FALSE(DLpageContextCreate(&state, colorFormatK1, 10, -1, 128));
    // Rounded up to whole words, this width is beyond INT16_MAX.
    EXPECT_FALSE(DLpageContextCreate(&state, colorFormatK1, 32767, 10, 128));
}

TEST_F(Page, knows_its_solid_bands_without_rendering_them)
{
    // Row 130 lies in band 1, so band 0 still has nothing but the background.
    page->DrawXLine(130, 5, 5);
    EXPECT_EQ(render_band(0), DL_SOLID0);
    EXPECT_EQ(render_band(1), DL_SUCCESS);
    // The fill is 255 by now, so this erases to ones, and the next line draws ones on ones: the
    // band is still known to be solid.
    page->Erase();
    page->DrawXLine(130, 5, 5);
    EXPECT_EQ(render_band(1), DL_SOLID1);
    page->SetRop(0x5a);  // destination xor fill: only rendering can tell
    page->DrawXLine(130, 5, 5);
    EXPECT_EQ(render_band(1), DL_SUCCESS);
    // The xor line touched band 1 only, so band 2 keeps its answer.
    EXPECT_EQ(render_band(2), DL_SOLID1);
}

TEST_F(Page, tells_a_band_of_its_state_only_when_it_draws_there)
{
    DBGsetMask(DBGDISPLAYLIST, DLTRACE_BUILDER);
    page->SetRop(240);
    page->SetFillColor({7});
    page->SetFillColor({9});
    // Rows 200 to 279 cross the border at 256: band 1 gets 56 rows and band 2 the other 24. The
    // edges move on by 56 steps, from 10 to 10 + 56 * 1 = 66 and from 20 to 20 + 56 * 2 = 132.
    // Colour 7 is replaced before anything is drawn, so no band hears of it.
    page->DrawTrapezon(
        {.y = 200, .xLeft = 10, .xRight = 20, .height = 80, .dxLeft = 1, .dxRight = 2});
    EXPECT_EQ(console, "SetRop(240) at band 1\n"
                       "SetFillColor(9) at band 1\n"
                       "DrawTrapezon(200,10,20,56,1,2) at band 1\n"
                       "SetRop(240) at band 2\n"
                       "SetFillColor(9) at band 2\n"
                       "DrawTrapezon(256,66,132,24,1,2) at band 2\n");
}

TEST_F(Page, cuts_off_what_lies_beyond_16_bits)
{
    // Cut to 16 bits, 65536 and -65536 would both become 0, and these shapes would wrongly appear
    // at the page's edge.
    page->DrawCharacter(DLCharCreate(space, 8, 8), 65536, 0);
    page->DrawRectangle(65536, 0, 65540, 5);
    page->DrawXLine(-65536, 0, 5);
    EXPECT_EQ(render_band(0), DL_SOLID0);
    page->DrawRectangle(INT32_MIN, 130, INT32_MAX, INT32_MAX);
    // This surface starts inside band 1 and ends with band 2, so one call renders parts of two
    // bands. At 640 pixels a row fills 20 whole words, so no padding disturbs the comparison.
    test_surface rows(colorFormatK1, {0, 130, 639, 299});
    page->DLRender(&rows);
    EXPECT_THAT(rows.words, testing::Each(0xffffffff));
}

TEST_F(Page, keeps_one_entry_for_shapes_that_hide_each_other)
{
    std::uint32_t before = page->QueryUsage(DLUSAGE_LIST_BYTES);
    // The rectangle covers rows 0 to 255, hence two bands. Each new grey hides the one before, so
    // 510 calls must not lengthen the lists.
    for (int grey = 1; grey < 256; ++grey) {
        page->SetFillColor({static_cast<std::uint8_t>(grey)});
        page->DrawRectangle(10, 0, 90, 255);
        page->DrawRectangle(10, 0, 90, 255);
    }
    EXPECT_EQ(page->QueryUsage(DLUSAGE_LIST_BYTES), before);

    DBGsetMask(DBGDISPLAYLIST, DLTRACE_BUILDER);
    const std::uint8_t bits[16] = {};
    // The second shape, 10 to 60, covers the first, 10 to 50, which becomes a no-op. The third, 10
    // to 40, hides only the left part of the second, which shrinks to 40 to 60.
    for (int right : {50, 60, 40})
        page->DrawTrapezon({.y = 0,
                            .xLeft = 10,
                            .xRight = right,
                            .height = band_height,
                            .dxLeft = 0,
                            .dxRight = 0,
                            .rightBits = bits});
    EXPECT_THAT(console, HasSubstr("--> Nop'd trapezon coords: (0,10,50,128,0,0)"));
    EXPECT_THAT(console, HasSubstr("--> Resized trapezon X coords: (10,60) -> (40,60)"));
}

TEST_F(Page, draws_nothing_with_an_empty_pattern)
{
    // A new pattern has a size but neither a surface nor a context, so there is nothing to lay
    // down. Drawing with it still counts as a success.
    page->SetFillPattern(DLPatternCreate(space));
    EXPECT_EQ(page->DrawRectangle(0, 0, 9, 9), DL_SUCCESS);
    draw_patch(8, 8);
    EXPECT_EQ(render_band(0), DL_SOLID0);
}

TEST_F(Page, refuses_a_clip_that_hides_everything)
{
    EXPECT_EQ(page->ClipPush(DLClipCreate(space, {-9, 0, -1, 9})), DL_NO_CLIP);
    EXPECT_EQ(page->ClipPush(DLClipCreate(space, {0, 0, 9, 9})), DL_SUCCESS);
    // Boxes include their last column, so 0 to 9 and 10 to 19 touch without sharing a pixel. The
    // refused clip is not pushed, and the earlier one stays current.
    EXPECT_EQ(page->ClipPush(DLClipCreateMasked(space, {10, 0, 19, 9})), DL_NO_CLIP);
    EXPECT_EQ(page->clip->box, (DLbox{0, 0, 9, 9}));
}

TEST_F(Page, refuses_a_screen_of_another_depth)
{
    // Three values for a cell of one pixel do not suit a page with one bit a pixel. SetScreen()
    // reports this as DL_ALLOCFAIL.
    const std::uint8_t cell[] = {1, 2, 3};
    RefPtr<DLScreen> screen = DLScreenMultiLevelCreate(space, 1, 1, 0, cell, 3);
    EXPECT_EQ(page->SetScreen({&screen, 1}), DL_ALLOCFAIL);
}

TEST_F(Page, replaces_a_list_that_outgrows_its_band_by_a_bitmap)
{
    // All the lines fall in band 0, and their left ends vary, so the list grows until a bitmap is
    // cheaper.
    for (int i = 0; i < 5000; ++i)
        ASSERT_EQ(page->DrawXLine(i % 128, i % 600, 620), DL_SUCCESS);
    EXPECT_LT(page->QueryUsage(DLUSAGE_ALL_BYTES), 2u * query(DLQUERY_BAND_BYTES));

    std::size_t before = bitfieldBytesInUse();
    EXPECT_EQ(page->Reclaim(DLRECLAIM_COMPRESS_BAND), DL_SUCCESS);
    EXPECT_LT(bitfieldBytesInUse(), before - 5000);
    // The first call has compressed the band already, so a second finds nothing to gain.
    EXPECT_EQ(page->Reclaim(DLRECLAIM_COMPRESS_BAND), DL_COMPRESSFAIL);
}

TEST_F(Page, compresses_only_patches_that_its_buffers_can_take_again)
{
    DBGsetMask(DBGDISPLAYLIST, DLTRACE_NEVER_COMPLEX);
    // 80 by 128 pixels are 10240 bytes, exactly a band. The next patch has 84 * 128 = 10752 bytes,
    // which is the amount that must stay uncompressed.
    draw_patch(row_bytes, band_height);      // as many bytes as a band
    draw_patch(row_bytes + 4, band_height);  // more
    EXPECT_EQ(page->Reclaim(DLRECLAIM_COMPRESS_PATCH), DL_SUCCESS);
    EXPECT_EQ(page->QueryUsage(DLUSAGE_UNCOMPRESSED_PATCH_BYTES), band_bytes + 4u * band_height);
    // With requests failing, rendering has to expand the compressed patch into a buffer that the
    // page already holds.
    bitfieldFailRequests(0, 1000);
    EXPECT_EQ(render_band(0), DL_SUCCESS);
    bitfieldStopFailing();
}

TEST_F(Page, moves_its_patches_into_the_holes_that_compression_leaves)
{
    DBGsetMask(DBGDISPLAYLIST, DLTRACE_NEVER_COMPLEX);
    for (int i = 0; i < 40; ++i)
        draw_patch(64, 64);
    test_surface before(colorFormatK1, {0, 0, 639, 127}), after(colorFormatK1, before.box);
    page->DLRender(&before);
    // Crunching fails at first because there are no holes yet; compressing the patches makes them.
    EXPECT_EQ(page->Reclaim(DLRECLAIM_MEM_CRUNCH), DL_COMPRESSFAIL);
    EXPECT_EQ(page->Reclaim(DLRECLAIM_COMPRESS_PATCH), DL_SUCCESS);
    EXPECT_EQ(page->Reclaim(DLRECLAIM_MEM_CRUNCH), DL_SUCCESS);
    page->DLRender(&after);
    EXPECT_EQ(after.words, before.words);
}

TEST_F(Page, stops_after_the_cheap_reclaim_steps_only_the_first_time)
{
    DBGsetMask(DBGMEMORY, MEMORY_TRACE_RECLAIMERS);
    for (bool is_first : {true, false}) {
        // Gives PatchCompress() something to reclaim in both rounds. The one failed request then
        // starts the reclaimers, and the character is still created.
        draw_patch(64, 64);
        console.clear();
        bitfieldFailRequests(0, 1);
        EXPECT_TRUE(DLCharCreate(space, 8, 8));
        EXPECT_THAT(console, HasSubstr("DLReclaimer1: SOME memory reclaimed by PatchCompress()\n"));
        // The first shortage must end before TileCompress, and the second must reach it.
        EXPECT_EQ(console.find("TileCompress") == console.npos, is_first);
    }
    DBGsetMask(DBGMEMORY, 0);
}

TEST_F(Page, marks_its_bands_with_stripes_on_request)
{
    std::uint32_t plain = page->Checksum(nullptr);
    EXPECT_EQ(plain, 0u);
    start(colorFormatK1);
    OMSetCurrentInt(OMSTRIPE, OMQA, 8);  // dashes of 8 pixels in the first row of each band
    EXPECT_NE(page->Checksum(nullptr), plain);
    // Row 127 ends band 0 and has no stripe, so the first word is 0. Row 128 begins band 1, and
    // its last word shows 8 pixels on and 8 off.
    test_surface rows(colorFormatK1, {0, 127, 639, 128});
    page->DLRender(&rows);
    EXPECT_EQ(rows.words.front(), 0u);
    EXPECT_EQ(rows.words.back(), 0xff00ff00);
}

TEST_F(Page, knows_whether_it_has_colour)
{
    start(colorFormat(4, 1));
    page->SetFillColor({0, 0, 0, 255});
    page->DrawXLine(0, 0, 0);
    EXPECT_THAT((std::array{query(DLQUERY_FILL_IS_BLACK), query(DLQUERY_IS_NEUTRAL),
                            query(DLQUERY_IS_BLACK_ONLY)}),
                testing::Each(1));
    page->SetFillColor({0, 9, 0, 0});
    // A single coloured pixel in the last row, in another band than the black one, changes the
    // answers for the whole page.
    page->DrawXLine(299, 0, 0);
    EXPECT_THAT((std::array{query(DLQUERY_FILL_IS_BLACK), query(DLQUERY_IS_NEUTRAL),
                            query(DLQUERY_IS_BLACK_ONLY)}),
                testing::Each(0));
    EXPECT_EQ(query(static_cast<DLquery>(2)), -1);  // no such code: the value stays
}

TEST_F(Page, lists_the_buffers_that_it_needs)
{
    BMrequirementRecord *list;
    EXPECT_EQ(DLRequirementsBuild(page.get(), DLREQUIRE_PAGE | DLREQUIRE_RENDER_AHEAD, &list),
              DL_INVALIDPARAM);
    // One plane and a spare one make two render bands. The classes that belong to DLREQUIRE_PAGE
    // alone are left out.
    ASSERT_EQ(DLRequirementsBuild(page.get(), DLREQUIRE_RENDER_AHEAD, &list), DL_SUCCESS);
    std::vector<std::pair<int, int>> counts;
    for (const BMrequirementRecord *each = list; each; each = each->next)
        counts.emplace_back(each->bufferClass, each->count);
    // The sizes and counts are read before the list is freed.
    EXPECT_EQ(list->size, band_bytes);
    BuffMgrFreeRequirementList(list);
    using testing::Pair;
    EXPECT_THAT(counts, ElementsAre(Pair(BMClassRBand, 2), Pair(BMClassContext, 1),
                                    Pair(BMClassTemp, 1), Pair(BMClassMask, 1)));
}

}  // namespace
