// pipr_selftest.cpp: transfers through the pipeline for the command "pipr piprtest".
#include <algorithm>
#include <span>

#include "common/base/memory/memory.h"
#include "common/base/shell/cmd.h"
#include "common/devices/pipr/mip.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/pipr_idma.h"
#include "common/devices/pipr/raster_odma.h"
#include "common/devices/pipr/stages.h"
#include "kits/board/bus.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t line_bytes = 512;
constexpr std::uint32_t band_lines = 32;
constexpr std::uint32_t bands = 4;
constexpr std::uint32_t image_lines = bands * band_lines;
constexpr std::uint8_t unwritten = 0xEE;
constexpr std::uint8_t grey = 0x73;

constexpr std::uint32_t poll_ticks = 10;
constexpr std::uint32_t most_polls = 10;
constexpr std::uint32_t inspection_ticks = 30 * TX_TICKS_PER_SECOND;

std::uint32_t running_test = 0;

// Returns memory that needs no cache maintenance, or an empty span when it is short.
std::span<std::uint8_t> allocate(std::uint32_t size)
{
    void *memory = mem_malloc_uncached(nullptr, size, 32, __FILE__, __LINE__);
    if (!memory) {
        cmd_printf("%s - PIPR test %d: Failed to get data buffer!\n", "pipr_run_test",
                   running_test);
        return {};
    }
    return {static_cast<std::uint8_t *>(memory), size};
}

// Lines of pixels. Empty when memory is short.
class test_buffer : public std::span<std::uint8_t> {
public:
    test_buffer(std::uint32_t width, std::uint32_t lines, std::uint8_t filling = unwritten)
        : span{allocate(width * lines)}, width{width}, lines{lines}, memory_{data()}
    {
        std::ranges::fill(*this, filling);
    }

    void fill_with_counter()
    {
        std::ranges::generate(*this, [next = std::uint8_t{0}]() mutable { return next++; });
    }
    std::uint32_t bytes() const { return static_cast<std::uint32_t>(size()); }

    const std::uint32_t width, lines;

private:
    mem_owner<void> memory_;
};

void pipr_idma_data_buf_complete(dma_config_data_t *record, pipr_idma_handle_t *)
{
    PIPR_TRACE("%s 0x%x\n", __func__, bus_address(record));
}

void pipr_odma_data_buf_complete(dma_config_data_t *record, raster_odma_handle_t *)
{
    PIPR_TRACE("%s 0x%x\n", __func__, bus_address(record));
}

// Holds the pipeline in one configuration, with its input channel and the output channel.
class test_pipe {
public:
    explicit test_pipe(pipe_index index)
    {
        const pipr_pipe_cfg_t &cfg = pipr_pipe_cfg_array[index];
        pipr_open(&pipr_);
        pipr_pipe_set_config(pipr_, &cfg);
        if (mip_open(&mip_) == 0)
            mip_set_config(mip_, cfg.mip, cfg.top->kind);
        is_open_ = pipr_idma_open(&input, pipr_input_channel(cfg.top->idma)) == 0 &&
                   raster_odma_open(&output, 0) == 0;
        if (!is_open_)
            cmd_printf("A DMA channel is in use.\n");
        pipr_idma_register_notifcation_callback(input, pipr_idma_data_buf_complete);
        raster_odma_register_callback(output, pipr_odma_data_buf_complete);
    }

    ~test_pipe()
    {
        pipr_idma_close(input);
        raster_odma_close(output);
        mip_close(&mip_);
        pipr_close(pipr_);
    }

    // Sets the line widths. Returns false when a channel or a buffer is missing.
    bool prepare(const test_buffer &from, const test_buffer &to)
    {
        pipr_idma_set_line_width_in_bytes(input, from.width);
        raster_odma_set_line_width_in_bytes(output, to.width);
        return is_open_ && !from.empty() && !to.empty();
    }

    // Sends the input so many times, as one image, and waits until the output is full.
    bool pipr_run_transfer(const test_buffer &from, const test_buffer &to, std::uint32_t times = 1)
    {
        if (!prepare(from, to))
            return false;
        cmd_printf("Input DMA buffers size %d, line width %d\n", from.bytes(), from.width);
        cmd_printf("Output DMA buffers size %ld, line width %ld\n", to.bytes(), to.width);
        for (std::uint32_t i = 0; i < times; ++i)
            pipr_idma_add_input_buffer(input, from.data(), from.bytes(), i == 0, i + 1 == times,
                                       nullptr);
        raster_odma_add_input_buffer(output, to.data(), to.bytes(),
                                     static_cast<std::uint16_t>(to.lines), true, true, nullptr);
        pipr_idma_start_xfer(input);
        PIPR_TRACE("IDMA BUSY\n");
        raster_odma_start_xfer(output);
        for (std::uint32_t poll = 0; poll < most_polls && is_busy(); ++poll) {
            cmd_printf("ODMA BUSY\n");
            tx_thread_sleep(poll_ticks);
        }
        if (is_busy())
            return false;
        cmd_printf("ODMA COMPLETED\n");
        return true;
    }

    pipr_idma_handle_t *input = nullptr;
    raster_odma_handle_t *output = nullptr;

private:
    bool is_busy()
    {
        bool busy = false;
        raster_odma_is_busy(output, &busy);
        return busy;
    }

    pipr_handle_t *pipr_ = nullptr;
    mip_handle_t *mip_ = nullptr;
    bool is_open_;
};

// Bytes then come out as they went in.
void bypass_all_stages(test_pipe &pipe)
{
    ued_bypass(true);
    one_d_lut_bypass(true);
    fhs_set_bypass(true);
    mip_setup_bypass(true);
    raster_odma_set_input_data_width(pipe.output, 8);
}

void print_differences(const test_buffer &from, const test_buffer &to)
{
    constexpr std::uint32_t last_index_to_go_on = 32;
    for (std::uint32_t i = 0; i < to.size(); ++i) {
        if (to[i] == from[i % from.size()])
            continue;
        cmd_printf("i %d, input %d, output %d\n", i, from[i % from.size()], to[i]);
        if (i > last_index_to_go_on)
            break;
    }
}

void print_first_bytes(const test_buffer &from, const test_buffer &to)
{
    constexpr std::uint32_t shown = 20;
    for (std::uint32_t i = 0; i < shown; ++i)
        cmd_printf("%d 0x%x 0x%x\n", i, from[i], to[i]);
}

void test_loopback()
{
    test_buffer from{line_bytes, band_lines}, to{line_bytes, image_lines};
    from.fill_with_counter();
    test_pipe pipe{diffusion_to_2_bits};
    bypass_all_stages(pipe);
    if (pipe.pipr_run_transfer(from, to, bands))
        print_differences(from, to);
}

// Black stays black, so the bytes are the same, though there are fewer: 8 bits become 2.
void test_halftone()
{
    test_buffer from{line_bytes, band_lines, 0xFF}, to{line_bytes / 4, image_lines};
    test_pipe pipe{serpentine_to_2_bits};
    one_d_lut_bypass(true);
    if (pipe.pipr_run_transfer(from, to, bands))
        print_differences(from, to);
}

// Feeds dots through the text pad. They come out with 4 bits each, whatever their depth was.
void test_text_pad(pipe_index index, std::uint32_t output_line_bytes)
{
    test_buffer from{line_bytes, band_lines}, to{output_line_bytes, image_lines};
    from.fill_with_counter();
    test_pipe pipe{index};
    pipr_dump_regs();
    raster_odma_set_input_data_width(pipe.output, 4);
    pipe.pipr_run_transfer(from, to, bands);
}

struct {
    unsigned inputs, outputs;
} completed;

void pipr_idma_data_buf_complete_a(dma_config_data_t *record, pipr_idma_handle_t *handle)
{
    constexpr unsigned repeats = 8;
    PIPR_TRACE("%s data buff: 0x%x, count: %d\n", __func__, bus_address(record), completed.inputs);
    if (++completed.inputs <= repeats)
        pipr_idma_add_input_buffer(handle, record->buffer, record->size, false, false, record);
}

void pipr_odma_data_buf_complete_a(dma_config_data_t *record, raster_odma_handle_t *handle)
{
    constexpr unsigned repeats = 2;
    PIPR_TRACE("%s data buff: 0x%x, count %d\n", __func__, bus_address(record), completed.outputs);
    if (++completed.outputs <= repeats)
        raster_odma_add_input_buffer(handle, record->buffer, record->size, record->lines, true,
                                     true, record);
}

// The callbacks queue finished buffers again.
void pipr_basic_looping_idma_odma_test()
{
    PIPR_TRACE("%s ENTRY\n", __func__);
    test_buffer from{line_bytes, image_lines}, to{line_bytes, image_lines};
    dma_config_data_t input_records[bands], output_record;
    test_pipe pipe{diffusion_to_2_bits};
    if (!pipe.prepare(from, to))
        return;
    bypass_all_stages(pipe);
    completed = {};
    pipr_idma_register_notifcation_callback(pipe.input, pipr_idma_data_buf_complete_a);
    raster_odma_register_callback(pipe.output, pipr_odma_data_buf_complete_a);
    constexpr std::uint32_t band_bytes = line_bytes * band_lines;
    for (std::uint32_t i = 0; i < bands; ++i)
        pipr_idma_add_input_buffer(pipe.input, &from[i * band_bytes], band_bytes, i == 0, false,
                                   &input_records[i]);
    raster_odma_add_input_buffer(pipe.output, to.data(), to.bytes(), image_lines, true, true,
                                 &output_record);
    pipr_idma_start_xfer(pipe.input);
    raster_odma_start_xfer(pipe.output);
    tx_thread_sleep(most_polls * poll_ticks);
    PIPR_TRACE("%s EXIT\n", __func__);
}

// Halftones a stage's own test image. `keep` leaves the result in memory for a while.
void test_image(pipe_index index, pipr_test_image image, bool keep)
{
    constexpr std::uint8_t filling = 0x37;
    if (!image.data)
        return;
    std::uint32_t lines = image.size / image.stride;
    test_buffer from{image.stride, lines}, to{image.stride * image.output_bpp / 8, lines, filling};
    std::copy_n(image.data, from.size(), from.begin());
    {
        test_pipe pipe{index};
        one_d_lut_bypass(true);
        raster_odma_set_input_data_width(pipe.output, static_cast<std::uint8_t>(image.output_bpp));
        if (!pipe.pipr_run_transfer(from, to) || !keep)
            return;
    }
    cmd_printf("%s - Waiting 30sec to free output test data\n", "pipr_run_test");
    cmd_printf("Data starts at 0x%08x and is %d bytes long\n", bus_address(to.data()), to.bytes());
    cmd_sleep(inspection_ticks);
    cmd_printf("%s - Freeing output test data\n", "pipr_run_test");
}

// Variants 11 to 13 are 1 to 3 again, but keep the result.
void test_error_diffusion(std::uint32_t variant)
{
    constexpr std::uint32_t last_without_keeping = 10;
    const bool keep = variant > last_without_keeping;
    const std::uint32_t picture = keep ? variant - last_without_keeping : variant;
    test_image(serpentine_to_1_bit, ued_input_test_buffer(picture), keep);
}

void test_small_transfer()
{
    constexpr std::uint32_t side = 32;
    test_buffer from{side, side}, to{side, side, 0};
    test_pipe pipe{diffusion_to_2_bits};
    bypass_all_stages(pipe);
    pipe.pipr_run_transfer(from, to);
}

// Feeds dots of 2 bits. The output buffer ends before the image does.
void pipr_mip_test_scaling(std::uint8_t output_bpp)
{
    constexpr std::uint32_t input_lines = 144, output_lines = 97;
    PIPR_TRACE("%s ENTRY - output BPP %d\n", __func__, output_bpp);
    test_buffer from{line_bytes, input_lines, grey}, to{line_bytes * output_bpp / 2, output_lines};
    cmd_printf("Num INPUT lines: %d, Num OUTPUT lines: %d\n", from.lines, to.lines);
    test_pipe pipe{dots_of_2_bits_and_mip};
    raster_odma_set_input_data_width(pipe.output, output_bpp);
    if (pipe.pipr_run_transfer(from, to))
        print_first_bytes(from, to);
    PIPR_TRACE("%s EXIT\n", __func__);
}

// Sends grey through the threshold halftone and the MIP.
void pipr_mip_test_ued(std::uint8_t output_bpp)
{
    constexpr std::uint32_t lines = 64;
    PIPR_TRACE("%s ENTRY\n", __func__);
    test_buffer from{line_bytes, lines, grey}, to{line_bytes * output_bpp / 8, lines};
    cmd_printf("Input line size: %d, Output line size: %d\n", from.width, to.width);
    cmd_printf("Input DMA size: %d, Output DMA size: %d\n", from.bytes(), to.bytes());
    test_pipe pipe{threshold_and_mip};
    raster_odma_set_input_data_width(pipe.output, output_bpp);
    if (pipe.pipr_run_transfer(from, to))
        print_first_bytes(from, to);
    PIPR_TRACE("%s EXIT\n", __func__);
}

// The output's lines have room for twice the pixels that go in.
void test_edger()
{
    constexpr edger_cfg_t edger{.strength_enable = true};
    test_buffer from{line_bytes, band_lines}, to{2 * line_bytes, image_lines};
    from.fill_with_counter();
    test_pipe pipe{diffusion_to_2_bits};
    bypass_all_stages(pipe);
    edger_set_config(&edger);
    edger_set_line_width(line_bytes);
    edger_dump_regs();
    pipe.pipr_run_transfer(from, to, bands);
}

}  // namespace

void pipr_run_test(std::uint32_t number, std::uint32_t variant)
{
    running_test = number;
    switch (number) {
    case 1:
        return test_loopback();
    case 2:
        return test_halftone();
    case 3:
        test_text_pad(dots_of_8_bits, line_bytes / 2);
        return test_text_pad(dots_of_4_bits, line_bytes);
    case 4:
        return pipr_basic_looping_idma_odma_test();
    case 5:
        return test_image(threshold_to_2_bits, th_input_test_buffer(), true);
    case 6:
        return test_error_diffusion(variant);
    case 7:
        return test_small_transfer();
    case 8:
    case 9:
        return pipr_mip_test_scaling(number == 8 ? 2 : 4);
    case 10:
    case 11:
        return;  // numbers that are kept free
    case 12:
    case 13:
        return pipr_mip_test_ued(number == 12 ? 4 : 8);
    case 29:
        test_edger();
        return test_halftone();
    default:
        cmd_printf("PIPR illegal test value!\n");
    }
}
