/*
 * Checks the formatter by comparing finished texts. Most cases go through a helper that collects
 * the output of cmd_vformat() character by character, and the last test calls cmd_sprintf() for
 * its treatment of the buffer. Tables pair a format and its arguments with the expected text.
 */
#include "common/base/format/format.h"

#include <cmath>
#include <cstdint>
#include <limits>
#include <string>

#include <gtest/gtest.h>

namespace {

struct result {
    std::string text;
    int length;
};

// Returns the text along with the reported length, so that a test can compare the two.
result format(const char *format, ...)
{
    result made;
    std::va_list arguments;
    va_start(arguments, format);
    made.length = cmd_vformat(
        [](std::uint8_t ch, void *user) {
            static_cast<std::string *>(user)->push_back(static_cast<char>(ch));
        },
        &made.text, format, arguments);
    va_end(arguments);
    return made;
}

struct format_case {
    result made;
    const char *expected;
};

TEST(Format, lays_out_every_conversion)
{
    // The numbers are chosen to lose bits: 0x18000 with "%hd" keeps 0x8000, which is -32768, and
    // "%lu" keeps the low 32 bits of 0x1'0000'0007, which is 7.
    const format_case cases[] = {
        {format("%5d|%-5d|%05d", -42, -42, -42), "  -42|-42  |-0042"},
        {format("%.0d|%.3d|%05.3d", 0, 7, 7), "|007|  007"},
        {format("%+d|% d|%+u", 5, 5, 5u), "+5| 5|5"},
        {format("%#x|%#X|%#o|%#.4o", 0, 0xAB, 8, 8), "0x0|0XAB|010|0010"},
        {format("%#08x", 0x2A), "0x00002a"},
        {format("%d", std::numeric_limits<int>::min()), "-2147483648"},
        {format("%lld", std::numeric_limits<long long>::min()), "-9223372036854775808"},
        {format("%llo", ~0ull), "1777777777777777777777"},
        {format("%hhu|%hhd|%hu|%hd", 300, 200, 0x12345, 0x18000), "44|-56|9029|-32768"},
        {format("%lu|%ld", 0x1'0000'0007ul, -1l), "7|-1"},
        {format("%p", reinterpret_cast<void *>(std::uintptr_t{0x6000ABC})), "06000abc"},
        {format("%s|%.2s|%05s|%-4s|", "abc", "abc", "ab", "ab"), "abc|ab|000ab|ab  |"},
        {format("%*d|%-*d|%.*s", 4, 7, 3, 7, 1, "xyz"), "   7|7  |x"},
        {format("%*d|%.*d", -4, 7, -1, 0), "7|"},  // a negative "*" counts as 0
        {format("%3c|%%|%3%", 'x'), "  x|%|  %"},
        {format("%s", static_cast<const char *>(nullptr)), "(null)"},
    };
    for (const auto &[made, expected] : cases) {
        EXPECT_EQ(made.text, expected);
        EXPECT_EQ(made.length, static_cast<int>(made.text.size()));
    }
}

// Unlike in C, "%e" leaves out a fraction that is 0, and "%g" has as many decimals as "%f".
TEST(Format, cuts_floating_point_numbers)
{
    const double infinity = std::numeric_limits<double>::infinity();
    // Cutting shows where rounding would differ: 0.129 becomes "0.12" and 2.9 becomes "2". "%g"
    // changes its form with the exponent: 123.456 has 2, below the precision of 6, and is written
    // plainly, while 1e7 and 1e-5 lie outside the plain range.
    const format_case cases[] = {
        {format("%8.3f|%.2f|%.0f|%f", 2.0, 0.129, 2.9, -0.5), "2.000|0.12|2|-0.500000"},
        {format("%.3f", 0.004), "0.004"},
        {format("%e|%e|%e|%E", 1.0, 1.5, 0.1, 0.0), "1e+00|1.500000e+00|1e-01|0E+00"},
        {format("%.1e", 1.55e100), "1.5e+100"},
        {format("%e|%e|%.3g", 1e17, 1e-11, 1e21), "1e+17|1e-11|1e+21"},
        {format("%g|%g|%g", 123.456, 1e-5, 1e7), "123.456000|1e-05|1e+07"},
        {format("%f|%F|%+f|%G", std::nan(""), -infinity, infinity, infinity), "nan|-INF|+inf|INF"},
        {format("%.1f", 1e300), "1844674407370955161.5"},  // the digits of 2^64 - 1
    };
    for (const auto &[made, expected] : cases)
        EXPECT_EQ(made.text, expected);
}

TEST(Format, ends_a_wrong_format_with_question_marks)
{
    // The first four end before a conversion: after the "%", the width, the precision and the
    // length. In the others "k" and "z" are unknown, and what follows them is not written.
    for (const char *wrong : {"a%", "a%5", "a%-08.3", "a%l", "a%k after", "a%zu"}) {
        auto made = format(wrong, 1);
        EXPECT_EQ(made.text, "a??") << wrong;
        EXPECT_EQ(made.length, -1) << wrong;
    }
}

TEST(Format, stores_the_count_so_far)
{
    std::int32_t count = 0;
    // The 77 is a guard: it must survive, which shows that "%hhn" stores a single byte.
    std::int8_t small[2] = {0, 77};
    EXPECT_EQ(format("ab%ncd%hhn", &count, small).text, "abcd");
    EXPECT_EQ(count, 2);
    // Four characters precede the second "%n", as the first one added none.
    EXPECT_EQ(small[0], 4);
    EXPECT_EQ(small[1], 77);
}

TEST(Sprintf, leaves_the_buffer_alone_without_a_format)
{
    char buffer[8] = "before";
    EXPECT_EQ(cmd_sprintf(buffer, ""), -1);
    EXPECT_EQ(cmd_sprintf(buffer, nullptr), -1);
    // Not even a NUL was written, since both calls return before they touch the buffer.
    EXPECT_STREQ(buffer, "before");
    EXPECT_EQ(cmd_sprintf(buffer, "%d", 42), 2);
    EXPECT_STREQ(buffer, "42");
}

}  // namespace
