#include "interpreter/main/helpers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

TEST(ArrayRotateWords, moves_every_word_once)
{
    for (int count = 0; count <= 12; ++count)
        for (int shift = -13; shift <= 13; ++shift) {
            std::vector<std::uint32_t> words(count), expected(count);
            for (int i = 0; i < count; ++i) {
                words[i] = i;
                expected[((i + shift) % count + count) % count] = i;
            }
            arrayRotateWords(words.data(), count, shift);
            EXPECT_EQ(words, expected) << count << " words by " << shift;
        }
}
