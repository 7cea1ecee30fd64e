// cutter_test.cpp: pages cut out of an endless row of buffers.
#include "common/scan/pipeline/pipe_cutter.h"

#include <string>
#include <vector>

#include "common/base/memory/mlimiter.h"
#include "common/scan/support/scanmem.h"
#include "testing/board_fixture.h"

namespace {

// Each row holds its number in its first bytes.
constexpr std::uint32_t bytes_per_row = 32;

// The first and the last row of each buffer that the cutter sends. "100-105>" ends a page.
std::string received;

void take_rows(std::uint8_t, icebuf &buffer, bool last)
{
    auto row_number = [&](std::uint32_t i) {
        return *reinterpret_cast<std::int32_t *>(buffer.data + i * bytes_per_row);
    };
    received += std::to_string(row_number(0)) + "-" +
                std::to_string(row_number(buffer.num_rows - 1)) + (last ? "> " : " ");
}

struct cut_case {
    const char *name;
    std::uint32_t rows_per_buffer;
    std::vector<std::int32_t> markers;  // by turns a page's first row and its last
    const char *pages;                  // as in `received`
    std::uint32_t page_rows = 1000;     // the most that a page may have
};

class CutPages : public board_test, public testing::WithParamInterface<cut_case> {};

}  // namespace

// A buffer is cut at one marker. The next one holds for the next buffer's first row, if it lies
// before that. A page that would begin below the end of its sheet begins with the sheet's last row.
INSTANTIATE_TEST_SUITE_P(
    Markers, CutPages,
    testing::Values(
        cut_case{"across_buffers", 20, {50, 105}, "50-59 60-79 80-99 100-105> "},
        cut_case{"at_the_edges_of_buffers", 20, {40, 79}, "40-59 60-79> "},
        cut_case{"three_pages",
                 20,
                 {10, 30, 90, 95, 100, 119},
                 "10-19 20-30> 90-99 100-100> 120-139 140-140> "},
        cut_case{
            "two_markers_in_one_buffer", 50, {10, 20, 110, 120}, "10-49 50-50> 110-149 150-150> "},
        cut_case{
            "of_long_sheets", 20, {10, 200, 260, 400}, "10-19 20-39 40-44> 260-279 280-294> ", 35},
        cut_case{"that_begin_below_their_sheet",
                 20,
                 {170, 105, 250, 290},
                 "105-119 120-120> 250-259 260-279 280-290> "},
        cut_case{"low_ones", 50, {10, 200, 260, 400}, "10-14> 260-264> ", 5},
        cut_case{"none", 20, {}, ""}),
    [](const auto &info) { return info.param.name; });

TEST_P(CutPages, begin_and_end_with_their_markers)
{
    mlimiter_start(scanmem_limiter());
    const auto [name, rows_per_buffer, markers, pages, page_rows] = GetParam();
    constexpr std::uint8_t channel = 0;
    received.clear();
    pipe_cutter_open(0, std::span{&channel, 1}, page_rows, take_rows, icebuf_free);
    for (std::int32_t marker : markers)
        pipe_cutter_add_marker(marker);
    constexpr std::int32_t total = 600;
    for (std::int32_t row = 0; row < total;) {
        icebuf *buffer = icebuf_new_with_data(rows_per_buffer, bytes_per_row, ICEBUF_TEST);
        ASSERT_TRUE(buffer);
        buffer->channel = channel;
        for (; buffer->num_rows < rows_per_buffer; ++buffer->num_rows)
            *reinterpret_cast<std::int32_t *>(buffer->data + buffer->num_rows * bytes_per_row) =
                row++;
        icebuf_map(*buffer);
        pipe_cutter_add_buffer(0, buffer);
    }
    pipe_cutter_flush();
    pipe_cutter_close();
    EXPECT_EQ(received, pages);
    EXPECT_EQ(scanmem_limiter()->current, 0u);
}
