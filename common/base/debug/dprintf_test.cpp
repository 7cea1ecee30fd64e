/*
 * Checks that the sized formatting functions respect the buffer's end, report the whole length and
 * tell cut text from a wrong format.
 */
#include <cstring>

#include "common/base/debug/console_fixture.h"
#include "common/base/debug/dbg.h"

namespace {

TEST(BufferFormat, ends_the_text_within_the_buffer)
{
    char buffer[8];
    // The filler shows any write past the given size.
    std::memset(buffer, '#', sizeof buffer);
    int length = 0;
    EXPECT_EQ(dbg_snprintf_len(buffer, 4, &length, "%s", "abcde"), DBG_TEXT_CUT);
    EXPECT_EQ(length, 5);
    EXPECT_EQ(std::memcmp(buffer, "abc\0####", 8), 0);

    EXPECT_EQ(dbg_snprintf_len(buffer, 4, &length, "%d", 123), 0);
    EXPECT_STREQ(buffer, "123");
    EXPECT_EQ(dbg_snprintf_len(buffer, 4, &length, "%"), -1);

    std::memset(buffer, '#', sizeof buffer);
    EXPECT_EQ(dbg_snprintf(buffer, 0, "abc"), 3);
    EXPECT_EQ(buffer[0], '#');
}

}  // namespace
