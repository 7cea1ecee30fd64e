/*
 * Collects what bezierFlatten() emits for a line, a point, a quarter circle and a curve that isn't
 * finite, and checks the number of pieces, their positions and normals. The callback returns 0, so
 * it never ends the flattening early.
 */
#include "interpreter/graphics/curve/bezier.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

struct emitted {
    PDIpoint point;
    PDIpoint normal;
};

std::vector<emitted> flatten(float flatness, PDIpoint p0, PDIpoint p1, PDIpoint p2, PDIpoint p3)
{
    std::vector<emitted> points;
    auto keep = [](void *context, PDIpoint point, PDIpoint normal) {
        static_cast<std::vector<emitted> *>(context)->push_back({point, normal});
        return 0;
    };
    bezierFlatten({flatness, true, keep, &points}, p0, p1, p2, p3);
    return points;
}

TEST(Bezier, a_straight_curve_is_one_piece_with_the_normal_of_its_chord)
{
    auto points = flatten(0.5f, {0, 0}, {10, 5}, {20, 10}, {30, 15});
    ASSERT_EQ(points.size(), 1u);
    EXPECT_EQ(points[0].normal.x, -15);
    EXPECT_EQ(points[0].normal.y, 30);
}

TEST(Bezier, a_point_is_one_piece_without_a_normal)
{
    auto points = flatten(0.5f, {7, 7}, {7, 7}, {7, 7}, {7, 7});
    ASSERT_EQ(points.size(), 1u);
    EXPECT_EQ(std::hypot(points[0].normal.x, points[0].normal.y), 0);
}

TEST(Bezier, the_chords_of_an_arc_stay_within_the_flatness)
{
    PDIpoint last{1000, 0};
    for (auto [point, normal] : flatten(0.5f, last, {1000, 552.3f}, {552.3f, 1000}, {0, 1000})) {
        EXPECT_NEAR(std::hypot(point.x + last.x, point.y + last.y) / 2, 1000, 0.5);
        // The normal is the tangent turned by a quarter turn, which on this arc points to the
        // centre; negated, it has the direction of the point itself.
        EXPECT_NEAR(std::atan2(-normal.y, -normal.x), std::atan2(point.y, point.x), 0.005);
        last = point;
    }
    EXPECT_EQ(last.y, 1000);
}

TEST(Bezier, ends_when_it_never_gets_flat)
{
    // NaN fails the comparisons in is_between(), so only the depth limit of 10 ends the halving,
    // after 2^10 pieces.
    EXPECT_EQ(flatten(1, {0, 0}, {NAN, 0}, {0, INFINITY}, {1, 1}).size(), 1024u);
}

}  // namespace
