/*
 * Checks how computation and simulated time go together: work in rows of 1 ms must let a more
 * urgent sleeper wake on time at wall pace, but cost only a small fixed time at the tests' usual
 * pace. The work is measured in the thread's own processor time, so time the host gives to others
 * doesn't count.
 */
#include "kits/board/cpu.h"

#include <chrono>
#include <ctime>

#include "machine/core/core.h"
#include "testing/board_fixture.h"

namespace {

std::chrono::nanoseconds processor_time()
{
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds{time.tv_sec} + std::chrono::nanoseconds{time.tv_nsec};
}

void work_for(std::chrono::nanoseconds time)
{
    for (auto end = processor_time() + time; processor_time() < end;) {
    }
}

class Computation : public board_test {
protected:
    // How often a more urgent thread wakes from a sleep of one tick (10 ms) during half a second of
    // work.
    static unsigned wakes_beside_work()
    {
        constexpr unsigned priority = 5;
        // Static, because a lambda without captures couldn't reach it otherwise.
        static unsigned wakes = 0;
        static tx_thread sleeper;
        auto sleep = [](std::uintptr_t) {
            while (tx_thread_sleep(1) == TX_SUCCESS)
                ++wakes;
        };
        tx_thread_start(sleeper, "sleeper", sleep, priority);
        for (int row = 0; row < 500; ++row) {
            work_for(1ms);
            cpu_relax();
        }
        return wakes;
    }
};

}  // namespace

TEST_F(Computation, leaves_a_sleeper_its_rhythm_at_wall_pace)
{
    machine::set_pace(machine::pace::wall);
    EXPECT_GE(wakes_beside_work(), 48u) << "of 50 ticks";
}

TEST_F(Computation, takes_a_fixed_time_in_tests)
{
    EXPECT_EQ(wakes_beside_work(), 0u) << "500 times 200 ns is less than a tick";
}

TEST_F(Computation, does_not_make_the_tick_drift)
{
    // Steps of 7 ms don't fit the 10 ms tick, so a remainder lost at each tick would add up.
    std::uint32_t before = tx_time_get();
    for (int i = 0; i < 1000; ++i)
        machine::step(7ms);
    EXPECT_EQ(tx_time_get() - before, 700u);
}
