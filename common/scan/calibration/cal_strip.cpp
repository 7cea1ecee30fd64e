#include "common/scan/calibration/cal_strip.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "common/base/debug/assert.h"
#include "common/scan/support/scanlog.h"
#include "kits/board/cpu.h"

namespace {

constexpr std::uint32_t rows_to_average = 60;
constexpr std::uint32_t edge_rows = 10;  // left out at the strip's edge

// The rows' mean values.
struct row_means {
    std::array<std::uint32_t, cal_most_rows> value;
    std::uint32_t count, threshold;

    bool is_white(std::uint32_t row) const { return value[row] > threshold; }
    // The first such row, from `row` on; the count when there is none.
    std::uint32_t find_white(std::uint32_t row) const
    {
        while (row < count && !is_white(row))
            ++row;
        return row;
    }
    std::uint32_t find_dark(std::uint32_t row) const
    {
        while (row < count && is_white(row))
            ++row;
        return row;
    }
};

void measure_rows(const std::uint16_t *samples, std::uint32_t ppr, row_means &means)
{
    constexpr std::uint32_t saturated = 65000;
    std::uint32_t max = 0, min = 0xFFFF;
    for (std::uint32_t row = 0; row < means.count; ++row, samples += ppr) {
        const std::uint32_t mean = static_cast<std::uint32_t>(
            std::accumulate(samples, samples + ppr, std::uint64_t{}) / ppr);
        means.value[row] = mean;
        if (mean <= saturated) {
            max = std::max(max, mean);
            min = std::min(min, mean);
        }
        cpu_relax();
    }
    // Half the distance from dark to white. That is below their middle, so dimmer rows count as
    // white, too.
    means.threshold = max > min ? (max - min) / 2 : 0;
    scanlog_print2("find_cal_strip min=%d max=%d threshold=%d\n", min, max, means.threshold);
}

}  // namespace

void average_lines(const std::uint16_t *samples, std::uint32_t num_rows,
                   std::span<std::uint16_t> line)
{
    scanlog_print2("%s num_rows=%d ppr==%d\n", __func__, num_rows, line.size());
    DBG_ASSERT_TEXT("num_rows>0", num_rows > 0);
    if (num_rows > rows_to_average) {
        scanlog_print2("%s ppr=%d max=%d so will only average rows=%d\n", __func__, line.size(),
                       rows_to_average, rows_to_average);
        num_rows = rows_to_average;
    }
    std::array<std::uint16_t, rows_to_average> column;
    const auto values = std::span{column}.first(num_rows);
    const std::uint32_t middle = num_rows / 2;
    for (std::size_t x = 0; x < line.size(); ++x) {
        for (std::uint32_t row = 0; row < num_rows; ++row)
            values[row] = samples[row * line.size() + x];
        // The mean of the middle value and the next higher one, which lies somewhere behind it.
        std::ranges::nth_element(values, values.begin() + middle);
        const auto higher = values.subspan(middle + 1);
        const std::uint16_t next = higher.empty() ? values[middle] : std::ranges::min(higher);
        line[x] = static_cast<std::uint16_t>((values[middle] + next) / 2);
        if (x % 64 == 0)
            cpu_relax();
    }
}

cal_error find_cal_strip(const std::uint16_t *samples, std::uint32_t ppr, std::uint32_t nr,
                         std::uint32_t &start, std::uint32_t &end)
{
    scanlog_print2("%s ppr=%lu nr=%lu\n", __func__, ppr, nr);
    start = end = 0;
    if (nr > cal_most_rows) {
        scanlog_print1("%s num_rows=%ld too big\n", __func__, nr);
        return CALERR_TOO_MANY_ROWS;
    }
    if (nr < rows_to_average) {
        scanlog_print1("%s num_rows=%ld too small\n", __func__, nr);
        end = nr;
        return CALERR_NONE;
    }
    row_means means{.count = nr};
    measure_rows(samples, ppr, means);
    const std::uint32_t starting_edge = means.find_white(0);
    if (starting_edge == nr) {
        scanlog_print1("%s failed to find leading edge\n", __func__);
        return CALERR_NO_STRIP;
    }
    const std::uint32_t ending_edge = means.find_dark(starting_edge);
    scanlog_print2("%s starting_edge=%u ending_edge=%u\n", __func__, starting_edge, ending_edge);
    if (ending_edge == nr)
        scanlog_print1("%s failed to find trailing edge,start_edge=%d,threshold=%d\n", __func__,
                       starting_edge, means.threshold);
    // The rows before the trailing edge are the ones that the motor scans at full speed.
    const bool is_wide =
        ending_edge < nr && ending_edge - starting_edge > edge_rows + rows_to_average;
    end = is_wide ? ending_edge - edge_rows : starting_edge + edge_rows + rows_to_average;
    end = std::min(end, nr);
    start = end - rows_to_average;
    return CALERR_NONE;
}
