// The interpreter's pages on their way to the paper.
#include "common/base/memory/mlimiter.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/internal_page.h"
#include "common/print/reports/writer/text.h"
#include "common/print/reports/writer/writer.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "interpreter/alone/page_language.h"
#include "testing/printer_fixture.h"

class ReportPrinting : public printer_test {
protected:
    void SetUp() override
    {
        printer_test::SetUp();
        install_page_language();
    }

    // The report claims to have `counted` pages. `settings` are PJL lines before each page.
    void print_report(unsigned pages, unsigned counted, const std::string &settings = "")
    {
        static std::string report;
        static unsigned counted_pages;
        report.clear();
        for (unsigned i = 0; i < pages; ++i)
            report += page_language::pjl_job(settings);
        counted_pages = counted;
        constexpr std::uint8_t test_type = ipage_information;  // any would do
        ipage_set_builder(test_type, [](ipage_writer &writer, std::uint16_t, ipage_language) {
            ipage_put_string(writer, report);
            ipage_page_count = counted_pages;
            return 1;
        });
        mlimiter_start(mlimiter_by_name("ipage_print"));
        ASSERT_EQ(ipage_collect_page(test_type, 0, ipage_english), ipage_collected);
        ASSERT_TRUE(wait_until([] { return sjm_get_active_job_count() > 0; }));
    }
};

TEST_F(ReportPrinting, puts_the_page_at_the_printable_corner_of_its_own_paper)
{
    print_report(2, 2);
    ASSERT_TRUE(wait_until_idle());
    ASSERT_EQ(sheets.size(), 2u);
    EXPECT_EQ(sheets[0].size(), (machine::paper_size{4961, 7016})) << "A4";
    // All bytes of band 0 are 0, and those of band 1 are 1: their eighth dots are black.
    constexpr unsigned corner = 100, eighth_dot = corner + 7;
    constexpr unsigned second_band = corner + page_language::band_lines;
    EXPECT_EQ(sheets[0].dot(eighth_dot, second_band), 1u);
    EXPECT_EQ(sheets[0].dot(eighth_dot - 1, second_band), 0u);
    EXPECT_EQ(sheets[0].dot(eighth_dot, second_band - 1), 0u);
}

TEST_F(ReportPrinting, ends_the_job_with_its_data_when_pages_were_miscounted)
{
    print_report(1, 5);
    ASSERT_TRUE(wait_until_idle());
    print_report(2, 2);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 3u);
}

TEST_F(ReportPrinting, prints_the_next_report_whole_after_a_cancel)
{
    order("unload");
    print_report(200, 200);
    sjm_cancel_current_job();
    board.run_for(60s);
    ASSERT_TRUE(wait_until_idle());
    order("load auto");
    print_report(2, 2);
    ASSERT_TRUE(wait_until_idle());
    EXPECT_EQ(sheets.size(), 2u);
}

TEST_F(ReportPrinting, gives_each_report_the_same_density_unless_it_chooses_one)
{
    for (const char *settings : {"", "@PJL SET DENSITY=LEVEL4\r\n", ""}) {
        print_report(1, 1, settings);
        ASSERT_TRUE(wait_until_idle());
    }
    ASSERT_EQ(sheets.size(), 3u);
    EXPECT_GT(sheets[1].toner(), sheets[0].toner());
    EXPECT_EQ(sheets[2].toner(), sheets[0].toner());
}
