#include "common/scan/to_host/scan_setup.h"

#include <functional>

#include "common/scan/manager/scan_fixture.h"
#include "common/scan/mechanism/scanmech.h"

class ScanSetup : public scan_test {
protected:
    static constexpr int glass = scan_wire_flatbed << scan_wire_source_bit;

    void SetUp() override
    {
        has_mechanism = true;  // it knows the margins
        scan_test::SetUp();
        scanplat_set_has_adf(true);
        wait_for_scanner();
    }

    SCANERR set_up(const scan_job_settings_t &settings)
    {
        SCANERR scerr = VerifySettings(settings);
        if (scerr == SCANERR_NONE)
            scerr = scanapp_create_scanvar(settings, false, sv);
        return scerr == SCANERR_NONE ? setup_scan_params(*sv, settings, choice) : scerr;
    }

    scanvar *sv = nullptr;
    scan_setup_choice choice;
};

TEST_F(ScanSetup, refuses_values_out_of_their_range)
{
    using settings_t = scan_job_settings_t;
    const std::function<void(settings_t &)> good[] = {
        [](settings_t &) {},
        [](settings_t &s) { s.window = {0, 100, 10, 110}; },  // top, left, bottom, right
        [](settings_t &s) { s.window.bottom = s.scannable_area.bottom; },
        [](settings_t &s) { s.data_type = SCAN_DATA_TYPE_PLANAR, s.bits_per_pixel = 16; },
        [](settings_t &s) {
            s.data_type = SCAN_DATA_TYPE_PLANAR, s.flags |= scan_wire_sends_calibration;
        },
    };
    const std::function<void(settings_t &)> bad[] = {
        [](settings_t &s) { s.window = {0, 100, 100, 109}; },  // too narrow
        [](settings_t &s) { s.window = {500, 0, 100, 100}; },  // upside down
        [](settings_t &s) { s.window = {-INT32_MAX, -INT32_MAX, INT32_MAX, INT32_MAX}; },
        [](settings_t &s) { s.resolution = 9600; },
        [](settings_t &s) { s.resolution = -1; },
        [](settings_t &s) { s.bits_per_pixel = 12; },
        [](settings_t &s) { s.gamma = 9; },
        [](settings_t &s) { s.scan_type = scan_wire_unknown_type + 1; },
        [](settings_t &s) { s.data_type = 0; },
        [](settings_t &s) { s.data_type = 256 + SCAN_DATA_TYPE_RGB; },
        [](settings_t &s) { s.x_denominator = 0; },
        [](settings_t &s) { s.y_numerator = 32768, s.y_denominator = 32767; },
        [](settings_t &s) { s.x_numerator = 9; },  // 8 times is the largest scale
    };
    for (std::size_t i = 0; i < std::size(good); ++i) {
        settings_t settings = scanapp_default_settings();
        good[i](settings);
        EXPECT_EQ(VerifySettings(settings), SCANERR_NONE) << i;
    }
    for (std::size_t i = 0; i < std::size(bad); ++i) {
        settings_t settings = scanapp_default_settings();
        bad[i](settings);
        EXPECT_EQ(VerifySettings(settings), SCANERR_INVALID_PARAM) << i;
    }
}

TEST_F(ScanSetup, makes_no_settings_for_unknown_sources_and_types)
{
    for (int source : {0, 4, 255}) {
        EXPECT_EQ(set_up({.flags = source << scan_wire_source_bit}), SCANERR_OUT_OF_MEMORY)
            << source;
        EXPECT_EQ(sv, nullptr);
    }
    EXPECT_EQ(set_up({.flags = glass, .scan_type = scan_wire_unknown_type}), SCANERR_INVALID_PARAM);
    EXPECT_EQ(sv, nullptr);
}

TEST_F(ScanSetup, puts_the_window_on_the_glass)
{
    scan_flatbed_margins glass_edges;
    ASSERT_EQ(scanmech_get_fb_margins(300, SCAN_CMODE_COLOR, glass_edges), SCANERR_NONE);
    const std::int32_t left_edge = glass_edges.left_margin_hinches_x;
    const std::int32_t right_edge = glass_edges.right_margin_hinches_x;
    // Windows are top, left, bottom and right, in hundredths of an inch. On the glass,
    // scan_setup.cpp corrects x by 1, 0 or -1, which depends on the resolution and the scan type,
    // and by 9 for a remote scan.
    struct {
        scan_job_settings_t wanted;
        std::int32_t x, width;
    } cases[] = {
        {{.resolution = 600, .flags = glass, .window = {0, 0, 500, 400}}, left_edge + 1, 400},
        {{.resolution = 600,
          .flags = glass,
          .data_type = SCAN_DATA_TYPE_MONO,
          .window = {0, 0, 500, 400},
          .scan_type = scan_wire_mono},
         left_edge - 1,
         400},
        {{.resolution = 300, .flags = glass, .window = {0, 100, 500, 864}},
         left_edge + 99,
         right_edge - left_edge - 100},
        {{.resolution = 200, .RemoteScan = 1, .flags = glass, .window = {0, 0, 500, 400}},
         left_edge + 9,
         400},
        {{.resolution = 300,
          .bits_per_pixel = 16,
          .RemoteScan = 1,
          .flags = glass,
          .data_type = SCAN_DATA_TYPE_XRGB},
         left_edge + 8,
         856},
    };
    for (const auto &[wanted, x, width] : cases) {
        ASSERT_EQ(set_up(wanted), SCANERR_NONE);
        EXPECT_EQ(scanvar_get_area(*sv).x, x);
        EXPECT_EQ(scanvar_get_area(*sv).width, width);
        EXPECT_EQ(sv->dpi, static_cast<std::uint32_t>(wanted.resolution));
        EXPECT_EQ(scanvar_get_bpp(*sv), wanted.scan_type == scan_wire_mono ? 8u : 24u);
        EXPECT_TRUE(scanvar_is_fit(sv));
        EXPECT_TRUE(choice.flatbed_chosen);
    }
}

TEST_F(ScanSetup, takes_the_feeder_if_there_is_one)
{
    const scan_job_settings_t both_sides{.resolution = 300,
                                         .flags = scan_wire_feeder_by_hand << scan_wire_source_bit};
    ASSERT_EQ(set_up(both_sides), SCANERR_NONE);
    EXPECT_EQ(sv->doc_src, SCAN_DOC_ADF);
    EXPECT_TRUE(choice.duplexscan);
    EXPECT_FALSE(choice.flatbed_chosen);
    EXPECT_FALSE(choice.started_from_adf) << "it is empty";

    scanplat_set_has_adf(false);
    ASSERT_EQ(set_up(both_sides), SCANERR_NONE);
    EXPECT_EQ(sv->doc_src, SCAN_DOC_FLATBED);
    EXPECT_FALSE(choice.duplexscan);
    EXPECT_TRUE(choice.flatbed_chosen);
    scanplat_set_has_adf(true);
}
