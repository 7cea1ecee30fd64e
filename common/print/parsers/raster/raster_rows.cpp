/*
 * Unpacks the rows of a page from the job's input into a single row buffer and hands each to the
 * feeder as often as it is repeated. Compressed rows go through read_runs, which picks the pixel
 * size and the value of white for unpack_row; others are read straight into the buffer. Each step
 * returns false as soon as the input or the feeder gives out, or a run or repeat doesn't fit, and
 * that ends the page.
 */
#include "common/print/parsers/raster/raster_rows.h"

#include <cstring>

#include "kits/board/cpu.h"

namespace {

constexpr std::uint8_t white_to_end = 128;
constexpr std::size_t literal_base = 257;

template <std::size_t pixel_bytes>
void repeat_pixel(std::uint8_t *target, const std::uint8_t *pixel, std::size_t size)
{
    // Most RGB runs are white or grey too.
    if (pixel_bytes == 1 || (pixel[0] == pixel[1] && pixel[1] == pixel[2])) {
        std::memset(target, pixel[0], size);
        return;
    }
    for (std::size_t at = 0; at < size; at += pixel_bytes)
        std::memcpy(target + at, pixel, pixel_bytes);
}

// `row` shrinks from the front as runs are written, and the loop ends when it is full. For RGB,
// code 2 takes 3 bytes and fills 9, while code 254 takes 9 bytes and copies them.
template <std::size_t pixel_bytes>
bool unpack_row(parser_job &job, std::span<std::uint8_t> row, std::uint8_t white)
{
    parser_input &input = job.input();
    while (!row.empty()) {
        byte_span next = input.take(1);
        if (next.empty())
            return false;
        std::uint8_t code = next[0];
        // This must come before the sum below, which knows no code for white.
        if (code == white_to_end) {
            std::memset(row.data(), white, row.size());
            break;
        }
        bool is_literal = code > white_to_end;
        std::size_t size = (is_literal ? literal_base - code : code + 1u) * pixel_bytes;
        // Checked before anything is written, as the size comes from the document and could reach
        // past the buffer.
        if (size > row.size())
            return job.fail(print_end_format_error, "a run reaches beyond its row");
        byte_span pixels = input.take(is_literal ? size : pixel_bytes);
        if (pixels.empty())
            return false;
        if (is_literal)
            std::memcpy(row.data(), pixels.data(), size);
        else
            repeat_pixel<pixel_bytes>(row.data(), pixels.data(), size);
        row = row.subspan(size);
    }
    return true;
}

bool read_runs(parser_job &job, pixel_format format, std::span<std::uint8_t> row)
{
    // Bytes of 1-bit rows go through unpack_row<1> unchanged, so white is a whole byte there too:
    // eight dots of 0 or of 1.
    const bool zero_is_white = format == pixel_format::black || format == pixel_format::black_bit;
    const std::uint8_t white = zero_is_white ? 0 : 0xFF;
    return format == pixel_format::rgb ? unpack_row<3>(job, row, white)
                                       : unpack_row<1>(job, row, white);
}

}  // namespace

bool raster_read_rows(parser_job &job, const raster_page &page, bool is_compressed,
                      page_feeder &feeder)
{
    buffer_owner buffer = print_buffer(page.row_bytes());
    std::span<std::uint8_t> row = bytes_of(buffer);
    std::int64_t rows_left = page.pixels.height;
    while (rows_left > 0) {
        cpu_relax();
        std::int64_t count = 1;
        if (is_compressed) {
            byte_span repeats = job.input().take(1);
            if (repeats.empty())
                return false;
            // The byte counts the repeats after the first row: 0 is one row, 255 is 256 rows.
            count += repeats[0];
            if (!read_runs(job, page.format, row))
                return false;
        } else if (!job.input().read(row)) {
            return false;
        }
        // Tested before the feeder gets the first of them, so it never receives more rows than the
        // page has.
        if (count > rows_left)
            return job.fail(print_end_format_error, "a row is repeated beyond its page");
        rows_left -= count;
        for (std::int64_t i = 0; i < count; ++i) {
            if (!feeder.add_row(row.data()))
                return false;
        }
    }
    return true;
}
