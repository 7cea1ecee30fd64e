#include "common/network/timers/net_timer.h"

#include "testing/board_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<std::uintptr_t> fired;

net_timer_handle_t start(std::uint32_t milliseconds, std::uintptr_t mark, std::uint32_t flags = 0)
{
    return net_timer_start_ms(
        NET_TIMER_FLAG_SLEEP_PROOF | flags, milliseconds,
        [](void *data) { fired.push_back(reinterpret_cast<std::uintptr_t>(data)); },
        reinterpret_cast<void *>(mark));
}

// The marks of the timers that fire when so much more time has passed.
std::vector<std::uintptr_t> fired_after(std::uint32_t ticks)
{
    tx_thread_sleep(ticks);
    net_timer_process();
    return std::exchange(fired, {});
}

}  // namespace

class NetTimer : public board_test {
    void SetUp() override
    {
        board_test::SetUp();
        ASSERT_EQ(start(10, 0), NET_TIMER_INVALID_HANDLE) << "too early";
        net_utils_init();
    }
};

TEST_F(NetTimer, fires_those_that_are_due_the_latest_first)
{
    start(50, 1);
    start(50, 2);
    start(30, 3);
    start(200, 4);
    EXPECT_THAT(fired_after(2), IsEmpty());
    EXPECT_THAT(fired_after(5), ElementsAre(2, 1, 3));
    EXPECT_THAT(fired_after(50), ElementsAre(4));
}

TEST_F(NetTimer, ignores_a_stale_handle_whose_slot_is_in_use_again)
{
    net_timer_handle_t stale = start(10, 1);
    fired_after(1);
    EXPECT_EQ(start(10, 2), stale + int{NET_TIMER_MAX_HANDLES}) << "not in the same slot";
    net_timer_cancel(stale);
    EXPECT_THAT(fired_after(1), ElementsAre(2));
}

TEST_F(NetTimer, repeats_a_periodic_timer_until_it_is_cancelled)
{
    net_timer_handle_t handle = start(100, 1, NET_TIMER_FLAG_PERIODIC);
    EXPECT_THAT(fired_after(14), ElementsAre(1));
    EXPECT_THAT(fired_after(6), ElementsAre(1)) << "without drift";
    net_timer_cancel(handle);
    EXPECT_THAT(fired_after(100), IsEmpty());
}

TEST_F(NetTimer, lets_a_callback_cancel_and_start_timers)
{
    static net_timer_handle_t victim = start(10, 1);
    auto replace = [](void *) {
        net_timer_cancel(victim);
        start(10, 2);
    };
    net_timer_start_ms(NET_TIMER_FLAG_SLEEP_PROOF, 20, replace, nullptr);
    EXPECT_THAT(fired_after(5), IsEmpty()) << "both are due, and the later one comes first";
    EXPECT_THAT(fired_after(5), ElementsAre(2));
}

TEST_F(NetTimer, halts_at_the_twenty_first)
{
    for (unsigned i = 0; i < NET_TIMER_MAX_HANDLES; ++i)
        start(1000, i);
    EXPECT_HALT(start(1000, 0), "timer != timers.slots.end()");
}
