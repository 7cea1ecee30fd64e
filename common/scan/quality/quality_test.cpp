/*
 * Checks the arithmetic of tone lines by itself, then sends flat patches through the picture
 * enhancement and compares what comes out with what went in. The scanning tests share one path: a
 * constructor makes a scanvar, the test may change its settings, and scan() turns the patches into
 * sensor samples, enhances them and reads one pixel of each. Settings must therefore be changed
 * before scan(). The test still owns the scanvar afterwards and has to delete it.
 */
#include <cmath>

#include "common/scan/enhancement/pie_fixture.h"
#include "common/scan/quality/classes.h"
#include "common/scan/quality/tables.h"
#include "common/scan/quality/tone_line.h"

// --- tables

TEST(ToneLine, turns_about_its_middle)
{
    constexpr tone_line diagonal{{0, 0}, {1024, 1024}};
    constexpr struct {
        // The angle is the contrast times 45 degrees, so 1.5 gives 67.5. A contrast of 2 would
        // make the line vertical and 3 would tip it over, so both stop at the same limit just
        // short of 90 degrees.
        float contrast;
        double angle;
    } cases[] = {{1.5, 3 * M_PI / 8},
                 {0.5, M_PI / 8},
                 {2, M_PI / 2 - M_PI / 1000},
                 {3, M_PI / 2 - M_PI / 1000}};
    for (const auto &[contrast, angle] : cases) {
        tone_line turned = tone_line_rotate(contrast, diagonal);
        tone_point half = turned.white - tone_line_midpoint(turned);
        EXPECT_NEAR(std::atan2(half.y, half.x), angle, 1e-3) << contrast;
        // Half the diagonal of a 1024 by 1024 square is about 724, and turning must not change
        // that.
        EXPECT_NEAR(std::hypot(half.x, half.y), 512 * std::sqrt(2), 0.01);
        EXPECT_NEAR(tone_line_midpoint(turned).x, 512, 0.01);
    }
}

TEST(ToneLine, gives_black_and_white_beyond_its_ends)
{
    std::uint32_t table[1024];
    // Heights go up to 1024, but entries only to 255. Place 600 is half way, so its height of 512
    // becomes 512 / 4 = 128. At 800, 1024 / 4 would be 256, which is held at 255.
    tone_line_fill_lut(table, {{400, 0}, {800, 1024}});
    EXPECT_EQ(table[400], 0u);
    EXPECT_EQ(table[600], 128u);
    EXPECT_EQ(table[800], 255u);
}

namespace {

class ScanQuality : public pie_test {
protected:
    struct patch {
        int red, green, blue;
    };

    // Scans patches side by side, and returns the middle of each.
    std::vector<patch> scan(scanvar *sv, std::span<const patch> patches)
    {
        constexpr std::uint32_t size = 32;
        bool color = sv->cmode == SCAN_CMODE_COLOR;
        // Patches are vertical strips of 32 pixels, so x / size finds the patch: with three of
        // them the picture is 96 wide, and x = 70 lies in patch 2.
        sensor_picture from{size * static_cast<std::uint32_t>(patches.size()), 64, color ? 3u : 1u};
        for (std::uint32_t y = 0; y < from.height; ++y) {
            for (std::uint32_t x = 0; x < from.width; ++x) {
                const patch &here = patches[x / size];
                const int levels[] = {here.red, here.green, here.blue};
                for (std::uint32_t i = 0; i < from.planes; ++i)
                    from.row(i, y)[x] = sensed(*sv, levels[color ? i : 1]);  // grey by green light
            }
        }
        finished_picture result = enhance(sv, from);
        constexpr std::uint32_t row = 20;                                 // away from the edges
        const std::uint32_t green = color ? 1 : 0, blue = color ? 2 : 0;  // a grey is all three
        std::vector<patch> found;
        for (std::uint32_t i = 0; i < patches.size(); ++i) {
            // The centre column is about 16 pixels from either neighbour, beyond the reach of a 5
            // x 5 filter kernel. Patch 2 is read at 2 * 32 + 16 = 80.
            std::uint32_t x = i * size + size / 2;
            found.push_back({result.at(x, row), result.at(x, row, green), result.at(x, row, blue)});
        }
        return found;
    }
};

}  // namespace

// What lies on the glass comes back with the right greys, in grey and in colour.
TEST_F(ScanQuality, gives_greys_back_as_they_were)
{
    std::vector<patch> greys;
    for (int level : {0, 32, 64, 96, 128, 160, 192, 224, 255})
        greys.push_back({level, level, level});
    struct {
        scanvar *(*make)();
        int tolerance;  // wide for the copy, whose curve is made for paper
    } const cases[] = {{scanplat_new_smjob_mono_scan_scanvar, 4},
                       {scanplat_new_mono_copy_picture_scanvar, 20},
                       {scanplat_new_smjob_color_scan_scanvar, 4},
                       {scanplat_new_color_scan_scanvar, 4}};
    for (const auto &[make, tolerance] : cases) {
        scanvar *sv = make();
        std::vector<patch> found = scan(sv, greys);
        for (std::size_t i = 0; i < greys.size(); ++i) {
            const auto &[red, green, blue] = found[i];
            EXPECT_NEAR(red, greys[i].red, tolerance) << "class " << sv->id;
            // Only red is compared with the input. This ties green and blue to it, so that a tint
            // fails even within a wide tolerance. In a grey scan all three are the same sample.
            EXPECT_LE(std::max({red, green, blue}) - std::min({red, green, blue}), 2);
        }
        scanvar_delete(sv);
    }
}

TEST_F(ScanQuality, gives_colours_in_the_order_that_the_client_wants)
{
    constexpr patch orange[] = {{220, 120, 40}};
    scanvar *sv = scanplat_new_smjob_color_scan_scanvar();
    patch found = scan(sv, orange)[0];
    EXPECT_NEAR(found.red, 220, 5);
    EXPECT_NEAR(found.green, 120, 5);
    EXPECT_NEAR(found.blue, 40, 5);
    scanvar_delete(sv);
    sv = scanplat_new_color_scan_scanvar();
    patch blue_first = scan(sv, orange)[0];
    // Compared with the first result, not with the input, so the tolerance can be tighter: only
    // the order of the colours may differ between the two classes.
    EXPECT_NEAR(blue_first.red, found.blue, 2);
    EXPECT_NEAR(blue_first.blue, found.red, 2);
    scanvar_delete(sv);
}

TEST_F(ScanQuality, follows_the_users_brightness)
{
    constexpr patch greys[] = {{64, 64, 64}, {128, 128, 128}, {192, 192, 192}};
    for (auto make :
         {scanplat_new_smjob_mono_scan_scanvar, scanplat_new_smjob_color_scan_scanvar}) {
        // Each change gets a new scanvar, so 120 and 80 both start from the built-in settings and
        // don't add up.
        auto with = [&](auto change) {
            scanvar *sv = make();
            EXPECT_EQ(change(*sv), SCANERR_NONE);
            std::vector<patch> found = scan(sv, greys);
            scanvar_delete(sv);
            return found;
        };
        auto plain = with([](scanvar &) { return SCANERR_NONE; });
        auto bright = with([](scanvar &sv) { return scanvar_set_brightness(sv, 120); });
        auto dark = with([](scanvar &sv) { return scanvar_set_brightness(sv, 80); });
        EXPECT_GT(bright[1].green, plain[1].green + 8);
        EXPECT_LT(dark[1].green, plain[1].green - 8);
    }
}

TEST_F(ScanQuality, of_every_class_passes_the_selftest)
{
    // A misfit halts inside the selftest, so it shows there and not in the returned value.
    on_scan_task([] { EXPECT_EQ(scanvar_selftest(), SCANERR_NONE); });
}

// Equal clip levels, and brightness without limits, come from clients.
TEST_F(ScanQuality, survives_settings_without_sense)
{
    // The setters' results aren't checked, since they may refuse such values. The test only needs
    // every call to return.
    for (std::int32_t percent : {-2147483647, -1, 0, 100, 300, 2147483647}) {
        scanvar *sv = scanplat_new_mono_copy_text_scanvar();
        scanvar_set_black_white_clip_all(*sv, 200, 200);
        scanvar_set_brightness(*sv, percent);
        scanvar_set_contrast(*sv, percent);
        scanvar_set_sharpness(*sv, percent);
        scanvar_delete(sv);
        sv = scanplat_new_smjob_color_scan_scanvar();
        scanvar_set_brightness(*sv, percent);
        scanvar_set_contrast(*sv, percent);
        scanvar_set_rgb_tint(*sv, {percent, 0, 0});
        scanvar_delete(sv);
    }
}

// Even at its ends, ink stays black and paper white. Greys are white from about 222, 179, 130, 104
// and 82 on: see move_threshold() in tables.cpp.
TEST_F(ScanQuality, whitens_more_greys_in_black_and_white_with_more_brightness)
{
    std::vector<patch> greys;
    // Gives 0, 15, 30 and so on to 255, which makes 18 greys.
    for (int level = 0; level < 256; level += 15)
        greys.push_back({level, level, level});
    std::vector<std::ptrdiff_t> white;
    for (std::int32_t brightness : {0, 60, 100, 140, 200}) {
        scanvar *sv = scanplat_new_wsd_bw_scan_scanvar();
        EXPECT_EQ(scanvar_set_brightness(*sv, brightness), SCANERR_NONE);
        white.push_back(std::ranges::count_if(scan(sv, greys),
                                              [](const patch &found) { return found.red >= 128; }));
        scanvar_delete(sv);
    }
    // With the threshold near 222, only 225, 240 and 255 are white, which makes 3. Near 130, those
    // from 135 on are, which makes 9.
    EXPECT_THAT(white, testing::ElementsAre(3, 6, 9, 11, 12)) << "of 18 greys";
}
