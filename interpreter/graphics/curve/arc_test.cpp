/*
 * Appends arcs to the current path of a PCL XL device and checks what the path then holds: the
 * number of curves, their distance from the centre and the point where they end. The path belongs
 * to the shared pPDIstate, so the table's rows each reset it, while the corner test goes on from
 * where its previous arc ended.
 */
#include "interpreter/graphics/curve/arc.h"

#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/path/path.h"

namespace {

// The curves of the current path, whose middles must lie on the circle.
int count_curves(PDIpoint center, float radius)
{
    int curves = 0;
    PDIpoint from{};
    for (pathSegment segment : pathGetDescriptor(pPDIstate)) {
        if (std::span<const PDIpoint> p = segment.points; p.size() == 3) {
            // The cubic at t = 1/2 is (p0 + 3·p1 + 3·p2 + p3) / 8. The segment holds only the last
            // three points; p0 is the end of the one before.
            PDIpoint middle = (from + (p[0] + p[1]) * 3 + p[2]) * 0.125f;
            EXPECT_NEAR(PDIlength(middle - center), radius, 0.01);
            ++curves;
        }
        from = segment.end();
    }
    return curves;
}

TEST(Arcs, are_cut_at_the_axes_and_go_their_own_way_round)
{
    constexpr float many_turns = 0x1p60f * 360;  // the 90 degrees from there get lost in rounding
    // From 45 to 180 the cut at 90 makes 2 curves. pathArc() from 90 to 0 has a sweep of -90,
    // which wraps to 270 and makes 3.
    struct {
        decltype(&pathArc) arc;
        float from, to;
        int curves;
        PDIpoint end;
    } const cases[] = {
        {pathArc, 0, 90, 1, {0, 10}},    {pathArc, 0, 360, 4, {10, 0}},
        {pathArc, 45, 180, 2, {-10, 0}}, {pathArc, 90, 0, 3, {10, 0}},
        {pathArcN, 90, 0, 1, {10, 0}},   {pathArcN, -30, 90, 3, {0, 10}},
        {pathArc, 90, 90, 0, {0, 10}},   {pathArc, many_turns, 90, 0, {10, 0}},
    };
    draw_pages(PDI_PCLXL, [&] {
        for (const auto &row : cases) {
            SCOPED_TRACE(&row - cases);
            pathReset(pPDIstate);
            EXPECT_EQ(row.arc(pPDIstate, {0, 0}, 10, row.from, row.to), PDI_OK);
            EXPECT_EQ(count_curves({0, 0}, 10), row.curves);
            EXPECT_EQ(pathCurrentPoint(pPDIstate), row.end);
        }
    });
}

TEST(Arcs, that_fail_leave_the_path_as_it_was)
{
    draw_pages(PDI_PCLXL, [] {
        pathMoveTo(pPDIstate, {1, 2});
        EXPECT_EQ(pathArc(pPDIstate, {0, 0}, 10, 0, 1e30f), PDI_OVERFLOW);
        EXPECT_EQ(pathArcN(pPDIstate, {0, NAN}, 10, 0, 90), PDI_OVERFLOW);
        // Each argument is finite, but the circle's left end at x = -5e38 is beyond a float.
        EXPECT_EQ(pathArc(pPDIstate, {-3e38f, 0}, 2e38f, 0, 180), PDI_OVERFLOW);
        EXPECT_EQ(pathPointCount(pPDIstate), 1);
    });
}

TEST(Arcs, round_a_corner_between_two_lines)
{
    draw_pages(PDI_PCLXL, [] {
        pathTangents tangents;
        EXPECT_EQ(pathArcTo(pPDIstate, {100, 0}, {100, 100}, 10, tangents), PDI_NOCURPT);
        pathMoveTo(pPDIstate, {0, 0});
        EXPECT_EQ(pathArcTo(pPDIstate, {100, 0}, {100, 100}, 10, tangents), PDI_OK);
        EXPECT_EQ(tangents.first, (PDIpoint{90, 0}));
        // At a right angle the tangent points lie one radius from the corner, so the arc runs from
        // (90, 0) to (100, 10).
        EXPECT_EQ(count_curves({90, 10}, 10), 1);
        // This corner lies straight ahead: its sine is 0, and only a line to it is added.
        EXPECT_EQ(pathArcTo(pPDIstate, {100, 50}, {100, 90}, 10, tangents), PDI_OK);
        EXPECT_EQ(pathCurrentPoint(pPDIstate), (PDIpoint{100, 50}));
    });
}

}  // namespace
