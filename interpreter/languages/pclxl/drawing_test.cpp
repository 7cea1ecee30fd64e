/*
 * Runs short PCL XL jobs through the interpreter and judges the pages by where their ink lies and
 * how much there is, not by stored images. Strings of encoded operators are joined into a page;
 * drawn() runs it, expects no reply and hands back the first page. Cases in tables go through
 * expect_drawings(), which compares the box around the ink and its coverage with values worked out
 * from geometry. Tests that need a certain pool size or several pages call interpreter_run_job()
 * themselves, and those of persistence and palettes sample one dot for each pattern pixel.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>
#include <random>

#include "interpreter/graphics/stroke/stroke.h"
#include "interpreter/languages/pclxl/job_fixture.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/row_decoder.h"
#include "interpreter/render/blit/rop.h"

namespace {

using namespace xl;

constexpr PDIibox area{200, 200, 600, 400};
constexpr double quarter_pi = std::numbers::pi / 4;  // what an ellipse covers of its box
const string whole = box(200, 200, 600, 400);
const string fill_area = op(Rectangle, whole);

// no_pen comes first, so only the brush paints unless `contents` sets a pen itself. If the job
// gave no page, at() throws and the test fails.
interpreter_page drawn(const string &contents)
{
    interpreter_run run = interpreter_run_job(job(page(no_pen + contents)));
    EXPECT_EQ(run.replies, "");
    return run.pages.at(0);
}

struct drawing {
    const char *name;
    string contents;
    PDIibox box;      // around the ink, to a dot
    double coverage;  // of that box
};

void expect_drawings(const std::vector<drawing> &drawings)
{
    for (const drawing &drawing : drawings) {
        SCOPED_TRACE(drawing.name);
        interpreter_page page = drawn(drawing.contents);
        PDIibox box = ink_box(page);
        for (auto edge : {&PDIibox::x0, &PDIibox::y0, &PDIibox::x1, &PDIibox::y1})
            EXPECT_NEAR(box.*edge, drawing.box.*edge, 1);
        // Measured over the expected box, not the one found, so ink that strays outside is caught
        // by the edges above.
        EXPECT_NEAR(coverage(page, drawing.box), drawing.coverage, 0.015);
    }
}

TEST(XLdrawing, shapes)
{
    // An arc goes from the ray through the first point to the one through the second.
    string right_to_top = xy(StartPoint, 900, 300) + xy(EndPoint, 400, 0);
    string paint = op(PaintPath);
    // The corners of the round rectangle make up a square of 200 by 200, half the area, of which a
    // circle covers quarter_pi. The chord is a quarter ellipse less a triangle of half its box.
    // The inner rectangle of the even-odd case, 200 by 100, cuts out a quarter. The scan lines ink
    // 200 to 300 and 500 to 600 in the first row and 200 to 600 in the second: 600 of 800 dots.
    expect_drawings({
        {"rectangle", rectangle(600, 400, 200, 200), area, 1},
        {"ellipse", op(Ellipse, whole), area, quarter_pi},
        {"round rectangle", op(RoundRectangle, whole + xy(EllipseDimension, 200, 200)), area,
         (1 + quarter_pi) / 2},
        {"pie", op(Pie, whole + right_to_top), {400, 200, 600, 300}, quarter_pi},
        {"mirrored pie",
         op(Pie, box(200, 400, 600, 200) + xy(StartPoint, 400, 0) + xy(EndPoint, 900, 300)),
         {200, 200, 400, 300},
         quarter_pi},
        {"chord", op(Chord, whole + right_to_top), {400, 200, 600, 300}, quarter_pi - 0.5},
        // Three quarters of the ellipse, and a triangle in the fourth.
        {"clockwise arc", op(ArcPath, whole + right_to_top + u8(ArcDirection, eClockwise)) + paint,
         area, 0.75 * quarter_pi + 0.125},
        {"full arc", op(ArcPath, whole + xy(StartPoint, 0, 0) + xy(EndPoint, 0, 0)) + paint, area,
         quarter_pi},
        {"relative lines",
         move(200, 200) + op(LineRelPath, u8(NumberOfPoints, 2) + u8(PointType, XL_SINT16_POINTS)) +
             embedded(words({400, 0, -400, 200})) + paint,
         area, 0.5},
        {"even-odd",
         op(RectanglePath, whole) + op(RectanglePath, box(300, 250, 500, 350)) +
             op(SetFillMode, u8(FillMode, eEvenOdd)) + paint,
         area, 0.75},
        {"scan lines",
         op(BeginScan) + op(ScanLineRel, u16(NumberOfScanLines, 2)) +
             embedded(bytes({XL_SINT16_POINTS}) + words({200, 200, 2}) +
                      bytes({XL_UBYTE_POINTS, 0, 100, 200, 100}) + words({100, 201, 1}) +
                      bytes({XL_UINT16_POINTS}) + words({100, 400})) +
             op(EndScan),
         {200, 200, 600, 202},
         0.75},
    });
}

TEST(XLdrawing, strokes_keep_the_path)
{
    // A pen 200 wide along y = 300 reaches from 200 to 400, so the plain line fills `area`
    // exactly.
    string pen = no_brush + op(SetPenSource, text(RGBColor, bytes({0, 0, 0}))) +
                 op(SetPenWidth, u8(PenWidth, 200)) + move(200, 300);
    string stroke = line(600, 300) + op(PaintPath);
    // With 100 on and 200 off, the line of 400 has ink from 200 to 300 and from 500 to 600, which
    // is half.
    string dashes = op(SetLineDash, list(LineDashStyle, {100, 200}));
    // Square caps add half the pen's width, 100 dots, at either end. In the popped case PopGS has
    // to bring back the starting point that NewPath dropped, as well as the solid line. The last
    // case draws on from x = 300 after painting, which works only if PaintPath keeps the path.
    expect_drawings({
        {"plain", pen + stroke, area, 1},
        {"square caps",
         pen + op(SetLineCap, u8(LineCapStyle, PDI_CAP_SQUARE)) + stroke,
         {100, 200, 700, 400},
         1},
        {"dashes", pen + dashes + stroke, area, 0.5},
        {"popped dashes", pen + op(PushGS) + dashes + op(NewPath) + op(PopGS) + stroke, area, 1},
        {"continued", pen + line(300, 300) + op(PaintPath) + stroke, area, 1},
    });
}

// The edges of this line lie between pixels, where AnyPixelTouched has to choose one.
TEST(XLdrawing, a_line_covers_the_same_dots_in_every_orientation)
{
    string frame = no_brush + op(SetPenWidth, u16(PenWidth, 8)) + rectangle(300, 500, 700, 600);
    auto ink_in = [&](XLorientation orientation) {
        string setup = u8(MediaSize, eA4Paper) + u8(Orientation, orientation);
        return ink_box(interpreter_run_job(job(page(frame, setup))).pages.at(0));
    };
    // The boxes exclude their right and lower edges, so a mirrored range x0 to x1 becomes height -
    // x1 to height - x0, with no correction by 1. The comparison is exact: a single dot of
    // difference between orientations fails.
    auto [x0, y0, x1, y1] = ink_in(ePortrait);
    EXPECT_EQ(ink_in(eLandscape), (PDIibox{y0, a4_height - x1, y1, a4_height - x0}));
    EXPECT_EQ(ink_in(eReversePortrait),
              (PDIibox{a4_width - x1, a4_height - y1, a4_width - x0, a4_height - y0}));
    EXPECT_EQ(ink_in(eReverseLandscape), (PDIibox{a4_width - y1, x0, a4_width - y0, x1}));
}

// So much memory is what the interpreter has when a test doesn't limit it.
TEST(XLdrawing, fills_a_polygon_of_60000_points_in_8_megabytes)
{
    constexpr int count = 60000;
    std::vector<int> comb;
    // Each step adds two points, the ends of a vertical line. The lines sweep 75 times from x =
    // 200 to 599 (30000 / 400), which is why the ink ends at 599 and not at 600.
    for (int i = 0; i < count / 2; ++i)
        comb.insert(comb.end(), {200 + i % 400, 200, 200 + i % 400, 400});
    interpreter_page page =
        drawn(move(200, 200) +
              op(LinePath, u16(NumberOfPoints, count) + u8(PointType, XL_SINT16_POINTS)) +
              embedded(words(comb)) + op(PaintPath));
    EXPECT_EQ(ink_box(page), (PDIibox{200, 200, 599, 400}));
}

TEST(XLdrawing, clips)
{
    string interior = u8(ClipRegion, eInterior), exterior = u8(ClipRegion, eExterior);
    // The exterior cases need this mode: without it get_exterior() reports ClipModeMismatch.
    string even_odd = op(SetClipMode, u8(ClipMode, eEvenOdd));
    string left_half = op(SetClipRectangle, interior + box(0, 0, 400, 900));
    string ellipse = op(EllipsePath, whole);
    // left_half stops at x = 400, so ink beyond that shows that a later clip replaced it or that
    // PopGS undid it. Half an ellipse in half the box still covers quarter_pi, and the outside of
    // the ellipse covers the remainder.
    expect_drawings({
        {"rectangle", left_half + fill_area, {200, 200, 400, 400}, 1},
        {"replaced", left_half + ellipse + op(SetClipReplace, interior) + fill_area, area,
         quarter_pi},
        {"intersected",
         left_half + ellipse + op(SetClipIntersect, interior) + fill_area,
         {200, 200, 400, 400},
         quarter_pi},
        {"exterior", even_odd + ellipse + op(SetClipReplace, exterior) + fill_area, area,
         1 - quarter_pi},
        {"exterior rectangle",
         even_odd + op(SetClipRectangle, exterior + box(0, 0, 400, 900)) + fill_area,
         {400, 200, 600, 400},
         1},
        {"popped", op(PushGS) + left_half + op(PopGS) + fill_area, area, 1},
        {"as a path", ellipse + op(SetClipReplace, interior) + op(SetPathToClip) + op(PaintPath),
         area, quarter_pi},
    });
}

TEST(XLdrawing, grays_and_raster_operations)
{
    constexpr double green_luminance = 0.59;
    constexpr std::uint8_t invert_page = 0xff & ~ROP_DESTINATION;
    auto ink = [](const string &contents) { return coverage(drawn(contents + fill_area), area); };
    // Gray 64 of 255 leaves 1 - 64 / 255 = 0.749 as ink.
    EXPECT_NEAR(ink(gray_brush(64)), 0.75, 0.02);
    EXPECT_NEAR(ink(op(SetBrushSource, text(RGBColor, bytes({0, 255, 0})))), 1 - green_luminance,
                0.02);
    // White covers the black area in the opaque mode, but lets it show through in the transparent
    // one.
    EXPECT_EQ(ink(fill_area + gray_brush(255)), 0);
    EXPECT_EQ(ink(fill_area + gray_brush(255) + op(SetPaintTxMode, u8(TxMode, eTransparent))), 1);
    // A null brush leaves the page alone under the default operation. One that depends only on the
    // destination still paints, and turns the white page black.
    EXPECT_EQ(ink(no_brush), 0);
    EXPECT_EQ(ink(no_brush + op(SetROP, u8(ROP3, invert_page))), 1);
}

TEST(XLdrawing, a_downloaded_dither_matrix_begins_at_its_origin)
{
    // Only the first of its six dots reaches the gray. Each row ends with a byte of padding.
    string matrix =
        op(SetHalftoneMethod, u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, e8Bit) +
                                  size(DitherMatrixSize, 3, 2) + xy(DitherOrigin, 301, 301)) +
        embedded(bytes({200, 0, 0, 9, 0, 0, 0, 9}));
    // The threshold 200 lies above gray 128 and gives ink; the zeros give none. Counted from the
    // corner of `area`, dot 301, 301 would be column 2 of row 1 (101 % 3 and 101 % 2), and counted
    // from the page's corner column 1 of row 1. Both are white, so ink there shows that the origin
    // was used.
    interpreter_page page = drawn(matrix + gray_brush(128) + fill_area);
    EXPECT_NEAR(coverage(page, area), 1.0 / 6, 0.01);
    EXPECT_TRUE(has_ink(page, 301, 301));
}

TEST(XLdrawing, all_grays_of_a_large_dither_matrix_need_no_memory_of_their_own)
{
    string thresholds(256 * 256, '\x80');
    string contents =
        no_pen +
        op(SetHalftoneMethod, u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, e8Bit) +
                                  size(DitherMatrixSize, 256, 256)) +
        embedded(thresholds);
    // The matrix has 65536 thresholds. A tile for each level would take 8 KB even at one bit per
    // dot, about 2 MB for all levels, twice the pool of 1 MB.
    for (int level = 0; level < 256; ++level)
        contents += gray_brush(level) + rectangle(300, 300 + 10 * level, 400, 310 + 10 * level);
    interpreter_run run = interpreter_run_job(job(page(contents)), {.pool_size = 1 << 20});
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_EQ(run.pages.size(), 1u);
}

// Four pixels in a row, each 100 dots square. Of `pixels`, the four highest bits count.
string pattern(XLpatternPersistence persistence, XLcolorMapping mapping, const string &pixels)
{
    return op(BeginRastPattern, u8(ColorMapping, mapping) + u8(ColorDepth, e1Bit) +
                                    u16(SourceWidth, 4) + u16(SourceHeight, 1) +
                                    size(DestinationSize, 400, 100) + s16(PatternDefineID, 7) +
                                    u8(PatternPersistence, persistence)) +
           op(ReadRastPattern, u16(StartLine, 0) + u16(BlockHeight, 1) +
                                   u8(CompressMode, eNoCompression) + u8(PadBytesMultiple, 0)) +
           embedded(pixels) + op(EndRastPattern);
}

// The origin puts the four pixels at x = 200, 300, 400 and 500, so the samples of pixels_on() at
// 250, 350, 450 and 550 fall in their middles.
const string use_pattern = op(SetBrushSource, s16(PatternSelectID, 7) + xy(PatternOrigin, 200, 0));

string pixels_on(const interpreter_page &page)
{
    string pixels;
    for (int x = 250; x < 600; x += 100)
        pixels += has_ink(page, x, 300) ? '#' : '.';
    return pixels;
}

TEST(XLpatterns, last_as_long_as_their_persistence_says)
{
    string paint = no_pen + use_pattern + fill_area;
    // A 1 bit is white in these direct patterns: \x70 begins with the bits 0111 and gives one
    // black pixel and three white ones.
    string for_session = pattern(eSessionPattern, eDirectPixel, "\x70");  // #...
    string for_page = pattern(ePagePattern, eDirectPixel, "\x30");        // ##..
    string for_now = pattern(eTempPattern, eDirectPixel, "\x10");         // ###.
    string inner = pattern(eTempPattern, eDirectPixel, "\x50");           // #.#.
    // All patterns share id 7. On the first page the page pattern hides the session pattern, which
    // alone is left on the second. On the third the inner temporary pattern hides the outer one,
    // and on the fourth PopGS has removed it. On the fifth the brush was set before the id was
    // defined again, and keeps the pattern it had.
    interpreter_run run = interpreter_run_job(
        job(page(gray_space + for_page + for_session + paint) + page(paint) +
            page(gray_space + for_now + op(PushGS) + inner + paint) +
            page(gray_space + for_now + op(PushGS) + inner + op(PopGS) + paint) +
            page(gray_space + for_now + use_pattern + inner + no_pen + fill_area)));
    std::vector<string> pixels;
    for (const interpreter_page &page : run.pages)
        pixels.push_back(pixels_on(page));
    EXPECT_EQ(pixels, (std::vector<string>{"##..", "#...", "#.#.", "###.", "###."})) << run.replies;
}

// Each has 40 KB of pixels, which the page draws with as they are.
TEST(XLpatterns, that_lie_as_defined_take_memory_once)
{
    std::minstd_rand random;
    // The generator has its default seed and the job is built once, so both runs below get the
    // same pixels.
    string contents = no_pen + gray_space;
    for (int id = 0; id < 40; ++id) {
        string pixels(200 * 200, ' ');
        std::ranges::generate(pixels, [&] { return random() >> 8; });
        int x = 200 + id % 10 * 250, y = 200 + id / 10 * 250;
        contents +=
            op(BeginRastPattern, u8(ColorMapping, eDirectPixel) + u8(ColorDepth, e8Bit) +
                                     u16(SourceWidth, 200) + u16(SourceHeight, 200) +
                                     size(DestinationSize, 200, 200) + s16(PatternDefineID, id) +
                                     u8(PatternPersistence, ePagePattern)) +
            op(ReadRastPattern,
               u16(StartLine, 0) + u16(BlockHeight, 200) + u8(CompressMode, eNoCompression)) +
            embedded(pixels) + op(EndRastPattern) + op(SetBrushSource, s16(PatternSelectID, id)) +
            rectangle(x, y, x + 200, y + 200);
    }
    // The 40 patterns hold 1.6 MB. A second copy of each would make 3.2 million bytes, more than
    // the 3145728 of the scarce pool, while the ample one gives the page to compare with.
    interpreter_run ample = interpreter_run_job(job(page(contents)), {.pool_size = 16 << 20});
    interpreter_run scarce = interpreter_run_job(job(page(contents)), {.pool_size = 3 << 20});
    EXPECT_EQ(scarce.replies, "");
    EXPECT_TRUE(scarce.pages.at(0).pixels == ample.pages.at(0).pixels);
}

TEST(XLpatterns, keep_the_palette_with_which_they_were_selected)
{
    auto palette = [](const string &entries) {
        return op(SetColorSpace,
                  u8(ColorSpace, eGray) + u8(PaletteDepth, e8Bit) + text(PaletteData, entries));
    };
    // Index 1 is black in this palette and index 0 white. The bits 1000 therefore give #..., and
    // .### once the entries are reversed.
    string start =
        palette(bytes({255, 0})) + pattern(ePagePattern, eIndexedPixel, "\x80") + use_pattern;
    string reversed = palette(bytes({0, 255}));
    EXPECT_EQ(pixels_on(drawn(start + reversed + fill_area)), "#...");
    // The same pattern is painted with one palette and then the other, so colors left over from
    // the first fill would show here. The last case goes back to the first palette through the
    // brush that PopGS restores.
    EXPECT_EQ(pixels_on(drawn(start + fill_area + reversed + use_pattern + fill_area)), ".###");
    EXPECT_EQ(pixels_on(drawn(start + op(PushGS) + reversed + use_pattern + fill_area + op(PopGS) +
                              fill_area)),
              "#...");
}

}  // namespace
