/*
 * Sends artificial sensor lines through the interleave block and PIC into memory, in four runs
 * that change between grey and colour. A run is set up from its end to its beginning: first PIC
 * and its write DMA, then the interleave block, and last the input rows made by bufsensor_run(),
 * so that a stage finds the next one ready. The pictest_run carries the channels and sizes from
 * one step to the next. Afterwards the test input and PIC are set up afresh, since the next run
 * starts from there.
 */
#include "common/scan/debug/selftests/cisxtest.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/debug/icetest/icetest.h"
#include "common/scan/debug/selftests/pictest.h"
#include "common/scan/debug/selftests/test_rows.h"
#include "common/scan/sensor/cisx.h"
#include "common/scan/support/scanlog.h"

namespace {

// Has to stay a multiple of 3, because fill() starts again with colour 0 whenever it is called.
constexpr std::uint32_t rows_per_buffer = 6;
constexpr cisx_segment segment = {.num_dummy = 84, .num_data = 1728};
constexpr cisxsensor test_sensor = {.num_segments = 3, .segments = {segment, segment, segment}};

// Counts only what is left once the dummy pixels are gone: 3 * 1728 = 5184 for the test sensor.
std::uint32_t data_pixels(const cisxsensor &sensor)
{
    std::uint32_t pixels = 0;
    for (const cisx_segment &part : sensor.segments)
        pixels += part.num_data;
    return pixels;
}

void dump_all()
{
    icetest_dump();
    cisx_dump();
    pic_dump();
}

SCANERR setup_pic(pictest_run &run)
{
    scanlog_print2("cisxtest_pic_setup ppr=%d total_rows=%d\n", run.pixels_per_row, run.total_rows);
    pic_setup_for_scan();
    constexpr std::uint32_t bits_per_pixel = 8;
    std::uint32_t right = run.pixels_per_row;
    // The fit may move the right margin down. The test needs the full width, so a moved margin
    // halts here.
    SCANERR scerr = pic_marg_calc_fit(0, right, bits_per_pixel, pic_marg_fit_down);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE && right == run.pixels_per_row, right);
    pic_wdma_set_bitpack_mode(pic_wdma_8_bits);
    pic_marg_set_left(0);
    // The right margin is the last pixel that counts, hence 5183 for 5184 pixels.
    pic_marg_set_right(run.pixels_per_row - 1);
    pic_marg_set_bypass(false);
    return pictest_setup_dma(run);
}

// Every row is the same line.
void fill(std::span<std::uint32_t> words, std::uint32_t rows, scan_cmode cmode,
          const std::vector<std::uint16_t> &line)
{
    // The line must not be empty, or this wraps around.
    auto last = static_cast<std::uint32_t>(line.size() - 1);
    std::uint32_t *word = words.data();
    for (std::uint32_t row = 0; row < rows; ++row) {
        std::uint32_t color = cmode == SCAN_CMODE_MONO ? ICETEST_MONO : row % 3;
        for (std::uint32_t i = 0; i <= last; ++i)
            *word++ = icetest_pixel(color, i, last, line[i]);
    }
}

SCANERR setup_input(scan_cmode cmode, std::uint32_t total_rows)
{
    scanlog_print2("cisxtest_icetest_setup cmode=%d total_rows=%d\n", cmode, total_rows);
    icetest_setup();
    std::vector<std::uint16_t> line = bufsensor_run(test_sensor);
    auto pixels = static_cast<std::uint32_t>(line.size());
    // In colour a row takes three lines of input, one for each colour: 30 rows make 90 lines, and
    // so 15 buffers of 6. The division rounds up, so that a remainder would get a buffer too.
    std::uint32_t rows = total_rows * (cmode == SCAN_CMODE_COLOR ? 3 : 1);
    int num_buffers = static_cast<int>((rows + rows_per_buffer - 1) / rows_per_buffer);
    // A pixel takes a word of 4 bytes, and the dummy pixels count as well: 4 * 5436 bytes a line.
    int buffers_allocated =
        icetest_idma_open(num_buffers, static_cast<std::int32_t>(rows), 4 * pixels);
    DBG_ASSERT_VALUE(buffers_allocated == num_buffers, buffers_allocated);
    icetest_set_input_type(icetest_usual_input);
    return test_rows_fill_input(rows, rows_per_buffer, pixels,
                                [&](std::span<std::uint32_t> words, std::uint32_t num_rows) {
                                    fill(words, num_rows, cmode, line);
                                });
}

SCANERR cisx_test_simple(scan_cmode cmode, std::uint32_t total_rows)
{
    std::uint32_t pixels = data_pixels(test_sensor);
    scanlog_print2("%s cmode=%d ppr=%d total_rows=%d\n", __func__, cmode, pixels, total_rows);
    // The rows fill a sixth of the buffers. Closing the channels frees the others, too.
    pictest_run run{.buffers_per_channel = static_cast<int>(total_rows),
                    .total_rows = total_rows,
                    .rows_per_buffer = rows_per_buffer,
                    .pixels_per_row = pixels,
                    .bytes_per_row = pixels};
    pictest_set_colors(cmode, run);
    SCANERR scerr = setup_pic(run);
    if (scerr != SCANERR_NONE)
        return scerr;
    cisx_set_cbiout_pace();
    constexpr std::uint32_t num_sensors = 0;
    scerr = cisx_open(cmode, test_sensor, num_sensors);
    DBG_ASSERT_VALUE(scerr == SCANERR_NONE, scerr);
    cisx_start();
    cisx_irq_disable_all();

    scerr = setup_input(cmode, total_rows);
    // The block's interrupts are off here, so a fault while the input was prepared shows only in
    // this register. The dump has to come before the assertion, which halts.
    if (std::uint32_t ipend = cisx_get_intpend(); ipend != 0) {
        dump_all();
        DBG_ASSERT_VALUE(0, ipend);
    }
    if (scerr == SCANERR_NONE) {
        cisx_irq_enable_all();
        scerr = test_rows_run(run.channels, dump_all);
    }
    // Also reached when the input could not be filled, because the channels are open and the block
    // is started by then.
    test_rows_stop(run.channels, scerr);
    cisx_sanity();
    cisx_close();
    icetest_setup();
    pic_setup_for_scan();
    cisx_set_cbiout_pace();
    scanlog_print2("%s done\n", __func__);
    return scerr;
}

}  // namespace

std::vector<std::uint16_t> bufsensor_run(const cisxsensor &sensor)
{
    constexpr std::uint16_t dummies[] = {0xAAAA, 0xBBBB, 0xCCCC};
    struct {
        std::uint32_t dummies_left, data_left;
        std::uint16_t next_value;
    } segments[3];
    std::uint32_t pixels = 0;
    std::uint32_t total = 0;
    // A segment's values begin where the data of the segments before it ends: at 0, 1728 and 3456
    // for the test sensor.
    for (unsigned i = 0; i < 3; ++i) {
        const cisx_segment &part = sensor.segments[i];
        segments[i] = {part.num_dummy, part.num_data, static_cast<std::uint16_t>(pixels)};
        pixels += part.num_data;
        total += part.num_dummy + part.num_data;
    }
    std::vector<std::uint16_t> line;
    // A segment that has nothing left loses its turn without adding a pixel. For the test sensor
    // the line starts with 84 rounds of 0xAAAA, 0xBBBB, 0xCCCC, goes on with 0, 1728, 3456, 1,
    // 1729, 3457, and ends with 5183 after 5436 pixels.
    for (unsigned turn = 0; line.size() < total; turn = (turn + 1) % 3) {
        auto &from = segments[turn];
        if (from.dummies_left > 0) {
            line.push_back(dummies[turn]);
            --from.dummies_left;
        } else if (from.data_left > 0) {
            line.push_back(from.next_value);
            ++from.next_value;
            --from.data_left;
        }
    }
    return line;
}

SCANERR cisx_test()
{
    constexpr std::uint32_t rows = 30;
    scanlog_print2("%s\n", __func__);
    // Grey also has to pass after grey, and after colour.
    for (scan_cmode cmode : {SCAN_CMODE_MONO, SCAN_CMODE_MONO, SCAN_CMODE_COLOR, SCAN_CMODE_MONO}) {
        SCANERR scerr = cisx_test_simple(cmode, rows);
        // A cancelled run ends the whole test, but doesn't count as a failure.
        if (scerr != SCANERR_NONE)
            return scerr == SCANERR_CANCELLED ? SCANERR_NONE : scerr;
    }
    scanlog_print1("%s done\n", __func__);
    return SCANERR_NONE;
}
