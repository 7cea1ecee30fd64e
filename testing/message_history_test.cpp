#include "testing/message_history.h"

#include <algorithm>

#include "common/system/router/router.h"
#include "testing/board_fixture.h"

class MessageHistory : public board_test {};

TEST_F(MessageHistory, prints_the_last_hundred_once_with_sender_and_receiver)
{
    for (std::uint32_t i = 0; i < 80; ++i) {
        MESSAGE message{.msgType = MSG_CANCELJOB, .param1 = i};
        EXPECT_EQ(router_send_msg(SJMID, &message), router_no_mailbox);
    }

    testing::internal::CaptureStderr();
    print_message_history();
    std::string printed = testing::internal::GetCapturedStderr();
    // Each is listed when it is sent, and again as lost. The last one's param1 is 79, or 0x4f.
    EXPECT_EQ(std::ranges::count(printed, '\n'), 1 + 100) << printed;
    EXPECT_THAT(printed, testing::ContainsRegex("test +-> system job manager +82 MSG_CANCELJOB +"
                                                "0x4f 0 0  LOST: no mailbox\n$"));

    testing::internal::CaptureStderr();
    print_message_history();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
}
