#include "common/base/random/random.h"

#include <gtest/gtest.h>

TEST(Random, repeats_its_known_sequence)
{
    // By the formula in random.cpp.
    utils_srand(0);
    EXPECT_EQ(utils_rand(), 1u);
    EXPECT_EQ(utils_rand(), 31415822u);
    EXPECT_EQ(utils_rand(), 40519863u);
    utils_srand(0xFFFFFFFF);
    for (int i = 0; i < 1000; ++i) {
        double unit = utils_rand_unit();
        ASSERT_GE(unit, 0);
        ASSERT_LT(unit, 1);
    }
}
