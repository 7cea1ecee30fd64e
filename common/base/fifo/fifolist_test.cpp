/*
 * Tests the queues on the board fixture: their order, the limits on waiting, the handover to a
 * second thread, a capacity that is too large, and the kind without a lock. Time is measured in
 * kernel ticks, so a wait can be checked exactly.
 */
#include "common/base/fifo/fifolist.h"

#include "common/base/threads/threads.h"
#include "testing/board_fixture.h"

class Fifo : public board_test {
protected:
    void put(int index, std::uint32_t *retries = nullptr)
    {
        EXPECT_EQ(fifolist_put(&fifo, &data[index], retries), 0);
    }

    fifolist_t fifo;
    // Just the addresses matter; the values are never read.
    int data[3];
};

TEST_F(Fifo, hands_out_the_oldest_first)
{
    fifolist_init(&fifo, 0);
    for (int i : {0, 1, 2})
        put(i);
    EXPECT_HALT(fifolist_destroy(&fifo), "Assert: \"FALSE\"");
    for (int i : {0, 1, 2})
        EXPECT_EQ(fifolist_get(&fifo, nullptr), &data[i]);
    EXPECT_EQ(fifolist_is_empty(&fifo), 1);
    EXPECT_EQ(fifolist_destroy(&fifo), 0);
}

TEST_F(Fifo, waits_as_long_as_it_is_told)
{
    std::uint32_t no_retries = 0, retries = 3;
    fifolist_init(&fifo, 2);
    std::uint32_t start = tx_time_get();
    EXPECT_EQ(fifolist_get(&fifo, &no_retries), nullptr);
    // No retries means no sleep, so the clock stands still. The three retries below cost one tick
    // each.
    EXPECT_EQ(tx_time_get(), start);
    EXPECT_EQ(fifolist_get(&fifo, &retries), nullptr);
    EXPECT_EQ(retries, 0u);
    EXPECT_EQ(tx_time_get(), start + 3);

    put(0);
    put(1);
    // Both places are taken. The get that follows frees one, so the same element then fits without
    // a wait.
    EXPECT_EQ(fifolist_put(&fifo, &data[2], &no_retries), -1);
    EXPECT_EQ(fifolist_get(&fifo, &no_retries), &data[0]);
    put(2, &no_retries);
}

TEST_F(Fifo, wakes_a_waiting_consumer)
{
    fifolist_init(&fifo, 1);
    // Static, so that the lambda can reach it without a capture.
    static void *got[2];
    tx_thread consumer;
    auto consume = [](std::uintptr_t from) {
        for (void *&element : got)
            element = fifolist_get(reinterpret_cast<fifolist_t *>(from), nullptr);
    };
    threads_start(consumer, "consumer", consume,
                  {.priority = 20, .argument = reinterpret_cast<std::uintptr_t>(&fifo)});
    // The second one has to wait until the first has left.
    put(0);
    put(1);
    // Lets the consumer fetch the second element before the results are compared.
    tx_thread_sleep(1);
    EXPECT_THAT(got, testing::ElementsAre(&data[0], &data[1]));
}

TEST_F(Fifo, refuses_every_element_when_its_capacity_is_impossible)
{
    fifolist_init(&fifo, fifolist_max_capacity + 1);
    // The capacity is checked before any semaphore, so even a put without a limit on its wait
    // returns at once.
    EXPECT_NE(fifolist_put(&fifo, &data[0], nullptr), 0);
}

TEST_F(Fifo, works_without_a_lock)
{
    fifolist_init_nolock(&fifo, 0);
    fifolist_put_nolock(&fifo, &data[0]);
    fifolist_put_nolock(&fifo, &data[1]);
    EXPECT_EQ(fifolist_get_nolock(&fifo), &data[0]);
    EXPECT_EQ(fifolist_get_nolock(&fifo), &data[1]);
    fifolist_destroy_nolock(&fifo);
    // Destroying this kind checks that it is empty and changes nothing, so the list can still be
    // asked for an entry.
    EXPECT_HALT(fifolist_get_nolock(&fifo), "entry != NULL");
}
