// scan_lines_fixture.h: a board whose image sensor lies under a picture of the test's own, and the
// way of its lines through the scan blocks into memory.
#pragma once

#include <functional>
#include <vector>

#include "common/scan/correction/pic.h"
#include "common/scan/correction/pic_margins.h"
#include "common/scan/correction/pic_wdma.h"
#include "common/scan/front_end/ht82v42sccplite.h"
#include "common/scan/manager/scantask.h"
#include "common/scan/sensor/scanimg.h"
#include "common/scan/sensor/scif.h"
#include "common/scan/sensor/start_scan_blocks.h"
#include "machine/scanner/scanner.h"
#include "machine/soc/scan/image_sensor.h"
#include "testing/board_fixture.h"

// The front end has a gain of 1 and no offset.
class test_glass : public machine::scanner {
public:
    test_glass()
    {
        constexpr std::uint8_t no_offset = 128, gain_of_1 = 92;
        for (unsigned color = 0; color < 3; ++color)
            front_end_.write(machine::analog_front_end::reg_offsets + color, no_offset);
        set_gain(gain_of_1);
        front_end_.set_acquisition(true);
    }

    // Takes a code of the front end: see analog_front_end::gain().
    void set_gain(std::uint8_t code)
    {
        for (unsigned color = 0; color < 3; ++color)
            front_end_.write(machine::analog_front_end::reg_gains + color, code);
    }

    // What lies over a dot of the sensor, from 0 to 65535.
    std::function<std::uint16_t(machine::lamp, unsigned dot)> light = [](machine::lamp, unsigned) {
        return std::uint16_t{0xFFFF};
    };
    // Counts the lines the sensor has taken, for tests that check how many there were.
    int looks = 0;
    // The callback from on_line_sync(), kept so that a test can start the motor itself.
    std::function<void(machine::scan_motor)> start_of_motor;

    // Asks `light` again for every dot of every line, so a test may change the picture between
    // lines or let it depend on `looks`.
    row look(machine::lamp colour) override
    {
        ++looks;
        for (unsigned dot = 0; dot < sensor_dots; ++dot)
            dots_[dot] = light(colour, dot);
        return row{dots_};
    }
    machine::analog_front_end &converter() override { return front_end_; }
    void on_line_sync(std::function<void(machine::scan_motor)> start) override
    {
        start_of_motor = std::move(start);
    }

private:
    machine::analog_front_end front_end_;
    std::vector<std::uint16_t> dots_ = std::vector<std::uint16_t>(sensor_dots);
};

// A test calls open(), queues the lines with scif_queue_scmd(), then calls receive() and close();
// scan() does all of it for a still picture. open() sets the channels, width and line period that
// the later steps rely on.
class scan_lines_fixture : public board_test {
protected:
    // Rows lie one after another without gaps: with a width of 1200, column 5 of row 2 is pixel
    // 2405. The position isn't checked.
    struct plane {
        std::vector<std::uint16_t> pixels;
        std::uint32_t width;
        std::uint16_t at(std::uint32_t row, std::uint32_t x) const
        {
            return pixels[row * width + x];
        }
    };

    // The board has to exist before the blocks are set up on it. A derived fixture must call this
    // before its own steps.
    void SetUp() override
    {
        board_test::SetUp();
        ht82v42_sccplite_onetime_init();
        start_scan_blocks();
        board.scan().connect(glass);
        scanimg_set_sensor_init_flag(true);
    }

    // Handed to the sensor in open(), so a change must come before that.
    scanimg_percents exposure = {100, 100, 100};
    // Programs PIC beyond its defaults, for each scan.
    std::function<void()> set_correction = [] {};

    // Opens the sensor and PIC for rows of all active pixels, in buffers of `rows_per_buffer`.
    void open(scan_cmode cmode, std::uint32_t dpi, std::uint32_t rows,
              std::uint32_t rows_per_buffer)
    {
        constexpr std::uint32_t dark_pixels = machine::image_sensor::dark_pixels;
        // Static because `channels` keeps a view of it after this function returns.
        static constexpr std::uint8_t all[] = {0, 1, 2};
        channels = std::span{all}.first(cmode == SCAN_CMODE_COLOR ? 3 : 1);
        scanimg_open(cmode, dpi, scanimg_only_sensor_bit);
        ASSERT_EQ(scanimg_setup(), SCANERR_NONE);
        pic_setup_for_scan();
        // The dark pixels count for the line's period but not for the picture. PIC's right margin
        // is the last pixel kept, hence the 1 less: 2600 pixels with 40 dark ones would give a
        // width of 2560 and margins of 40 and 2599.
        width = scanimg_get_scanx() - dark_pixels;
        sclkper = scif_calc_sclkper(cmode, dpi, scanimg_get_scanx());
        pic_marg_set_left(dark_pixels);
        pic_marg_set_right(dark_pixels + width - 1);
        pic_marg_set_bypass(false);
        // Comes after the defaults and the margins, so that it can override them, and before any
        // line runs.
        set_correction();
        // `rows` must be a multiple of `rows_per_buffer`, as the division drops a remainder. 500
        // rows by 50 make 10 buffers.
        int buffers = static_cast<int>(rows / rows_per_buffer);
        ASSERT_GT(pic_wdma_open(channels, buffers, static_cast<std::int32_t>(rows), 2 * width), 0);
        for (std::uint8_t channel : channels) {
            ASSERT_EQ(ice_dma_setup_buffers(pic_wdma_get_manager(), channel, buffers,
                                            rows_per_buffer, 2 * width),
                      buffers);
            pic_wdma_channel_enable(channel);
            ice_dma_launch(pic_wdma_get_manager(), channel);
        }
        // The DMA is ready before the sensor and its clock start, so the first line already has
        // somewhere to go.
        pic_wdma_start_all();
        scanimg_set_exposure(scanimg_only_sensor, exposure);
        scanimg_run();
        scif_set_mcfg(scif_lines_free);
        scif_clock(true);
        scif_set_ctrl_bits(scif_execute);
    }

    // The rows of each channel, when all are there.
    std::vector<plane> receive()
    {
        // For each message, not for the whole scan.
        constexpr std::int32_t timeout_usec = 10'000'000;
        std::vector<plane> planes(channels.size());
        std::size_t unfinished_channels = channels.size();
        // Buffers of different channels may come in any mix, but those of one channel must come in
        // order, since their rows are simply appended. After a timeout the planes hold what has
        // arrived so far.
        while (unfinished_channels > 0) {
            scan_msg_t message;
            if (scos_mq_recv_timeout(scantask_get_msgq(), message, timeout_usec) != SCANERR_NONE) {
                ADD_FAILURE() << "rows are missing";
                break;
            }
            auto *buffer = static_cast<icebuf *>(message.param3);
            auto *pixels = reinterpret_cast<const std::uint16_t *>(buffer->data);
            // The channel's number serves as the index, which works because `channels` begins at 0
            // and has no gaps.
            plane &target = planes[buffer->channel];
            target.width = width;
            target.pixels.insert(target.pixels.end(), pixels, pixels + buffer->num_rows * width);
            if (ice_dma_is_last(message))
                --unfinished_channels;
            icebuf_free(buffer);
        }
        return planes;
    }

    // Stops the lines first, then takes down the DMA, and the sensor last. All buffers should have
    // been received by then.
    void close()
    {
        scif_set_ctrl_bits(!scif_execute);
        scif_clock(false);
        for (std::uint8_t channel : channels)
            pic_wdma_channel_disable(channel);
        pic_wdma_sanity();
        pic_wdma_close();
        scanimg_stop();
        scanimg_close();
    }

    // One buffer holds all the rows, so each channel sends a single message.
    std::vector<plane> scan(scan_cmode cmode, std::uint32_t dpi, std::uint32_t rows)
    {
        open(cmode, dpi, rows, rows);
        scif_queue_scmd(scif_with_pixels, sclkper, rows);
        std::vector<plane> planes = receive();
        close();
        return planes;
    }

    test_glass glass;
    std::span<const std::uint8_t> channels;
    // Pixels in a received row, without the dark ones.
    std::uint32_t width = 0;
    // The line period that goes with each scif_queue_scmd().
    std::uint32_t sclkper = 0;
};
