/*
 * Draws images through IMGimage and compares the finished pages with what the inverse matrix, the
 * halftone screen and the raster operation predict for each pixel. The main test does this for a
 * grid of random pictures under several clips and depths, where `picture` serves both to feed the
 * rows and to predict the result. The other tests let allocations fail at one request after
 * another, pass extreme matrices and sizes, and look at single properties such as very thin
 * images, the current fill and the trace output.
 */
#include "interpreter/graphics/image/image.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <random>
#include <set>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/image/image_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/render/bands/renderer.h"
#include "interpreter/render/blit/rop.h"

namespace {

// The order matters: a 1-bit row stores the index itself as its bit, so the first two must be no
// ink and full ink. expected_level() also takes index 0 for white.
constexpr std::uint8_t inks[] = {0, 255, 60, 140, 200};
constexpr int field = 400;  // each image has a square of the page to itself
// Combines the inks, but is stated on light, as PDIopcode() takes it.
constexpr std::uint8_t rop_xor_of_ink = ropForInk(ROP_SOURCE ^ ROP_DESTINATION);

struct picture : IMGsetupParams {
    int rows_given;  // may be fewer than announced
    bool source_opaque = true, pattern_opaque = true;
    std::uint8_t rop = ROP_SOURCE;
    unsigned seed = 0;

    // An index into `inks`. Neighbours are often equal.
    int shade(int x, int y) const
    {
        // The divisions make blocks of equal samples, 1 to 3 columns wide and 1 or 2 rows high. A
        // seed of 5 gives 3 columns and 2 rows.
        unsigned hash = (x / (1 + seed % 3) * 73856093u ^ y / (1 + seed % 2) * 19349663u) + seed;
        return (hash * 2654435761u >> 20) % (srcFormat == IMGSrc1Bit ? 2 : std::size(inks));
    }

    // Operation and transparency are set first, because the image takes the current ones. After a
    // failure the image has ended, so end() is called only if each row went well.
    DLresult draw() const
    {
        PDIopcode(rop);
        PDItransparent(source_opaque, pattern_opaque);
        IMGimage image;
        DLresult result = image.begin(pPDIstate, *this);
        for (int y = 0; y < rows_given && result == DL_SUCCESS; ++y) {
            if (image.wantsRow())
                write_row(y, image.row());
            result = image.putRow();
        }
        return result != DL_SUCCESS ? result : image.end();
    }

    void write_row(int y, std::span<std::uint8_t> row) const
    {
        // The 1-bit branch only sets bits, so what the buffer held before has to go. Sample 10
        // becomes bit 5 of byte 1.
        std::ranges::fill(row, 0);
        for (int x = 0; x < swidth; ++x)
            if (srcFormat == IMGSrc8Bit)
                row[x] = inks[shade(x, y)];
            else
                row[x / 8] |= shade(x, y) << (7 - x % 8);
    }
};

// Orthogonal pictures end on pixel edges, where they aren't stretched.
picture random_picture(std::mt19937 &random, PDIipoint centre)
{
    // Both ends can be picked, so mostly() is false for one value in four.
    auto pick = [&](int low, int high) { return low + int(random() % (high - low + 1)); };
    auto mostly = [&] { return pick(0, 3) != 0; };
    picture p;
    p.seed = random();
    p.srcFormat = pick(0, 2) ? IMGSrc8Bit : IMGSrc1Bit;
    p.clipped = true;
    // Even sizes have whole halves, which puts the edges of an upright picture on pixel edges
    // around a whole centre. The largest, 260 by 260, has a diagonal of about 368 and so stays
    // within its field of 400 at any angle.
    PDIipoint size{2 * pick(20, 130), 2 * pick(20, 130)};
    constexpr double scales[] = {1, 1, 2, 0.31, 3.7, 7, 40};
    double scale = scales[pick(0, 6)];
    // The number of samples is cut to a whole number, and `across` and `down` then make up for it:
    // 100 pixels at scale 40 give 2 samples of 50 pixels each.
    p.swidth = std::max<int>(size.x / scale, 1);
    p.sheight = std::max<int>(size.y / scale, 1);
    p.rows_given = mostly() ? p.sheight : pick(0, p.sheight);
    p.source_opaque = mostly();
    p.pattern_opaque = mostly();
    p.rop = mostly() ? ROP_SOURCE : rop_xor_of_ink;

    constexpr double slant = 0.0707;  // radians: 88 times that is nearly a full turn
    // Two pictures in three, on average, are turned by a multiple of 90 degrees, the others by a
    // slanting angle.
    double angle = pick(0, 2) ? pick(0, 3) * std::numbers::pi / 2 : pick(1, 88) * slant;
    // The cosine of a right angle comes out as about 6e-17. Rounding makes it 0, without which the
    // matrix would not be exactly upright.
    double cosine = std::round(std::cos(angle) * 1e9) / 1e9;
    double sine = std::round(std::sin(angle) * 1e9) / 1e9;
    double across = double(size.x) / p.swidth * (pick(0, 1) ? 1 : -1);
    double down = double(size.y) / p.sheight;
    p.Xform = {cosine * across, sine * across, -sine * down, cosine * down};
    // Where the middle of the picture lands without a translation. The difference to `centre` is
    // the translation that it needs.
    PDIdpoint half = matrixTransformDistance(p.Xform, {p.swidth / 2.0, p.sheight / 2.0});
    p.Xform.tx = centre.x - half.x;
    p.Xform.ty = centre.y - half.y;
    return p;
}

// What the screen makes of each ink, in levels of the device.
class halftones {
public:
    void take(int device_depth)
    {
        depth = device_depth;
        RefPtr<DLScreen> screen = PDI1currentScreen();
        size = {screen->width, screen->height};
        // The levels are stored by ink, then row, then column, which is the order that level()
        // relies on.
        for (std::uint8_t ink : inks)
            for (int y = 0; y < size.y; ++y)
                for (int x = 0; x < size.x; ++x) {
                    std::uint32_t word;
                    screen->flatSpan(ink, &word, x, y, 1);
                    // The single pixel stands in the highest bits of the word: with 2 bits a
                    // pixel, the shift is 30.
                    levels.push_back(word >> (32 - depth));
                }
    }

    int level(int shade, int x, int y) const
    {
        // The screen repeats across the page, so page coordinates are reduced by its size.
        return levels[(shade * size.y + y % size.y) * size.x + x % size.x];
    }

    int depth;

private:
    PDIipoint size;
    std::vector<int> levels;
};

// The lower half of each field is black before its image is drawn.
bool is_on_black(int y)
{
    return y % field >= field / 2;
}

// Takes `at` in samples and x, y in pixels of the page. A point outside the rows that were given
// shows the ground, which is either blank or full black.
int expected_level(const picture &p, const halftones &screen, PDIdpoint at, int x, int y)
{
    int under = is_on_black(y) ? (1 << screen.depth) - 1 : 0;
    if (at.x < 0 || at.y < 0 || at.x >= p.swidth || at.y >= p.rows_given)
        return under;
    // The conversion to int cuts towards 0, so the test for negative positions has to come first:
    // -0.5 would otherwise count as sample 0.
    int shade = p.shade(at.x, at.y), level = screen.level(shade, x, y);
    // With 1 bit a pixel counts as white if the screen leaves it blank, even within a grey sample.
    // With more bits only a sample without ink does.
    bool is_white = screen.depth == 1 ? level == 0 : shade == 0;
    if (is_white && !p.source_opaque)
        return under;
    // On 2 bits, level 1 over black gives 1 ^ 3 = 2, and over blank paper it stays 1.
    return p.rop == rop_xor_of_ink ? level ^ under : level;
}

// Counts the pixels of the picture's field that match no sample within `slack` pixels of their
// centre.
int wrong_pixels(const drawn_page &page, const picture &p, const halftones &screen,
                 PDIipoint centre, double slack, auto is_visible)
{
    PDIdmatrix inverse;
    matrixInvertDouble(p.Xform, inverse);
    int wrong = 0;
    // Fields in the first row and column are centred on the page's edge, so only their part with
    // coordinates from 0 up is looked at.
    for (int y = std::max(centre.y - field / 2, 0); y < centre.y + field / 2; ++y)
        for (int x = std::max(centre.x - field / 2, 0); x < centre.x + field / 2; ++x) {
            // Turns the share of ink back into a level: on 2 bits, two thirds become 2.
            int level = std::lround(page.ink(x, y) * ((1 << screen.depth) - 1));
            auto matches = [&](PDIdpoint shift) {
                PDIdpoint at{x + 0.5 + shift.x * slack, y + 0.5 + shift.y * slack};
                // A pixel that the clip hides is given a point outside the picture, so that the
                // bare ground is expected there.
                at = is_visible(x, y) ? matrixTransformPoint(inverse, at) : PDIdpoint{-1, -1};
                return level == expected_level(p, screen, at, x, y);
            };
            // The exact centre and eight points around it. One match is enough, so a pixel near
            // the border of two samples may show either of them.
            constexpr PDIdpoint shifts[] = {{0, 0}, {-1, -1}, {1, 1},  {-1, 1}, {1, -1},
                                            {0, 1}, {1, 0},   {0, -1}, {-1, 0}};
            if (std::ranges::none_of(shifts, matches))
                ++wrong;
        }
    return wrong;
}

// The values are part of the random seed of each scene.
enum clip_kind { no_clip, rectangle_clip, comb_clip };
enum method_choice { any_method, only_transform };

// The depth has to be that of the render model, as it tells how the screen's words and the page's
// ink are turned into levels.
struct scene {
    const char *name;
    int render_model, depth;
    clip_kind clip;
    method_choice method;
};

// GoogleTest finds this function by its name and uses it to print the parameter.
void PrintTo(const scene &scene, std::ostream *out)
{
    *out << scene.name;
}

// The right and lower ends lie outside: the centre of column 1998 is within the clip, that of
// column 1999 isn't.
constexpr PDIbox clip_rectangle{37, 411, 1999, 2020};

// The teeth of the comb are upright.
constexpr int first_tooth = 10, tooth_width = 70, tooth_distance = 100;

void clip_to_comb()
{
    // The teeth cover columns 10 to 79, 110 to 179 and so on.
    for (float x = first_tooth; x < 4000; x += tooth_distance)
        pathAddBox(pPDIstate, {x, 0, x + tooth_width, 4000});
    pathClipNonZero(pPDIstate);
    // The clip has been taken from the path by now, and the boxes must not become part of a later
    // path.
    pathReset(pPDIstate);
}

class ImagePixels : public testing::TestWithParam<scene> {};

TEST_P(ImagePixels, are_the_samples_under_the_inverse_matrix)
{
    const scene &scene = GetParam();
    // The same scene gets the same pictures in each run. Clip and method add at most 5, so scenes
    // that differ in depth, clip or method have different seeds.
    std::mt19937 random(scene.depth * 8 + scene.clip * 2 + scene.method);
    std::vector<std::pair<picture, PDIipoint>> pictures;
    for (int i = 0; i < 36; ++i) {
        // Picture 8, for example, is centred on (800, 400).
        PDIipoint centre{i % 6 * field, i / 6 * field};  // the page cuts some
        pictures.emplace_back(random_picture(random, centre), centre);
    }

    halftones screen;
    auto draw = [&] {
        PDI1beginObject(PDI_RASTER);
        screen.take(scene.depth);
        // Black bars on rows 200 to 399, 600 to 799 and so on, as is_on_black() has it. From the
        // second row of pictures on, a bar ends at their centre, so transparency and the exclusive
        // or meet both kinds of ground. The bars are drawn before the clip is set, because the
        // ground is expected outside it too.
        for (int y = field / 2; y < 6 * field; y += field)
            PDIRrectfill(pPDIstate, {0, y, 6 * field, y + field / 2 - 1});
        gsSetPixelPlacement(pPDIstate, CenterPixel);
        if (scene.clip == rectangle_clip)
            pathClipRectangle(pPDIstate, clip_rectangle);
        else if (scene.clip == comb_clip)
            clip_to_comb();
        // Set for each scene, also to 0, so that the choice of an earlier scene doesn't last.
        DBGsetMask(DBGSHAREDIMAGE, scene.method == only_transform ? IMG_ALWAYS_TRANSFORM : 0);
        for (const auto &[p, centre] : pictures)
            EXPECT_EQ(p.draw(), DL_SUCCESS);
    };
    drawn_page page = draw_page(PDI_PCLXL, draw, scene.render_model);

    auto is_visible = [&](int x, int y) {
        const PDIbox &box = clip_rectangle;
        if (scene.clip == rectangle_clip)
            return x >= box.x0 && x < box.x1 && y >= box.y0 && y < box.y1;
        // Column 79 gives 69 and is in a tooth; column 80 gives 70 and column 5 gives -5, and both
        // are hidden.
        int beyond_edge = x % tooth_distance - first_tooth;
        return scene.clip == no_clip || (beyond_edge >= 0 && beyond_edge < tooth_width);
    };
    // Large samples are drawn as shapes, whose edges are rounded a little. On pages of 2 bits the
    // band renderer enlarges others, from the edges of the pixels and not from their centres.
    double slack = scene.method == only_transform ? 1e-4 : scene.depth == 1 ? 0.05 : 1.01;
    for (const auto &[p, centre] : pictures)
        EXPECT_EQ(wrong_pixels(page, p, screen, centre, slack, is_visible), 0)
            << p.swidth << " x " << p.sheight << " (" << p.rows_given << ") by " << p.Xform.a << " "
            << p.Xform.b << " " << p.Xform.c << " " << p.Xform.d << ", mode " << int(p.srcFormat)
            << ", opaque " << p.source_opaque << p.pattern_opaque << ", rop " << int(p.rop);
}

INSTANTIATE_TEST_SUITE_P(
    , ImagePixels,
    testing::Values(scene{"transformed", OMrenderModel::G1, 1, no_clip, only_transform},
                    scene{"any_method", OMrenderModel::G1, 1, no_clip, any_method},
                    scene{"in_a_rectangle", OMrenderModel::G1, 1, rectangle_clip, any_method},
                    scene{"through_a_comb", OMrenderModel::G1, 1, comb_clip, any_method},
                    scene{"transformed_to_2_bits", OMrenderModel::G2, 2, comb_clip, only_transform},
                    scene{"any_method_to_2_bits", OMrenderModel::G2, 2, rectangle_clip,
                          any_method}));

// No render model has 8 bits, so the image goes straight to a band renderer.
TEST(Image, keeps_its_samples_on_a_device_of_8_bits)
{
    // Its rows run down the page, 2 pixels a sample, and each lies 3 pixels left of the one before.
    picture p{{.swidth = 40, .sheight = 30, .Xform = {0, 2, -3, 0, 95, 7}}};
    p.rows_given = 30;
    // None of the inks, so a white sample that was painted, which leaves 0, differs from one that
    // was left out.
    constexpr std::uint8_t background = 1;
    std::vector<std::uint8_t> pixels(100 * 100);
    auto draw = [&] {
        DLsurface surface{.width = 100, .height = 100, .colorFormat = colorFormatK8};
        DLSurfaceAddPlane(&surface, DLSurfaceDataMake(planeK, 100, 100, 100, pixels.data()));
        gsSetRenderFormat(pPDIstate, colorFormatK8);
        PDIRinstallContext(pPDIstate, DLRenderCreateContext(pPDIstate->space, surface, false));
        EXPECT_EQ(p.draw(), DL_SUCCESS);
        // The page itself isn't needed, as the renderer has written into `pixels`.
        DLabortpage();
    };
    for (bool opaque : {true, false}) {
        p.source_opaque = opaque;
        std::ranges::fill(pixels, background);
        draw_pages(PDI_PCLXL, draw);
        // The 40 columns cover rows 7 to 86 of the surface, and the 30 rows its columns 94 down to
        // 5. Source row 0 lies in columns 92 to 94, so (94 - x) / 3 finds the row.
        for (int y = 7; y < 87; ++y)
            for (int x = 5; x < 95; ++x) {
                int ink = inks[p.shade((y - 7) / 2, (94 - x) / 3)];
                ASSERT_EQ(pixels[y * 100 + x], ink || opaque ? ink : background) << x << ", " << y;
            }
    }
}

TEST(Image, gives_the_same_page_or_an_error_whichever_allocation_fails)
{
    picture slanted{{.swidth = 50, .sheight = 40, .Xform = {2, 1, -1, 2, 100, 10}}};
    slanted.rows_given = 40;
    slanted.source_opaque = false;
    picture bypassed{{.swidth = 50, .sheight = 40, .Xform = {2, 0, 0, 2, 300, 10}}};
    // Fewer rows than announced, so end() has to cut the patches that are left.
    bypassed.rows_given = 33;
    int errors = 0;
    auto draw = [&] {
        PDIMemCacheEnable(false);
        bool has_failed = true;
        // Each round lets one more request through than the last, until a round ends in which none
        // has failed.
        for (int served = 0; has_failed; ++served) {
            // The clip is built before requests begin to fail, so that the failures fall on the
            // images.
            clip_to_comb();
            bitfieldFailRequests(served, 3);
            bool is_drawn = slanted.draw() == DL_SUCCESS && bypassed.draw() == DL_SUCCESS;
            has_failed = bitfieldStopFailing();
            // A round can succeed although a request failed. Its page is then kept and must look
            // the same, while a round with an error leaves no page.
            if (is_drawn) {
                PDIformfeed();
            } else {
                ++errors;
                DLabortpage();
            }
            clipResetToPage(pPDIstate);
        }
        PDIMemCacheEnable(true);
    };
    std::vector<drawn_page> pages = draw_pages(PDI_PCLXL, draw, OMrenderModel::G2);
    // Guards against a loop that ends early and has compared next to nothing.
    EXPECT_GT(errors, 10);
    // The last page comes from the round without failures, and is the measure for the others.
    for (const drawn_page &page : pages)
        EXPECT_TRUE(page.pixels == pages.back().pixels);
}

TEST(Image, survives_any_matrix_and_size)
{
    // Zero is listed three times, so upright and degenerate matrices come up more often.
    constexpr double values[] = {0,      0,   0,    1,     -1,  0.5,      30,  1e-7,
                                 1e-300, 4e4, -3e9, 1e300, NAN, INFINITY, 2000};
    // The last size is above IMG_MAX_SOURCE_SIZE, so begin() must turn it down without an error.
    constexpr int sizes[] = {-1, 0, 1, 2, 33, 700, 65535, INT32_MAX};
    std::mt19937 random(1);
    auto any = [&](const auto &list) { return list[random() % std::size(list)]; };
    for (int model : {OMrenderModel::G1, OMrenderModel::G2})
        draw_pages(
            PDI_PCLXL,
            [&] {
                for (int i = 0; i < 800; ++i) {
                    picture p{{any(sizes), any(sizes), i % 2 ? IMGSrc1Bit : IMGSrc8Bit}};
                    p.Xform = {any(values), any(values), any(values),
                               any(values), any(values), any(values)};
                    // Three rows at most keep the huge heights quick, and a height of -1 gives
                    // none.
                    p.rows_given = std::clamp(p.sheight, 0, 3);
                    EXPECT_THAT(p.draw(), testing::AnyOf(DL_SUCCESS, DL_ALLOCFAIL));
                    DLabortpage();
                }
            },
            model);
}

TEST(Image, that_is_thinner_than_a_pixel_still_shows)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        IMGimage image;
        // The image lies between 200.2 and 200.3, where no pixel has its centre. It shows only
        // because an upright image is stretched to at least one pixel.
        image.begin(pPDIstate, {.swidth = 1, .sheight = 1, .Xform = {50, 0, 0, 0.1, 100, 200.2}});
        image.row()[0] = 255;
        // This is the only source row, so the drawing is done here and end() has nothing left to
        // do.
        image.putRow();
    });
    EXPECT_EQ(page.marks(), (PDIibox{100, 200, 149, 200}));
}

TEST(Image, is_painted_with_the_fill_also_when_its_pixels_are_huge)
{
    drawn_page page = draw_page(PDI_PCLXL, [] {
        PDItransparent(true, true);
        IMGimage image;
        for (int fill : {FILLblack, FILLxlGray}) {
            PDIXLsetGrayLevel(128);
            PDIsetfill(fill);
            // The second image goes below the first, so both can be measured on one page.
            double top = fill == FILLblack ? 0 : 96;
            image.begin(pPDIstate, {.swidth = 2,
                                    .sheight = 1,
                                    .srcFormat = IMGSrc1Bit,
                                    .Xform = {96, 0, 0, 96, 0, top}});
            image.row()[0] = 0x80;  // the left pixel has ink, the right one none
            image.putRow();
            // The image leaves the fill as it was.
            EXPECT_EQ(PDIRrectfill(pPDIstate, {500, 0, 509, 9}), DL_SUCCESS);
        }
    });
    EXPECT_EQ(page.tone({0, 0, 96, 96}), 1);
    EXPECT_NEAR(page.tone({0, 96, 96, 192}), 0.5, 0.05);
    // The right samples of both images, which have no ink and stay blank under either fill.
    EXPECT_EQ(page.tone({96, 0, 192, 192}), 0);
    // The second round paints this square last, in grey. A fill left black or white by the image
    // would give 1 or 0, both beyond the tolerance.
    EXPECT_NEAR(page.tone({500, 0, 510, 10}), 0.5, 0.3);
}

// One row of PCL 5 raster graphics.
constexpr std::string_view raster_job = "\033E\033*t300R\033*r1A\033*b1WU\033*rB\033E";

TEST(Image, is_traced_by_the_switch_of_the_shared_image_code)
{
    // Levels 2 to 5 hold IMG_TRACE_MAPPING and IMG_TRACE_SUMMARY.
    interpreter_run run = interpreter_run_job(raster_job, {.switches = {"-Dt2:5"}});
    EXPECT_THAT(run.console, testing::HasSubstr("srcFormat is IMGSrc1Bit"));
    EXPECT_THAT(run.console, testing::HasSubstr("inverseXform: [ 0.500000 "));  // 300 of 600 dpi
}

TEST(Image, says_what_it_found_no_memory_for)
{
    std::set<IMGshortage> shortages;
    draw_pages(PDI_PCLXL, [&] {
        PDIMemCacheEnable(false);
        bool has_failed = true;
        for (int served = 0; has_failed; ++served) {
            // Done before requests fail, so that the failures fall on the image. The screens are
            // freed in each round, so that the image has to ask for its thresholds again.
            PDIRprepareDrawing(pPDIstate);
            PDI1freeCreatedDLScreens();
            IMGimage image;
            bitfieldFailRequests(served);
            DLresult result = image.begin(
                pPDIstate, {.swidth = 1, .sheight = 1, .Xform = {9, 1, -1, 9, 100, 100}});
            if (result == DL_SUCCESS) {
                image.row()[0] = 255;
                result = image.putRow();
            }
            has_failed = bitfieldStopFailing();
            // The image has a valid shortage only after a failure, so successful rounds add
            // nothing.
            if (result != DL_SUCCESS)
                shortages.insert(image.shortage());
            DLabortpage();
        }
        PDIMemCacheEnable(true);
    });
    // Other shortages may turn up as well, but each of these must have been reported at least
    // once.
    EXPECT_THAT(shortages,
                testing::IsSupersetOf({IMG_NO_PATCH_TABLE, IMG_NO_THRESHOLDS, IMG_NO_SCAN_LINES,
                                       IMG_NO_PATCH, IMG_NO_PLANES, IMG_NO_MASK}));
}

}  // namespace
