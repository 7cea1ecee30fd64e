/*
 * Checks how split_order treats blanks, quotes, an unclosed quote and a newline at the end.
 */
#include "machine/operator/operator.h"

#include <gmock/gmock.h>

using machine::split_order;
using testing::ElementsAre;

TEST(Orders, are_words_of_which_none_gets_lost)
{
    EXPECT_THAT(split_order(" feeder  a.png \"my page.png\" "),
                ElementsAre("feeder", "a.png", "my page.png"));
    EXPECT_THAT(split_order("feeder a.png \"my page.png"),
                ElementsAre("feeder", "a.png", "my page.png"));
    EXPECT_THAT(split_order("wait \"100%\n"), ElementsAre("wait", "100%"));
    // Empty quotes still count as a word, unlike the lone blank below.
    EXPECT_THAT(split_order("wait \"\""), ElementsAre("wait", ""));
    EXPECT_THAT(split_order(" "), ElementsAre());
}
