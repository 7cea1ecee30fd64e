// feeder_test.cpp: sheets from the document feeder, through the stages behind PIE.
#include "common/base/memory/mlimiter.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/support/scanmem.h"
#include "machine/scanner/scan_mechanism.h"

namespace {

struct stages_case {
    const char *name;
    void (*change)(scanvar &sv);
    std::uint32_t bits_per_pixel;
};

std::shared_ptr<const machine::picture> short_sheet()
{
    constexpr unsigned width = 85, height = 40;
    auto sheet = std::make_shared<machine::picture>(width, height, 1,
                                                    std::vector<std::uint8_t>(width * height, 200));
    sheet->set_resolution(10);
    return sheet;
}

}  // namespace

class FeederStages : public scan_test, public testing::WithParamInterface<stages_case> {
protected:
    FeederStages() { has_mechanism = true; }
};

INSTANTIATE_TEST_SUITE_P(Scans, FeederStages,
                         testing::Values(stages_case{"smoothed",
                                                     [](scanvar &sv) { sv.sw_filter = 2; }, 8},
                                         stages_case{"halftone",
                                                     [](scanvar &sv) {
                                                         scanvar_set_use_hp(sv, true);
                                                         sv.hp_bpp = 1;
                                                     },
                                                     1}),
                         [](const auto &info) { return info.param.name; });

TEST_P(FeederStages, give_every_sheet)
{
    wait_for_scanner();
    board.scanner().document_feeder().load({short_sheet(), short_sheet()});
    board.scanner().touch_levers();
    scanvar *settings = scanplat_new_smjob_mono_scan_scanvar();
    scanvar_set_area(*settings, {0, 0, 850, 1100});
    scanvar_set_document_source(*settings, SCAN_DOC_ADF);
    GetParam().change(*settings);
    ASSERT_TRUE(client->scan(settings));
    ASSERT_EQ(client->pages.size(), 2u);
    for (const scanned_page &page : client->pages) {
        EXPECT_TRUE(page.has_ended && page.has_last_rows);
        EXPECT_EQ(page.size.bits_per_pixel, GetParam().bits_per_pixel);
        // An edge is known to a buffer's height.
        EXPECT_NEAR(page.pixels.size() / page.size.bytes_per_row(), 1200, 40);
    }
    scanvar_delete(settings);
    wait_for_scanner();
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}
