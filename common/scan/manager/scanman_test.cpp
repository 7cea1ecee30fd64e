#include "common/scan/manager/scan_fixture.h"

using testing::Each;

class ScanJob : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        wait_for_scanner();
        scan_set_debug_flags(SCAN_CONFIG_FAKESCAN);
    }

    // Until the client has the scanner.
    void take_scanner()
    {
        client->ask_for_scanner();
        ASSERT_TRUE(client->wait_for(MSG_ACKRECIPE));
    }
};

TEST_F(ScanJob, brings_the_made_page_to_its_client)
{
    take_scanner();
    scanvar *settings = scanplat_new_color_scan_scanvar();
    client->start(settings);
    ASSERT_TRUE(client->wait_for(MSG_SCAN_JOBEND));
    EXPECT_EQ(client->returned, settings);
    ASSERT_EQ(client->pages.size(), 1u);
    const scanned_page &page = client->pages[0];
    EXPECT_EQ(page.size.padded_pixels, 2560u);
    EXPECT_EQ(page.size.rows, 3300u);
    EXPECT_EQ(page.size.bits_per_pixel, 24u);
    EXPECT_EQ(page.type, SCAN_DATA_TYPE_RGB);
    EXPECT_TRUE(page.has_last_rows);
    EXPECT_TRUE(page.has_ended);
    ASSERT_EQ(page.pixels.size(), 3300u * page.size.bytes_per_row());
    EXPECT_THAT(page.row(0), Each('\0'));
    EXPECT_EQ(page.row(1).substr(0, 9), std::string("\0\0\0\xFF\0\0\xFF\0\0", 9)) << "red";
    EXPECT_EQ(page.row(17).substr(3, 3), std::string("\0\xFF\0", 3)) << "green";
    EXPECT_EQ(page.row(200).substr(3, 3), "\xFF\xFF\xFF");
    EXPECT_THAT(page.row(3299), Each('\0'));

    scanvar_delete(settings);
    client->finish();
    client->return_grant();
    wait_for_scanner();
    EXPECT_EQ(sjm_get_active_job_count(), 0u);
}
