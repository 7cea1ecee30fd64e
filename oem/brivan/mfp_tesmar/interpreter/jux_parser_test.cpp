#include "oem/brivan/mfp_tesmar/interpreter/jux_parser.h"

#include <algorithm>
#include <vector>

#include "common/base/memory/memory.h"
#include "common/base/memory/mlimiter.h"
#include "common/devices/timer/timer.h"
#include "common/print/parsers/pcl/page_output_queue.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/internal_page.h"
#include "common/print/reports/writer/text.h"
#include "common/print/reports/writer/writer.h"
#include "interpreter/alone/page_language.h"
#include "testing/board_fixture.h"

namespace {

// What the interpreter has put out.
struct {
    std::vector<jux_page> pages;
    std::vector<std::uint8_t> data;
    int jobs = 0;
    bool holds_pages = false;  // until the test calls jux_page_taken()
} printed;

constexpr jux_page_receiver receiver = {
    .page_start = [](const jux_page &page) { printed.pages.push_back(page); },
    .page_data =
        [](BigBuffer *band) {
            auto *bytes = static_cast<std::uint8_t *>(band->data);
            printed.data.insert(printed.data.end(), bytes, bytes + band->datalen);
            big_buffer_free(band);
        },
    .page_end =
        [] {
            if (!printed.holds_pages)
                jux_page_taken();
        },
    .job_end = [] { ++printed.jobs; },
};

// Any type of report would do.
constexpr std::uint8_t test_type = ipage_information;

ipage_collect_result print_report()
{
    return ipage_collect_page(test_type, 0, ipage_english);
}

int build_two_pages(ipage_writer &writer, std::uint16_t, ipage_language)
{
    for (int i = 0; i < 2; ++i) {
        ipage_put_string(writer, page_language::pjl_job());
        ipage_page_count += 1;
    }
    return 1;
}

}  // namespace

class JuxParser : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        timer_init();
        mlimiter_start(mlimiter_by_name("ipage_print"));
        jux_parser_init();
        jux_set_page_receiver(&receiver);
        board.run_for(1s);
        install_page_language();
    }
};

TEST_F(JuxParser, prints_the_printers_own_pages_band_by_band)
{
    ipage_set_builder(test_type, build_two_pages);
    ASSERT_EQ(print_report(), ipage_collected);
    EXPECT_EQ(print_report(), ipage_busy) << "one at a time";
    board.run_for(30s);

    ASSERT_EQ(printed.pages.size(), 2u);
    EXPECT_EQ(printed.jobs, 1);
    const jux_page &page = printed.pages.front();
    EXPECT_EQ(page.pixels_per_line, page_language::width);
    std::size_t line_bytes = page_language::width / 8;
    ASSERT_EQ(printed.data.size(), 2 * line_bytes * page.lines);
    for (int band = 0; band < page_language::bands; ++band)
        EXPECT_EQ(printed.data[band * line_bytes * page_language::band_lines], band);

    EXPECT_EQ(print_report(), ipage_collected) << "the buffer is free again";
}

TEST_F(JuxParser, goes_on_the_moment_the_print_path_has_taken_a_page)
{
    printed.holds_pages = true;
    ipage_set_builder(test_type, build_two_pages);
    ASSERT_EQ(print_report(), ipage_collected);
    board.run_for(5050ms);  // the first page is out by then, and the second waits
    ASSERT_EQ(printed.pages.size(), 1u);
    jux_page_taken();
    board.run_for(15ms);  // polls would be 100 ms apart
    EXPECT_EQ(printed.pages.size(), 2u);
}

// Whatever a job comes to, the printer can print its next report.
TEST_F(JuxParser, takes_the_next_job_after_one_without_pages)
{
    ipage_set_builder(test_type, [](ipage_writer &writer, std::uint16_t, ipage_language) {
        ipage_put_string(writer, "\x1b%-12345X@PJL INFO ID\r\n@PJL ECHO\r\n\x1b%-12345X");
        return 1;
    });
    ASSERT_EQ(print_report(), ipage_collected);
    board.run_for(30s);
    ipage_set_builder(test_type, build_two_pages);
    ASSERT_EQ(print_report(), ipage_collected);
    board.run_for(30s);
    EXPECT_EQ(printed.pages.size(), 2u);
}
