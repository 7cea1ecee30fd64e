#include "common/copy/settings/copy_conf.h"

#include <cstring>

#include "common/pages/job/copier_state.h"
#include "common/pages/settings/printvar.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "testing/oid_values.h"
#include "testing/power_fixture.h"
#include "testing/settings_store.h"

namespace {

void start()
{
    start_platform();
    oid_controller_init();
    printvar_init();
    copyapp_init_copy_config();
}

}  // namespace

class CopySettings : public power_test {};

TEST_F(CopySettings, outlive_the_power_and_only_the_counters_a_reset)
{
    run([](test_board &) {
        start();
        EXPECT_TRUE(copyapp_nvram_set_num_copies(99));
        EXPECT_EQ(oid_set_uint32(OID_SCAN_COPY_LIGHT_DARK, 0, 9), 0);
        for (media_size_t size : {media_legal, media_a6, media_a4})
            copyapp_count_copy_page(size);
        copyapp_count_copy_scans(5, 2);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().copies, 99u);
        EXPECT_EQ(number_of(OID_SCAN_COPY_LIGHT_DARK), 9u);
        plat_set_restore_pending(1);
        nvram_shutdown();
    });
    run([](test_board &) {
        start();
        EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().copies, 1u);
        EXPECT_EQ(number_of(OID_SCAN_COPY_TOTAL_PAGE_COUNT), 3u);
        EXPECT_EQ(number_of(OID_SCAN_COPY_LEGAL_FOLIO_PAGE_COUNT), 1u);
        EXPECT_EQ(number_of(OID_SCAN_COPY_OTHER_PAGE_COUNT), 1u);
        EXPECT_EQ(number_of(OID_SCAN_COPY_TOTAL_ADFSCAN_PAGE_COUNT), 2u);
    });
}

TEST_F(CopySettings, refuse_what_cannot_be_copied_with)
{
    run([](test_board &) {
        start();
        const CopyConf before = copyapp_nvram_get_saved_copy_conf();
        EXPECT_FALSE(copyapp_nvram_set_resize(copy_resize_custom, copy_min_percentage - 1));
        EXPECT_FALSE(copyapp_nvram_set_resize(copy_resize_custom, copy_max_percentage + 1));
        constexpr std::uint32_t unknown_paper = 3;
        EXPECT_FALSE(copyapp_set_fp_paper_size(unknown_paper));
        EXPECT_FALSE(copyapp_nvram_set_num_copies(0));
        EXPECT_FALSE(copyapp_nvram_set_quality(copy_quality_count));
        CopyConf wrong = before;
        wrong.id_paper_size = unknown_paper;
        EXPECT_FALSE(copyapp_nvram_set_copy_conf(wrong));
        EXPECT_FALSE(copyapp_nvram_set_job_copy_conf(wrong));
        const CopyConf after = copyapp_nvram_get_saved_copy_conf();
        EXPECT_EQ(std::memcmp(&after, &before, sizeof after), 0);
        // Only a scale of the user's own choice has a percentage.
        EXPECT_TRUE(copyapp_nvram_set_resize(copy_legal_to_a4, 150));
        EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().resize_percentage, 100u);
    });
}

// Pages are counted and settings are read while a user's choices wait for their copy.
TEST_F(CopySettings, keep_the_choices_for_the_next_copy_until_a_setting_is_saved)
{
    run([](test_board &) {
        start();
        CopyConf choices = copyapp_nvram_get_saved_copy_conf();
        choices.copies = 7;
        EXPECT_TRUE(copyapp_nvram_set_job_copy_conf(choices));
        copyapp_count_copy_page(media_a4);
        EXPECT_EQ(copyapp_nvram_get_saved_copy_conf().copies, 1u);
        EXPECT_EQ(copyapp_nvram_get_job_copy_conf().copies, 7u);
        copyapp_nvram_set_contrast(3);
        EXPECT_EQ(copyapp_nvram_get_job_copy_conf().copies, 1u);
    });
}
