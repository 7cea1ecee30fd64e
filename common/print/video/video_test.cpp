// video_test.cpp: every kind of band reaches its place on the paper.
#include "common/devices/jbig/jbig.h"
#include "common/pages/settings/page_counters.h"
#include "testing/host_tool.h"
#include "testing/printer_fixture.h"
#include "testing/test_job.h"

namespace {

test_page as_jbig(test_page page)
{
    constexpr unsigned stripe_rows = 128;
    page.compress = [bits = page.width * page.bits_per_dot](std::string &band, unsigned rows,
                                                            compression_info_t &info) {
        std::string picture = "P4\n" + std::to_string(bits) + " " + std::to_string(rows) + "\n";
        // One layer (-q) of stripes (-s) with typical prediction (-p 8).
        const std::string command = "pbmtojbg -q -o 0 -m 0 -p 8 -s " + std::to_string(stripe_rows);
        // The record `info` replaces the header.
        band = run_host_tool(command, picture + band).substr(jbig_header_size);
        info.comp_type = COMPTYPE_JBIG;
        info.comp_details.jbig = {
            .XD = bits, .Yd = rows, .L0 = stripe_rows, .options = JBIG_OPTION_TPBON};
    };
    return page;
}

// Cuts the data of one band in half. The first band is 0.
test_page with_damage(test_page page, unsigned damaged_band)
{
    page.compress = [compress = page.compress, damaged_band, number = 0u](
                        std::string &band, unsigned rows, compression_info_t &info) mutable {
        if (compress)
            compress(band, rows, info);
        if (number == damaged_band)
            band.resize(band.size() / 2);
        ++number;
    };
    return page;
}

}  // namespace

class Video : public printer_test {};

TEST_F(Video, prints_plain_and_jbig_bands_of_each_depth_wherever_they_lie)
{
    std::vector<test_page> pages;
    for (unsigned bits : {1, 2, 4}) {
        const test_page layouts[] = {
            {.bits_per_dot = bits, .left = 101, .top = 97, .width = 333, .band_rows = 171},
            {.bits_per_dot = bits, .left = 0, .top = 0, .band_rows = 300},
            // Reaches over the paper's right and lower edges.
            {.bits_per_dot = bits, .left = 2203, .top = 3300, .band_rows = 300},
        };
        for (test_page page : layouts) {
            page.seed = static_cast<unsigned>(pages.size());
            pages.push_back(page);
            pages.push_back(as_jbig(page));
        }
    }
    pages.push_back({.band_rows = 1});
    pages.push_back({.left = 9000});  // beside the paper
    pages.push_back({.rows = 0});
    test_job job{pages};
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), pages.size());
    for (std::size_t i = 0; i < pages.size(); ++i)
        EXPECT_TRUE(same_sheet(sheets[i], expected_sheet(pages[i]))) << "page " << i;
}

TEST_F(Video, aborts_the_job_at_a_damaged_band_and_prints_the_next_job)
{
    test_page good, tall{.rows = 1000, .band_rows = 250};
    const struct {
        test_page page;
        std::size_t sheets;  // damage far down is found only when the sheet is under way
    } cases[] = {{with_damage(tall, 0), 1},
                 {with_damage(as_jbig(tall), 0), 1},
                 {with_damage(tall, 3), 2},
                 {with_damage(as_jbig(tall), 3), 2}};
    for (const auto &[damaged, count] : cases) {
        page_counters_clear();
        test_job job{{good, damaged, good}};
        ASSERT_TRUE(wait_until_idle());
        EXPECT_EQ(job.outcome(), print_job_event::aborted);
        ASSERT_EQ(sheets.size(), count);
        EXPECT_EQ(page_counters_get(pages_total), count);
        EXPECT_TRUE(same_sheet(sheets[0], expected_sheet(good)));
        sheets.clear();
    }
}
