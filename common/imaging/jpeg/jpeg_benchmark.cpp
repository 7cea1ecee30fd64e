// A picture of 12 megapixels, decoded through driver and codec, and by the library alone.
#include <cmath>
#include <cstdlib>
#include <vector>

#include <benchmark/benchmark.h>

#include "common/base/memory/mlimiter.h"
#include "common/imaging/jpeg/jpeg_decompress.h"
#include "ports/libjpeg/libjpeg_port.h"
#include "testing/bare_board.h"

namespace {

constexpr int width = 3024, height = 4032, planes = 3;
constexpr int strip_lines = 64;
constexpr int strip_size = width * planes * strip_lines;

std::span<std::uint8_t> make_file()
{
    constexpr std::size_t room = 8 * MiB;
    std::span<std::uint8_t> file;
    libjpeg_writer writer{[&](std::span<std::uint8_t> coded, bool) {
        file = coded;
        return coded;
    }};
    writer.start({.width = width, .height = height, .planes = planes, .quality = 90},
                 {jpeg_calloc_aligned(nullptr, room), room});
    std::vector<std::uint8_t> row(width * planes);
    // Smooth waves with some noise, as in a photograph.
    for (int y = 0; y < height; ++y) {
        for (std::size_t i = 0; i < row.size(); ++i)
            row[i] = 118 + 100 * std::sin(i / (200.0 + i % planes)) * std::cos(y / 90.0) +
                     std::rand() % 24;
        writer.write_row(row.data());
    }
    writer.finish();
    return file;
}

std::span<std::uint8_t> picture()
{
    static const std::span<std::uint8_t> file = make_file();
    return file;
}

void through_the_codec(benchmark::State &state)
{
    const std::span<std::uint8_t> file = picture();
    const mem_owner<std::uint8_t> rows{jpeg_calloc_aligned(nullptr, strip_size)};
    for (auto _ : state) {
        jpeg_session_owner session{jpeg_create_session(nullptr, JPEG_SESS_MODE_DECODE)};
        jpeg_read_header(session.get(), file);
        jpeg_set_session_strip(session.get(),
                               jpeg_create_strip(width, planes, strip_lines, file.data(),
                                                 file.size(), rows.get(), strip_size));
        session->notify_ready = [](jpeg_session_t *, jpeg_area_t *area) { return area; };
        if (jpeg_decompress(session.get()) != width * height * planes)
            state.SkipWithError("not decoded");
    }
}
BENCHMARK(through_the_codec)->Unit(benchmark::kMillisecond);

void library_alone(benchmark::State &state)
{
    const byte_span file = picture();
    std::vector<std::uint8_t> rows(strip_size);
    for (auto _ : state) {
        libjpeg_reader reader;
        reader.trap.run([&] {
            jpeg_mem_src(&reader, file.data(), file.size());
            jpeg_read_header(&reader, TRUE);
            jpeg_start_decompress(&reader);
            for (int y = 0; y < height; ++y) {
                JSAMPROW row = &rows[y % strip_lines * width * planes];
                jpeg_read_scanlines(&reader, &row, 1);
            }
        });
    }
}
BENCHMARK(library_alone)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char **argv)
{
    benchmark::Initialize(&argc, argv);
    start_bare_board();
    jpegdrvr_init();
    benchmark::RunSpecifiedBenchmarks();
}
