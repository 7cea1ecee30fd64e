// Rows are exactly as long as they must be, so that the sanitizer sees any access beyond them.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "interpreter/render/blit/rop.h"
#include "interpreter/render/blit/rows.h"

namespace {

// The operands are such that each byte of the result is the operation's code. 0xaa stays where the
// run or the mask excludes a byte.
TEST(Blit, every_kernel_computes_its_truth_table_within_its_masks)
{
    const std::uint32_t source[] = {0xcccccccc, 0xcccccccc};
    const std::uint32_t pattern[] = {0xf0f0f0f0, 0xf0f0f0f0};
    // Together with the run's masks this lets bytes 2 and 0 (counted from the lowest) of the first
    // word change, as 0xffff00ff & 0x00ffffff is 0x00ff00ff, and only byte 2 of the second.
    const std::uint32_t mask[] = {0xffff00ff, 0x00ffffff};
    for (std::uint32_t rop = 0; rop < 256; ++rop) {
        std::uint32_t words[] = {0xaaaaaaaa, 0xaaaaaaaa, 0xaaaaaaaa};
        DLwordRun two_words{
            .first = 0, .count = 2, .leftMask = 0x00ffffff, .rightMask = 0xffff0000};
        DLwordRun one_word{.first = 2, .count = 1, .leftMask = 0x00ffffff, .rightMask = 0xffffff00};
        DLXBlt32(rop, two_words, words, source, pattern, mask);
        // DLXBlt32() doesn't add run.first itself, so the caller moves the row. In a run of one
        // word both masks apply to it: 0x00ffffff & 0xffffff00 lets the two middle bytes change.
        // The null mask row selects the unmasked kernel.
        DLXBlt32(rop, one_word, words + one_word.first, source, pattern, nullptr);
        EXPECT_EQ(words[0], 0xaa00aa00 | rop * 0x00010001);
        EXPECT_EQ(words[1], 0xaa00aaaa | rop * 0x00010000);
        EXPECT_EQ(words[2], 0xaa0000aa | rop * 0x00010100);
    }
}

TEST(Blit, bits_are_copied_from_any_place_to_any_other)
{
    std::mt19937 random(1);
    // Starts beyond 31 make the copy skip a whole source word first.
    for (int from = 0; from < 40; ++from)
        for (int offset = 0; offset < 32; ++offset)
            for (int count : {1, 7, 31, 32, 33, 64, 100}) {
                std::vector<std::uint32_t> source((from + count + 31) / 32);
                std::vector<std::uint32_t> copy((offset + count + 31) / 32);
                for (std::uint32_t &word : source)
                    word = random();
                bitRowCopy(source.data(), from, copy.data(), offset, count);
                // Only the wanted bits can be compared, since their neighbours in the copy have no
                // defined value.
                for (int i = 0; i < count; ++i)
                    ASSERT_EQ(DLbitAt(copy.data(), offset + i), DLbitAt(source.data(), from + i));
            }
}

TEST(Blit, scaling_is_exact_at_all_sizes)
{
    std::mt19937 random(2);
    for (int round = 0; round < 300; ++round) {
        auto length = [&] {  // odd, and of all magnitudes
            int longest = 32767 - random() % 32767;
            int magnitude = random() % 12;
            // Setting the lowest bit also keeps a length from becoming 0: 5 >> 4 is 0, which turns
            // into 1.
            return longest >> magnitude | 1;
        };
        DLscaler scaler{length(), length()};
        scaler.bias = random() % scaler.source;
        std::vector<std::uint8_t> source(scaler.source);
        for (std::uint8_t &grey : source)
            grey = random();
        int first = random() % scaler.dest;
        // The run goes up to the last pixel. With the largest bias, source - 1, that pixel takes
        // just the last source byte, as (dest * source - 1) / dest is source - 1.
        int count = scaler.dest - first;
        std::vector<std::uint8_t> scaled(count + DL_SCALE_SLACK), expected;
        byteRowScale({.data = source.data(), .depth = 8, .first = 0, .step = 1}, scaler, first,
                     scaled.data(), count);
        for (long i = first; i < scaler.dest; ++i)
            expected.push_back(source.at((i * scaler.source + scaler.bias) / scaler.dest));
        // The slack may have been overwritten, so it is cut off before the comparison.
        scaled.resize(count);
        ASSERT_EQ(scaled, expected) << scaler.source << " to " << scaler.dest;
    }
}

}  // namespace
