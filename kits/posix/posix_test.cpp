#include "kits/posix/posix.h"

#include <cstring>
#include <string>

#include "testing/kernel_fixture.h"

class Posix : public kernel_test {};

namespace {

constexpr std::uint32_t smallest_stack = 0;

px_time in_ms(int milliseconds)
{
    px_time now = px_clock();
    std::int64_t nanoseconds = now.nanoseconds + std::int64_t{milliseconds} * 1'000'000;
    return {now.seconds + static_cast<std::int32_t>(nanoseconds / 1'000'000'000),
            static_cast<std::int32_t>(nanoseconds % 1'000'000'000)};
}

}  // namespace

TEST_F(Posix, threads_run_at_32_minus_their_priority_and_give_their_place_back)
{
    constexpr int priority = 17;
    auto entry = [](void *argument) -> void * {
        EXPECT_EQ(tx_thread_identify()->priority, 32u - priority);
        EXPECT_NE(px_thread_self(), nullptr);
        return argument;
    };
    int value = 0;
    for (unsigned i = 0; i < 2 * px_most_threads; ++i) {
        px_thread *thread;
        ASSERT_EQ(px_thread_create(&thread, "posix", entry, &value, smallest_stack, priority), 0);
        if (i % 2) {
            px_thread_detach(thread);
            continue;
        }
        void *result;
        ASSERT_EQ(px_thread_join(thread, &result), 0);
        EXPECT_EQ(result, &value);
    }
}

TEST_F(Posix, queues_hand_over_urgent_messages_first_and_time_out)
{
    constexpr std::uint32_t capacity = 4, message_size = sizeof "a1";
    px_queue *queue, *again;
    ASSERT_EQ(px_queue_create(&queue, "/queue", capacity, message_size), 0);
    EXPECT_EQ(px_queue_create(&again, "/queue", capacity, message_size), PX_EEXIST);
    EXPECT_EQ(px_queue_open(&again, "/queue"), 0);
    px_time soon = in_ms(50);
    struct {
        const char *text;
        unsigned priority;
    } const messages[] = {{"a1", 0}, {"b1", 1}, {"a2", 0}, {"b2", 1}};
    for (const auto &message : messages)
        ASSERT_EQ(px_queue_send(queue, message.text, message_size, message.priority, nullptr), 0);
    EXPECT_EQ(px_queue_send(queue, "c1", message_size, 0, &soon), PX_ETIMEDOUT);
    EXPECT_EQ(self.error, PX_ETIMEDOUT);
    std::string order;
    char text[message_size];
    while (px_queue_receive(again, text, sizeof text, nullptr, &soon) == 0)
        order += text;
    EXPECT_EQ(order, "b1b2a1a2");
}

TEST_F(Posix, conditions_wake_all_who_wait)
{
    static px_mutex mutex;
    static px_condition condition;
    static int woken = 0;
    px_mutex_init(mutex);
    px_condition_init(condition);
    auto wait = [](void *) -> void * {
        px_mutex_lock(mutex);
        px_condition_wait(condition, mutex, nullptr);
        woken += 1;
        px_mutex_unlock(mutex);
        return nullptr;
    };
    constexpr int urgent = 20;  // more than the test, so that each thread waits at once
    px_thread *threads[3];
    for (auto &thread : threads)
        px_thread_create(&thread, "waiter", wait, nullptr, smallest_stack, urgent);
    px_mutex_lock(mutex);
    px_time soon = in_ms(30);
    EXPECT_EQ(px_condition_wait(condition, mutex, &soon), PX_ETIMEDOUT);
    px_condition_broadcast(condition);
    px_mutex_unlock(mutex);
    for (auto *thread : threads)
        px_thread_join(thread, nullptr);
    EXPECT_EQ(woken, 3);
}
