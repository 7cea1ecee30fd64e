#include "common/pwr_mgr/power_fixture.h"

#include <algorithm>

#include "kits/kernel/start.h"
#include "machine/core/core.h"

using testing::ElementsAre;

class Power : public power_manager_test {};

TEST_F(Power, is_saved_when_nothing_is_done_for_the_idle_time)
{
    add_driver<3>(1);
    add_driver<7>(2);
    add_driver<9>(2);
    add_driver<8>(0);
    pwr_mgr_set_idle_time(30);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_initializing_e);
    finish_start();
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);

    board.run_for(20s);
    pwr_mgr_start_idle_timer();
    board.run_for(29s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    board.run_for(2s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);
    EXPECT_THAT(power_calls, ElementsAre("3 down 1", "7 down 2", "9 down 2"));

    power_calls.clear();
    pwr_mgr_request_state(pwr_mgr_full_wake);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    EXPECT_THAT(power_calls, ElementsAre("9 up 0", "7 up 0", "3 up 0"));
}

// The core stands still, with everything that runs on it, until a key is typed on the console.
TEST_F(Power, of_the_core_comes_back_with_a_key)
{
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.take_console();

    bool slept = false;
    std::uint32_t ticks_asleep = 0;
    machine::event look{[&] {
        slept = board.low_power().core_sleeps();
        board.type("version\n");
    }};
    look.after(10min);
    board.run_for(10min + 1s);
    EXPECT_TRUE(slept);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    EXPECT_THAT(board.take_console(), testing::HasSubstr("version"));

    asic_pwr_tick_snapshot ticks;
    asic_pwr_get_tick_snapshot(&ticks);
    ticks_asleep = ticks.ticks_asleep;
    EXPECT_NEAR(ticks_asleep, 60000, 2);
    EXPECT_NEAR(asic_pwr_get_system_ticks(), tx_time_get() + ticks_asleep, 2);

    // Ticks and timers go on as before.
    std::uint32_t tick = tx_time_get(), usec = timer_get_usec();
    board.run_for(1s);
    EXPECT_NEAR(tx_time_get() - tick, 100, 1);
    EXPECT_NEAR(timer_get_usec() - usec, 1000000, 10);
}

TEST_F(Power, of_the_core_comes_back_for_a_timer)
{
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    static std::uint32_t expired_at = 0;
    timer_settings_t settings = {.period = 3000,
                                 .control = TIMER_BASE_100_MSEC,
                                 .count = 1,
                                 .callback = [](std::uintptr_t) { expired_at = timer_get_usec(); },
                                 .user_data = 0};
    apb_timer_t *timer = TimerOpen(TIMER_ANY);
    TimerConfigure(timer, &settings);
    std::uint32_t start = timer_get_usec();
    TimerStart(timer);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.run_for(10min);
    EXPECT_NEAR(expired_at - start, 300'000'000, 100);
    asic_pwr_tick_snapshot ticks;
    asic_pwr_get_tick_snapshot(&ticks);
    EXPECT_NEAR(ticks.ticks_asleep, 60000, 10) << "it has slept on";
}

// What wakes the printer may come at any moment of the way down.
class PowerRequests : public power_manager_test {
protected:
    void SetUp() override
    {
        power_manager_test::SetUp();
        add_driver<2>(1);
        add_driver<8>(2);
        add_driver<12>(2);
        finish_start();
        pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    }

    static void interrupt(void (*handler)())
    {
        machine::interrupt([handler] {
            tx_irq_enter();
            handler();
            tx_irq_leave();
        });
    }

    static bool is_way_down(const std::string &call) { return call.find(" down ") != call.npos; }
    static bool is_way_up(const std::string &call) { return call.find(" up 0") != call.npos; }

    // Has a request come at every moment of the way down, and when the core sleeps. `make` is
    // called so much earlier.
    void try_all_moments(machine::nanoseconds earlier, const std::function<void()> &make)
    {
        constexpr machine::nanoseconds before = 1ms, step = 300ns;
        machine::event go_down{
            [] { interrupt([] { pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY); }); }};
        machine::event request{make};
        int woken_on_the_way = 0, woken_from_sleep = 0;
        for (machine::nanoseconds moment{0}; woken_from_sleep < 10; moment += step) {
            power_calls.clear();
            go_down.after(before);
            request.after(before + moment - earlier);
            board.run_for(moment + 50ms);
            ASSERT_EQ(+pwr_mgr_get_state(), +pwr_mgr_ready_e) << moment.count() << " ns";
            auto down = std::ranges::count_if(power_calls, is_way_down);
            ASSERT_EQ(std::ranges::count_if(power_calls, is_way_up), down);
            woken_on_the_way += down == 1 || down == 2;
            woken_from_sleep += down == 3;
        }
        EXPECT_GT(woken_on_the_way, 10);
    }
};

TEST_F(PowerRequests, are_never_lost_from_interrupts)
{
    try_all_moments(0ns, [] { interrupt([] { pwr_mgr_request_state(pwr_mgr_full_wake); }); });
}

TEST_F(PowerRequests, are_never_lost_from_the_console)
{
    constexpr machine::nanoseconds one_byte_and_silence = 415us;
    try_all_moments(one_byte_and_silence, [this] { board.type("x"); });
}
