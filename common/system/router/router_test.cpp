#include "common/system/router/router.h"

#include "common/base/debug/console_fixture.h"
#include "common/base/debug/logger.h"
#include "common/base/memory/memory.h"
#include "common/base/threads/posix_ostools.h"
#include "common/base/threads/threads.h"
#include "common/system/router/message_names.h"

namespace {

constexpr std::uint32_t room = 20;

enum class queue_kind { kernel, posix };

struct mailbox {
    mailbox(MODULE_ID module, queue_kind kind) : kind{kind}
    {
        if (kind == queue_kind::posix) {
            posix_create_message_queue(&posix_queue, "/test", room, sizeof(MESSAGE));
            router_register_mailbox(module, posix_queue);
        } else {
            tx_queue_create(queue, "test", message_words, storage, sizeof storage);
            router_register_queue(module, &queue);
        }
    }

    MESSAGE receive()
    {
        MESSAGE message{};
        if (kind == queue_kind::posix)
            posix_wait_for_message(posix_queue, &message, sizeof message, posix_wait_forever);
        else
            tx_queue_receive(queue, &message, TX_WAIT_FOREVER);
        return message;
    }

    queue_kind kind;
    tx_queue queue;
    px_queue *posix_queue;
    std::uint32_t storage[room * message_words];
};

}  // namespace

class Router : public console_test, public testing::WithParamInterface<queue_kind> {};
INSTANTIATE_TEST_SUITE_P(, Router, testing::Values(queue_kind::kernel, queue_kind::posix),
                         [](const auto &info) {
                             return info.param == queue_kind::posix ? "POSIX_queue"
                                                                    : "kernel_queue";
                         });

TEST_P(Router, keeps_every_message_and_each_senders_order_in_a_storm)
{
    static constexpr std::uint32_t senders = 8;
    static constexpr std::uint32_t messages_each = 1'000'000 / senders;
    static tx_thread threads[senders];
    mailbox mailbox{SJMID, GetParam()};
    auto send = [](std::uintptr_t sender) {
        for (std::uint32_t i = 0; i < messages_each; ++i) {
            MESSAGE message{.msgType = MSG_STATUSUPDATE,
                            .param1 = static_cast<std::uint32_t>(sender),
                            .param2 = i};
            router_send_msg(SJMID, &message);
        }
    };
    for (std::uint32_t i = 0; i < senders; ++i)
        threads_start(threads[i], "sender", send,
                      {.stack_size = 1024, .priority = 12 + i, .time_slice = 1, .argument = i});

    std::uint32_t free_memory = mem_get_free_size();
    std::uint32_t expected[senders] = {};
    for (std::uint32_t i = 0; i < senders * messages_each; ++i) {
        MESSAGE message = mailbox.receive();
        ASSERT_LT(message.param1, senders);
        ASSERT_EQ(message.param2, expected[message.param1]++);
    }
    EXPECT_EQ(mem_get_free_size(), free_memory);
}

TEST_P(Router, tells_who_may_not_wait_that_the_mailbox_is_full)
{
    logger_set_module_level(LOG_DPRINTF, LOG_ERR | LOG_ALL);
    mailbox mailbox{SJMID, GetParam()};
    MESSAGE message{.msgType = MSG_CANCELJOB};
    for (std::uint32_t i = 0; i < room; ++i)
        EXPECT_EQ(router_send_msg_nowait(SJMID, &message), 0);
    EXPECT_EQ(router_try_send_msg(SJMID, &message), router_mailbox_full);
    EXPECT_EQ(shown(), "");
    EXPECT_NE(router_send_msg_nowait(SJMID, &message), 0);
    // 82 is MSG_CANCELJOB, and 9 SJMID.
    EXPECT_EQ(shown(), "tx_queue_send() msg 82 failed to 9, MSG LOST !!\n");
}

TEST_F(Router, gives_a_module_one_mailbox)
{
    MESSAGE message{};
    EXPECT_EQ(router_send_msg(SJMID, &message), router_no_mailbox);
    EXPECT_EQ(router_send_msg(NUMBERIDS, &message), router_no_mailbox);

    mailbox first{SJMID, queue_kind::kernel};
    EXPECT_EQ(router_register_queue(SJMID, &first.queue), -1);
    EXPECT_EQ(router_register_queue(NUMBERIDS, &first.queue), -1);
    EXPECT_EQ(router_unregister_queue(SJMID), 0);
    EXPECT_EQ(router_send_msg(SJMID, &message), router_no_mailbox);

    mailbox second{SJMID, queue_kind::posix};
    EXPECT_HALT(router_register_queue(SJMID, &first.queue), "mq_MailBoxes[ModID] == NULL");
    EXPECT_HALT(router_register_mailbox(SJMID, second.posix_queue), "mq_MailBoxes[id] == NULL");
}

TEST(MessageNames, know_the_gaps)
{
    EXPECT_STREQ(DecodeSysMsgEnum(MSG_DELAY_NOTIFY), "MSG_DELAY_NOTIFY");
    EXPECT_STREQ(DecodeSysMsgEnum(MSG_LAST_MSG), "MSG_LAST_MSG");
    constexpr std::uint32_t gap = 15;
    for (std::uint32_t unknown : {0u, gap, MSG_LAST_MSG + 1u})
        EXPECT_STREQ(DecodeSysMsgEnum(unknown), "*** Unrecognized AGMSG");
    EXPECT_STREQ(DecodeSysRequestEnum(0x100 | SYS_ACK), "SYS_ACK") << "only the low 8 bits count";
    EXPECT_STREQ(DecodeSysRequestEnum(LOCAL_RESUME + 1), "*** Unrecognized DOACTION");
}
