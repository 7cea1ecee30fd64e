// pie_fixture.h: sends a picture through PIE, as the scan pipeline does.
#pragma once

#include <cmath>
#include <cstring>
#include <functional>
#include <optional>
#include <vector>

#include "common/scan/enhancement/pie.h"
#include "common/scan/enhancement/pie_dma.h"
#include "common/scan/enhancement/pie_scale.h"
#include "common/scan/enhancement/piems_dma.h"
#include "common/scan/enhancement/piemux.h"
#include "common/scan/manager/scan_fixture.h"
#include "common/scan/manager/scan_task_fixture.h"

// Samples of 16 bits, plane after plane, row by row.
struct sensor_picture {
    std::uint32_t width, height, planes;
    std::vector<std::uint16_t> samples;

    sensor_picture(std::uint32_t width, std::uint32_t height, std::uint32_t planes)
        : width{width}, height{height}, planes{planes}, samples(width * height * planes)
    {
    }
    std::uint16_t *row(std::uint32_t plane, std::uint32_t y)
    {
        return &samples[(plane * height + y) * width];
    }
};

struct finished_picture {
    std::uint32_t pixels, bytes_per_pixel;  // of each row
    std::vector<std::uint8_t> bytes;

    std::uint32_t rows() const
    {
        return static_cast<std::uint32_t>(bytes.size()) / (pixels * bytes_per_pixel);
    }
    int at(std::uint32_t x, std::uint32_t y, std::uint32_t color = 0) const
    {
        return bytes[(y * pixels + x) * bytes_per_pixel + color];
    }
};

class pie_test : public scan_test {
protected:
    void SetUp() override
    {
        scan_test::SetUp();
        wait_for_scanner();
    }

    // Runs the action on the scan task, and waits for its end.
    void on_scan_task(std::function<void()> action)
    {
        scan_task_call call{std::move(action)};
        queue_scan_task_call(call);
        ASSERT_TRUE(board.wait_until([&] { return call.is_done; }));
    }

    // Sends the picture through the stages that the scan uses. The sensor's buffers have so many
    // rows, or by default those of one strip.
    finished_picture enhance(scanvar *sv, sensor_picture &from, std::uint32_t rows_per_buffer = 0)
    {
        return enhance(sv, std::span{&from, 1}, rows_per_buffer).front();
    }

    // Two pictures of the same size come from two sensors at the same time.
    std::vector<finished_picture> enhance(scanvar *sv, std::span<sensor_picture> from,
                                          std::uint32_t rows_per_buffer = 0)
    {
        std::vector<finished_picture> result;
        on_scan_task([&] {
            scanvar_push(sv);
            result = run(*sv, from, rows_per_buffer);
            scanvar_pop();
        });
        return result;
    }

    // The light of an sRGB level, from 0 to 1.
    static double light_of(int level)
    {
        double value = level / 255.0;
        return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    }

    // What the PIC makes of a colour on the glass. Paper white gives the calibration's target.
    static std::uint16_t sensed(const scanvar &sv, int level)
    {
        auto sample = static_cast<std::uint32_t>(light_of(level) * sv.cal_white_digital[0]);
        if (!sv.pic_bdr_enable)
            return static_cast<std::uint16_t>(sample);
        // The table has 8 bits for each 64th sample value.
        return static_cast<std::uint16_t>(sv.pic_bdr_lut.data[sample / 64] * 0x101);
    }

private:
    static constexpr std::uint8_t channels[] = {0, 1, 2};
    // Buffers of each sensor on their way to PIE, and descriptors for them.
    static constexpr int most_buffers_in = 12, descriptors_in = 20;
    static constexpr int buffers_out = 8, rows_of_buffer_out = 48;
    static constexpr int sample_bits = 16;
    static constexpr std::int32_t extra_pad = 0;

    // Starts and ends PIE as pipe_start_pie() and pipe_finish_pie() do: what changes there may have
    // to change here. Those open PIE for one sensor only, and as a part of the whole pipeline.
    std::vector<finished_picture> run(const scanvar &sv, std::span<sensor_picture> sides,
                                      std::uint32_t rows_per_buffer)
    {
        const sensor_picture &from = sides.front();
        const int mode = sv.xy_scaler_mode;
        // Scale and strip are those of pipe_get_scale() and pipe_get_strip().
        const auto &[x, y] = sv.pie_scale;
        pie_scale scale{x.numer, x.denom, y.numer, y.denom};
        pie_xy_calc_scale(&scale, mode);
        pie_row row;
        pie_xy_calc_row(static_cast<std::int32_t>(from.width), sample_bits, sv.pieout, &scale,
                        extra_pad, mode, &row);
        pie_strip strip{.use_cs = pie_uses_colorshift(sv), .use_mf = sv.mf_enable, .use_xy = true};
        pie_calc_strip(&strip, scale.y_scale, mode);

        pie_reset();
        pie_interrupt_disable();
        pie_set_up_stages(sv, strip, from.width);

        auto expected = static_cast<std::int32_t>(from.height) - strip.overlap_rows;
        std::int32_t pixels_out, rows_out;
        pie_xy_scale(&scale, row.pixels_in, strip.xy_in, expected, extra_pad, mode, &pixels_out,
                     strip.wdma_out, &rows_out);
        std::span in{channels, from.planes}, out{channels, 1};
        for (std::uint8_t bank = 0; bank < sides.size(); ++bank)
            piems_dma_open_bank(bank);
        if (sides.size() > 1)
            piemux_open();
        auto bytes_in = static_cast<std::uint32_t>(row.bytes_in);
        auto bytes_out = static_cast<std::uint32_t>(row.bytes_out);

        // Open the read side.
        piems_rdma_open(in, descriptors_in, expected, bytes_in, strip.rdma_in);
        pie_pogo_config(sample_bits, from.planes == 3 ? PIE_PIXEL_PLANE : PIE_PIXEL_MONO);
        pie_set_up_strips(strip, scale);
        for (std::uint8_t channel : in)
            pie_rdma_channel_enable(channel);

        // Open the write side, with buffers for each sensor, and start.
        piems_wdma_open(out, buffers_out, expected, bytes_out, strip.wdma_out);
        pie_depogo_config(sv.pieout, static_cast<std::uint32_t>(strip.wdma_out),
                          static_cast<std::uint32_t>(pixels_out));
        for (std::uint8_t bank = 0; bank < sides.size(); ++bank) {
            piems_dma_set_bank(bank);
            piems_wdma_setup_buffers(0, buffers_out, rows_of_buffer_out, bytes_out);
        }
        piems_dma_set_bank(0);
        piems_wdma_set_scaler_strip(strip.xy_in, y.numer, y.denom, scale.y_scale);
        pie_wdma_channel_enable(0);
        piems_wdma_launch(0);
        piemux_start();
        pie_interrupt_enable();

        std::vector<finished_picture> result(
            sides.size(), {static_cast<std::uint32_t>(pixels_out), pie_bytes_per_pixel(sv.pieout)});
        if (rows_per_buffer == 0)
            rows_per_buffer = static_cast<std::uint32_t>(strip.rdma_in);
        pump(sides, bytes_in, rows_per_buffer, result);

        // Close both sides.
        for (std::uint8_t channel : in)
            pie_rdma_channel_disable(channel);
        pie_wdma_channel_disable(0);
        piems_rdma_sanity();
        piems_wdma_sanity();
        piems_rdma_close();
        piems_wdma_close();
        for (std::uint8_t bank = 0; bank < sides.size(); ++bank)
            piems_dma_close_bank(bank);
        piemux_close();
        for (const finished_picture &side : result)
            EXPECT_EQ(side.rows(), static_cast<std::uint32_t>(rows_out));
        return result;
    }

    // What one sensor has sent.
    struct sensor_side {
        std::uint32_t rows_sent = 0;
        int buffers_in_use = 0;
    };

    void feed(sensor_picture &from, std::uint8_t number, sensor_side &side,
              std::uint32_t bytes_per_row, std::uint32_t rows_per_buffer)
    {
        while (side.rows_sent < from.height && side.buffers_in_use < most_buffers_in) {
            std::uint32_t rows = std::min(rows_per_buffer, from.height - side.rows_sent);
            for (std::uint8_t plane = 0; plane < from.planes; ++plane) {
                icebuf *buffer = icebuf_new_with_data(rows_per_buffer, bytes_per_row, ICEBUF_TEST);
                buffer->num_rows = rows;
                for (std::uint32_t i = 0; i < rows; ++i)
                    std::memcpy(buffer->data + i * bytes_per_row,
                                from.row(plane, side.rows_sent + i), from.width * 2);
                icebuf_map(*buffer);
                buffer->channel = plane;
                buffer->sensor_num = number;
                piemux_add_ready(number, buffer);
                ++side.buffers_in_use;
            }
            side.rows_sent += rows;
        }
    }

    // Sends a buffer for each one that comes back, and collects the rows. Ends when no message
    // comes for a while: the last of the sensor's buffers come back after the last rows.
    void pump(std::span<sensor_picture> from, std::uint32_t bytes_per_row,
              std::uint32_t rows_per_buffer, std::vector<finished_picture> &result)
    {
        std::vector<sensor_side> sides(from.size());
        auto feed_side = [&](std::uint8_t number) {
            feed(from[number], number, sides[number], bytes_per_row, rows_per_buffer);
        };
        for (std::uint8_t i = 0; i < from.size(); ++i)
            feed_side(i);
        std::size_t unfinished = from.size();
        constexpr std::int32_t patience_usec = 20'000;
        for (;;) {
            scan_msg_t message;
            if (scos_mq_recv_timeout(scantask_get_msgq(), message, patience_usec) != SCANERR_NONE)
                break;
            auto *buffer = static_cast<icebuf *>(message.param3);
            switch (message.msgType) {
            case SMSG_PIEMS_RDMA_LAUNCH:
                piemux_rdma_strip_done(static_cast<std::uint8_t>(message.param1),
                                       static_cast<std::uint8_t>(message.param2));
                break;
            case SMSG_PIEMS_WDMA_LAUNCH:
                piemux_wdma_strip_done(static_cast<std::uint8_t>(message.param1),
                                       static_cast<std::uint8_t>(message.param2));
                break;
            case SMSG_PIE_RDMA_DATA:
                --sides[buffer->sensor_num].buffers_in_use;
                feed_side(buffer->sensor_num);
                icebuf_free(buffer);
                break;
            case SMSG_PIE_WDMA_DATA: {
                auto &bytes = result[buffer->sensor_num].bytes;
                bytes.insert(bytes.end(), buffer->data,
                             buffer->data + buffer->num_rows * buffer->bytes_per_row);
                if (ice_dma_is_last(message))
                    --unfinished;
                buffer->num_rows = 0;
                piems_wdma_add_ready(0, buffer);
                piems_wdma_launch(0);
                break;
            }
            }
        }
        EXPECT_EQ(unfinished, 0u);
    }
};
