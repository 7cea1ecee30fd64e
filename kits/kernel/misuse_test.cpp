// Wrong use of the kernel is reported, and neither crashes nor hangs the host.
#include "kits/kernel/outside.h"
#include "machine/core/bus.h"
#include "testing/kernel_fixture.h"

class KernelMisuse : public kernel_test {
protected:
    // Every test has to cause exactly one report, so none or a second one fails it even when the
    // calls returned what was expected.
    void TearDown() override { EXPECT_EQ(machine::misuse_count(), 1u); }

    tx_timer timer;
};

TEST_F(KernelMisuse, outside_call_from_a_timer)
{
    // A timer's callback may not wait, so outside_call() reports that and then runs the empty call
    // on the spot.
    auto callback = [](std::uintptr_t) { outside_call([] {}); };
    tx_timer_create(timer, "outside", callback, 0, 1, 0, true);
    tx_thread_sleep(3);
}

TEST_F(KernelMisuse, timer_created_while_it_runs)
{
    auto nothing = [](std::uintptr_t) {};
    EXPECT_EQ(tx_timer_create(timer, "twice", nothing, 0, 1, 1, true), TX_SUCCESS);
    EXPECT_EQ(tx_timer_create(timer, "twice", nothing, 0, 1, 1, true), TX_OBJECT_ERROR);
    tx_thread_sleep(3);
}

TEST_F(KernelMisuse, send_to_a_deleted_queue)
{
    tx_queue queue;
    std::uint32_t storage[4], message = 0;
    tx_queue_create(queue, "deleted", 1, storage, sizeof storage);
    tx_queue_delete(queue);
    // tx_queue_delete() in queue.cpp leaves a capacity of 0, by which send() recognises the queue.
    EXPECT_EQ(tx_queue_send(queue, &message, TX_NO_WAIT), TX_OBJECT_ERROR);
}
