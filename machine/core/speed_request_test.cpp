/*
 * Checks requests by their effect on two ratios, with the board at wall pace. The first two tests
 * divide the board time that an idle run passes by the wall time it took. The last counts how many
 * kernel ticks go by during sleeps of the mechanics.
 */
#include "machine/core/speed_request.h"

#include "kits/kernel/kernel.h"
#include "kits/kernel/mechanics.h"
#include "machine/core/core.h"
#include "testing/board_fixture.h"

namespace {

constexpr unsigned slow_speed = 10, fast_speed = 1000;
constexpr double tolerance = 1.1;

class SpeedRequest : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        machine::set_pace(machine::pace::wall);
    }

    // The speed at which an idle board passes so much time. A busy host makes it lower.
    double speed_over(std::chrono::milliseconds time)
    {
        using wall = std::chrono::steady_clock;
        auto board_start = machine::now();
        auto start = wall::now();
        board.run_for(time);
        return std::chrono::duration<double>(machine::now() - board_start) / (wall::now() - start);
    }
};

}  // namespace

TEST_F(SpeedRequest, the_fastest_of_all_holds)
{
    machine::speed_request slow, fast;
    slow.hold(slow_speed);
    fast.hold(fast_speed);
    // Above 11, the slow request can't be the one that holds.
    EXPECT_GT(speed_over(10s), slow_speed * tolerance);
    fast.release();
    double speed = speed_over(1s);
    // With the fast request gone, the result must lie between 1.1 and 11: quicker than the wall,
    // but within what the slow one asks for.
    EXPECT_GT(speed, tolerance);
    EXPECT_LT(speed, slow_speed * tolerance);
    slow.release();
    EXPECT_LT(speed_over(100ms), 2);
}

TEST_F(SpeedRequest, lasts_for_the_delay_of_its_release)
{
    machine::speed_request fast;
    fast.hold(fast_speed);
    fast.release(5s);
    // The delay counts board time: 4990 ms stop just short of the 5 s, and the 20 ms that follow
    // pass them.
    EXPECT_GT(speed_over(4990ms), slow_speed * tolerance);
    board.run_for(20ms);
    EXPECT_LT(speed_over(100ms), 2);

    fast.hold(fast_speed);
    fast.release(1s);
    fast.hold(fast_speed);
    EXPECT_GT(speed_over(10s), slow_speed * tolerance) << "the second hold withdraws the release";
}

TEST_F(SpeedRequest, of_mechanics_leaves_time_outs_as_they_are)
{
    // While the motors are hurried, 1,000 ticks of theirs take one of the kernel's.
    tx_timer timer{};
    static std::uint32_t expired_at;
    tx_timer_create(timer, "", [](std::uintptr_t) { expired_at = tx_time_get(); }, 0, 20, 0, true);
    const std::uint32_t start = tx_time_get();
    machine::speed_request motors{machine::speed_request::scope::mechanics};
    motors.hold(fast_speed);
    mechanics_sleep(10'000);
    EXPECT_NEAR(tx_time_get() - start, 10, 1);
    mechanics_sleep(20'000);
    EXPECT_NEAR(expired_at - start, 20, 1);
    motors.release();
    mechanics_sleep(10);
    // The hurried sleeps took 10 and 20 ticks; without a lead, 10 ticks of the mechanics take 10
    // of the kernel's.
    EXPECT_NEAR(tx_time_get() - start, 40, 1);
}
