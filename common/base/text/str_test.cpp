#include "common/base/text/str.h"

#include <cstring>

#include <gtest/gtest.h>

namespace {

TEST(Numbers, must_be_whole_and_fit_32_bits)
{
    struct {
        const char *text;
        int status;
        std::uint32_t value;
    } cases[] = {
        {"0", 0, 0},
        {"4096", 0, 4096},
        {"0xFFFFFFFF", 0, 0xFFFFFFFF},
        {"0x1f", 0, 0x1F},
        {"4294967295", 0, 0xFFFFFFFF},
        {"4294967296", -1, 0},
        {"00000000001", -1, 0},
        {"12k", -1, 0},
        {"0x", -1, 0},
        {"0x12g", -1, 0},
        {"-1", -1, 0},
        {" 1", -1, 0},
        {"", -1, 0},
        {nullptr, -1, 0},
    };
    for (const auto &[text, status, value] : cases) {
        std::uint32_t result = 99;
        EXPECT_EQ(str_to_u32(text, &result), status) << (text ? text : "(null)");
        EXPECT_EQ(result, value) << (text ? text : "(null)");
    }
}

TEST(HexBytes, skip_separators_and_keep_within_the_maximum)
{
    std::uint8_t bytes[4] = {9, 9, 9, 9};
    EXPECT_EQ(hex_to_bytes("00:1a-2B", bytes, 4), 3);
    EXPECT_EQ(std::memcmp(bytes, "\x00\x1A\x2B\x09", 4), 0);
    EXPECT_EQ(hex_to_bytes("abc", bytes, 4), 1);
    EXPECT_EQ(bytes[1], 0xC0);
    EXPECT_EQ(hex_to_bytes("1122334455", bytes, 2), 2);
    EXPECT_EQ(bytes[2], 0x2B) << "written beyond the maximum";
}

TEST(TextSearch, ignores_case_and_ends_at_the_length)
{
    const char *header = "Host: a\r\nCONTENT-TYPE: text";
    EXPECT_EQ(str_find_nocase(header, "Content-Type"), header + 9);
    EXPECT_EQ(str_find_nocase(header, "Accept"), nullptr);
    EXPECT_EQ(str_find_nocase(header, ""), nullptr);
    EXPECT_EQ(str_find_nocase(nullptr, "Host"), nullptr);
    EXPECT_EQ(str_find_nocase("{", "["), nullptr);

    EXPECT_EQ(str_find_nocase_n("abcdefgh", "DEFG", 5), nullptr);
    EXPECT_STREQ(str_find_nocase_n("abcdefgh", "DEFG", 7), "defgh");
    const char unterminated[3] = {'a', 'b', 'c'};
    EXPECT_EQ(str_find_nocase_n(unterminated, "BC", 3), unterminated + 1);
}

TEST(EqualLength, wants_both_texts_exactly_that_long)
{
    EXPECT_TRUE(str_equal_len("admin", "admin", 5));
    EXPECT_FALSE(str_equal_len("admin", "admin", 4));
    EXPECT_FALSE(str_equal_len("admi", "admi", 5));
    EXPECT_FALSE(str_equal_len("admin", "admit", 5));
    EXPECT_TRUE(str_equal_len(nullptr, nullptr, 0));
    EXPECT_FALSE(str_equal_len(nullptr, "", 0));
}

TEST(AllZero, looks_at_no_more_than_the_count)
{
    const std::uint8_t bytes[] = {0, 0, 1};
    EXPECT_TRUE(utils_is_all_zero(bytes, 2));
    EXPECT_FALSE(utils_is_all_zero(bytes, 3));
    EXPECT_TRUE(utils_is_all_zero(bytes, -1));
}

}  // namespace
