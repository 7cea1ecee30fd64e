// An A4 page that one gray image covers, from PCL XL to finished bands. The time is that from the
// end of one page to the end of the next, so it holds no start-up.
#include <benchmark/benchmark.h>

#include <ctime>

#include "interpreter/languages/pclxl/job_fixture.h"
#include "interpreter/languages/pclxl/row_decoder.h"

namespace {

using namespace xl;

// Runs of 1 to 8 bytes in random order, which is what PackBits makes of a photograph.
string packed_noise(std::size_t size)
{
    string data;
    for (unsigned noise = 1; size > 0;) {
        noise = noise * 1103515245 + 12345;
        int length = std::min<std::size_t>(size, 1 + (noise >> 29));
        if (length > 1 && (noise >> 28 & 1))
            data += bytes({257 - length, int(noise >> 16)});
        else
            data += bytes({length - 1}) + string(length, char(noise >> 16));
        size -= length;
    }
    return data;
}

string image_page(int dpi, int bits, XLcompressMode mode, XLorientation orientation)
{
    // Most of the page. A row has whole bytes at each resolution and depth.
    PDIipoint dots = PDIturnSize({4736, 6784}, orientation);
    PDIipoint source{dots.x * dpi / 600, dots.y * dpi / 600};
    std::size_t length = source.x * bits / 8 * source.y;
    // Without compression the packed bytes serve as samples. Twice the length gives enough of them.
    string data = packed_noise(mode == eRLECompression ? length : 2 * length);
    if (mode == eNoCompression)
        data.resize(length);
    return page(
        gray_space + move(100, 100) +
            op(BeginImage, u8(ColorMapping, eDirectPixel) +
                               u8(ColorDepth, bits == 8 ? e8Bit : e1Bit) +
                               u16(SourceWidth, source.x) + u16(SourceHeight, source.y) +
                               size(DestinationSize, dots.x, dots.y)) +
            op(ReadImage, u16(StartLine, 0) + u16(BlockHeight, source.y) + u8(CompressMode, mode)) +
            embedded(data) + op(EndImage),
        u8(MediaSize, eA4Paper) + u8(Orientation, orientation));
}

void image(benchmark::State &state, int dpi, int bits, XLcompressMode mode,
           XLorientation orientation)
{
    string one_page = image_page(dpi, bits, mode, orientation);
    string three_pages = job(one_page + one_page + one_page);
    for (auto _ : state) {
        std::vector<std::clock_t> ends;
        interpreter_run_job(three_pages,
                            {.on_page = [&](const auto &) { ends.push_back(std::clock()); }});
        state.SetIterationTime(double(ends.at(2) - ends.at(1)) / CLOCKS_PER_SEC);
    }
}

#define IMAGE(...)                                                                                 \
    BENCHMARK_CAPTURE(image, __VA_ARGS__)->UseManualTime()->Unit(benchmark::kMillisecond)

IMAGE(gray_150_dpi, 150, 8, eNoCompression, ePortrait);
IMAGE(gray_300_dpi, 300, 8, eNoCompression, ePortrait);
IMAGE(gray_300_dpi_packed, 300, 8, eRLECompression, ePortrait);
IMAGE(gray_300_dpi_landscape, 300, 8, eNoCompression, eLandscape);
IMAGE(gray_600_dpi, 600, 8, eNoCompression, ePortrait);
IMAGE(bits_300_dpi, 300, 1, eNoCompression, ePortrait);
IMAGE(bits_600_dpi, 600, 1, eNoCompression, ePortrait);
IMAGE(bits_600_dpi_landscape, 600, 1, eNoCompression, eLandscape);

}  // namespace
