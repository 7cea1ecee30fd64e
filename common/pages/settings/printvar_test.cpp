#include "common/pages/settings/printvar.h"

#include "common/pages/settings/page_counters.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "testing/oid_values.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

namespace {

void start()
{
    start_platform();
    oid_controller_init();
    printvar_init();
}

PAGE_DATA completed(PAGE_DATA page)
{
    printvar_complete_page(page);
    return page;
}

}  // namespace

class PrintSettings : public power_test {};

TEST_F(PrintSettings, outlive_the_power_and_only_the_counters_a_reset)
{
    run([](test_board &) {
        start();
        const std::uint32_t size = media_a5;
        EXPECT_EQ(printvar_set_default_media_size(&size), 0);
        EXPECT_EQ(oid_set_string(OID_PRINT_CONSUMER_POSITION, 0, "Room 4"), 0);
        EXPECT_NE(oid_set_string(OID_PRINT_CONSUMER_POSITION, 0, std::string(64, 'x').c_str()), 0);
        for (media_size_t printed : {media_a4, media_letter, media_custom})
            page_counters_add(printed);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(completed({}).media_size, media_a5);
        EXPECT_EQ(text_of(OID_PRINT_CONSUMER_POSITION), "Room 4");
        nvram_reset_all(NVRAM_RESET_4);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_NE(completed({}).media_size, media_a5);
        EXPECT_NE(text_of(OID_PRINT_CONSUMER_POSITION), "Room 4");
        EXPECT_EQ(number_of(OID_PRINT_TOTAL_PAGE_COUNT), 3u);
        EXPECT_EQ(number_of(OID_PRINT_A4_LETTER_PAGE_COUNT), 2u);
        EXPECT_EQ(number_of(OID_PRINT_OTHER_PAGE_COUNT), 1u);
    });
}

// Parsers keep the settings' write thread from running, as this test's own thread does.
TEST_F(PrintSettings, never_lose_a_count_that_was_read_when_the_power_fails)
{
    run([](test_board &) {
        start();
        page_counters_add(media_a4);
        EXPECT_EQ(number_of(OID_PRINT_TOTAL_PAGE_COUNT), 1u);
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(number_of(OID_PRINT_TOTAL_PAGE_COUNT), 1u);
    });
}

TEST_F(PrintSettings, replace_what_the_engine_cannot_do)
{
    run([](test_board &) {
        start();
        constexpr media_size_t no_size{8};
        constexpr media_type_t no_type{7};
        const media_size_t usual = completed({}).media_size;
        EXPECT_EQ(completed({.media_size = no_size}).media_size, usual);
        EXPECT_EQ(completed({.media_size = media_folio_alias}).media_size, media_folio);
        constexpr media_dims a3{29700, 42000};
        EXPECT_EQ(completed({.media_size = media_custom, .paper = a3}).media_size, usual);
        constexpr media_dims widest{media_custom_max.width, 20000};
        constexpr media_dims wider_by_a_millimetre{widest.width + 100, widest.height};
        EXPECT_EQ(completed({.media_size = media_custom, .paper = wider_by_a_millimetre}).paper,
                  widest);
        EXPECT_EQ(completed({.media_type = no_type}).media_type, media_type_plain);
        EXPECT_EQ(completed({.density = print_density_max + 1}).density, print_density_normal);
    });
}
