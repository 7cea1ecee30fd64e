// pipp_selftest.cpp: transfers through the pipeline for the command "pipp pipptest". A test's
// buffers stay until the next test, so that "pipp dumpmem" can show them.
#include <algorithm>
#include <array>
#include <span>

#include "common/base/shell/cmd.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/pipp/pipp.h"
#include "common/devices/pipp/pipp_driver.h"

namespace {

using bytes = std::span<std::uint8_t>;

// In the three-byte patterns this makes 1536 bytes of input per line.
constexpr std::uint32_t pixels_per_line = 512;
// A window carries one row of lines and a margin above and below it. The margins repeat lines of
// the neighbouring windows, so a window yields only pipp_row_lines lines of output.
constexpr std::uint32_t window_lines = pipp_row_lines + 2 * pipp_cre_margin_lines;
// Has to hold everything that a single test allocates: patterns, blank lines and outputs together.
// The chequers of test_bypass alone take 800 * 200 = 160000 of these 393216 bytes.
constexpr std::uint32_t pool_size = 384 * 1024;
constexpr std::uint32_t run_ticks = TX_TICKS_PER_SECOND;
// Default filling of a new buffer. Output bytes that the pipeline didn't reach keep it and so
// stand out in a dump.
constexpr std::uint8_t unwritten = 0xAF;
constexpr std::uint8_t black = 0, white = 255;

constexpr pipp_test_color primaries[] = {{255, 0, 0}, {0, 255, 0}, {0, 0, 255}};
// Nobody knows why blue has red's byte set, too.
constexpr std::array<std::uint8_t, 4> four_byte_primaries[] = {
    {0, 0, 0, 255}, {0, 0, 255, 0}, {0, 255, 0, 255}};
// test_windows uses one index for this array, primaries and four_byte_primaries, so all three need
// the same length and order.
constexpr const char *primary_names[] = {"red", "green", "blue"};

// Buffers are cut off one after the other and are not given back singly. pipp_run_test allocates
// the memory once and sets `used` back to 0 before each test.
struct {
    std::uint8_t *memory = nullptr;
    std::uint32_t used = 0;
} pool;

// --- buffers and patterns. All sizes are whole cache lines.

bytes pipp_alloc_test_buffer(std::uint32_t size, std::uint8_t filling = unwritten)
{
    // The next buffer begins right where this one ends, so its alignment depends on the sizes of
    // all the buffers before it.
    DBG_ASSERT(pool.used + size <= pool_size);
    bytes buffer{pool.memory + pool.used, size};
    pool.used += size;
    std::ranges::fill(buffer, filling);
    return buffer;
}

// `pixel_at` gives the bytes of a pixel by its number.
bytes pipp_make_test_pattern(std::uint32_t lines, std::uint32_t pixels, auto pixel_at)
{
    // sizeof doesn't run the call: it takes the size from the type of the result. An array of
    // three bytes gives 3, the chequers' array gives 1.
    constexpr std::uint32_t pixel_size = sizeof pixel_at(0u);
    bytes buffer = pipp_alloc_test_buffer(lines * pixels * pixel_size);
    for (std::uint32_t i = 0; i < lines * pixels; ++i)
        std::ranges::copy(pixel_at(i), &buffer[i * pixel_size]);
    return buffer;
}

// One colour, with markers: a black and a white pixel side by side every 128 pixels, and three
// patches of 4 pixels.
bytes marked_color(std::uint32_t lines, pipp_test_color color)
{
    return pipp_make_test_pattern(lines, pixels_per_line, [&](std::uint32_t i) {
        constexpr std::uint32_t marker_distance = 128, black_marker = 4, white_marker = 5;
        auto grey = [](std::uint8_t level) { return std::array{level, level, level}; };
        auto is_in_patch = [i](std::uint32_t first) { return i >= first && i < first + 4; };
        if (i % marker_distance == black_marker || is_in_patch(32))
            return grey(black);
        if (i % marker_distance == white_marker || is_in_patch(672) || is_in_patch(1024))
            return grey(white);
        return std::array{color.red, color.green, color.blue};
    });
}

// --- transfers

// Holds input channel 0 and the first so many output channels. `lines` is the height of an input
// row.
class test_transfer {
public:
    // If input channel 0 is taken, no output is opened and output_count_ stays 0. The tests
    // needn't check for that: add_row and run then leave the channel alone, and run allocates
    // nothing.
    test_transfer(color_pipe_index mode, std::uint32_t line_bytes, std::uint32_t lines,
                  std::uint32_t output_count)
    {
        is_open_ = pipp_idma_open(&input_, 0) == 0;
        if (!is_open_) {
            cmd_printf("The pipeline is in use.\n");
            return;
        }
        // Counts in the member itself, so that outputs() covers exactly the channels that have
        // been opened.
        for (; output_count_ < output_count; ++output_count_) {
            int result = pipp_odma_open(&outputs_[output_count_], output_count_);
            DBG_ASSERT_TEXT("(result == OK)", result == 0);
            pipp_odma_apply_config(outputs_[output_count_]);
        }
        color_pipe_set_config(&color_pipe_cfg_array[mode]);
        pipp_idma_set_line_width_in_bytes(input_, line_bytes);
        pipp_idma_row_height_in_lines(input_, lines);
    }

    // A test's channels are released when its transfer goes out of scope. The buffers belong to
    // the pool and outlive it.
    ~test_transfer()
    {
        pipp_idma_close(input_);
        std::ranges::for_each(outputs(), pipp_odma_close);
    }

    // A row may lie in two places in memory, which lets a window cross from one buffer into
    // another. Without a second part, the descriptor gets a null pointer and size 0.
    void add_row(bytes first, bytes second = {})
    {
        auto part = [](bytes of) {
            return pipp_buffer_part{of.data(), static_cast<std::uint32_t>(of.size())};
        };
        if (is_open_)
            idma_add_descriptor(input_, part(first), part(second), nullptr, true);
        // run derives the size of the outputs from this count, so all rows must be added before
        // it.
        ++rows_;
    }

    // Gives each output a buffer for the rows that were added, and lets the pipeline work for a
    // second.
    void run(std::uint32_t output_line_bytes)
    {
        const pipp_odma_ops_t *ops;
        pipp_odma_get_ops(&ops);
        // Counts pipp_row_lines for each row even when the input rows are whole windows, because
        // the margins yield no output. Three rows of one plane with 512 pixels per line need 3 *
        // pipp_row_lines * 512 bytes.
        const std::uint32_t size = rows_ * pipp_row_lines * output_line_bytes;
        for (pipp_odma_handle_t *output : outputs()) {
            bytes buffer = pipp_alloc_test_buffer(size);
            cmd_printf("PIPP TEST: output data is at 0x%x, size %d\n", bus_address(buffer.data()),
                       size);
            ops->set_line_width(output, output_line_bytes);
            ops->add_buffer(output, buffer.data(), size, nullptr);
            pipp_odma_start_xfer(output);
        }
        // The patterns must be in memory before the pipeline reads them. Cleaning also writes out
        // the filling of the output buffers now, so that it can't be evicted later on top of the
        // results.
        cpu_dcache_clean_range(pool.memory, pool.used);
        if (is_open_ && pipp_idma_start_xfer(input_) == 0)
            tx_thread_sleep(run_ticks);
        // Drops cached copies of the output buffers, or the processor would go on seeing the
        // filling. The inputs lose nothing, as they were cleaned above.
        cpu_dcache_invalidate_range(pool.memory, pool.used);
    }

private:
    std::span<pipp_odma_handle_t *> outputs() { return {outputs_, output_count_}; }

    pipp_idma_handle_t *input_ = nullptr;
    pipp_odma_handle_t *outputs_[NUM_PIPP_ODMA_CHANNELS] = {};
    std::uint32_t output_count_ = 0;
    std::uint32_t rows_ = 0;
    bool is_open_;
};

// Adds overlapping windows for an image that lies in several pieces, between two blank ones.
void add_windows(test_transfer &transfer, std::span<const bytes> pieces, std::uint32_t line_bytes,
                 std::uint8_t blank_level)
{
    const std::uint32_t margin = pipp_cre_margin_lines * line_bytes;
    const std::uint32_t window = window_lines * line_bytes;
    bytes blank = pipp_alloc_test_buffer(margin, blank_level);
    cmd_printf("PIPP TEST: blank buffer 0x%x %d\n", bus_address(blank.data()), margin);
    // Each piece must have at least window - margin bytes. The pieces of test_windows are just one
    // window high, so the inner loop doesn't run there: three colours make two rows each, six in
    // all.
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        bytes piece = pieces[i];
        // The first window reaches back over the seam: its top margin is the end of the piece
        // before, or blank for the first piece. Both parts together are one full window.
        transfer.add_row((i == 0 ? blank : pieces[i - 1]).last(margin),
                         piece.first(window - margin));
        // Steps by the window without its margins, so that windows which follow each other here
        // share two margins of lines.
        for (std::size_t top = margin; top + window <= piece.size(); top += window - 2 * margin)
            transfer.add_row(piece.subspan(top, window));
        // The last window mirrors the first and borrows its bottom margin from the next piece or
        // the blank lines.
        transfer.add_row(piece.last(window - margin),
                         (i + 1 < pieces.size() ? pieces[i + 1] : blank).first(margin));
    }
}

// --- the tests

void test_four_byte_pixels()
{
    constexpr std::uint32_t pixels = 128;
    cmd_printf("PIPP TEST: convert RGBx input data to CMYK planar data\n");
    test_transfer transfer{color_to_planes, 4 * pixels, pipp_row_lines, NUM_PIPP_ODMA_CHANNELS};
    for (int row = 0; row < 2; ++row) {
        // The four bytes of a pixel run through separate ranges, 48 to 63, 32 to 47, 16 to 31 and
        // 0 to 15, so a value in the output tells which byte it came from. Pixel 17 is 49, 33, 17,
        // 1.
        transfer.add_row(pipp_make_test_pattern(pipp_row_lines, pixels, [](std::uint32_t i) {
            auto level = [i](std::uint32_t base) {
                return static_cast<std::uint8_t>(base + i % 16);
            };
            return std::array{level(48), level(32), level(16), level(0)};
        }));
    }
    transfer.run(pixels);
    cmd_printf("PIPP TEST: completed!\n");
}

void test_colors(std::span<const pipp_test_color> colors, bool is_planar)
{
    test_transfer transfer{is_planar ? color_to_planes_too : color_to_packed, 3 * pixels_per_line,
                           pipp_row_lines, is_planar ? NUM_PIPP_ODMA_CHANNELS : 1};
    for (pipp_test_color color : colors)
        transfer.add_row(marked_color(pipp_row_lines, color));
    // A plane has one byte per pixel, 512 per line. Packed output has all four colours in one
    // channel, 2048 per line.
    transfer.run(is_planar ? pixels_per_line : 4 * pixels_per_line);
}

void test_windows(color_pipe_index mode, std::uint32_t pixel_size)
{
    bytes pieces[std::size(primaries)];
    for (std::size_t i = 0; i < std::size(pieces); ++i) {
        pieces[i] = pixel_size == 3
                        ? marked_color(window_lines, primaries[i])
                        : pipp_make_test_pattern(window_lines, pixels_per_line, [i](std::uint32_t) {
                              return four_byte_primaries[i];
                          });
        cmd_printf("PIPP TEST: %s buffer 0x%x %d\n", primary_names[i],
                   bus_address(pieces[i].data()), static_cast<int>(pieces[i].size()));
    }
    // The rows that add_windows makes include their margins, hence the height of window_lines
    // instead of pipp_row_lines.
    test_transfer transfer{mode, pixel_size * pixels_per_line, window_lines, 1};
    add_windows(transfer, pieces, pixel_size * pixels_per_line, white);
    transfer.run(4 * pixels_per_line);
}

void test_bypass()
{
    constexpr std::uint32_t width = 800, height = 200, square = 20;
    const bytes chequers[] = {pipp_make_test_pattern(height, width, [](std::uint32_t i) {
        return std::array{(i % width / square + i / width / square) % 2 ? white : black};
    })};
    test_transfer transfer{unconverted_with_trapping, width, window_lines, 1};
    add_windows(transfer, chequers, width, black);
    transfer.run(width);
}

}  // namespace

void pipp_run_test(std::uint32_t number, pipp_test_color color)
{
    // The memory is kept for later tests. After a failed allocation the pointer is still null, so
    // the next command tries again.
    if (!pool.memory)
        pool.memory = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, pool_size));
    if (!pool.memory) {
        cmd_printf("Memory is short.\n");
        return;
    }
    // From here on, the buffers of the previous test may be overwritten.
    pool.used = 0;
    switch (number) {
    case pipp_test_four_byte_pixels:
        return test_four_byte_pixels();
    case pipp_test_one_color:
        // The span points to this function's own parameter, which is sound because the test has
        // finished before the function returns.
        return test_colors({&color, 1}, true);
    case pipp_test_primaries_to_planes:
        return test_colors(primaries, true);
    case pipp_test_primaries_to_packed:
        return test_colors(primaries, false);
    case pipp_test_windows_with_trapping:
        return test_windows(color_to_packed_with_trapping, 3);
    case pipp_test_windows_of_four_byte_pixels:
        return test_windows(color_to_packed, 4);
    case pipp_test_bypass:
        return test_bypass();
    default:
        cmd_printf("PIPP illegal test value!\n");
    }
}
