#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar_settings.h"
#include "common/scan/support/scan_config.h"
#include "common/scan/support/scands.h"
#include "testing/board_fixture.h"

class ScanSettings : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        sv = scanvar_new();
        ASSERT_TRUE(sv);
        sv->cmode = SCAN_CMODE_MONO;
    }

    scanvar *sv = nullptr;
};

TEST_F(ScanSettings, begin_with_a_letter_page_at_300_dpi)
{
    EXPECT_EQ(sv->user_area_hinch, (scan_rectangle{0, 0, 850, 1100}));
    EXPECT_EQ(scanvar_get_hw_dpi(*sv).horizontal, 300u);
    EXPECT_EQ(sv->pie_scale, (scan_scale{{1, 1}, {1, 1}}));
    EXPECT_TRUE(scanvar_is_fit(sv));
    EXPECT_EQ(scanvar_get_data_type(*sv), SCAN_DATA_TYPE_MONO);
}

TEST_F(ScanSettings, are_few_at_a_time)
{
    scanvar *others[SCANVAR_STACK_MAX - 1];
    for (scanvar *&other : others) {
        other = scanvar_new();
        ASSERT_TRUE(other);
    }
    EXPECT_EQ(scanvar_new(), nullptr);
    scanvar_delete(others[0]);
    EXPECT_EQ(others[0], nullptr);
    EXPECT_NE(scanvar_new(), nullptr);
}

struct resolution_case {
    const char *name;
    std::uint32_t source, dpi;
    std::uint32_t hardware_dpi;
    fraction scale;
    std::int32_t scaler;
};

class ScanResolution : public ScanSettings, public testing::WithParamInterface<resolution_case> {};

INSTANTIATE_TEST_SUITE_P(
    Sources, ScanResolution,
    testing::Values(
        resolution_case{"lowest", SCAN_DOC_FLATBED, 75, 300, {1, 4}, PIE_XY_SCALER_RAPR},
        resolution_case{"between", SCAN_DOC_FLATBED, 400, 600, {2, 3}, PIE_XY_SCALER_RAPR},
        resolution_case{"fitting", SCAN_DOC_FLATBED, 1200, 1200, {1, 1}, PIE_XY_SCALER_RAPR},
        resolution_case{"highest", SCAN_DOC_FLATBED, 9600, 1200, {8, 1}, PIE_XY_SCALER_LINEAR},
        resolution_case{"feeder", SCAN_DOC_ADF, 1200, 600, {2, 1}, PIE_XY_SCALER_LINEAR}),
    [](const auto &info) { return info.param.name; });

// Whichever of the two is set first.
TEST_P(ScanResolution, decides_hardware_and_scale)
{
    for (bool source_first : {true, false}) {
        scanvar_set_document_source(*sv, SCAN_DOC_FLATBED);
        scanvar_set_dpi(*sv, 300);
        if (source_first) {
            EXPECT_EQ(scanvar_set_document_source(*sv, GetParam().source), SCANERR_NONE);
        }
        EXPECT_EQ(scanvar_set_dpi(*sv, GetParam().dpi), SCANERR_NONE);
        if (!source_first) {
            EXPECT_EQ(scanvar_set_document_source(*sv, GetParam().source), SCANERR_NONE);
        }
        EXPECT_EQ(scanvar_get_hw_dpi(*sv).horizontal, GetParam().hardware_dpi);
        EXPECT_EQ(scanvar_get_hw_dpi(*sv).vertical, GetParam().hardware_dpi);
        EXPECT_EQ(sv->pie_scale, (scan_scale{GetParam().scale, GetParam().scale}));
        EXPECT_EQ(sv->xy_scaler_mode, GetParam().scaler);
        scanvar_set_area(*sv, {0, 0, 100, 100});  // the largest scales serve small areas only
        EXPECT_TRUE(scanvar_is_fit(sv));
    }
}

TEST_F(ScanSettings, refuse_scales_that_the_hardware_lacks)
{
    EXPECT_EQ(scanvar_set_xyscale(*sv, {{8, 1}, {1, 16}}), SCANERR_NONE);
    EXPECT_EQ(scanvar_set_xyscale(*sv, {{9, 1}, {1, 1}}), SCANERR_INVALID_PARAM);
    EXPECT_EQ(scanvar_set_xyscale(*sv, {{1, 1}, {1, 17}}), SCANERR_INVALID_PARAM);
    EXPECT_EQ(scanvar_set_xyscale(*sv, {{0, 1}, {1, 1}}), SCANERR_INVALID_PARAM);
    EXPECT_EQ(sv->scale, (scan_scale{{8, 1}, {1, 16}}));
    // Each fits, and both together don't.
    EXPECT_EQ(scanvar_set_dpi(*sv, 75), SCANERR_INVALID_PARAM);
    EXPECT_FALSE(scanvar_is_fit(sv));
    EXPECT_EQ(scanvar_set_dpi(*sv, 300), SCANERR_NONE);
    EXPECT_TRUE(scanvar_is_fit(sv));
}

TEST_F(ScanSettings, refuse_areas_beside_the_glass)
{
    const scan_rectangle bad[] = {{0, 0, 0, 100},  {0, 0, 100, -1},    {-1, 0, 100, 100},
                                  {0, -1, 100, 1}, {900, 0, 100, 100}, {0, 2000, 100, 100}};
    for (const scan_rectangle &area : bad)
        EXPECT_EQ(scanvar_set_area(*sv, area), SCANERR_INVALID_PARAM) << area.x << " " << area.y;
    EXPECT_EQ(scanvar_get_area(*sv), (scan_rectangle{0, 0, 850, 1100}));
}

TEST_F(ScanSettings, can_have_the_whole_width_of_the_sensor)
{
    scan_set_debug_flags(SCAN_CONFIG_NOXMARGINS);
    for (scan_doc_src source : {SCAN_DOC_FLATBED, SCAN_DOC_ADF}) {
        scanvar_set_document_source(*sv, source);
        EXPECT_EQ(scanvar_calc_pixel_area(*sv), SCANERR_NONE) << source;
        EXPECT_EQ(scanvar_get_pixel_area(*sv).x, 0);
    }
}

TEST_F(ScanSettings, choose_the_format_by_the_depth)
{
    sv->use_pie = true;
    sv->cmode = SCAN_CMODE_COLOR;
    EXPECT_EQ(scanvar_set_bpp(*sv, 24), SCANERR_NONE);
    EXPECT_EQ(scanvar_get_data_type(*sv), SCAN_DATA_TYPE_RGB);
    scanvar_set_pieout(*sv, PIE_PIXEL_RGBX);
    EXPECT_EQ(scanvar_set_bpp(*sv, 32), SCANERR_NONE);
    EXPECT_EQ(scanvar_get_data_type(*sv), SCAN_DATA_TYPE_RGBX);
    EXPECT_EQ(scanvar_set_bpp(*sv, 12), SCANERR_INVALID_PARAM);
    EXPECT_EQ(scanvar_set_bpp(*sv, 16), SCANERR_NONE);
    EXPECT_EQ(scanvar_get_data_type(*sv), SCAN_DATA_TYPE_PLANAR);
    EXPECT_EQ(scanvar_get_bpp(*sv), 16u);
}

// Hosts choose these one by one, and each alone would halt the scanner.
TEST_F(ScanSettings, fit_no_scan_when_they_contradict_each_other)
{
    struct {
        const char *name;
        void (*change)(scanvar &sv);
    } const changes[] = {
        {"no feeder", [](scanvar &) { scanplat_set_has_adf(false); }},
        {"second sensor", [](scanvar &sv) { sv.doc_src = SCAN_DOC_ADF_TWO_SENSORS; }},
        {"duplex", [](scanvar &sv) { sv.doc_src = SCAN_DOC_ADF_DUPLEX; }},
        {"planes", [](scanvar &sv) { sv.pieout = PIE_PIXEL_PLANE; }},
        {"grey from colour", [](scanvar &sv) { sv.pieout = PIE_PIXEL_MONO; }},
        {"colour from grey", [](scanvar &sv) { sv.cmode = SCAN_CMODE_MONO; }},
        {"halftoned colour", [](scanvar &sv) { sv.use_hp = true; }},
        {"shift mode",
         [](scanvar &sv) {
             sv.cis_colorshift_enable = true;
             sv.cis_colorshift_mmode[1] = 3;
         }},
        {"black above white", [](scanvar &sv) { sv.cal_black_digital[2] = 60000; }},
        {"long rows",
         [](scanvar &sv) {
             scanvar_set_xyscale(sv, {{8, 1}, {8, 1}});
             scanvar_set_dpi(sv, 600);
         }},
        {"dark LED", [](scanvar &sv) { sv.cal_led_pwm_valid = true; }},
    };
    for (const auto &[name, change] : changes) {
        scanplat_set_has_adf(true);
        scanvar *changed = scanplat_new_color_scan_scanvar();
        scanvar_set_document_source(*changed, SCAN_DOC_ADF);
        EXPECT_TRUE(scanvar_is_fit(changed));
        change(*changed);
        EXPECT_FALSE(scanvar_is_fit(changed)) << name;
        scanvar_delete(changed);
    }
}

TEST_F(ScanSettings, keep_named_values)
{
    constexpr int most_values = 12, longest_name = 31;
    std::uint8_t value = 0;
    EXPECT_EQ(scanvar_get_named_value(*sv, "a", value), SCANERR_NO_ENTRY);
    for (char name = 'a'; name < 'a' + most_values; ++name)
        EXPECT_EQ(scanvar_set_named_value(*sv, std::string(longest_name, name).c_str(), name),
                  SCANERR_NONE);
    EXPECT_EQ(scanvar_set_named_value(*sv, "z", 1), SCANERR_OUT_OF_MEMORY);
    EXPECT_EQ(scanvar_set_named_value(*sv, std::string(longest_name + 1, 'a').c_str(), 1),
              SCANERR_INVALID_PARAM);
    // The beginning of a name finds it, too.
    EXPECT_EQ(scanvar_get_named_value(*sv, "cc", value), SCANERR_NONE);
    EXPECT_EQ(value, 'c');
}

TEST(Fractions, are_kept_in_lowest_terms)
{
    EXPECT_EQ(fraction_reduce({6, 4}), (fraction{3, 2}));
    EXPECT_EQ(fraction_reduce({0, 5}), (fraction{0, 1}));
    EXPECT_EQ(fraction_multiply({2, 3}, {9, 4}), (fraction{3, 2}));
}
