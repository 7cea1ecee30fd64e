#include "common/devices/delay/delay_mgr.h"

#include <vector>

#include "common/devices/delay/delay_fixture.h"

using testing::ElementsAre;

class DelayManager : public delay_fixture {
protected:
    void SetUp() override
    {
        delay_fixture::SetUp();
        tx_queue_create(mailbox, "mailbox", message_words, storage, sizeof storage);
        router_register_queue(SCANMANID, &mailbox);
    }

    // The parameters of the notifications that have come.
    std::vector<std::uint32_t> received()
    {
        std::vector<std::uint32_t> parameters;
        MESSAGE message;
        while (tx_queue_receive(mailbox, &message, TX_NO_WAIT) == TX_SUCCESS) {
            EXPECT_EQ(message.msgType, MSG_DELAY_NOTIFY);
            parameters.push_back(message.param1);
        }
        return parameters;
    }

    tx_queue mailbox;
    MESSAGE storage[4];  // so many notifications fill it
};

TEST_F(DelayManager, notifies_modules_after_their_ticks)
{
    // A tick lasts 10 ms.
    delay_mgr_subscribe(SCANMANID, 5, true, 1);
    board.run_for(20ms);
    delay_mgr_subscribe(SCANMANID, 6, false, 2);
    board.run_for(25ms);
    EXPECT_THAT(received(), ElementsAre());
    board.run_for(10ms);
    EXPECT_THAT(received(), ElementsAre(1));
    board.run_for(100ms);
    EXPECT_THAT(received(), ElementsAre(2, 1, 1));
    EXPECT_EQ(delay_mgr_unsubscribe(SCANMANID, 2), 0);
    EXPECT_EQ(delay_mgr_unsubscribe(SCANMANID, 1), 1);
    board.run_for(200ms);
    EXPECT_THAT(received(), ElementsAre());
}

TEST_F(DelayManager, tries_again_when_a_mailbox_is_full)
{
    for (std::uint32_t parameter : {1, 2, 3, 4, 5})
        delay_mgr_subscribe(SCANMANID, 2, false, parameter);
    board.run_for(35ms);
    EXPECT_THAT(received(), ElementsAre(1, 2, 3, 4));
    board.run_for(20ms);
    EXPECT_THAT(received(), ElementsAre(5));
}

TEST_F(DelayManager, takes_ten_subscriptions)
{
    for (std::uint32_t parameter = 0; parameter < MAX_SUBSCRIPTIONS; ++parameter)
        delay_mgr_subscribe(SCANMANID, 100, false, parameter);
    EXPECT_HALT(delay_mgr_subscribe(SCANMANID, 100, false, 0),
                "nSubscriptions < MAX_SUBSCRIPTIONS");
}
