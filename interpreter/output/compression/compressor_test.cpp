// Planes that are compressed and expanded, and which compressor gets which plane.

#include "interpreter/output/compression/compressor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "interpreter/runtime/memory/block_allocator.h"

namespace {

using bytes = std::vector<std::uint8_t>;

// Memory in one piece, which moves down when that is possible.
DLallocator flat = {{1, nullptr},
                    nullptr,  // allocSurfaceData
                    [](DLallocator *, std::size_t size, const char *file, int line) {
                        return bitfieldMalloc(size, file, line);
                    },
                    [](DLallocator *, void *memory, std::size_t size, const char *file, int line) {
                        return bitfieldRealloc(memory, size, file, line);
                    },
                    [](DLallocator *, void *memory, const char *file, int line) {
                        bitfieldFree(memory, file, line);
                    },
                    nullptr,  // nextSegment
                    [](DLallocator *, void *memory, const char *file, int line) {
                        // With another size it is placed anew, as low as it fits.
                        return bitfieldRealloc(memory, bitfieldBlockSize(memory) + BLOCKSIZE, file,
                                               line);
                    },
                    nullptr};  // space

// Memory in segments of 1000 bytes, each behind a link.
struct segment {
    // The link lies in front of the data. The cursor of nextSegment points at `data`, and the way
    // back to the link depends on this layout.
    segment *next;
    std::uint8_t data[1000];
};

void free_segments(DLallocator *, void *memory, const char *, int)
{
    for (auto *each = static_cast<segment *>(memory); each;) {
        // The link must be read before its segment is freed.
        segment *next = each->next;
        bitfieldFree(each);
        each = next;
    }
}

DLallocator chained = {
    {1, nullptr},
    nullptr,  // allocSurfaceData
    [](DLallocator *, std::size_t size, const char *, int) {
        void *head = nullptr;
        // Rounds up to whole segments: 2500 bytes take three. Each new one goes in front, so the
        // one allocated last becomes the head.
        for (std::size_t done = 0; done < size; done += sizeof segment::data) {
            auto *next = bitfieldNew<segment>();
            next->next = static_cast<segment *>(head);
            head = next;
        }
        return head;
    },
    [](DLallocator *allocator, void *memory, std::size_t size, const char *file, int line) {
        // This can only shorten a chain. For 2500 bytes the loop takes two steps, to the third
        // segment, and what hangs behind that is freed. The head stays where it is.
        auto *last = static_cast<segment *>(memory);
        for (; size > sizeof last->data; size -= sizeof last->data)
            last = last->next;
        free_segments(allocator, last->next, file, line);
        last->next = nullptr;
        return memory;
    },
    free_segments,
    [](DLallocator *, void *memory, void **cursor) {
        // A null cursor asks for the first segment. Any other points at the data of the segment
        // before, from which the link is found by going back over the offset of `data`.
        auto *at = static_cast<segment *>(memory);
        if (*cursor)
            at = reinterpret_cast<segment *>(static_cast<std::uint8_t *>(*cursor) -
                                             offsetof(segment, data))
                     ->next;
        *cursor = at ? at->data : nullptr;
        // The last segment also counts as 1000 bytes, however few are used, so a reader must know
        // the size of the plane. 0 and a null cursor mark the end.
        return at ? sizeof at->data : 0;
    },
    nullptr,   // compact
    nullptr};  // space

bytes random_bytes(std::size_t size, int values, unsigned seed = 1)
{
    // The standard fixes the numbers of this generator, so a seed gives the same bytes on each run
    // and platform.
    std::mt19937 random(seed);
    bytes result(size);
    for (std::uint8_t &byte : result)
        byte = random() % values;
    return result;
}

// Words on white, as a page of text looks from above.
bytes text_rows(int width, int height)
{
    bytes rows(width * height);
    // Ink lies in 24 of every 40 rows, with a white byte after six others. The pattern is 0x3C,
    // 0x78 or 0xF0, and is inverted in every ninth row.
    for (int y = 0; y < height; ++y)
        for (int x = 8; x < width - 8; ++x)
            if (y % 40 < 24 && x % 7 != 0)
                rows[y * width + x] = 0x3C << (y * x / 50 % 3) ^ (y % 9 == 0 ? 0xFF : 0);
    return rows;
}

bytes halftone_rows(int width, int height)
{
    bytes rows(width * height);
    // The base byte repeats every 4 rows as 0x44, 0x33, 0x22, 0x11. The second term flips two bits
    // of it in patches, so that the repeats are long but not endless.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            rows[y * width + x] = (0x11223344 >> (y % 4 * 8) & 0xFF) ^ (x * y / 300 & 0x18);
    return rows;
}

// Shrinks by less than a half, so that it is written over its own input.
bytes half_noise(int width, int height)
{
    bytes rows = random_bytes(width * height, 256);
    // The left half of each row is white and the right half stays noise: of 300000 bytes in the
    // test, 150000 can't be made smaller.
    for (int y = 0; y < height; ++y)
        std::fill_n(rows.begin() + y * width, width / 2, 0);
    return rows;
}

// Grows at first, so that the output runs ahead of what was read.
bytes noise_above_white(int width, int height)
{
    bytes rows = random_bytes(width * height, 256);
    // Only the first fifth stays noise. LZW spends 9 bits or more on a code there, so single bytes
    // grow until the white rows make up for it.
    std::fill(rows.begin() + rows.size() / 5, rows.end(), 0);
    return rows;
}

// Sets up the pool and the standard compressors anew for each test, and checks at the end that
// nothing is left allocated.
class Compressors : public testing::Test {
public:
    Compressors() : pool(4 << 20)
    {
        bitfieldProlog(pool.data(), pool.size());
        EXPECT_EQ(cmprprolog(), 0);
        CMPRGetStandardCompressors(list);
        // Taken after the compressors exist, so that it counts them and not the planes. A test
        // that has freed its planes must come back to this number.
        in_use = bitfieldBytesInUse();
    }

    ~Compressors() override
    {
        // The references go first, then the module, and only then must the pool be empty. A plane
        // that a test forgot to free shows up here too.
        for (CMPRCompressor *compressor : list)
            if (compressor)
                RefCountRemove(compressor);
        cmprepilog();
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
        bitfieldEpilog();
    }

    // The plane owns a copy of the pixels in memory of `allocator`, and the test must free it. The
    // size should be a multiple of `width`, because the height is rounded down.
    DLsurfaceData plane_of(bytes pixels, int width, DLallocator *allocator = &flat)
    {
        DLsurfaceData plane{};
        plane.widthBytes = width;
        plane.height = static_cast<std::int16_t>(pixels.size() / width);
        plane.uncompressedSize = plane.currentSize = static_cast<std::int32_t>(pixels.size());
        plane.plane = planeK;
        plane.allocator = allocator;
        plane.data = allocator->alloc(allocator, pixels.size(), "", 0);
        DLAllocatorCopy(nullptr, pixels.data(), allocator, plane.data, pixels.size());
        return plane;
    }

    // Returns the new size, or 0 if the plane was left alone. The output may go to an allocator in
    // the list, which need not be the plane's own.
    std::int32_t compress(int which, DLsurfaceData &plane, bool may_replace = true)
    {
        return CMPRCompressSurfaceData(list[which], colorFormatK1, &plane, 1, allocators,
                                       may_replace);
    }

    bytes expand(const DLsurfaceData &plane)
    {
        bytes pixels(plane.uncompressedSize);
        // Cut to the number of bytes written, so data that can't be expanded give an empty vector,
        // which equals no picture.
        pixels.resize(CMPRDecompressSurfaceData(plane.compressor, colorFormatK1, &plane,
                                                pixels.data(), 0, plane.uncompressedSize));
        return pixels;
    }

    // The compressed bytes.
    bytes packed(int which, const bytes &pixels, int width)
    {
        DLsurfaceData plane = plane_of(pixels, width);
        bytes result(compress(which, plane));
        // A plain copy is enough, as the plane comes from `flat` and so lies in one piece.
        std::memcpy(result.data(), plane.data, result.size());
        bitfieldFree(plane.data);
        return result;
    }

    std::vector<std::uint8_t> pool;
    CMPRcompressorList list = {};
    DLallocator *allocators[3] = {&flat, &chained, nullptr};
    std::size_t in_use;
};

struct picture {
    const char *name;
    bytes pixels;
    int width;
};

class Pictures : public Compressors, public testing::WithParamInterface<picture> {};

// Runs six combinations for each picture: LZW with both allocators and the adaptive compressor
// with `flat`, each with and without permission to replace the input.
TEST_P(Pictures, come_back_as_they_were)
{
    const auto &[name, pixels, width] = GetParam();
    for (int which : {CMPR_LZW, CMPR_ADAPTIVE})
        for (DLallocator *allocator : {&flat, &chained})
            for (bool may_replace : {true, false}) {
                if (which == CMPR_ADAPTIVE && allocator == &chained)
                    continue;  // it reads planes in one piece only
                DLsurfaceData plane = plane_of(pixels, width, allocator);
                void *original = plane.data;
                std::int32_t size = compress(which, plane, may_replace);
                ASSERT_GT(size, 0);
                ASSERT_LT(size, plane.uncompressedSize);
                EXPECT_EQ(plane.currentSize, size);
                EXPECT_EQ(expand(plane), pixels) << plane.compressor->name;
                // Freed through the plane's allocator, since the output may have come from another
                // one than the input.
                plane.allocator->free(plane.allocator, plane.data, "", 0);
                // Without replacement the input still exists beside the output and belongs to the
                // test.
                if (!may_replace)
                    allocator->free(allocator, original, "", 0);
                EXPECT_EQ(bitfieldBytesInUse(), in_use);
            }
}

INSTANTIATE_TEST_SUITE_P(
    All, Pictures,
    testing::Values(picture{"white", bytes(620 * 128), 620}, picture{"black", bytes(600, 255), 60},
                    picture{"text", text_rows(620, 128), 620},
                    picture{"halftone", halftone_rows(620, 128), 620},
                    picture{"half_noise", half_noise(1000, 300), 1000},
                    picture{"noise_above_white", noise_above_white(1000, 100), 1000}),
    [](const auto &info) { return info.param.name; });

TEST_F(Compressors, leave_planes_that_do_not_shrink)
{
    // LZW needs five codes of 9 bits for the three bytes, with the start and the end: 45 bits, or
    // 6 bytes. The noise is long enough to fill the table and still doesn't shrink.
    for (const bytes &pixels : {bytes{1, 2, 3}, random_bytes(60000, 256)})
        for (int which : {CMPR_LZW, CMPR_ADAPTIVE}) {
            DLsurfaceData plane = plane_of(pixels, 3);
            void *data = plane.data;
            // A refusal must leave no trace: same address, no compressor, same bytes.
            EXPECT_EQ(compress(which, plane), 0);
            EXPECT_EQ(plane.data, data);
            EXPECT_EQ(plane.compressor, nullptr);
            EXPECT_EQ(std::memcmp(data, pixels.data(), pixels.size()), 0);
            bitfieldFree(data);
        }
}

struct code_case {
    const char *name;
    int compressor;
    bytes pixels;
    int width;
    bytes expected;
};

class Formats : public Compressors, public testing::WithParamInterface<code_case> {};

// A round trip can't notice a change that encoder and decoder share. These cases compare the
// compressed bytes themselves, so a change of the format shows.
TEST_P(Formats, are_exact_to_the_bit)
{
    EXPECT_EQ(packed(GetParam().compressor, GetParam().pixels, GetParam().width),
              GetParam().expected);
}

// Two rows of the bytes 1 to 100, but for one byte of the second.
bytes changed_at(std::size_t index)
{
    bytes rows(200);
    for (int i = 0; i < 100; ++i)
        rows[i] = rows[100 + i] = static_cast<std::uint8_t>(i + 1);
    // 0xAA is 170, which is not among 1 to 100, so the byte differs from the one above it at any
    // index.
    rows[100 + index] = 0xAA;
    return rows;
}

// The first of those rows as the adaptive compressor writes it, and what follows. Each row begins
// with its method in 4 bits, and 20 bits for the number of bytes, or of equal rows.
bytes unencoded_then(std::initializer_list<std::uint8_t> more)
{
    // Method 0 and the count 100 make the three bytes 0, 0, 100.
    bytes result = {0, 0, 100};
    // Only the first row is used, which the change doesn't touch, so any index would do.
    bytes rows = changed_at(0);
    result.insert(result.end(), rows.begin(), rows.begin() + 100);
    result.insert(result.end(), more);
    return result;
}

// 300 and 200 equal bytes.
bytes two_runs()
{
    bytes row(500, 7);
    std::fill(row.begin() + 300, row.end(), 9);
    return row;
}

// The LZW codes stand for 1, 1, 2, 3, 2 and 1 bytes between start and end, and eight codes of 9
// bits fill 9 bytes exactly. In the pack bits 0xE3 is 227, or 257 - 30, for a run of 30.
INSTANTIATE_TEST_SUITE_P(
    Known, Formats,
    testing::Values(
        code_case{"lzw",
                  CMPR_LZW,
                  {0x41, 0x42, 0x41, 0x42, 0x41, 0x42, 0x41, 0x42, 0x41, 0x42},
                  10,
                  // in 9 bits each: 256 (start) 65 66 258 260 259 66 257 (end)
                  {0x80, 0x10, 0x48, 0x50, 0x28, 0x24, 0x0C, 0x85, 0x01}},
        // 100 blank rows
        code_case{"blank", CMPR_ADAPTIVE, bytes(3000), 30, {0x40, 0, 100}},
        // 2 bytes of pack bits: 30 times 5; 9 duplicate rows
        code_case{
            "equal_rows", CMPR_ADAPTIVE, bytes(300, 5), 30, {0x20, 0, 2, 0xE3, 5, 0x50, 0, 9}},
        // 3 bytes of delta row: 1 byte at offset 31 + 9
        code_case{"delta", CMPR_ADAPTIVE, changed_at(40), 100,
                  unencoded_then({0x30, 0, 3, 0x1F, 9, 0xAA})},
        // 6 bytes of run lengths: 256 and 44 times 7, 200 times 9
        code_case{"runs", CMPR_ADAPTIVE, two_runs(), 500, {0x10, 0, 6, 255, 7, 43, 7, 199, 9}}),
    [](const auto &info) { return info.param.name; });

// The codes after the table is full, and widths that change with the last code.
TEST_F(Compressors, keep_their_place_when_the_table_fills)
{
    bytes noise = random_bytes(9000, 20);
    // Lengths from 3500 to 8995 let the data end at many different fillings of the table. Encoder
    // and decoder must agree on the width of the end code each time.
    for (std::size_t size = 3500; size < noise.size(); size += 7) {
        bytes pixels(noise.begin(), noise.begin() + size);
        // With a width of 1 any length is a whole number of rows.
        DLsurfaceData plane = plane_of(pixels, 1);
        ASSERT_GT(compress(CMPR_LZW, plane), 0);
        ASSERT_EQ(expand(plane), pixels) << size;
        bitfieldFree(plane.data);
    }
}

struct choice {
    int size;  // bytes
    DLplane plane;
    bool compacts;  // its allocator can move it
    const char *expected;
};

TEST_F(Compressors, are_chosen_by_size_and_memory)
{
    // The same memory, but without a way to move a block.
    DLallocator fixed = flat;
    fixed.compact = nullptr;
    // One byte is enough, although the planes claim more: the choice is made without expanding or
    // compressing them.
    std::uint8_t pixels[1];
    // The limits are 1024 bytes, and 512 for a mask. So 600 bytes of black are small, while 1024
    // bytes, or a mask of 600, go to LZW.
    for (const choice &each :
         {choice{600, planeK, true, "Defragment"}, choice{1024, planeK, true, "LZW"},
          choice{600, planeMask, true, "LZW"}, choice{600, planeK, false, "LZW"}}) {
        DLsurfaceData plane = DLSurfaceDataMake(each.plane, 8 * each.size, 1, each.size, pixels,
                                                each.compacts ? &flat : &fixed);
        int count = 3;
        CMPRCompressor *chosen = CMPRChooseCompressor(list, 0, colorFormatK1, &plane, &count, 1);
        ASSERT_NE(chosen, nullptr);
        EXPECT_STREQ(chosen->name, each.expected);
        EXPECT_EQ(count, 1);

        // None takes a plane that is compressed and can't move.
        plane.compressor = chosen;
        // LZW refuses since the plane has a compressor, and Defragment since this allocator has no
        // `compact`.
        plane.allocator = &fixed;
        EXPECT_EQ(CMPRChooseCompressor(list, 0, colorFormatK1, &plane, &count, 1), nullptr);
        EXPECT_EQ(count, 0);
    }
}

TEST_F(Compressors, move_small_planes)
{
    // Allocated before the plane, so that freeing it later opens a hole below the plane.
    void *gap = bitfieldMalloc(2000);
    bytes pixels = random_bytes(500, 256);
    DLsurfaceData plane = plane_of(pixels, 50);
    // Moving gives up the old place, so it is refused without permission to replace.
    EXPECT_EQ(compress(CMPR_DEFRAGMENT, plane, false), 0);
    bitfieldFree(gap);
    // The size stays 500, as the bytes are only moved.
    EXPECT_EQ(compress(CMPR_DEFRAGMENT, plane), 500);
    // The address is merely compared; the block it named has been freed.
    EXPECT_EQ(plane.data, gap);
    EXPECT_EQ(expand(plane), pixels);
    bitfieldFree(plane.data);
}

// An allocator that reclaims memory may come back to the compressor that asked it.
TEST_F(Compressors, refuse_to_run_within_themselves)
{
    // Static, because the function in the allocator is a plain pointer and can't capture anything.
    static Compressors *self;
    static std::int32_t inner;
    self = this;
    // No result of a refusal, so that the 0 expected below proves that the allocator was really
    // called.
    inner = -1;
    DLallocator greedy = flat;
    greedy.alloc = [](DLallocator *, std::size_t size, const char *, int) {
        // This plane comes from `flat`, not from `greedy`, or the allocator would call itself
        // without end.
        DLsurfaceData other = self->plane_of(bytes(1000), 10);
        inner = self->compress(CMPR_LZW, other);
        bitfieldFree(other.data);
        return bitfieldMalloc(size);
    };
    allocators[0] = &greedy;
    DLsurfaceData plane = plane_of(bytes(1000), 10);
    void *original = plane.data;
    // Without replacement the output needs new memory, which is asked for while the compressor's
    // area is claimed. The inner call finds it in use and returns 0, and the outer one goes on.
    EXPECT_GT(compress(CMPR_LZW, plane, false), 0);
    EXPECT_EQ(inner, 0);
    bitfieldFree(original);
    bitfieldFree(plane.data);
}

TEST_F(Compressors, report_damaged_planes)
{
    bytes pixels = text_rows(100, 50);
    for (int which : {CMPR_LZW, CMPR_ADAPTIVE}) {
        DLsurfaceData plane = plane_of(pixels, 100);
        ASSERT_GT(compress(which, plane), 0);
        // In LZW the start code 256 becomes 510, which names no string yet, so nothing is written.
        // In the adaptive format both the method and the top bits of the count change.
        static_cast<std::uint8_t *>(plane.data)[0] ^= 0x7F;
        EXPECT_NE(expand(plane).size(), pixels.size());
        bitfieldFree(plane.data);
    }
}

}  // namespace
