/*
 * Measures the delays on the test board with its microsecond clock and, for the longest, with
 * kernel ticks. It also checks that a hardware timer is given back and that a wait after a halt
 * ends without interrupts.
 */
#include "common/devices/delay/delay_usec.h"

#include "common/devices/delay/delay_parts.h"
#include "common/devices/timer/timer.h"
#include "kits/kernel/guards.h"
#include "testing/board_fixture.h"

class DelayUsec : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        timer_init();
    }
};

TEST_F(DelayUsec, lasts_as_long_as_asked)
{
    delay_usec_timer_t *delay = delay_usec_timer_create();
    ASSERT_NE(delay, nullptr);
    // 40 is a busy-wait, 200 counts in steps of 1 us, 5000 in steps of 10 us, and the last two in
    // milliseconds. All are whole multiples of their step, so nothing is cut off.
    for (std::uint32_t usec : {40, 200, 5000, 20000, 90000}) {
        std::uint32_t begin = timer_get_usec();
        delay_usec(delay, usec);
        std::uint32_t lasted = timer_get_usec() - begin;
        EXPECT_GE(lasted, usec);
        EXPECT_LE(lasted, usec + 20);
    }
    std::uint32_t begin = tx_time_get();
    delay_usec(delay, 150'000);
    EXPECT_EQ(tx_time_get() - begin, 15);
    delay_usec_timer_destroy(delay);
}

TEST_F(DelayUsec, needs_a_free_timer)
{
    apb_timer_t *last = nullptr;
    while (apb_timer_t *timer = TimerOpen(TIMER_ANY))
        last = timer;
    EXPECT_EQ(delay_usec_timer_create(), nullptr);
    // Now exactly one timer is free, so the next create must take this one.
    TimerClose(last);
    delay_usec_timer_t *delay = delay_usec_timer_create();
    EXPECT_NE(delay, nullptr);
    delay_usec_timer_destroy(delay);
    EXPECT_EQ(TimerOpen(TIMER_ANY), last) << "the timer was not given back";
}

TEST_F(DelayUsec, needs_no_interrupt_after_a_halt)
{
    delay_usec_timer_t *delay = delay_usec_timer_create();
    delay_halt_hook();
    // With interrupts masked the timer's callback couldn't put the semaphore, so only a busy-wait
    // can end.
    irq_guard masked;
    std::uint32_t begin = timer_get_usec();
    delay_usec(delay, 5000);
    EXPECT_NEAR(timer_get_usec() - begin, 5000, 20);
}
