/*
 * Tests fills and clips by the pixels that they leave on a canvas, which counts how often each one
 * was painted. The expected pictures come from cairo, from small drawings in text, from known
 * areas, or from a second way of painting the same shape. A typical test builds a path, clips or
 * fills with it, and collects the result with take() before the next drawing. Some helpers work on
 * the global `pPDIstate`, others on the state of the canvas.
 */
#include "interpreter/graphics/fill/fill.h"

#include <cfloat>

#include "interpreter/graphics/curve/arc.h"
#include "interpreter/graphics/fill/canvas_fixture.h"

namespace {

PDIresult fill(NFfillRule rule)
{
    return rule == NF_EVEN_ODD ? PDIfillEvenOdd(pPDIstate) : PDIfillNonZero(pPDIstate);
}

// As in fill(), any rule but even-odd is taken as non-zero.
PDIresult clip(NFfillRule rule)
{
    return rule == NF_EVEN_ODD ? pathClipEvenOdd(pPDIstate) : pathClipNonZero(pPDIstate);
}

picture whole_clip(canvas &device)
{
    // The box is larger than the canvas on all sides, so whatever gets painted is the clip itself.
    EXPECT_EQ(clipFillPixels(device.state, {-5, -5, 500, 500}), PDI_OK);
    return device.take();
}

// One configuration of the random test. With `most_clips` at 0 the path is filled without any clip
// path before it.
struct random_case {
    const char *name;
    PDIpixelPlacement placement = CenterPixel;
    bool with_curves = false;
    int most_clips = 0;
};

class RandomFills : public testing::TestWithParam<random_case> {};

// Draws the same random paths with cairo and with this engine. A pixel may differ only where it
// lies near an outline, and none may be painted twice, even where it agrees.
TEST_P(RandomFills, differ_from_cairo_only_near_an_edge_and_paint_no_pixel_twice)
{
    auto [name, placement, with_curves, most_clips] = GetParam();
    auto compare = [&](canvas &device, int seed) {
        random_shapes random{seed};
        // Every third seed uses the grid, beginning with seed 0.
        random.is_on_grid = seed % 3 == 0;
        // Removes the clips that the previous seed left behind.
        clipResetToPage(device.state);

        // Cairo's `edges` are the pixels within the tolerance of any of the outlines.
        reference expected, edges;
        // The stroke reaches half its width to either side, so the tolerance is one pixel for
        // polygons and two for curves. Round joins and caps keep it the same around corners and
        // ends.
        cairo_set_line_width(edges.cr, with_curves ? 4 : 2);
        cairo_set_line_join(edges.cr, CAIRO_LINE_JOIN_ROUND);
        cairo_set_line_cap(edges.cr, CAIRO_LINE_CAP_ROUND);
        const int clips = most_clips ? 1 + random.below(most_clips) : 0;
        // Runs once more than there are clips: with two clips, rounds 0 and 1 narrow the clip and
        // round 2 fills.
        for (int i = 0; i <= clips; ++i) {
            bool is_clip = i < clips;  // the last path is filled
            NFfillRule rule = random.below(2) ? NF_EVEN_ODD : NF_NON_ZERO;
            random.new_path(with_curves);
            expected.copy_path(rule);
            edges.copy_closed_path();
            // The outlines of clip paths are stroked too, since differences may also appear along
            // a clip's edge.
            cairo_stroke(edges.cr);
            (is_clip ? cairo_clip : cairo_fill)(expected.cr);
            ASSERT_EQ(is_clip ? clip(rule) : fill(rule), PDI_OK);
        }
        picture ours = device.take(), theirs = expected.painted(), near = edges.painted();
        for (int y = 0; y < canvas_size; ++y)
            for (int x = 0; x < canvas_size; ++x) {
                bool differs = ours.is_painted(x, y) != theirs.is_painted(x, y);
                // A count above 1 fails everywhere, while a mere difference is forgiven near an
                // edge.
                if (ours.at(x, y) > 1 || (differs && !near.is_painted(x, y)))
                    FAIL() << "seed " << seed << " at " << x << ", " << y;
            }
    };
    on_canvas(
        [&](canvas &device) {
            // A failed assertion leaves only `compare`, so the loop has to ask for failures itself
            // to stop at the first bad seed.
            for (int seed = 0; seed < rounds(150) && !HasFailure(); ++seed)
                compare(device, seed);
        },
        placement);
}

const random_case random_cases[] = {
    {.name = "polygons"},
    {.name = "touched_polygons", .placement = AnyPixelTouched},
    {.name = "curves", .with_curves = true},
    {.name = "clipped_polygons", .most_clips = 4},
    {.name = "clipped_curves", .with_curves = true, .most_clips = 3},
    {.name = "touched_and_clipped", .placement = AnyPixelTouched, .most_clips = 3},
};
// The names become part of the test names, so they have to be unique.
INSTANTIATE_TEST_SUITE_P(Shapes, RandomFills, testing::ValuesIn(random_cases),
                         [](auto info) { return info.param.name; });

// Four triangles from a random hub to the sides of the canvas cover it completely. A pixel centre
// on a shared edge must go to exactly one of them.
TEST(Fills, triangles_that_share_edges_cover_every_pixel_once)
{
    on_canvas([](canvas &device) {
        for (int seed = 0; seed < 50; ++seed) {
            random_shapes random{seed};
            PDIpoint hub{random.below(320) / 2.0f, random.below(320) / 2.0f};
            // The first corner is repeated at the end, so that the last triangle finds its second
            // rim point.
            PDIpoint rim[] = {{0, 0}, {160, 0}, {160, 160}, {0, 160}, {0, 0}};
            for (int i = 0; i < 4; ++i)
                NFfillPoints(device.state, {{hub, rim[i], rim[i + 1]}}, CenterPixel);
            // Counting the pixels painted exactly once detects both gaps and overlaps, as either
            // lowers the number.
            ASSERT_EQ(std::ranges::count(device.take().counts, 1), canvas_size * canvas_size);
        }
    });
}

TEST(Fills, follow_the_pixel_placement)
{
    // The pictures show columns 0 to 4 of rows 0 to 2. The square from 0.5 to 1.5 has pixel
    // centres on all its sides, yet paints just pixel 0, 0: left and top sides count, right and
    // bottom ones don't. When touching is enough, the box from 1, 1 to 3, 2 also gets column 3 and
    // row 2, which it merely borders on. A polygon without area then still leaves its line or
    // point.
    struct {
        PDIpixelPlacement placement;
        std::vector<PDIpoint> polygon;
        const char *pixels;
    } const cases[] = {
        {CenterPixel, {{1, 1}, {3, 1}, {3, 2}, {1, 2}}, ".....\n.##..\n.....\n"},
        {AnyPixelTouched, {{1, 1}, {3, 1}, {3, 2}, {1, 2}}, ".....\n.###.\n.###.\n"},
        {CenterPixel, {{0.5, 0.5}, {1.5, 0.5}, {1.5, 1.5}, {0.5, 1.5}}, "#....\n.....\n.....\n"},
        {CenterPixel, {{0, 0}, {3, 3}, {0, 3}}, ".....\n#....\n##...\n"},
        {CenterPixel, {{0, 0}, {4, 2}}, ".....\n.....\n.....\n"},
        {AnyPixelTouched, {{0, 0}, {4, 2}}, "##...\n..##.\n....#\n"},
        {AnyPixelTouched, {{1.3, 1.2}, {3.7, 1.9}}, ".....\n.###.\n.....\n"},
        {AnyPixelTouched, {{2.5, 1.5}, {2.5, 1.5}}, ".....\n..#..\n.....\n"},
    };
    on_canvas([&](canvas &device) {
        for (int number = 0; const auto &[placement, polygon, pixels] : cases) {
            EXPECT_EQ(NFfillPoints(device.state, polygon, placement), PDI_OK);
            EXPECT_EQ(device.take().text({0, 0, 4, 2}), pixels) << "case " << number;
            ++number;
        }
        // One pixel is the result for pixel centres; by touch, this box would cover two by two.
        mgFillRectangle(device.state, {2, 1, 3, 2});
        EXPECT_EQ(device.take().area(), 1);
    });
}

// Paints one triangle with and without the device's ability to merge spans. The number of calls
// must differ, but not the picture.
TEST(Fills, straight_sides_reach_the_context_as_one_shape)
{
    on_canvas([](canvas &device) {
        NFfillPoints(device.state, {{{80, 10}, {150, 140}, {3, 140}}}, CenterPixel);
        EXPECT_EQ(device.calls, 1);
        picture merged = device.take();

        device.state->CurrentDevice.flags &= ~DEV_MERGES_SPANS;
        NFfillPoints(device.state, {{{80, 10}, {150, 140}, {3, 140}}}, CenterPixel);
        // The triangle is 130 rows high, from 10 to 140.
        EXPECT_GT(device.calls, 125) << "about one for each row";
        EXPECT_TRUE(device.take() == merged);
    });
}

TEST(Fills, a_disc_across_many_bands_prints_with_its_area)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        pPDIstate->line.flatness = 0.2f;
        pathArc(pPDIstate, {1500, 1500}, 1000, 0, 360);
        // The corners of the box are about 781 from the centre, within the radius of 1000. The box
        // is therefore a hole under the even-odd rule.
        pathAddBox(pPDIstate, {1000, 900, 2000, 2100});
        EXPECT_EQ(PDIfillEvenOdd(pPDIstate), PDI_OK);
    });
    // The marks are inclusive, so a disc from 500 to 2500 ends at pixel 2499.
    EXPECT_EQ(page.marks(), (PDIibox{500, 500, 2499, 2499}));
    constexpr double disc = M_PI * 1000 * 1000, hole = 1000 * 1200, square = 2000 * 2000;
    // The expected tone is (3141593 - 1200000) / 4000000, or about 0.485.
    EXPECT_NEAR(page.tone({500, 500, 2500, 2500}), (disc - hole) / square, 0.001);
}

// Both triangles have a level top and a side that falls by one pixel in two, and their third side
// lies beyond the canvas. The visible part is thus the same, however far away the vertices are.
TEST(Fills, far_vertices_leave_the_visible_edges_in_place)
{
    on_canvas([](canvas &device) {
        NFfillPoints(device.state, {{{10, 10}, {210, 110}, {210, 10}}}, CenterPixel);
        picture near = device.take();
        for (float far : {1e5f, 1e9f, 1e30f}) {
            NFfillPoints(device.state, {{{10, 10}, {10 + 2 * far, 10 + far}, {FLT_MAX, 10}}},
                         CenterPixel);
            EXPECT_TRUE(device.take() == near) << far;
        }
    });
}

// Two clips in turn, whose common area is a rectangle although the first clip isn't one. The
// result must be recognised as a rectangle again.
TEST(Clips, overlapping_squares_leave_one_rectangle)
{
    on_canvas([](canvas &device) {
        // The second sub-path keeps the first clip from being a rectangle itself.
        pathAddBox(device.state, {10, 10, 60, 60});
        add_lines({{100, 10}, {150, 10}, {150, 50}});
        clip(NF_NON_ZERO);
        EXPECT_FALSE(clipGetBounds(device.state->ClipRegion, nullptr));
        // Clipping leaves the current path in place, so it is emptied before the next one is
        // built.
        pathReset(device.state);
        pathAddBox(device.state, {40, 30, 90, 90});
        clip(NF_NON_ZERO);

        PDIibox bounds;
        ASSERT_TRUE(clipGetBounds(device.state->ClipRegion, &bounds));
        // The far sides are exclusive here: 40 to 60 by 30 to 60 makes the 20 * 30 pixels counted
        // below.
        EXPECT_EQ(bounds, (PDIibox{40, 30, 60, 60}));
        ASSERT_EQ(pathFromClip(device.state), PDI_OK);
        EXPECT_EQ(pathPointCount(device.state), 5);
        EXPECT_EQ(whole_clip(device).area(), 20 * 30);
    });
}

TEST(Clips, classify_boxes_by_the_fill_rule)
{
    on_canvas([](canvas &device) {
        for (NFfillRule rule : {NF_NON_ZERO, NF_EVEN_ODD}) {
            clipResetToPage(device.state);
            pathReset(device.state);
            pathAddBox(device.state, {10, 10, 150, 150});
            // Both boxes run the same way, so the winding inside the inner one is 2: inside by the
            // non-zero rule, a hole by the even-odd rule.
            pathAddBox(device.state, {50, 50, 110, 110});
            clip(rule);
            EXPECT_EQ(clipClassifyRect(device.state, {60, 60, 70, 70}),
                      rule == NF_EVEN_ODD ? CLIP_OUTSIDE : CLIP_INSIDE);
            EXPECT_EQ(clipClassifyRect(device.state, {20, 60, 30, 70}), CLIP_INSIDE);
            // This box straddles the outer side at x = 10. The next one has its left and right
            // exchanged and counts as outside.
            EXPECT_EQ(clipClassifyRect(device.state, {5, 60, 30, 70}), CLIP_PARTLY);
            EXPECT_EQ(clipClassifyRect(device.state, {30, 60, 20, 70}), CLIP_OUTSIDE);
        }
        pathReset(device.state);
        // Clipping with an empty path succeeds and leaves nothing to paint in.
        EXPECT_EQ(clip(NF_NON_ZERO), PDI_OK);
        EXPECT_EQ(whole_clip(device).area(), 0);
    });
}

TEST(Clips, the_cached_intersection_is_used_only_for_the_same_path_and_rule)
{
    on_canvas([](canvas &device) {
        // Clips to a triangle and then to two overlapping ones. Without the move, the same points
        // form a single sub-path and so another shape.
        auto narrowed = [&](NFfillRule rule, bool with_move) {
            clipResetToPage(device.state);
            pathReset(device.state);
            add_lines({{80, 0}, {160, 160}, {0, 160}});
            clip(NF_NON_ZERO);
            pathReset(device.state);
            add_lines({{10, 10}, {150, 10}, {150, 150}});
            (with_move ? pathMoveTo : pathLineToDevice)(device.state, {20, 140});
            pathLineToDevice(device.state, {140, 20});
            pathLineToDevice(device.state, {140, 140});
            clip(rule);
            return whole_clip(device);
        };
        picture first = narrowed(NF_NON_ZERO, true);
        // The repeat may use the cache, while a change of rule must not. Returning to the first
        // rule then has to bring the first picture back.
        EXPECT_TRUE(narrowed(NF_NON_ZERO, true) == first);
        EXPECT_FALSE(narrowed(NF_EVEN_ODD, true) == first);
        EXPECT_TRUE(narrowed(NF_NON_ZERO, true) == first);
        // The coordinates are the same as before and just one segment's kind differs, so a cache
        // that compared points alone would fail here.
        EXPECT_FALSE(narrowed(NF_NON_ZERO, false) == first);
    });
}

TEST(Clips, a_comb_of_many_teeth_is_intersected_along_the_other_axis)
{
    on_canvas([](canvas &device) {
        add_lines({{80, 0}, {160, 160}, {0, 160}});
        clip(NF_NON_ZERO);
        picture triangle = whole_clip(device);
        pathReset(device.state);
        // A tooth every half pixel makes 320 of them with two upright sides each. These 640 edges
        // exceed the limit of 500 at which beam_sweep gives up its first direction.
        for (float x = 0; x < canvas_size; x += 0.5f)
            pathAddBox(device.state, {x - 0.125f, -10, x + 0.125f, 100});
        ASSERT_EQ(clip(NF_NON_ZERO), PDI_OK);

        picture comb = whole_clip(device);
        // Each pixel centre lies in the middle of a tooth, so down to row 99 the comb lets through
        // the whole triangle. The teeth end at y = 100, which leaves row 100 empty.
        EXPECT_EQ(comb.text({0, 0, 159, 99}), triangle.text({0, 0, 159, 99}));
        EXPECT_EQ(comb.at(80, 100), 0);
    });
}

TEST(Clips, the_stack_brings_older_clips_back_and_has_a_limit)
{
    on_canvas([](canvas &device) {
        // The corners are given in reverse order and still make a clip of 80 by 40.
        pathClipRectangle(device.state, {100, 50, 20, 10});
        while (clipPushCopy(device.state) == PDI_OK)
            pathClipRectangle(device.state, {0.5, 0.5, 10.7, 20.2});
        constexpr int deepest = 51;  // as clipPushCopy() promises
        EXPECT_EQ(clipStackDepth(device.state->ClipRegion), deepest);
        PDIbox box;
        EXPECT_EQ(clipDeviceBox(device.state, box), PDI_OK);
        // The fractions of the corners are gone. As this box lies beside the first clip, it also
        // shows that pathClipRectangle() replaces the clip on top instead of narrowing it.
        EXPECT_EQ(box, (PDIbox{0, 0, 10, 20}));

        // Fifty restores lead from depth 51 back to the first clip.
        for (int depth = deepest; depth > 1; --depth)
            clipRestoreFromSaved(device.state, nullptr);
        EXPECT_EQ(whole_clip(device).area(), 80 * 40);
    });
}

TEST(Clips, a_failed_allocation_is_reported_and_keeps_clip_and_path)
{
    on_canvas([](canvas &device) {
        expect_failures_reported(device, [&](auto attempt) {
            // The seed and the clip are set inside the scenario, so each run of it starts alike
            // and meets the same paths.
            random_shapes random{7};
            clipResetToPage(device.state);
            for (int clips = 0; clips < 3; ++clips) {
                random.new_path(true);
                attempt([] { return clip(NF_NON_ZERO); });
            }
            random.new_path(true);
            attempt([] { return fill(NF_EVEN_ODD); });
        });
    });
}

TEST(FastFill, keeps_thin_strokes_and_otherwise_paints_like_the_general_fill)
{
    on_canvas([](canvas &device) {
        auto as_character = [&](std::int32_t flags, auto add_outline) {
            // The flags are set once the outline exists, and they alone decide between the fast
            // fill and the general one.
            add_outline();
            pathSetFlags(device.state, PATH_CHARACTER | flags);
            EXPECT_EQ(PDIfillNonZero(device.state), PDI_OK);
            return device.take();
        };
        // A stroke a tenth of a pixel wide. Each column between its ends must show at least one
        // pixel, so the line has no gap.
        auto hairline = [] { add_lines({{10, 10}, {10.1, 10}, {70.1, 30}, {70, 30}}); };
        picture line = as_character(PATH_FAST_FILL, hairline);
        for (int x = 12; x < 68; ++x)
            EXPECT_NE(line.text({x, 9, x, 31}).find('#'), std::string::npos) << x;

        // The sliver lies between the centres of rows 10 and 11, at 10.5 and 11.5, so the general
        // fill paints nothing. In the fast fill both edges end before the first centre, and
        // active_connect_bottoms() leaves a connector in row 10.
        auto sliver = [] { add_lines({{10, 10.6}, {30, 10.6}, {30, 10.9}, {10, 10.9}}); };
        EXPECT_EQ(as_character(0, sliver).area(), 0);
        EXPECT_GT(as_character(PATH_FAST_FILL, sliver).area(), 0);

        // The inner circle runs the other way, so the windings cancel and it is a hole under the
        // non-zero rule.
        auto ring = [&] {
            pathArc(device.state, {80, 80}, 60, 10, 370);
            pathMoveTo(device.state, {110, 80});
            pathArcN(device.state, {80, 80}, 30, 360, 0);
        };
        EXPECT_TRUE(
            differs_only_near_edges(as_character(PATH_FAST_FILL, ring), as_character(0, ring), 1));
        // The ring now reaches beyond the clip, so the fast fill refuses it and the general one
        // takes over. Pixel 130, 80 belongs to the ring but not to the clip.
        pathClipRectangle(device.state, {0, 0, 80, 80});
        EXPECT_EQ(as_character(PATH_FAST_FILL, ring).at(130, 80), 0);
    });
}

// As when all edges of a star cross in one row.
TEST(Resorting, stays_fast_when_the_whole_order_is_reversed)
{
    // A static variable, because the member functions of a local class can't use the automatic
    // variables around it.
    static int comparisons;
    struct counted {
        int value;
        bool operator<(counted other) const
        {
            ++comparisons;
            return value < other.value;
        }
    };
    struct edge {
        counted x;
    };
    on_canvas([](canvas &) {
        constexpr int count = 5000;
        NFarray<edge> edges;
        // Filled from 5000 down to 1, the worst order for an insertion sort, which would need
        // about 12.5 million comparisons. The limit below is 500000.
        for (int i = 0; i < count; ++i)
            edges.push({count - i});
        NFresort(edges, &edge::x);
        EXPECT_LT(comparisons, 100 * count);
        for (int i = 0; i < count; ++i)
            ASSERT_EQ(edges[i].x.value, i + 1);
    });
}

}  // namespace
