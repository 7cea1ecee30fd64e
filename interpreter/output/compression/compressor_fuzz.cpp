// Planes must come back as they were, and damaged ones must not do any harm.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "interpreter/output/compression/compressor.h"
#include "interpreter/runtime/memory/block_allocator.h"

namespace {

DLallocator allocator = {
    {.refCount = 1, .release = nullptr},  // its one reference is never given back
    nullptr,                              // allocSurfaceData
    [](DLallocator *, std::size_t size, const char *, int) { return std::malloc(size); },
    [](DLallocator *, void *memory, std::size_t size, const char *, int) {
        return std::realloc(memory, size);
    },
    [](DLallocator *, void *memory, const char *, int) { std::free(memory); },
    nullptr,   // nextSegment
    nullptr,   // compact
    nullptr};  // space
DLallocator *const allocators[] = {&allocator, nullptr};

const CMPRcompressorList &compressors()
{
    static std::vector<std::uint8_t> pool(1 << 20);
    static CMPRcompressorList list = {};
    if (!list[0]) {
        bitfieldProlog(pool.data(), pool.size());
        cmprprolog();
        CMPRGetStandardCompressors(list);
    }
    return list;
}

void *copy_of(const std::vector<std::uint8_t> &bytes)
{
    void *memory = std::malloc(bytes.size());
    std::memcpy(memory, bytes.data(), bytes.size());
    return memory;
}

void require(bool condition)
{
    if (!condition)
        std::abort();
}

// The input says which bytes come how often, so that it reaches tables and stages that are full.
// Each three bytes of it are a count (16 times as many when it is odd), a byte, and the bits of
// that byte which are noise.
std::vector<std::uint8_t> stretch(const std::uint8_t *data, std::size_t size)
{
    constexpr std::size_t enough = 60000;
    std::vector<std::uint8_t> pixels;
    unsigned noise = 1;
    for (; size >= 3 && pixels.size() < enough; data += 3, size -= 3) {
        bool is_odd = data[0] % 2 != 0;
        int count = is_odd ? 16 * data[0] : data[0];
        for (int i = 0; i < count; ++i) {
            noise = noise * 1103515245 + 12345;
            pixels.push_back(data[1] ^ (noise >> 16 & data[2]));
        }
    }
    return pixels;
}

void round_trip(CMPRCompressor *compressor, std::vector<std::uint8_t> pixels, int width,
                bool may_replace)
{
    std::size_t height = std::min<std::size_t>(pixels.size() / width, 32767);
    if (height == 0)
        return;
    pixels.resize(height * width);
    auto size = static_cast<std::int32_t>(pixels.size());
    void *original = copy_of(pixels);
    DLsurfaceData plane =
        DLSurfaceDataMake(planeK, 8 * width, static_cast<int>(height), width, original, &allocator);
    if (CMPRCompressSurfaceData(compressor, colorFormatK1, &plane, 1, allocators, may_replace)) {
        std::vector<std::uint8_t> output(pixels.size());
        require(CMPRDecompressSurfaceData(compressor, colorFormatK1, &plane, output.data(), 0,
                                          size) == size);
        require(output == pixels);
        if (!may_replace)
            std::free(original);
    } else {
        require(std::memcmp(plane.data, pixels.data(), pixels.size()) == 0);
    }
    std::free(plane.data);
}

void expand_anything(CMPRCompressor *compressor, const std::uint8_t *data, std::size_t size,
                     int width, std::int16_t height)
{
    std::vector<std::uint8_t> bytes(data, data + size);
    std::vector<std::uint8_t> output(width * height);
    DLsurfaceData plane =
        DLSurfaceDataMake(planeK, 8 * width, height, width, bytes.data(), &allocator);
    plane.currentSize = static_cast<std::int32_t>(size);
    plane.compressor = compressor;
    std::int32_t written = CMPRDecompressSurfaceData(compressor, colorFormatK1, &plane,
                                                     output.data(), 0, output.size());
    require(written >= 0 && written <= width * height);
}

}  // namespace

// Byte 0 holds three switches, byte 1 is for the width and byte 2 for the height of a plane that is
// only expanded. The rest are its data, or what stretch() makes the pixels of.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    if (size < 4)
        return 0;
    CMPRCompressor *compressor = compressors()[data[0] & 1 ? CMPR_ADAPTIVE : CMPR_LZW];
    bool only_expand = data[0] & 2;
    bool may_replace = data[0] & 4;
    int width = 3 + data[1] * 7;
    if (only_expand)
        expand_anything(compressor, data + 3, size - 3, width, data[2] + 1);
    else
        round_trip(compressor, stretch(data + 3, size - 3), width, may_replace);
    return 0;
}
