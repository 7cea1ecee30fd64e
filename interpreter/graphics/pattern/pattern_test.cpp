/*
 * Draws pages through the pattern code and checks how dark the fills come out, where patterns and
 * matrices land, and how table entries are shared, reused and freed. A test hands its drawing
 * calls to draw_page() or draw_pages() as a function. Inside it, paint() fills numbered squares,
 * and what concerns the tables is checked on the spot. After draw_page() has returned, tone() and
 * corner_of() read the squares back from the finished page.
 */
#include <algorithm>
#include <set>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/pattern/clustered_dot.h"
#include "interpreter/graphics/pattern/dither.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/graphics/pattern/raster_patterns.h"
#include "interpreter/graphics/pattern/user_patterns.h"

namespace {

// The page is divided into squares that every cell and pattern fills evenly.
constexpr int side = 384, squares_in_row = 12;

// Squares are numbered row by row: 13 is the second in the second row and starts at (384, 384).
// The right and lower edges lie outside the square.
PDIibox square(int n)
{
    int x = n % squares_in_row * side, y = n / squares_in_row * side;
    return {x, y, x + side, y + side};
}

void paint(int n, int fill)
{
    PDIsetfill(fill);
    PDIibox box = square(n);
    // The box excludes its right and lower edges, while this call takes the last pixel that is
    // painted, hence the subtraction.
    EXPECT_EQ(PDIRrectDirect(pPDIstate, {box.x0, box.y0, box.x1 - 1, box.y1 - 1}), DL_SUCCESS);
}

void anchor_at_bitmap_corner()
{
    // Puts the anchor on the first pixel of the bitmap. Squares start at multiples of 384, which 2
    // and 3 divide, so a tile of the hook starts at each square's corner.
    PDIanchorcorner(-PDI1page.origin);
}

// The top left pixels of a square, with '#' for ink and '/' between the rows.
std::string corner_of(const drawn_page &page, int n, PDIipoint size)
{
    std::string text;
    for (int y = 0; y < size.y; ++y) {
        text += y ? "/" : "";
        for (int x = 0; x < size.x; ++x)
            text += page.inked(square(n).x0 + x, square(n).y0 + y) ? '#' : '.';
    }
    return text;
}

// Three by two:  ##.
//                #..
int define_hook_shape()
{
    UDFPbitmap bitmap = PDIallocbitmap({3, 2}, UDFP_BITONAL, UDFP_FROM_PCL);
    bitmap.bytes[0] = 0b11000000;
    // The highest bit is the leftmost pixel, and the second row starts rowBytes further on.
    bitmap.bytes[bitmap.rowBytes] = 0b10000000;
    // Ends the definition. When an equal pattern exists already, its ID is returned instead of the
    // new one.
    return PDI1findDuplicateUDFP(bitmap.id);
}

struct screen_case {
    PDIrenderMethod method;
    PDIhalftone halftone = PDI_HIGH_LPI;  // only RM_BestHalftone follows it
};

// The render model, and the screen.
class Screens : public testing::TestWithParam<std::tuple<int, screen_case>> {};

TEST_P(Screens, are_linear_in_tone)
{
    constexpr int black = 17;  // the last square; the first is white
    auto [model, screen] = GetParam();
    auto draw = [&] {
        PDI1setHalftone(PDI_VECTOR, screen.halftone);
        PDI1beginObject(PDI_VECTOR);
        // No table entry is selected, so the thresholds come from the built-in cell of the method.
        PDIXLsetHalftone({screen.method, PDI1_NO_ENTRY});
        for (int n = 0; n <= black; ++n) {
            // The level falls by 15 a square, from 255 in the first, which is white, to 0 in the
            // last, which is black.
            PDIXLsetGrayLevel(255 - 255 * n / black);
            paint(n, FILLxlGray);
        }
    };
    drawn_page page = draw_page(PDI_PCLXL, draw, model);
    // The tighter tolerance is about one gray level, as 1/255 is 0.0039.
    double tolerance = model == OMrenderModel::G1 ? 0.004 : 0.04;
    EXPECT_EQ(page.tone(square(0)), 0);
    for (int n = 1; n < black; ++n)
        EXPECT_NEAR(page.tone(square(n)), double(n) / black, tolerance) << n;
    EXPECT_EQ(page.tone(square(black)), 1);
}

INSTANTIATE_TEST_SUITE_P(BuiltIn, Screens,
                         testing::Combine(testing::Values(OMrenderModel::G1, OMrenderModel::G2),
                                          testing::Values(screen_case{RM_BestHalftone, PDI_LOW_LPI},
                                                          screen_case{RM_BestHalftone},
                                                          screen_case{RM_MonoClusterHalftone},
                                                          screen_case{RM_PCLGrayHalftone})));

TEST(Cells, that_are_large_use_every_threshold)
{
    for (PDIbuiltinScreen screen : {SCREEN_FINE, SCREEN_CLUSTER}) {
        // The threshold of a pixel decides at which gray it takes ink. With 255 different ones, no
        // step of gray is left without pixels of its own.
        auto [size, thresholds] = PDI1builtinScreen(screen, 1);
        EXPECT_EQ(std::set(thresholds, thresholds + size * size).size(), 255u);
    }
}

TEST(DownloadedMatrix, is_shifted_to_its_origin_and_replaced_within_a_page)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        PDIditherMatrix matrix{{4, 2}, PDInewArray<std::uint8_t>(8)};
        // Level 128 is an ink of 127. This pixel reaches 200 + 127 = 327, which is over 256, while
        // a threshold of 0, raised to 1, reaches only 128.
        matrix.threshMat[0] = 200;  // the only pixel that takes ink at half gray
        std::uint16_t index = PDIXLaddUDD(std::move(matrix));
        PDIXLsetHalftone({RM_MonoUserHalftone, index});
        PDIXLsetGrayLevel(128);
        paint(0, FILLxlGray);

        PDIadjustDitherMatrix(RM_MonoUserHalftone, index, RotNone, {-2, 1});
        PDI1beginObject(PDI_VECTOR);
        paint(1, FILLxlGray);
    });
    EXPECT_EQ(corner_of(page, 0, {4, 2}), "#.../....");
    // The inked pixel has moved two to the right and one down, although x was given as -2.
    EXPECT_EQ(corner_of(page, 1, {4, 2}), "..../..#.");
}

TEST(AdjustedMatrices, are_shared_and_their_table_grows_only_while_all_are_used)
{
    draw_pages(PDI_PCLXL, [] {
        bool created;
        auto entry = [&](int x) {
            return PDIgetAdjDithMatEntry(RM_PCLGrayHalftone, RotRight, {x, 0}, created);
        };
        // Each new entry starts with one use, so all four are held when the loop ends.
        for (int x = 0; x < 4; ++x)  // fills the table, which then grows by four
            EXPECT_EQ(entry(x), x);
        EXPECT_EQ(entry(2), 2);
        EXPECT_FALSE(created);
        // The lookup of entry 2 added no use, and neither does this touch it: entry 1 alone loses
        // its single use and becomes free for other values.
        PDIXLreleaseDither(RM_PCLGrayHalftone, 1);
        EXPECT_EQ(entry(7), 1);
        // All four are in use again, so this one makes the table grow to eight and takes the first
        // new index.
        EXPECT_EQ(entry(8), 4);
        EXPECT_EQ(pAdjDithMat_table.size(), 8);
    });
}

TEST(AdjustedMatrices, are_not_shared_between_depths)
{
    draw_pages(PDI_PCLXL, [] {
        bool created;
        DLcolorFormat &format = pPDIstate->CurrentDevice.deviceColorFormat;
        const DLcolorFormat usual = std::exchange(format, colorFormat(1, 2));
        int deep = PDIgetAdjDithMatEntry(RM_PCLGrayHalftone, RotRight, {}, created);
        // Put back before the second lookup, which then differs from the first in nothing but the
        // depth.
        format = usual;
        EXPECT_NE(PDIgetAdjDithMatEntry(RM_PCLGrayHalftone, RotRight, {}, created), deep);
    });
}

TEST(BuiltinFills, have_their_densities)
{
    // Hatch lines take 4 of 32 pixels, or 6 when they are slanted. Shades ink some of 64 blocks.
    constexpr double straight = 4 / 32.0, slanted = 6 / 32.0;
    static constexpr struct {
        // The codes 2 and 3, 20 and 21, and 55 and 56 lie on either side of a limit between two
        // shades. Where lines cross, the shared pixels count once: 4/32 + 4/32 - 1/64 is 15/64 for
        // -5.
        int fill;
        double tone;
    } cases[] = {
        {-6, 2 * slanted - slanted * slanted},  // lines both ways, which share their crossings
        {-5, 2 * straight - straight * straight},
        {-4, slanted},
        {-3, slanted},
        {-2, straight},
        {-1, straight},
        {FILLwhite, 0},
        {2, 1 / 64.0},
        {3, 2 / 64.0},
        {20, 8 / 64.0},
        {21, 16 / 64.0},
        {55, 28 / 64.0},
        {56, 42 / 64.0},
        {99, 54 / 64.0},
        {FILLblack, 1},
    };
    for (int model : {OMrenderModel::G1, OMrenderModel::G2}) {
        auto draw = [] {
            for (std::size_t n = 0; n < std::size(cases); ++n)
                paint(n, cases[n].fill);
        };
        drawn_page page = draw_page(PDI_PCL, draw, model);
        // One block of a shade is 1/64, or about 0.016, so a single block too many or too few is
        // noticed.
        for (std::size_t n = 0; n < std::size(cases); ++n)
            EXPECT_NEAR(page.tone(square(n)), cases[n].tone, 0.001) << cases[n].fill;
    }
}

TEST(Patterns, let_the_page_show_through_unless_they_are_opaque)
{
    drawn_page page = draw_page(PDI_PCL, [] {
        for (int n : {0, 1}) {
            paint(n, FILLblack);
            PDItransparent(false, n == 1);  // only the second pattern is opaque
            paint(n, -1);
        }
    });
    // The white between the lines is left out of the mask, so the black below stays and the square
    // remains full.
    EXPECT_EQ(page.tone(square(0)), 1);
    // The opaque pattern replaces the black, and only its lines are left: 4 of 32 pixels.
    EXPECT_EQ(page.tone(square(1)), 0.125);
}

TEST(UserPatterns, turn_with_the_user_rotation_and_follow_the_anchor)
{
    drawn_page page = draw_page(PDI_PCL, [] {
        int id = define_hook_shape();
        anchor_at_bitmap_corner();
        for (int turns = 0; turns < 4; ++turns) {
            PDIurotate(PDIturns(turns));
            paint(turns, id);
        }
        // Undone so that the last square shows the effect of the anchor alone.
        PDIurotate(RotNone);
        PDIanchorcorner(PDI1page.anchor + PDIipoint{1, 1});
        paint(4, id);
    });
    EXPECT_EQ(corner_of(page, 0, {3, 2}), "##./#..");
    // A quarter turn counterclockwise takes pixel (x, y) of the hook to (y, 2 - x), so its corner
    // at (0, 0) lands at (0, 2).
    EXPECT_EQ(corner_of(page, 1, {2, 3}), "../#./##");
    EXPECT_EQ(corner_of(page, 2, {3, 2}), "..#/.##");
    EXPECT_EQ(corner_of(page, 3, {2, 3}), "##/.#/..");
    // Pixel (x, y) now shows pixel (x - 1, y - 1) of the repeated hook. The first row is therefore
    // its second row, moved by one.
    EXPECT_EQ(corner_of(page, 4, {3, 2}), ".#./.##");
}

TEST(UserPatterns, are_shared_and_outlast_their_deletion_on_the_page)
{
    drawn_page page = draw_page(PDI_PCL, [] {
        int id = define_hook_shape();
        EXPECT_EQ(define_hook_shape(), id);  // its second use
        paint(0, id);
        PDI1deleteUDFP(id);
        // Deleting the selected pattern puts the area fill back to black, even while the pattern
        // has another use.
        EXPECT_EQ(PDI1.areaFill, FILLblack);
        // One of the two uses is left, so nothing may be discarded yet.
        EXPECT_EQ(PDI1discardUDPatterns(UDFP_DISCARD_UNUSED), 0);
        PDI1deleteUDFP(id);
        EXPECT_EQ(PDI1discardUDPatterns(UDFP_DISCARD_UNUSED), 1);
        paint(1, id);  // white, as there is no such pattern any more
    });
    // The hook inks 3 of its 6 pixels. The square keeps them although the pattern was deleted and
    // discarded before the page was finished.
    EXPECT_EQ(page.tone(square(0)), 0.5);
    EXPECT_EQ(page.tone(square(1)), 0);
}

TEST(UserPatterns, that_are_deleted_make_room_for_new_ones)
{
    draw_pages(PDI_PCL, [] {
        PDI1registerUDReclaim();
        // At one byte a pixel this asks for about 1.07 billion bytes, and has to fail with ID 0.
        EXPECT_EQ(PDIallocbitmap({32767, 32767}, UDFP_INDEXED8, UDFP_FROM_PCL).id, 0);
        // Asks for three times the pool in total, which can succeed only if the memory of deleted
        // patterns is used again.
        for (std::size_t total = 0; total < 3 * bitfieldPoolSize(); total += 2000 * 2000) {
            int id = PDIallocbitmap({2000, 2000}, UDFP_INDEXED8, UDFP_FROM_PCL).id;
            ASSERT_NE(id, 0);
            PDI1deleteUDFP(id);
        }
        PDI1unregisterUDReclaim();
    });
}

TEST(UserPatterns, that_are_deleted_from_a_full_table_give_back_their_ids)
{
    draw_pages(PDI_PCL, [] {
        auto define = [] { return PDIallocbitmap({1, 1}, UDFP_BITONAL, UDFP_FROM_PCL).id; };
        int last = 0;
        while (int id = define())
            last = id;
        // IDs are given out up to the very last one before the table counts as full.
        ASSERT_EQ(last, UDFP_TOP);
        for (int id = UDFP_TOP - 99; id <= UDFP_TOP; ++id)
            PDI1deleteUDFP(id);
        // Of the hundred IDs that were freed, the lowest comes first.
        EXPECT_EQ(define(), UDFP_TOP - 99);
    });
}

TEST(RasterPatterns, are_scaled_and_turned_by_their_matrix)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        auto define = [] {
            PDIrastPatPixels pixels = PDIstartRastPatEntry({.size = {2, 2}, .depth = 8});
            std::ranges::fill(pixels.bytes.subspan(1), 255);  // only the first pixel is black
            return PDIXLfindDuplicateRasterPattern(pixels.id, false);
        };
        int id = define();
        EXPECT_EQ(define(), id);
        for (int n = 0; n < 2; ++n) {
            // Two pixels become four across and stay two down, so the black pixel is drawn two
            // wide and one high.
            PDIXLsetPatternMatrix(PDIXLsetPatternScale(id, {4, 2}));
            paint(n, id);
            // Affects the next pass only, where the scale is combined with the turned matrix and
            // the tile is 2 by 4.
            ctmRotate(pPDIstate, 90);
        }
    });
    EXPECT_EQ(corner_of(page, 0, {5, 3}), "##..#/...../##..#");
    EXPECT_EQ(corner_of(page, 1, {2, 4}), "../../#./#.");
}

TEST(RasterPatterns, that_cannot_be_built_fail_every_drawing)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        int id = PDIstartRastPatEntry({.size = {2, 2}, .depth = 8}).id;
        // Makes the tile far wider than DEVCOORD_MAX, so it cannot be built.
        PDIXLsetPatternMatrix(matrixScale(1e30f, 1));
        PDIsetfill(id);
        // The second attempt shows that the fill is still pending after a failure, rather than
        // replaced by whatever was installed before.
        for (int attempt = 0; attempt < 2; ++attempt)
            EXPECT_NE(PDIRrectfill(pPDIstate, square(0)), DL_SUCCESS);
    });
    EXPECT_FALSE(page.marks());
}

}  // namespace
