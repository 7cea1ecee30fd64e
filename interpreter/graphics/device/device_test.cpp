/*
 * Checks the arithmetic beneath drawing, from transforms and pixel rounding to dash phases, and
 * then how a device takes its size and origin. The matrix tests need just a bare PDIstate. Those
 * that use pPDIstate run inside draw_pages(), whose job sets it up, and only the last one looks at
 * pixels.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/device/drawing.h"

namespace {

TEST(Matrix, concatenates_in_the_order_of_user_space_and_inverts)
{
    PDIstate state;
    ctmInit(&state);
    ctmTranslate(&state, 100, 6000);
    ctmRotate(&state, 90);
    ctmScale(&state, 2, 4);

    // The change made last applies first: (10, 1) is scaled to (20, 4), turned to (4, -20) and
    // moved to (104, 5980).
    PDIpoint point = ctmTransformPoint(&state, {10, 1});
    EXPECT_EQ(point, (PDIpoint{104, 5980}));
    EXPECT_EQ(ctmInverseTransformPoint(&state, point), PDI_OK);
    EXPECT_EQ(point, (PDIpoint{10, 1}));
    // The stamp that ctmInit() gives. From there they count down.
    constexpr int first_stamp = std::numeric_limits<int>::max() - 1;
    EXPECT_EQ(ctmGet(&state).stamp, first_stamp - 3 * 2) << "each change takes two";
}

TEST(Matrix, keeps_a_singular_one_and_refuses_only_the_way_back)
{
    PDIstate state;
    ctmInit(&state);
    EXPECT_EQ(ctmScale(&state, 0, 1), PDI_SINGULAR);

    // Infinity times a scale of 0 is NaN in floating point, but the transform has to give 0.
    PDIpoint point{std::numeric_limits<float>::infinity(), 3};
    EXPECT_EQ(ctmTransformPoint(&state, point), (PDIpoint{0, 3}));
    EXPECT_EQ(ctmInverseTransformPoint(&state, point), PDI_SINGULAR);
    EXPECT_EQ(point.y, 3);
}

TEST(Matrix, is_taken_apart_into_what_made_it)
{
    PDIstate state;
    for (float angle : {0.f, 30.f, 90.f, 180.f, 200.f, 270.f}) {
        PDImatrixParts parts =
            matrixDecompose(matrixConcat(&state, matrixRotate(angle), matrixScale(2, 3)));
        EXPECT_NEAR(parts.angle, angle, 1e-4);
        EXPECT_NEAR(parts.xScale, 2, 1e-5) << angle;
        EXPECT_NEAR(parts.yScale, 3, 1e-5) << angle;
        EXPECT_NEAR(parts.skew, 0, 1e-4) << angle;
    }
}

TEST(PixelPlacement, rounds_floats_and_fixed_point_alike)
{
    struct {
        PPAxis axis;
        int (*start)(double);
        int end_shift;  // how far end(v) lies before start(v)
    } rules[] = {
        {{AnyPixelTouched, false}, [](double v) { return int(std::floor(v)); }, 0},
        {{AnyPixelTouched, true}, [](double v) { return int(std::ceil(v)) - 1; }, 0},
        {{CenterPixel, false}, [](double v) { return int(std::ceil(v - 0.5)); }, 1},
        {{CenterPixel, true}, [](double v) { return int(std::floor(v + 0.5)); }, 1},
    };
    // Steps of 1/256 are exact in float and double. The two rules of a kind differ only at ties:
    // at 128, or 0.5, the centre rules start at 0 and 1; at 256, or 1.0, the others start at 1 and
    // 0.
    for (const auto &rule : rules)
        for (std::int32_t fixed = -600; fixed <= 600; ++fixed) {
            int expected = rule.start(fixed / 256.0);
            ASSERT_EQ(rule.axis.start(fixed), expected) << fixed;
            ASSERT_EQ(rule.axis.start(fixed / 256.0f), expected) << fixed;
            ASSERT_EQ(rule.axis.end(fixed / 256.0), expected - rule.end_shift) << fixed;
        }
}

TEST(Dashes, have_their_phase_within_the_pattern)
{
    draw_pages(PDI_PCLXL, [] {
        const PDIdash &dash = gsGetDash(pPDIstate);
        const PDIdashEntry odd[] = {{0, 1}, {0, 2}, {0, 3}};
        // An odd pattern runs twice before it repeats, 2 * (1 + 2 + 3) = 12, and the phase is
        // taken modulo that: 13 gives 1, and -1 gives 11.
        for (auto [phase, expected] : {std::pair{13.f, 1.f}, {-1.f, 11.f}, {INFINITY, 0.f}}) {
            gsSetDashPattern(pPDIstate, phase, odd);
            EXPECT_EQ(dash.length, 12);
            EXPECT_EQ(dash.phase, expected);
        }
        std::vector<PDIdashEntry> many(51, {0, 1});
        gsSetDashPattern(pPDIstate, 0, many);
        EXPECT_EQ(dash.capacity, 100) << "it grows by 50";
        gsSetDashPattern(pPDIstate, 5, {});
        EXPECT_EQ(dash.phase, 0);
    });
}

TEST(Device, keeps_its_size_when_a_new_one_overflows)
{
    draw_pages(PDI_PCLXL, [] {
        auto resize = [](int width, int height) {
            return PDIRdimensions(pPDIstate, width, height, colorFormatK1, matrixIdentity());
        };
        EXPECT_EQ(resize(DEVCOORD_MAX, DEVCOORD_MAX), PDI_DIMENSIONS_OK);
        // One past the limit and a negative size get the same answer, and the width stays that of
        // the first call.
        EXPECT_EQ(resize(DEVCOORD_MAX + 1, 10), PDI_DIMENSIONS_OVERFLOW);
        EXPECT_EQ(resize(10, -1), PDI_DIMENSIONS_OVERFLOW);
        EXPECT_EQ(pPDIstate->CurrentDevice.PageWidth, DEVCOORD_MAX);
    });
}

TEST(Device, draws_from_its_origin_and_cuts_what_lies_far_off_the_page)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        PDIRsetOrigin(pPDIstate, {100, 200});
        PDIRxline(pPDIstate, 130, 205, 110);
        // In 16 bits this would lie on the page.
        PDIRrectfill(pPDIstate, {65536 + 300, 300, 65536 + 400, 400});
    });
    // The line's ends, given right to left, are 130 - 100 and 110 - 100. Cut to 16 bits, the
    // rectangle would start at 65836 - 100 - 65536 = 200 and widen the marks.
    EXPECT_EQ(page.marks(), (PDIibox{10, 5, 30, 5}));
}

}  // namespace
