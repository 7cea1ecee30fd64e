// correction_test.cpp: lines of a faulty sensor through the stages of PIC, and what its write DMA
// does with cancels and want of memory.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "common/scan/calibration/cal_run.h"
#include "common/scan/calibration/cal_table.h"
#include "common/scan/correction/pic_shading.h"
#include "common/scan/sensor/scan_lines_fixture.h"
#include "kits/board/bus.h"

namespace {

// Means over 64 rows keep the noise of single samples out of the calibration and out of the
// comparisons.
constexpr std::uint32_t rows = 64, rows_per_buffer = 10;
// Below the 65535 of a full sample, so that corrected pixels have some room above white before
// they clip.
constexpr double white = 60000;  // what calibrated pixels see of white

// How the shading table has its values: dark levels in units of so many samples, gains above 1 in
// fractions.
constexpr std::uint32_t dark_unit = 16, gain_unit = 1024;

}  // namespace

// The sensor's own faults, measured and corrected as a calibration does.
class CorrectedLines : public scan_lines_fixture {
protected:
    void SetUp() override
    {
        scan_lines_fixture::SetUp();
        constexpr std::uint8_t gain_of_one_and_a_half = 154;
        glass.set_gain(gain_of_one_and_a_half);
        exposure = {65, 100, 100};  // more red would saturate the pixels
    }

    // Takes 0 for black to 1 for white. The value is copied into the function, which is called
    // later, while rows are scanned.
    void show(double reflectance)
    {
        glass.light = [=](machine::lamp, unsigned) {
            return static_cast<std::uint16_t>(65535 * reflectance);
        };
    }

    // Each pixel's mean over the rows, plane by plane.
    std::vector<double> scan_even(scan_cmode cmode, double reflectance)
    {
        show(reflectance);
        std::vector<double> means;
        // The planes follow one another in the result, which is the order in which calibrate()
        // lays out the table's entries.
        for (const plane &colour : scan(cmode, 300, rows)) {
            for (std::uint32_t x = 0; x < width; ++x) {
                double sum = 0;
                for (std::uint32_t row = 0; row < rows; ++row)
                    sum += colour.at(row, x);
                means.push_back(sum / rows);
            }
        }
        return means;
    }

    // Both measurements must see the bare sensor, so no correction may be set when this is called.
    // It then leaves one in set_correction for the scans that follow.
    void calibrate(scan_cmode cmode)
    {
        std::vector<double> bright = scan_even(cmode, 1);
        std::vector<double> dark = scan_even(cmode, 0);
        auto bytes = static_cast<std::uint32_t>(bright.size() * lut_bytes_per_pixel);
        std::uint8_t *table = ice_dma_alloc_system(bytes);
        std::uint8_t *entry = table;
        for (std::size_t i = 0; i < bright.size(); ++i, entry += lut_bytes_per_pixel) {
            auto dsnu = static_cast<std::uint32_t>(std::lround(dark[i] / dark_unit));
            // Uses the dark level as rounded for the table, not as measured, so that the rounding
            // is made good at white. With dark 800 and bright 40800, dsnu is 50, the gain 1.5 and
            // prnu 512.
            double gain = white / (bright[i] - dark_unit * dsnu);
            // A gain of 5 would give (5 - 1) * 1024 = 4096, the first value that needs 13 bits.
            ASSERT_LT(gain, 5) << "more than an entry can hold";
            auto prnu = static_cast<std::uint32_t>(std::lround((gain - 1) * gain_unit));
            std::uint32_t word = prnu << 12 | dsnu;
            // The entries are packed without gaps, so only the word's lowest bytes are copied.
            std::copy_n(reinterpret_cast<const std::uint8_t *>(&word), lut_bytes_per_pixel, entry);
        }
        // The function is kept for later scans and holds the table by its address. The DMA is told
        // length and address before it is enabled and started, since it begins to fetch at once.
        set_correction = [table, bytes] {
            cal_config_setup_block();
            pic_prnudsnu_set_bypass_quad(true);
            pic_prnudsnu_set_bypass_all(false);
            pic_prnudsnu_dma_set_length(bytes);
            pic_prnudsnu_dma_set_lut(table);
            pic_prnudsnu_dma_enable(true);
            pic_prnudsnu_dma_start();
        };
    }
};

// How far the pixels lie apart, in parts of their mean.
double spread(const std::vector<double> &pixels)
{
    // For 90, 100 and 110 this gives 20 * 3 / 300 = 0.2.
    auto [least, most] = std::ranges::minmax(pixels);
    return (most - least) * static_cast<double>(pixels.size()) /
           std::accumulate(pixels.begin(), pixels.end(), 0.0);
}

TEST_F(CorrectedLines, are_even_in_grey_and_in_colour)
{
    for (scan_cmode cmode : {SCAN_CMODE_MONO, SCAN_CMODE_COLOR}) {
        // Drops the correction of the round before, which would otherwise be measured as if it
        // were the sensor.
        set_correction = [] {};
        EXPECT_GT(spread(scan_even(cmode, 1)), 0.2) << "the sensor has its faults";
        calibrate(cmode);
        EXPECT_LT(spread(scan_even(cmode, 1)), 0.01);
        // The table was made from black and white alone, so a grey in between shows that the
        // correction is linear: pixel 1000 has to come within 600 of 30000.
        std::vector<double> grey = scan_even(cmode, 0.5);
        EXPECT_LT(spread(grey), 0.015);
        EXPECT_NEAR(grey[1000], white / 2, white / 100);
        EXPECT_LT(std::ranges::max(scan_even(cmode, 0)), white / 200);
    }
}

TEST_F(CorrectedLines, pass_the_tone_table)
{
    calibrate(SCAN_CMODE_MONO);
    std::vector<std::uint32_t> negative(PIC_BDR_LUT_SIZE);  // light becomes dark
    // Entry 0 becomes 255, entry 400 becomes 155, and from 1020 on the entries are 0.
    for (std::uint32_t i = 0; i < negative.size(); ++i)
        negative[i] = 255 - std::min(i / 4, 255u);
    // Keeps a copy of the shading set before, since the assignment replaces it. Each scan then
    // loads both, shading first.
    set_correction = [&, shading = set_correction] {
        shading();
        pic_bdr_load(negative);
    };
    for (double reflectance : {0.1, 0.4, 0.8}) {
        show(reflectance);
        const std::uint16_t pixel = scan(SCAN_CMODE_MONO, 300, 1)[0].at(0, 1000);
        constexpr double level_of_8_bits = 257;  // in samples of 16 bits
        // At a reflectance of 0.4 the corrected sample is 24000, which is 93.4 in 8 bits, so about
        // 161.6 is expected from the negative.
        EXPECT_NEAR(pixel >> 8, 255 - reflectance * white / level_of_8_bits, 3) << reflectance;
        EXPECT_EQ(pixel >> 8, pixel & 0xFF) << "the table's 8 bits fill both bytes";
    }
}

TEST_F(CorrectedLines, can_be_mirrored)
{
    constexpr unsigned lit_dots = 4000;  // from the sensor's first on
    glass.light = [](machine::lamp, unsigned dot) {
        return static_cast<std::uint16_t>(dot < lit_dots ? 0xFFFF : 0);
    };
    // Nothing but the reversal is set. The limits below are wide because the pixels keep the
    // sensor's faults.
    set_correction = [] { pic_wdma_set_line_reverse(true); };
    plane row = scan(SCAN_CMODE_MONO, 300, 1)[0];
    EXPECT_LT(row.at(0, 100), 1000);
    EXPECT_GT(row.at(0, width - 100), 5000);
}

class InputCorrection : public scan_lines_fixture {};

TEST_F(InputCorrection, can_be_cancelled_at_any_row)
{
    std::uint32_t free_memory = scanmem_get_free();
    // The times reach from before the first row to well after the start, so that the cancel finds
    // the DMA with different numbers of buffers filled.
    for (std::chrono::microseconds after : {0us, 700us, 7000us, 30000us}) {
        constexpr std::uint32_t rows_to_scan = 4 * rows_per_buffer;
        open(SCAN_CMODE_COLOR, 300, rows_to_scan, rows_per_buffer);
        scif_queue_scmd(scif_with_pixels, sclkper, rows_to_scan);
        board.run_for(after);
        // The front end is stopped before the DMA is cancelled, so that no more rows arrive where
        // nothing takes them.
        scif_set_ctrl_bits(!scif_execute);
        pic_wdma_cancel();
        scan_msg_t message;
        // Buffers that were filled before the cancel have already been posted and belong to
        // whoever receives them. Left in the queue, they would be missing from the free memory.
        while (scos_mq_recv_timeout(scantask_get_msgq(), message, 0) == SCANERR_NONE) {
            auto *buffer = static_cast<icebuf *>(message.param3);
            icebuf_free(buffer);
        }
        close();
        scanimg_set_sensor_init_flag(true);
        EXPECT_EQ(scanmem_get_free(), free_memory);
    }
    EXPECT_EQ(scan(SCAN_CMODE_COLOR, 300, 20)[2].pixels.size(), 20 * width);
}

TEST_F(InputCorrection, opens_again_after_memory_was_short)
{
    // Read before the limit is changed, as it has to be put back for the second attempt.
    const std::uint32_t most = scanmem_limiter()->max;
    static constexpr std::uint8_t channel = 0;
    static constexpr int buffers = 4;
    auto open_channel = [] {
        constexpr std::int32_t total_rows = 40;
        constexpr std::uint32_t bytes_per_row = 64;
        return pic_wdma_open({&channel, 1}, buffers, total_rows, bytes_per_row);
    };
    auto limit_memory = [](std::uint32_t bytes) {
        mlimiter_init(scanmem_limiter(), 0, bytes);
        mlimiter_recompute(nullptr);
    };
    limit_memory(0);
    // Want of memory is told by a count of 0 and doesn't halt. The next open follows without a
    // close in between.
    EXPECT_EQ(open_channel(), 0);
    limit_memory(most);
    EXPECT_EQ(open_channel(), buffers);
    pic_wdma_close();
}

TEST_F(InputCorrection, fits_rows_to_the_dma)
{
    struct {
        std::uint32_t left, right, bits;
        pic_marg_fit fit;
        std::uint32_t fitted;
    } cases[] = {
        {0, 5100, 16, pic_marg_fit_up, 5104},
        {0, 5100, 16, pic_marg_fit_down, 5088},
        {0, 5100, 8, pic_marg_fit_up, 5120},
        {100, 105, 8, pic_marg_fit_down, 100},  // nothing is left
    };
    // Each case is copied, so right is both the input and, after the call, the fitted result. Rows
    // must be multiples of 32 bytes: 5100 samples of 2 bytes are 10200, which becomes 10208 or
    // 10176, that is 5104 or 5088 samples.
    for (auto [left, right, bits, fit, fitted] : cases) {
        EXPECT_EQ(pic_marg_calc_fit(left, right, bits, fit), SCANERR_NONE);
        EXPECT_EQ(right, fitted);
    }
    std::uint32_t right = 104;
    // A width of 4 is refused, while the 5 of the last case above is still fitted, if only to
    // nothing.
    EXPECT_EQ(pic_marg_calc_fit(100, right, 8, pic_marg_fit_down), SCANERR_INVALID_PARAM);
    constexpr std::uint32_t numerator = 1, denominator = 2, bits_per_pixel = 16;
    // Half of 1000 is 500 pixels or 1000 bytes, rounded up to 1024 bytes, which are 512 pixels.
    EXPECT_EQ(pic_hs_calc_row(1000, numerator, denominator, bits_per_pixel), 512u);
}

TEST_F(InputCorrection, halts_on_what_the_hardware_cannot_do)
{
    EXPECT_HALT(pic_prnudsnu_set_pdcr2_bits(28), "is_known");
    EXPECT_HALT(pic_prnudsnu_set_extra_prnu_bits(1, 3), "numbits >= -2 && numbits <= 2");
    EXPECT_HALT(pic_marg_set_right(3), "right >= 4");
    open(SCAN_CMODE_MONO, 300, 2 * rows_per_buffer, rows_per_buffer);
    icebuf *other = icebuf_new_with_data(10, 32, ICEBUF_TEST);
    auto load = [other](std::uint32_t rows_to_load, std::uint32_t bytes_per_row) {
        pic_wdma_get_manager().drv->load(0, other->data, bus_address(other->data), rows_to_load,
                                         bytes_per_row);
    };
    EXPECT_HALT(load(10, 32), "dma_regs->line_size==bytes_per_row");  // the open rows are longer
    // 1000 bytes differ from the open rows as well, so the text shows that alignment is checked
    // first.
    EXPECT_HALT(load(1, 1000), "ICE_DMA_IS_ALIGNED(bytes_per_row)");
}

// A row that finds no buffer is lost, so nothing after it can be trusted.
TEST_F(InputCorrection, halts_on_an_overflow)
{
    // There is room for the rows of one buffer only, so the eleventh row finds none. The halt
    // comes from the interrupt handler, and therefore while the board runs.
    open(SCAN_CMODE_MONO, 300, rows_per_buffer, rows_per_buffer);
    EXPECT_HALT(
        {
            scif_queue_scmd(scif_with_pixels, sclkper, rows_per_buffer + 1);
            board.run_for(100ms);
        },
        "pending_overflow");
}
