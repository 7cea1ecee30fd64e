#include <gtest/gtest.h>

#include <algorithm>
#include <numbers>
#include <random>

#include "interpreter/languages/pclxl/testing_job.h"

namespace {

using namespace xl;

constexpr PDIibox area{200, 200, 600, 400};
constexpr double quarter_pi = std::numbers::pi / 4;
const string whole = box(200, 200, 600, 400);
const string fill_area = op(Rectangle, whole);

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
        EXPECT_NEAR(coverage(page, drawing.box), drawing.coverage, 0.015);
    }
}

TEST(XLdrawing, shapes)
{
    string right_to_top = xy(StartPoint, 900, 300) + xy(EndPoint, 400, 0);
    string paint = op(PaintPath);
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
        {"clockwise arc", op(ArcPath, whole + right_to_top + u8(ArcDirection, 0)) + paint, area,
         0.75 * quarter_pi + 0.125},
        {"full arc", op(ArcPath, whole + xy(StartPoint, 0, 0) + xy(EndPoint, 0, 0)) + paint, area,
         quarter_pi},
        {"relative lines",
         move(200, 200) + op(LineRelPath, u8(NumberOfPoints, 2) + u8(PointType, 3)) +
             embedded(words({400, 0, -400, 200})) + paint,
         area, 0.5},
        {"even-odd",
         op(RectanglePath, whole) + op(RectanglePath, box(300, 250, 500, 350)) +
             op(SetFillMode, u8(FillMode, 1)) + paint,
         area, 0.75},
        {"scan lines",
         op(BeginScan) + op(ScanLineRel, u16(NumberOfScanLines, 2)) +
             embedded("\3" + words({200, 200, 2}) + bytes({0, 0, 100, 200, 100}) +
                      words({100, 201, 1}) + "\2" + words({100, 400})) +
             op(EndScan),
         {200, 200, 600, 202},
         0.75},
    });
}

TEST(XLdrawing, strokes_keep_the_path)
{
    string pen = no_brush + op(SetPenSource, text(RGBColor, bytes({0, 0, 0}))) +
                 op(SetPenWidth, u8(PenWidth, 200)) + move(200, 300);
    string stroke = line(600, 300) + op(PaintPath);
    string dashes = op(SetLineDash, list(LineDashStyle, {100, 200}));
    expect_drawings({
        {"plain", pen + stroke, area, 1},
        {"square caps",
         pen + op(SetLineCap, u8(LineCapStyle, 2)) + stroke,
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
    constexpr int width = 4960, height = 7014;
    string frame = no_brush + op(SetPenWidth, u16(PenWidth, 8)) + rectangle(300, 500, 700, 600);
    auto ink_in = [&](int orientation) {
        string setup = u8(MediaSize, 2) + u8(Orientation, orientation);
        return ink_box(interpreter_run_job(job(page(frame, setup))).pages.at(0));
    };
    auto [x0, y0, x1, y1] = ink_in(0);
    EXPECT_EQ(ink_in(1), (PDIibox{y0, height - x1, y1, height - x0}));
    EXPECT_EQ(ink_in(2), (PDIibox{width - x1, height - y1, width - x0, height - y0}));
    EXPECT_EQ(ink_in(3), (PDIibox{width - y1, x0, width - y0, x1}));
}

TEST(XLdrawing, fills_a_polygon_of_60000_points_in_8_megabytes)
{
    constexpr int count = 60000;
    std::vector<int> comb;
    for (int i = 0; i < count / 2; ++i)
        comb.insert(comb.end(), {200 + i % 400, 200, 200 + i % 400, 400});
    interpreter_page page =
        drawn(move(200, 200) + op(LinePath, u16(NumberOfPoints, count) + u8(PointType, 3)) +
              embedded(words(comb)) + op(PaintPath));
    EXPECT_EQ(ink_box(page), (PDIibox{200, 200, 599, 400}));
}

TEST(XLdrawing, clips)
{
    string interior = u8(ClipRegion, 0), exterior = u8(ClipRegion, 1);
    string even_odd = op(SetClipMode, u8(ClipMode, 1));
    string left_half = op(SetClipRectangle, interior + box(0, 0, 400, 900));
    string ellipse = op(EllipsePath, whole);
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
    auto ink = [](const string &contents) { return coverage(drawn(contents + fill_area), area); };
    EXPECT_NEAR(ink(gray_brush(64)), 0.75, 0.02);
    EXPECT_NEAR(ink(op(SetBrushSource, text(RGBColor, bytes({0, 255, 0})))), 0.41, 0.02);
    EXPECT_EQ(ink(fill_area + gray_brush(255)), 0);
    EXPECT_EQ(ink(fill_area + gray_brush(255) + op(SetPaintTxMode, u8(TxMode, 1))), 1);
    EXPECT_EQ(ink(no_brush), 0);
    EXPECT_EQ(ink(no_brush + op(SetROP, u8(ROP3, 0x55))), 1);
}

TEST(XLdrawing, a_downloaded_dither_matrix_begins_at_its_origin)
{
    string matrix =
        op(SetHalftoneMethod, u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, 2) +
                                  size(DitherMatrixSize, 3, 2) + xy(DitherOrigin, 301, 301)) +
        embedded(bytes({200, 0, 0, 9, 0, 0, 0, 9}));
    interpreter_page page = drawn(matrix + gray_brush(128) + fill_area);
    EXPECT_NEAR(coverage(page, area), 1.0 / 6, 0.01);
    EXPECT_TRUE(has_ink(page, 301, 301));
}

TEST(XLdrawing, all_grays_of_a_large_dither_matrix_need_no_memory_of_their_own)
{
    string thresholds(256 * 256, '\x80');
    string contents = no_pen +
                      op(SetHalftoneMethod, u8(DitherMatrixDataType, 0) + u8(DitherMatrixDepth, 2) +
                                                size(DitherMatrixSize, 256, 256)) +
                      embedded(thresholds);
    for (int level = 0; level < 256; ++level)
        contents += gray_brush(level) + rectangle(300, 300 + 10 * level, 400, 310 + 10 * level);
    interpreter_run run = interpreter_run_job(job(page(contents)), {.pool_size = 1 << 20});
    EXPECT_EQ(run.exit_code, 0) << run.console;
    EXPECT_EQ(run.pages.size(), 1u);
}

// Four pixels in a row, each 100 dots square.
string pattern(int persistence, int mapping, const string &pixels)
{
    return op(BeginRastPattern, u8(ColorMapping, mapping) + u8(ColorDepth, 0) +
                                    u16(SourceWidth, 4) + u16(SourceHeight, 1) +
                                    size(DestinationSize, 400, 100) + s16(PatternDefineID, 7) +
                                    u8(PatternPersistence, persistence)) +
           op(ReadRastPattern, u16(StartLine, 0) + u16(BlockHeight, 1) + u8(CompressMode, 0) +
                                   u8(PadBytesMultiple, 0)) +
           embedded(pixels) + op(EndRastPattern);
}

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
    string for_session = pattern(2, 0, "\x70"), for_page = pattern(1, 0, "\x30");
    string for_now = pattern(0, 0, "\x10"), inner = pattern(0, 0, "\x50");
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
    string contents = no_pen + gray_space;
    for (int id = 0; id < 40; ++id) {
        string pixels(200 * 200, ' ');
        std::ranges::generate(pixels, [&] { return random() >> 8; });
        int x = 200 + id % 10 * 250, y = 200 + id / 10 * 250;
        contents +=
            op(BeginRastPattern, u8(ColorMapping, 0) + u8(ColorDepth, 2) + u16(SourceWidth, 200) +
                                     u16(SourceHeight, 200) + size(DestinationSize, 200, 200) +
                                     s16(PatternDefineID, id) + u8(PatternPersistence, 1)) +
            op(ReadRastPattern, u16(StartLine, 0) + u16(BlockHeight, 200) + u8(CompressMode, 0)) +
            embedded(pixels) + op(EndRastPattern) + op(SetBrushSource, s16(PatternSelectID, id)) +
            rectangle(x, y, x + 200, y + 200);
    }
    interpreter_run ample = interpreter_run_job(job(page(contents)), {.pool_size = 16 << 20});
    interpreter_run scarce = interpreter_run_job(job(page(contents)), {.pool_size = 3 << 20});
    EXPECT_EQ(scarce.replies, "");
    EXPECT_TRUE(scarce.pages.at(0).pixels == ample.pages.at(0).pixels);
}

TEST(XLpatterns, keep_the_palette_with_which_they_were_selected)
{
    auto palette = [](const string &entries) {
        return op(SetColorSpace,
                  u8(ColorSpace, 1) + u8(PaletteDepth, 2) + text(PaletteData, entries));
    };
    string start = palette(bytes({255, 0})) + pattern(1, 1, "\x80") + use_pattern;
    string reversed = palette(bytes({0, 255}));
    EXPECT_EQ(pixels_on(drawn(start + reversed + fill_area)), "#...");
    EXPECT_EQ(pixels_on(drawn(start + fill_area + reversed + use_pattern + fill_area)), ".###");
    EXPECT_EQ(pixels_on(drawn(start + op(PushGS) + reversed + use_pattern + fill_area + op(PopGS) +
                              fill_area)),
              "#...");
}

}  // namespace
