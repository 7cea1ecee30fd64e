/*
 * Checks strokes and hatching by the pixels they leave on a canvas. Random paths are stroked here
 * and by Cairo, and the pictures may differ only near edges. Fixed cases compare areas, rows of
 * pixels or the number of device calls with known figures. The tests work on the shared graphics
 * state: pen, dashes and path are set, the stroke or hatch uses up the path, and the picture is
 * taken. The last tests make allocations fail and feed in extreme values.
 */
#include "interpreter/graphics/stroke/stroke.h"

#include <cfloat>

#include "interpreter/graphics/curve/arc.h"
#include "interpreter/graphics/fill/canvas_fixture.h"
#include "interpreter/graphics/pattern/anchor.h"
#include "interpreter/graphics/stroke/hatch.h"

namespace {

// Goes before set_dashes(), which copies the cap in force into its entries. The miter limit stays
// as it was.
void set_pen(float width, PDIlineCap cap = PDI_CAP_BUTT, PDIlineJoin join = PDI_JOIN_MITER)
{
    pPDIstate->line.width = width;
    pPDIstate->line.join = join;
    gsSetLineCap(pPDIstate, cap);
}

// Each new entry gets the cap of the first entry now in force, so a cap from set_pen() survives
// new lengths. Without lengths the line is solid in fixed mode, and a dot at each vertex in
// adaptive mode.
void set_dashes(const std::vector<double> &lengths, float phase = 0,
                PDIdashMode mode = PDI_DASH_FIXED)
{
    std::vector<PDIdashEntry> entries;
    for (double length : lengths)
        entries.push_back({gsGetDash(pPDIstate).entries[0].cap, float(length)});
    gsSetDashPattern(pPDIstate, phase, entries, mode);
}

picture stroked(canvas &device, std::initializer_list<PDIpoint> points, bool closed = false)
{
    add_lines(points, closed);
    EXPECT_EQ(pathStroke(device.state), PDI_OK);
    return device.take();
}

// Strokes again with antialiasing. The counts are the coverage, up to 255.
picture coverage(reference &judge, double width)
{
    // The path is still there because cairo_stroke_preserve() keeps it. What Cairo painted before
    // is erased, so a picture still needed has to be read first.
    cairo_set_operator(judge.cr, CAIRO_OPERATOR_CLEAR);
    cairo_paint(judge.cr);
    cairo_set_operator(judge.cr, CAIRO_OPERATOR_OVER);
    cairo_set_antialias(judge.cr, CAIRO_ANTIALIAS_GOOD);
    cairo_set_line_width(judge.cr, width);
    cairo_stroke_preserve(judge.cr);
    return judge.painted();
}

// Also shows gaps that are narrower than a pixel.
picture partly_covered(reference &judge, double width)
{
    // Full coverage becomes 0, like none at all, which leaves the pixels that an edge crosses: 0,
    // 90, 255 become 0, 90, 0.
    picture edges = coverage(judge, width);
    std::ranges::replace(edges.counts, 255, 0);
    return edges;
}

// Where two parts of a curved line overlap by less than the flatness, Cairo's picture has no edge
// and ours may have a gap. So only the pixels of `core`, a line thinner by that much, are required.
void close_gaps_outside(const picture &core, const picture &theirs, picture &ours)
{
    // Pixels that Cairo left empty are not touched, so paint of ours in a wrong place still counts
    // as a difference.
    for (std::size_t i = 0; i < ours.counts.size(); ++i)
        if (theirs.counts[i] && core.counts[i] < 255)
            ours.counts[i] = 1;
}

struct random_case {
    const char *name;
    bool with_curves = false, with_dashes = false, with_matrix = false;
    float widest;  // the widest line
};

class RandomStrokes : public testing::TestWithParam<random_case> {
protected:
    void compare(canvas &device, int seed);
};

// The first three caps and joins have Cairo's numbers.
void RandomStrokes::compare(canvas &device, int seed)
{
    auto [name, with_curves, with_dashes, with_matrix, widest] = GetParam();
    random_shapes random{seed};
    reference expected;
    random.add_sub_path(1 + random.below(4), with_curves);
    if (random.below(2))
        pathClose(device.state);
    // Cairo gets the path before either matrix is set and keeps its points in device space. The
    // matrix therefore shapes the pen and the dashes but moves no point.
    expected.copy_path();

    // The random matrix cannot be singular: a * d is at least 0.49 in size and b * c at most 0.25,
    // so the determinant stays 0.24 or more away from 0. A negative d mirrors.
    PDImatrix m;
    if (with_matrix)
        m = {random.between(0.7, 2), random.between(-0.5, 0.5), random.between(-0.5, 0.5),
             random.between(0.7, 2) * (random.below(2) ? 1 : -1)};
    ctmSet(device.state, m);
    cairo_matrix_t matrix{m.a, m.b, m.c, m.d, 0, 0};
    cairo_set_matrix(expected.cr, &matrix);

    // On curves, the direction of other ends depends on how the curve was flattened.
    auto cap = with_curves ? PDI_CAP_ROUND : PDIlineCap(random.below(3));
    auto join = with_curves ? PDI_JOIN_ROUND : PDIlineJoin(random.below(3));
    set_pen(random.between(3, widest), cap, join);

    // Cairo measures the miter in device space, where an elliptic pen distorts it.
    if (with_matrix)
        device.state->line.miterLimit = random.below(2) ? 1000 : 1;
    else
        device.state->line.miterLimit = random.between(1, 6);
    cairo_set_line_width(expected.cr, device.state->line.width);
    cairo_set_line_cap(expected.cr, cairo_line_cap_t(cap));
    cairo_set_line_join(expected.cr, cairo_line_join_t(join));
    cairo_set_miter_limit(expected.cr, device.state->line.miterLimit);

    // The error of flattening adds up along a dashed curve.
    device.state->line.flatness = with_curves && with_dashes ? 0.05f : 1;
    // An empty list turns dashing off on both sides. With an odd count, dash and gap swap roles on
    // each pass.
    std::vector<double> dashes(with_dashes ? 1 + random.below(4) : 0);
    std::ranges::generate(dashes, [&] { return random.between(5, 40); });
    float phase = random.between(0, 100);
    set_dashes(dashes, phase);
    cairo_set_dash(expected.cr, dashes.data(), dashes.size(), phase);

    cairo_stroke_preserve(expected.cr);
    ASSERT_EQ(pathStroke(device.state), PDI_OK);
    const PDIlineAttributes &line = device.state->line;
    // Both pictures are read before partly_covered() erases Cairo's.
    picture ours = device.take(), theirs = expected.painted();
    picture edges = partly_covered(expected, line.width);
    // The width is at least 3 and the flatness at most 1, so the core stays at least 1 wide.
    if (with_curves)
        close_gaps_outside(coverage(expected, line.width - 2 * line.flatness), theirs, ours);
    int reach = with_curves || cap == PDI_CAP_ROUND || join == PDI_JOIN_ROUND ? 2 : 1;
    EXPECT_TRUE(differs_only_near_edges(ours, theirs, reach, edges)) << "seed " << seed;
}

TEST_P(RandomStrokes, differ_from_cairo_only_near_an_edge)
{
    on_canvas([&](canvas &device) {
        for (int seed = 0; seed < rounds(150); ++seed)
            compare(device, seed);
    });
}

const random_case random_cases[] = {
    {.name = "lines", .widest = 30},
    {.name = "wide_lines", .widest = 100},
    {.name = "curves", .with_curves = true, .widest = 30},
    {.name = "wide_curves", .with_curves = true, .widest = 100},
    {.name = "dashes", .with_dashes = true, .widest = 20},
    {.name = "dashed_curves", .with_curves = true, .with_dashes = true, .widest = 12},
    {.name = "elliptic_pen", .with_matrix = true, .widest = 20},
    {.name = "elliptic_dashes", .with_dashes = true, .with_matrix = true, .widest = 12},
    {.name = "elliptic_curves", .with_curves = true, .with_matrix = true, .widest = 20},
};
// The names become part of the test names, so they must be unique and free of spaces. The first
// row runs as Shapes/RandomStrokes.differ_from_cairo_only_near_an_edge/lines.
INSTANTIATE_TEST_SUITE_P(Shapes, RandomStrokes, testing::ValuesIn(random_cases),
                         [](auto info) { return info.param.name; });

// A right angle with a half width of 20: two rectangles of 4000 pixels that share 400. Its miter
// adds a square of 400, whose tip is sqrt(2) = 1.414 half widths from the vertex; a bevel adds half
// of that.
TEST(Strokes, joins_and_caps_add_their_areas)
{
    // Each triangle cap adds 40 * 20 / 2 = 400 and each square cap 40 * 20 = 800. The last row has
    // no join, but the square caps of both segments reach 20 past the vertex and fill the outer
    // corner, another 400.
    struct {
        PDIlineCap cap;
        PDIlineJoin join;
        float miter_limit;
        int added;
    } const cases[] = {
        {PDI_CAP_BUTT, PDI_JOIN_NONE, 10, 0},
        {PDI_CAP_BUTT, PDI_JOIN_MITER, 10, 400},
        {PDI_CAP_BUTT, PDI_JOIN_MITER, 1.3f, 200},
        {PDI_CAP_BUTT, PDI_JOIN_TRIANGULAR, 10, 283},  // 20 * 20 * sqrt(2) / 2
        {PDI_CAP_BUTT, PDI_JOIN_MITERED, 1.0f, 383},   // without its tip, (20 - 20 / sqrt(2))^2 / 2
        {PDI_CAP_BUTT, PDI_JOIN_MITERED_BEVELED, 1.3f, 200},
        {PDI_CAP_BUTT, PDI_JOIN_MITERED_BEVELED, 1.435f, 200},  // the tip is too close to the limit
        {PDI_CAP_BUTT, PDI_JOIN_MITERED_BEVELED, 1.46f, 400},
        {PDI_CAP_TRIANGLE, PDI_JOIN_BEVEL, 10, 200 + 2 * 400},
        {PDI_CAP_SQUARE, PDI_JOIN_NONE, 10, 400 + 2 * 800},
    };
    on_canvas([&](canvas &device) {
        for (const auto &row : cases) {
            set_pen(40, row.cap, row.join);
            device.state->line.miterLimit = row.miter_limit;
            // A tolerance of 15 still tells a full miter, 400, from one without its tip, 383.
            EXPECT_NEAR(stroked(device, {{30, 30}, {130, 30}, {130, 130}}).area() - 7600, row.added,
                        15)
                << "row " << &row - cases;
        }
    });
}

// With 400 points the path exceeds what the stroker puts in one polygon, so it is painted segment
// by segment. The half width is 15, and the pixels checked have centres within 14 of the circle,
// which leaves 1 for rounding at either edge. The centre of pixel x is x + 0.5, hence 79.5 for a
// circle around 80.
TEST(Strokes, a_path_of_many_points_has_no_gaps_between_its_pieces)
{
    on_canvas([](canvas &device) {
        pathMoveTo(device.state, {140, 80});
        for (int i = 1; i < 400; ++i)
            pathLineToDevice(device.state, {float(80 + 60 * std::cos(i * M_PI / 200)),
                                            float(80 + 60 * std::sin(i * M_PI / 200))});
        pathClose(device.state);
        set_pen(30);
        ASSERT_EQ(pathStroke(device.state), PDI_OK);
        picture ring = device.take();
        for (int y = 0; y < canvas_size; ++y)
            for (int x = 0; x < canvas_size; ++x)
                if (std::abs(std::hypot(x - 79.5, y - 79.5) - 60) < 14) {
                    ASSERT_TRUE(ring.at(x, y)) << x << ", " << y;
                }
    });
}

// A line of no length shows only with round caps or in PCL 5, and a lone move draws nothing. For
// the plotter, a width of 0.5 has a half width of 0.25, below the 0.3 under which the stroker
// makes it 0. That hairline paints both its end pixels, so 10 to 19 gives 10.
TEST(Strokes, lone_points_hairlines_and_dots_follow_the_language)
{
    on_canvas([](canvas &device) {
        set_pen(10, PDI_CAP_SQUARE);
        EXPECT_EQ(stroked(device, {{50, 50}, {50, 50}}).area(), 0);
        set_pen(20, PDI_CAP_ROUND);
        EXPECT_NEAR(stroked(device, {{50, 50}, {50, 50}}).area(), 10 * 10 * M_PI, 35);
        EXPECT_EQ(stroked(device, {{50, 50}}).area(), 0);
    });
    auto plotter = [](canvas &device) {
        set_pen(0.5f);
        EXPECT_EQ(stroked(device, {{50, 50}, {50, 50}}).area(), 1);
        EXPECT_EQ(stroked(device, {{10, 20}, {19, 20}}).area(), 10);
        // A square of 3 around 10 reaches from 8.5 to 11.5 and touches pixels 8 to 11.
        set_pen(3, PDI_CAP_SQUARE);
        set_dashes({}, 0, PDI_DASH_ADAPTIVE);  // a dot at each vertex, which touches 4 x 4 pixels
        EXPECT_EQ(stroked(device, {{10, 10}, {50, 10}, {50, 50}}).area(), 3 * 4 * 4);
    };
    on_canvas(plotter, AnyPixelTouched, PDI_PCL);
}

TEST(Dashes, begin_at_the_phase_and_adapt_to_the_segment)
{
    // The line ends at x = 12, so the last of the 13 pixels is blank. Phase 4 of {3, 2} begins in
    // the gap with 1 left, phase 3 at its start. A single length serves as both dash and gap. In
    // adaptive mode the period of 5 shrinks to 4, which fits three times into 12. Lengths of 0, or
    // next to it, give a solid line.
    struct {
        std::vector<double> lengths;
        float phase;
        PDIdashMode mode;
        const char *pixels;
    } const cases[] = {
        {{3, 2}, 0, PDI_DASH_FIXED, "###..###..##.\n"},
        {{3, 2}, 4, PDI_DASH_FIXED, ".###..###..#.\n"},
        {{3, 2}, 3, PDI_DASH_FIXED, "..###..###...\n"},
        {{2}, 0, PDI_DASH_FIXED, "##..##..##...\n"},
        {{2.5, 2.5}, 0, PDI_DASH_ADAPTIVE, "##..##..##...\n"},
        {{1e-9, 1e-9}, 0, PDI_DASH_FIXED, "############.\n"},
        {{0, 0}, 0, PDI_DASH_FIXED, "############.\n"},
    };
    on_canvas([&](canvas &device) {
        set_pen(2);
        for (const auto &row : cases) {
            set_dashes(row.lengths, row.phase, row.mode);
            EXPECT_EQ(stroked(device, {{0, 5}, {12, 5}}).text({0, 5, 12, 5}), row.pixels)
                << "row " << &row - cases;
        }
    });
}

// Both lines start at a multiple of the period of 8, at -8 and -16384 * 8, so their dashes must
// fall on the same pixels. The long line has 262144 / 8 = 32768 dashes, and the count of calls
// shows that those outside the canvas are skipped.
TEST(Dashes, keep_their_rhythm_on_a_line_that_comes_from_far_away)
{
    on_canvas([](canvas &device) {
        set_pen(2);
        set_dashes({5, 3});
        picture near = stroked(device, {{-8, 5}, {248, 5}});
        device.calls = 0;
        EXPECT_TRUE(stroked(device, {{-131072, 5}, {131072, 5}}) == near);
        EXPECT_EQ(device.calls, canvas_size / (5 + 3));  // one for each dash that shows
    });
}

TEST(Strokes, the_outline_as_a_path_fills_the_same_pixels)
{
    on_canvas([](canvas &device) {
        set_pen(14, PDI_CAP_ROUND, PDI_JOIN_MITER);
        std::initializer_list<PDIpoint> star = {
            {80, 20}, {120, 140}, {20, 60}, {140, 60}, {40, 140}};
        picture expected = stroked(device, star, true);
        // Stroking emptied the path, so it is built anew. The star crosses itself, and where its
        // outline overlaps the even-odd rule would leave holes.
        add_lines(star, true);
        ASSERT_EQ(pathStrokeToPath(device.state), PDI_OK);
        PDIfillNonZero(device.state);
        EXPECT_EQ(device.take().text(), expected.text());
    });
}

TEST(Hatching, lines_pass_through_the_anchor_and_keep_to_shape_and_clip)
{
    on_canvas([](canvas &device) {
        // A frame: the inner box is a hole under the even-odd rule.
        auto hatched = [&](float spacing, float angle, NFfillRule rule) {
            pathAddBox(device.state, {10, 10, 150, 150});
            pathAddBox(device.state, {50, 50, 110, 110});
            EXPECT_EQ(PDIhatch(device.state, {.spacing = spacing, .angle = angle, .rule = rule}),
                      PDI_OK);
            EXPECT_EQ(pathPointCount(device.state), 0);
            return device.take();
        };
        PDIanchorcorner({3, 4});
        pathClipRectangle(device.state, {0, 0, 130, 160});
        picture rows = hatched(20, 0, NF_EVEN_ODD);
        // Rows lie at 4 + 20 n, here from 24 to 144. The column at x = 30 passes left of the hole,
        // which starts at 50.
        for (int y = 0; y < canvas_size; ++y)
            EXPECT_EQ(rows.at(30, y) > 0, y % 20 == 4 && y > 10 && y < 150) << y;
        // All three are on the row at 84, but in the hole, beyond the clip at 130 and left of the
        // frame.
        EXPECT_FALSE(rows.at(80, 84) || rows.at(140, 84) || rows.at(5, 84));
        EXPECT_TRUE(hatched(20, 0, NF_NON_ZERO).at(80, 84));

        // Columns lie at 3 + 20 n: 23 is one, and 33 is midway to the next.
        picture columns = hatched(20, 90, NF_EVEN_ODD);
        EXPECT_EQ(columns.text({0, 15, 159, 15}), columns.text({0, 145, 159, 145}));
        EXPECT_TRUE(columns.has_near(23, 30, true, 1) && !columns.has_near(33, 30, true, 5));

        // Counter-clockwise on paper: the lines rise to the right, with x + y = 3 + 4 + 40 n.
        set_pen(2);
        picture slanted = hatched(40 / M_SQRT2, 45, NF_NON_ZERO);
        EXPECT_TRUE(slanted.at(20, 67) && slanted.at(60, 27) && !slanted.at(30, 77));

        // The lines at y = 4 and 504 both miss a shape that spans 10 to 150.
        EXPECT_EQ(hatched(500, 0, NF_NON_ZERO).area(), 0);
    });
}

// The slanted left edge lets the lines in at about x = 11.2 and 7.5, so dashes counted from the
// edge would not give these strings. Counted from the anchor with a period of 8, the line at y =
// 20 has a dash at 16, and the one at y = 10 is shifted by half a period, to 20.
TEST(Hatching, dashes_start_at_the_anchor_and_are_staggered)
{
    on_canvas([](canvas &device) {
        PDIanchorcorner({0, 0});
        set_dashes({4, 4});
        add_lines({{13, 5}, {60, 5}, {60, 35}, {2, 35}});
        ASSERT_EQ(PDIhatch(device.state, {.spacing = 10, .rule = NF_NON_ZERO}), PDI_OK);
        picture lines = device.take();
        EXPECT_EQ(lines.text({16, 10, 31, 10}), "....####....####\n");
        EXPECT_EQ(lines.text({16, 20, 31, 20}), "####....####....\n");
        EXPECT_EQ(gsGetDash(device.state).phase, 0);
    });
}

TEST(Strokes, a_failed_allocation_is_reported_and_keeps_the_path)
{
    on_canvas([](canvas &device) {
        set_pen(6, PDI_CAP_ROUND, PDI_JOIN_ROUND);
        // Dashes and path are set outside `attempt`, which wraps just the stroke or the hatch
        // under test.
        expect_failures_reported(device, [&](auto attempt) {
            set_dashes({70, 20});
            pathArc(device.state, {80, 80}, 50, 0, 300);
            attempt([&] { return pathStroke(device.state); });
            set_dashes({});
            pathArc(device.state, {80, 80}, 30, 0, 360);
            attempt([&] {
                return PDIhatch(device.state, {.spacing = 25, .angle = 30, .rule = NF_NON_ZERO});
            });
        });
    });
}

// The canvas checks that nothing is drawn outside it, and the fixture that no memory is lost.
TEST(HostileValues, neither_halt_nor_hang_any_operation)
{
    constexpr float values[] = {0,      -0.0f,   1,        -1,   80,      159.5f,
                                1e-3f,  1e-20f,  1e-42f,   4e4f, -4e4f,   1e9f,
                                -1e19f, 3.4e38f, -FLT_MAX, NAN,  INFINITY};
    on_canvas([&](canvas &device) {
        PDIstate *state = device.state;
        for (int seed = 0; seed < rounds(600); ++seed) {
            random_shapes random{seed};
            auto value = [&] {
                return random.below(3) ? random.between(0, 160)
                                       : values[random.below(std::size(values))];
            };
            auto point = [&] { return PDIpoint{value(), value()}; };
            gsReset(state);
            gsSetPixelPlacement(state, PDIpixelPlacement(seed & 1));
            if (random.below(3) == 0)
                ctmSet(state, {value(), value(), value(), value(), value(), value()});
            set_pen(value(), PDIlineCap(random.below(4)), PDIlineJoin(random.below(8)));
            state->line.miterLimit = value();
            if (random.below(2))
                set_dashes({value(), value(), value()}, value(), PDIdashMode(random.below(2)));

            pathTangents tangents;
            // Their results are ignored, since a refusal is acceptable here. Each call has to
            // return, and the canvas's own checks have to hold.
            const std::function<void()> operations[] = {
                [&] { pathClose(state); },
                [&] { pathCurveToDevice(state, point(), point(), point()); },
                [&] { pathArc(state, point(), value(), value(), std::fmod(value(), 1000)); },
                [&] { pathArcTo(state, point(), point(), value(), tangents); },
                [&] { pathClipEvenOdd(state); },
                [&] { pathClipNonZero(state); },
                [&] { pathClipRectangle(state, {value(), value(), value(), value()}); },
                [&] { pathFromClip(state); },
                [&] { PDIfillNonZero(state); },
                [&] { pathSetFlags(state, PATH_CHARACTER | PATH_FAST_FILL); },
                [&] { pathStroke(state); },
                [&] {
                    // std::max() returns its first argument when the comparison is false, so NAN
                    // still gets through. Other spacings are at least 40.
                    PDIhatch(state, {.spacing = std::max(value(), 40.0f),
                                     .angle = value(),
                                     .rule = NF_EVEN_ODD});
                },
            };
            // The clip, the flags and any path left by one operation carry over to the next step,
            // so operations also meet each other's results.
            for (int step = 0; step < 5; ++step) {
                pathMoveTo(state, point());
                pathLineToDevice(state, point());
                pathLineToDevice(state, point());
                operations[random.below(std::size(operations))]();
            }
        }
    });
}

}  // namespace
