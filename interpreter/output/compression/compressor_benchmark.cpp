// Bands of a page at 600 dots per inch, beside zlib at its fastest.

#include <benchmark/benchmark.h>
#include <zlib.h>

#include <cstring>
#include <iterator>
#include <vector>

#include "interpreter/output/compression/compressor.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// 620 bytes are 4960 pixels, about 8.27 inches at 600 dots per inch. With 128 rows a band has
// 79360 bytes.
constexpr int width = 620;  // bytes
constexpr int height = 128;

using bytes = std::vector<std::uint8_t>;

bytes white()
{
    return bytes(width * height);
}

// Lines of small strokes that repeat the way letters do.
bytes text()
{
    bytes rows(width * height);
    for (int y = 0; y < height; ++y) {
        // A line of text takes 50 rows. The generator starts from the same value in each of them,
        // so that all rows of a line walk through the same letters.
        unsigned letter = 7 * (y / 50);
        for (int x = 60; x < width - 60 && y % 50 < 32; x += 4) {
            letter = letter * 1103515245 + 12345;
            if ((letter >> 16 & 7) == 0)
                continue;  // a space between words
            // One of 16 letters, in a shape that changes every 5 rows: rows 0 to 4 of a line are
            // equal, so there are repeats from above as well as from the left.
            unsigned shape = (letter >> 20 & 15) * 0x9E3779B1u + y % 50 / 5 * 0x85EBCA6Bu;
            // Two shifts that are one bit apart turn each set bit of the shape into two
            // neighbouring pixels. The masks then clear two pixels at either side of the letter.
            rows[y * width + x] = 0x3F & (shape >> 8 | shape >> 9);
            rows[y * width + x + 1] = 0xFC & (shape >> 16 | shape >> 17);
        }
    }
    return rows;
}

// A gray that grows from left to right through an ordered 8 by 8 screen.
bytes halftone()
{
    static constexpr std::uint8_t screen[8][8] = {
        {0, 32, 8, 40, 2, 34, 10, 42},  {48, 16, 56, 24, 50, 18, 58, 26},
        {12, 44, 4, 36, 14, 46, 6, 38}, {60, 28, 52, 20, 62, 30, 54, 22},
        {3, 35, 11, 43, 1, 33, 9, 41},  {51, 19, 59, 27, 49, 17, 57, 25},
        {15, 47, 7, 39, 13, 45, 5, 37}, {63, 31, 55, 23, 61, 29, 53, 21}};
    bytes rows(width * height);
    // A dot is black where its threshold lies below the gray level, which goes from 0 at the top
    // left to 63 at the bottom right. The 3 * y moves the steps of gray with each row, so that
    // rows 8 apart, which share their thresholds, are not plain copies.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width * 8; ++x)
            if (screen[y % 8][x % 8] < (x + 3 * y) * 64 / (width * 8 + 3 * height))
                rows[y * width + x / 8] |= 0x80 >> x % 8;
    return rows;
}

// The argument of each benchmark is an index of these.
constexpr struct {
    const char *name;
    bytes (*draw)();
} pictures[] = {{"white", white}, {"text", text}, {"halftone", halftone}};
// The highest index, not the count, because DenseRange includes its upper end.
constexpr int last_picture = std::size(pictures) - 1;

// These functions draw on the pool that a bench hands over, so they need a living bench.
DLallocator allocator = {
    {.refCount = 1, .release = nullptr},
    nullptr,  // allocSurfaceData
    [](DLallocator *, std::size_t size, const char *, int) { return bitfieldMalloc(size); },
    [](DLallocator *, void *memory, std::size_t size, const char *, int) {
        return bitfieldRealloc(memory, size);
    },
    [](DLallocator *, void *memory, const char *, int) { bitfieldFree(memory); },
    nullptr,   // nextSegment
    nullptr,   // compact
    nullptr};  // space
DLallocator *const allocators[] = {&allocator, nullptr};

// The standard compressors in a pool of their own.
struct bench {
    bench() : pool(16 << 20)
    {
        // The pool comes first, since the compressors are allocated from it.
        bitfieldProlog(pool.data(), pool.size());
        cmprprolog();
        CMPRGetStandardCompressors(compressors);
    }

    DLsurfaceData plane(bytes &pixels)
    {
        // The plane gets no allocator, because its pixels belong to a vector and not to the pool.
        return DLSurfaceDataMake(planeK, 8 * width, height, width, pixels.data());
    }

    bytes pool;
    CMPRcompressorList compressors = {};
};

void report(benchmark::State &state, std::size_t compressed)
{
    // Both directions count the uncompressed bytes, so that the speeds of all benchmarks can be
    // compared.
    state.SetBytesProcessed(state.iterations() * width * height);
    state.counters["ratio"] = double(width * height) / compressed;
    state.SetLabel(pictures[state.range(0)].name);
}

void compress(benchmark::State &state, int which)
{
    bench world;
    bytes pixels = pictures[state.range(0)].draw();
    bytes copy(pixels.size());
    std::size_t size = 0;
    for (auto _ : state) {
        // Each round needs the pixels again, and a new plane, since compression changes its size
        // and compressor. The copying is part of the measured time.
        std::memcpy(copy.data(), pixels.data(), pixels.size());  // compressed where it lies
        DLsurfaceData plane = world.plane(copy);
        size = CMPRCompressSurfaceData(world.compressors[which], colorFormatK1, &plane, 1,
                                       allocators, 1);
    }
    report(state, size);
}

void expand(benchmark::State &state, int which)
{
    bench world;
    bytes pixels = pictures[state.range(0)].draw();
    bytes output(pixels.size());
    DLsurfaceData plane = world.plane(pixels);
    // Done once, before the clock starts. The plane describes the compressed bytes from here on.
    CMPRCompressSurfaceData(world.compressors[which], colorFormatK1, &plane, 1, allocators, 1);
    for (auto _ : state)
        benchmark::DoNotOptimize(CMPRDecompressSurfaceData(plane.compressor, colorFormatK1, &plane,
                                                           output.data(), 0, output.size()));
    report(state, plane.currentSize);
}

void lzw_compress(benchmark::State &state)
{
    compress(state, CMPR_LZW);
}
void lzw_expand(benchmark::State &state)
{
    expand(state, CMPR_LZW);
}
void adaptive_compress(benchmark::State &state)
{
    compress(state, CMPR_ADAPTIVE);
}
void adaptive_expand(benchmark::State &state)
{
    expand(state, CMPR_ADAPTIVE);
}

void zlib_compress(benchmark::State &state)
{
    bytes pixels = pictures[state.range(0)].draw();
    bytes output(pixels.size() * 2);
    uLongf size = 0;
    for (auto _ : state) {
        // zlib reads the room in the buffer from `size` and writes the compressed length to it, so
        // it must be set again in each round.
        size = output.size();
        compress2(output.data(), &size, pixels.data(), pixels.size(), Z_BEST_SPEED);
    }
    report(state, size);
}

void zlib_expand(benchmark::State &state)
{
    bytes pixels = pictures[state.range(0)].draw();
    bytes packed(pixels.size() * 2);
    uLongf packed_size = packed.size();
    compress2(packed.data(), &packed_size, pixels.data(), pixels.size(), Z_BEST_SPEED);
    for (auto _ : state) {
        uLongf size = pixels.size();
        // It writes over the pixels with the same pixels, so one buffer serves all rounds.
        uncompress(pixels.data(), &size, packed.data(), packed_size);
    }
    report(state, packed_size);
}

BENCHMARK(lzw_compress)->DenseRange(0, last_picture);
BENCHMARK(adaptive_compress)->DenseRange(0, last_picture);
BENCHMARK(zlib_compress)->DenseRange(0, last_picture);
BENCHMARK(lzw_expand)->DenseRange(0, last_picture);
BENCHMARK(adaptive_expand)->DenseRange(0, last_picture);
BENCHMARK(zlib_expand)->DenseRange(0, last_picture);

}  // namespace
