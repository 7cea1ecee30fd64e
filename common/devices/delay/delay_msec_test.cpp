#include "common/devices/delay/delay_msec.h"

#include <vector>

#include "common/devices/cpu/cpu_support.h"
#include "common/devices/delay/delay_fixture.h"
#include "common/devices/timer/timer.h"
#include "testing/command.h"

using testing::ElementsAre;
using testing::Pair;

namespace {

// Which timer called back, and after how many milliseconds.
std::vector<std::pair<char, unsigned>> calls;
std::uint32_t begin;

void note(std::uintptr_t name)
{
    calls.emplace_back(static_cast<char>(name), (timer_get_usec() - begin + 500) / 1000);
}

}  // namespace

class DelayMsec : public delay_fixture {
protected:
    void SetUp() override
    {
        delay_fixture::SetUp();
        begin = timer_get_usec();
    }
};

TEST_F(DelayMsec, lets_a_thread_wait)
{
    for (std::uint32_t msec : {1, 10, 333, 500}) {
        begin = timer_get_usec();
        delay_msec_blocking(msec);
        EXPECT_NEAR(timer_get_usec() - begin, msec * 1000, 150);
    }
    std::uint32_t tick = tx_time_get();
    delay_msec_blocking(501);
    EXPECT_EQ(tx_time_get() - tick, 51);
}

TEST_F(DelayMsec, calls_back_in_the_order_of_expiry_and_then_of_start)
{
    delay_msec_start(20, note, 'a', false);
    delay_msec_start(10, note, 'b', false);
    delay_msec_start(30, note, 'c', false);
    delay_msec_start(20, note, 'd', false);
    board.run_for(5ms);
    delay_msec_start(2, note, 'e', false);
    board.run_for(100ms);
    EXPECT_THAT(calls, ElementsAre(Pair('e', 7), Pair('b', 10), Pair('a', 20), Pair('d', 20),
                                   Pair('c', 30)));
}

TEST_F(DelayMsec, serves_together_what_is_due_within_300_usec)
{
    delay_msec_start(10, note, 'a', false);
    board.run_for(250us);
    delay_msec_start(10, note, 'b', false);
    board.run_for(2ms);
    delay_msec_start(10, note, 'c', false);
    board.run_for(7800us);
    EXPECT_THAT(calls, ElementsAre(Pair('a', 10), Pair('b', 10)));
    board.run_for(10ms);
    EXPECT_THAT(calls.back(), Pair('c', 12));
}

TEST_F(DelayMsec, repeats_until_it_is_cancelled)
{
    static delay_timer_t *timer;
    auto until_the_third = [](std::uintptr_t name) {
        note(name);
        if (calls.size() == 3)
            timer = delay_cancel(timer);
    };
    timer = delay_msec_start(10, until_the_third, 'a', true);
    board.run_for(100ms);
    EXPECT_THAT(calls, ElementsAre(Pair('a', 10), Pair('a', 20), Pair('a', 30)));
}

TEST_F(DelayMsec, keeps_the_others_on_time_when_one_is_cancelled)
{
    for (unsigned which : {0, 1, 2}) {
        calls.clear();
        begin = timer_get_usec();
        delay_timer_t *timers[] = {delay_msec_start(10, note, '0', false),
                                   delay_msec_start(20, note, '1', false),
                                   delay_msec_start(30, note, '2', false)};
        board.run_for(5ms);
        delay_cancel(timers[which]);
        board.run_for(50ms);
        std::vector<std::pair<char, unsigned>> expected{{'0', 10}, {'1', 20}, {'2', 30}};
        expected.erase(expected.begin() + which);
        EXPECT_EQ(calls, expected);
    }
}

TEST_F(DelayMsec, bears_that_a_timer_is_cancelled_after_its_end)
{
    delay_timer_t *timer = delay_msec_start(5, note, 'a', false);
    delay_msec_start(50, note, 'b', false);
    board.run_for(10ms);
    delay_cancel(timer);
    // If that had freed the record again, two of these timers would share it.
    for (char name = 'c'; name < 'z'; ++name)
        delay_msec_start(10, note, static_cast<std::uintptr_t>(name), false);
    board.run_for(100ms);
    EXPECT_EQ(calls.size(), 2 + ('z' - 'c'));
    EXPECT_THAT(calls.back(), Pair('b', 50));
}

TEST_F(DelayMsec, expires_though_the_manager_has_too_much_to_do)
{
    delay_timer_t *cancelled = delay_msec_start(50, note, 'x', false);
    delay_msec_start(5, note, 'a', false);
    delay_msec_start(20, note, 'b', false);
    unsigned priority;
    tx_thread_priority_change(self, 1, &priority);  // the manager must wait
    for (int i = 0; i < 20; ++i)
        delay_cancel(cancelled);  // more than the manager's queue takes
    cpu_spin_delay_usec(10000);   // 'a' expires, and there is no room for that either
    tx_thread_priority_change(self, priority, nullptr);
    board.run_for(100ms);
    // The clock stood still from the expiry until it was served, so 'b' is as late as 'a'.
    EXPECT_THAT(calls, ElementsAre(Pair('a', 10), Pair('b', 25)));
}

TEST_F(DelayMsec, has_a_command)
{
    // The type is 0 to wait, 1 for one callback, 2 for a periodic one, and 3 to cancel that.
    run_command("delay 0 30");
    EXPECT_GE(timer_get_usec() - begin, 30000);
    for (const char *line : {"delay 1 10", "delay 2 10", "delay 3 0"})
        EXPECT_THAT(run_command(line), testing::Not(testing::HasSubstr("<type>"))) << line;
    for (const char *line :
         {"delay", "delay 1 0", "delay 0 -1", "delay 4 1", "delay x 10", "delay 0 10x"})
        EXPECT_THAT(run_command(line), testing::HasSubstr("<type>")) << line;
}

TEST_F(DelayMsec, refuses_no_time_and_no_callback)
{
    EXPECT_HALT(delay_msec_start(0, note, 0, false), "msec > 0");
    EXPECT_HALT(delay_msec_start(1, nullptr, 0, false), "timer_complete_callback != NULL");
}
