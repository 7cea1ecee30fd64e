/*
 * Checks the waits by the kernel's own clock, and the deadline arithmetic where nanoseconds pass a
 * whole second.
 */
#include "common/base/threads/posix_ostools.h"

#include "testing/kernel_fixture.h"

class PosixOstools : public kernel_test {};

TEST_F(PosixOstools, wait_as_long_as_told)
{
    px_queue *queue;
    posix_create_message_queue(&queue, "/test", 4, 16);
    char message[16] = {};
    std::uint32_t start = posix_time_ms();
    // 5,000,000 us are 5,000 ms. The 10 ms allowed below are one step of posix_time_ms(). The
    // queue is empty, so only the time-out can end the wait.
    EXPECT_EQ(posix_wait_for_message(queue, message, sizeof message, 5'000'000), PX_ETIMEDOUT);
    EXPECT_NEAR(posix_time_ms() - start, 5000, 10);

    px_semaphore semaphore;
    px_semaphore_init(semaphore, 0);
    EXPECT_EQ(posix_sem_wait_ms(semaphore, 30), -PX_ETIMEDOUT);

    start = posix_time_ms();
    posix_sleep_ms(0);
    EXPECT_EQ(posix_time_ms() - start, 10u) << "one tick";
}

struct compare_case {
    px_time a, b;
    int expected;
    px_time difference;
};

TEST(PosixDeadlines, carry_and_borrow_seconds)
{
    px_time deadline{1, 999'999'000};
    // 2 s and 1 us: the 1,000 ns fill up 999,999,000 to a whole second, so 1 + 2 + 1 gives 4 s and
    // 0 ns.
    posix_add_usec(deadline, 2'000'001);
    EXPECT_EQ(deadline.seconds, 4);
    EXPECT_EQ(deadline.nanoseconds, 0);

    const compare_case cases[] = {
        {{2, 5}, {2, 5}, 0, {0, 0}},
        {{2, 0}, {1, 999'999'999}, 1, {0, 1}},
        {{1, 5}, {1, 6}, -1, {-1, 999'999'999}},
    };
    for (const auto &[a, b, expected, difference] : cases) {
        px_time found;
        EXPECT_EQ(posix_timespec_compare(a, b, &found), expected);
        EXPECT_EQ(found.seconds, difference.seconds);
        EXPECT_EQ(found.nanoseconds, difference.nanoseconds);
    }
}
