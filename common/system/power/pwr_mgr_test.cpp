/*
 * Runs the power manager on a simulated board and compares the calls that its drivers get, and the
 * state it reaches, with what each sequence of requests should lead to. Drivers are registered by
 * group and sleep level, and finish_start() then ends the initializing state, before which the
 * printer doesn't go down. Time passes in board.run_for(), while machine events act from outside
 * the firmware, even when the core is stopped. An entry such as "9 down 2 masked" in power_calls
 * holds the group, the direction, the level and whether interrupts were masked.
 */
#include "common/system/power/power_manager_fixture.h"

#include <algorithm>
#include <span>

#include "common/devices/gpio/gpio.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"

using testing::ElementsAre;

class Power : public power_manager_test {};

TEST_F(Power, is_saved_when_nothing_is_done_for_the_idle_time)
{
    // The drivers are registered as 3, 7, 9, 8, but are called in the order of their groups. Group
    // 8 has pwr_mgr_on_e as its sleep level and so never shows up in power_calls.
    add_driver<3>(pwr_mgr_reduced_power_e);
    add_driver<7>(pwr_mgr_lowest_power_e);
    add_driver<9>(pwr_mgr_lowest_power_e);
    add_driver<8>(pwr_mgr_on_e);
    pwr_mgr_set_idle_time(30);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_initializing_e);
    finish_start();
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);

    // The restart after 20 s moves the end of the idle time from 30 s to 50 s: the printer is
    // still on at 49 s and sleeps at 51 s.
    board.run_for(20s);
    pwr_mgr_start_idle_timer();
    board.run_for(29s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    board.run_for(2s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);
    EXPECT_THAT(power_calls, ElementsAre("3 down 1", "7 down 2", "9 down 2 masked"));

    power_calls.clear();
    // No time is run between the request and the checks. The groups come up in reverse, 9 before 7
    // before 3.
    pwr_mgr_request_state(pwr_mgr_full_wake);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    EXPECT_THAT(power_calls, ElementsAre("9 up 0 masked", "7 up 0", "3 up 0"));
}

TEST_F(Power, is_saved_for_the_user_when_the_work_is_done)
{
    add_driver<3>(pwr_mgr_reduced_power_e);
    finish_start();
    const unsigned uid = pwr_mgr_get_uid("worker");
    // In the first round new work cancels the remembered wish to sleep, so the printer stays on.
    // In the second the wish survives, and the last pwr_mgr_go_idle() carries it out. One second
    // is far less than the idle time, so the timer can't be what sends the printer to sleep.
    for (bool has_new_work : {true, false}) {
        pwr_mgr_go_active_wait(uid);
        EXPECT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY), -1);
        if (has_new_work)
            pwr_mgr_go_active_wait(uid);
        pwr_mgr_go_idle(uid);
        board.run_for(1s);
        EXPECT_EQ(pwr_mgr_get_state(), has_new_work ? pwr_mgr_ready_e : pwr_mgr_low_e);
    }
}

// The core and all its threads stop until a key is typed on the console.
TEST_F(Power, of_the_core_comes_back_with_a_key)
{
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.take_console();

    bool slept = false;
    // A machine event has to do this, as no thread runs while the core is stopped. The typed line
    // is also what ends the sleep.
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
    // Ten minutes are 60000 ticks at 100 ticks a second, and nearly all of them must be counted as
    // asleep.
    EXPECT_NEAR(ticks.ticks_asleep, 10 * 60 * TX_TICKS_PER_SECOND, 2);
    // tx_time_get() leaves out the time asleep, so the system's ticks are the sum of both counts.
    EXPECT_NEAR(asic_pwr_get_system_ticks(), tx_time_get() + ticks.ticks_asleep, 2);

    // Ticks and timers go on as before.
    std::uint32_t tick = tx_time_get(), usec = timer_get_usec();
    board.run_for(1s);
    EXPECT_NEAR(tx_time_get() - tick, 100, 1);
    EXPECT_NEAR(timer_get_usec() - usec, 1000000, 10);
}

TEST_F(Power, of_the_core_comes_back_with_a_switch)
{
    gpio_handle_t lamp, key;
    gpio_open(&lamp, GPIO_BANK_B, 1, GPIO_DIRECTION_OUTPUT, GPIO_LOGIC_SETTING_ACTIVE_HIGH, 1);
    gpio_open(&key, GPIO_BANK_A, 2, GPIO_DIRECTION_INPUT, GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
    static int presses = 0;
    // The handler converts to a plain function pointer and can't capture anything, hence the
    // static counter.
    gpio_register_isr(
        key, [](gpio_handle_t, unsigned, void *) { ++presses; }, nullptr, 0,
        GPIO_ISR_TYPE_RISING_EDGE);
    gpio_clear_isr(key);
    gpio_enable_isr(key);
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);

    // The edge that wakes the core must also reach the handler, and just once.
    machine::event press{[&] { board.pins().set({GPIO_BANK_A, 2}, true); }};
    press.after(10s);
    board.run_for(11s);
    EXPECT_EQ(presses, 1);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    // The lamp was opened with the value 1 and must still be lit after the sleep.
    EXPECT_TRUE(board.pins().get({GPIO_BANK_B, 1}));
}

TEST_F(Power, of_the_core_comes_back_for_a_timer)
{
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    static std::uint32_t expired_at = 0;
    timer_settings_t settings = {.period = 3000,  // 300 s
                                 .time_base = TIMER_BASE_100_MSEC,
                                 .count = 1,
                                 .callback = [](std::uintptr_t) { expired_at = timer_get_usec(); },
                                 .user_data = 0};
    apb_timer_t *timer = TimerOpen(TIMER_ANY);
    TimerConfigure(timer, &settings);
    std::uint32_t start = timer_get_usec();
    TimerStart(timer);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.run_for(10min);
    // The microsecond count has to include the time asleep, or the difference would be far below
    // 300 s.
    EXPECT_NEAR(expired_at - start, 300'000'000, 100);
    asic_pwr_tick_snapshot ticks;
    asic_pwr_get_tick_snapshot(&ticks);
    // The timer expires halfway through the ten minutes. With a tolerance of 10 ticks, the core
    // may be awake for about 100 ms in all, so it must go back to sleep right after the callback.
    EXPECT_NEAR(ticks.ticks_asleep, 10 * 60 * TX_TICKS_PER_SECOND, 10) << "it didn't sleep on";
}

TEST_F(Power, is_there_until_settings_are_stored)
{
    static constexpr std::uint8_t address[] = {0x02, 0x12, 0x34, 0x56, 0x78, 0x9A};
    plat_machine_config_init();
    finish_start();
    pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    board.run_for(1s);

    bool slept = false, stored = false;
    // Looks every 10 us until the core sleeps, and searches the memory at that first moment, so
    // that a write made only after a later wake can't count.
    machine::event look{[&] {
        slept = board.low_power().core_sleeps();
        if (!slept)
            return look.after(10us);
        // Searches the raw cells for the six bytes, so the test needn't know where the record
        // lies.
        auto cells = std::as_bytes(std::span{board.eeprom_cells().get()});
        stored = !std::ranges::search(cells, std::as_bytes(std::span{address})).empty();
    }};
    look.after(0ns);
    pwr_mgr_set_idle_time(1);
    plat_set_mac_address(address);
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.run_for(5s);
    EXPECT_TRUE(slept);
    EXPECT_TRUE(stored);
}

TEST_F(Power, stays_on_while_somebody_has_work)
{
    add_driver<3>(pwr_mgr_reduced_power_e);
    finish_start();
    unsigned scanner = pwr_mgr_get_uid("scanner"), copier = pwr_mgr_get_uid("copier");
    pwr_mgr_go_active_wait(scanner);
    pwr_mgr_go_active_wait(copier);
    // PWR_CAUSE_IDLE is refused without being remembered; only the panel's key would take effect
    // once the clients finish.
    EXPECT_EQ(pwr_mgr_request_power_down(PWR_CAUSE_IDLE), -1);
    board.run_for(5min);
    // The scanner's bit is still set, so the idle timer isn't started, and five more minutes pass
    // with everything on.
    pwr_mgr_go_idle(copier);
    board.run_for(5min);
    EXPECT_THAT(power_calls, ElementsAre());

    pwr_mgr_go_idle(scanner);
    // The idle time of 60 s counts from the moment when the last client finished: nothing happens
    // at 59 s, and group 3 is down at 61 s.
    board.run_for(59s);
    EXPECT_THAT(power_calls, ElementsAre());
    board.run_for(2s);
    EXPECT_THAT(power_calls, ElementsAre("3 down 1"));

    // The call returns only when all groups are up, so the next line can check at once.
    pwr_mgr_go_active_wait(copier);
    EXPECT_THAT(power_calls, ElementsAre("3 down 1", "3 up 0"));
}

TEST_F(Power, comes_up_for_input_and_output_alone)
{
    add_driver<3>(pwr_mgr_reduced_power_e);
    add_driver<7>(pwr_mgr_lowest_power_e);
    finish_start();
    pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
    board.run_for(1s);
    power_calls.clear();

    // The hold of 500 ms decides: group 7 is up at 400 ms and down again at 600 ms. Group 3
    // belongs to the pages and isn't called at all.
    pwr_mgr_request_state(pwr_mgr_io_wake(500));
    pwr_mgr_request_state(pwr_mgr_io_wake(100));  // a shorter one changes nothing
    board.run_for(400ms);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_io_ready_e);
    EXPECT_THAT(power_calls, ElementsAre("7 up for i/o 0"));
    board.run_for(200ms);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);
    EXPECT_THAT(power_calls, ElementsAre("7 up for i/o 0", "7 down 2"));

    power_calls.clear();
    pwr_mgr_request_state(pwr_mgr_io_wake(500));
    pwr_mgr_request_state(pwr_mgr_full_wake);
    // Group 7 is called twice, first for input and output alone and then for the full wake, which
    // also brings up group 3.
    EXPECT_THAT(power_calls, ElementsAre("7 up for i/o 0", "7 up 0", "3 up 0"));
    constexpr std::uint32_t unknown_request = 0x8002;
    EXPECT_EQ(pwr_mgr_request_state(unknown_request), -1);
}

// A driver of group 7 that can't always go down.
class PowerDriver : public power_manager_test {
protected:
    void SetUp() override
    {
        power_manager_test::SetUp();
        // Groups 2 and 8 lie on either side of the stubborn driver in group 7, so power_calls
        // shows how far the way down got. The stubborn driver itself records nothing there.
        add_driver<2>(pwr_mgr_reduced_power_e);
        id = pwr_mgr_register_driver("stubborn", follow, 7);
        pwr_mgr_set_driver_mode("stubborn", pwr_mgr_lowest_power_e);
        add_driver<8>(pwr_mgr_reduced_power_e);
        finish_start();
    }

    void go_down()
    {
        pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY);
        board.run_for(1s);
    }

    static int follow(std::uint8_t level, std::uint8_t)
    {
        // The way up is reported in every mode. On the way down, says_nothing accepts without a
        // report, which leaves the manager waiting.
        if (level == pwr_mgr_on_e)
            pwr_mgr_powered_up(id);
        else if (behaviour == refuses_for_a_second)
            pwr_mgr_request_state(pwr_mgr_io_wake(1000));
        else if (behaviour == follows)
            pwr_mgr_powered_down(id);
        return behaviour != refuses && behaviour != refuses_for_a_second;
    }

    // Static because the callback gets no object. The value outlasts a test, so each test sets it
    // before going down.
    static inline enum { follows, refuses, refuses_for_a_second, says_nothing } behaviour;
    static inline int id;
};

TEST_F(PowerDriver, that_refuses_brings_the_printer_back)
{
    behaviour = refuses;
    go_down();
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
    // The refusal in group 7 ends the way down before group 8 is called, so only group 2 has to
    // come back.
    EXPECT_THAT(power_calls, ElementsAre("2 down 1", "2 up 0"));
    behaviour = follows;
    board.run_for(1min);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);
}

TEST_F(PowerDriver, that_asks_for_time_gets_it)
{
    behaviour = refuses_for_a_second;
    go_down();
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_io_ready_e);
    behaviour = follows;
    board.run_for(1s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);
    // The request for time stops the way down at group 7 instead of waking the printer. When the
    // time is over group 7 is asked again and follows, then group 8; group 2 has stayed down and
    // isn't called twice.
    EXPECT_THAT(power_calls, ElementsAre("2 down 1", "8 down 1"));
}

TEST_F(PowerDriver, that_takes_its_time_is_waited_for)
{
    behaviour = says_nothing;
    go_down();
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_to_low_e);
    // The test reports in the driver's place, which lets the manager go on to group 8.
    pwr_mgr_powered_down(id);
    board.run_for(1ms);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_low_e);

    pwr_mgr_request_state(pwr_mgr_full_wake);
    go_down();
    pwr_mgr_request_state(pwr_mgr_full_wake);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e) << "nobody waits for it to go down any more";

    // Now neither a report nor a wake comes, and the manager has to give up waiting and bring the
    // printer back.
    go_down();
    board.run_for(5s);
    EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e) << "it never went down";
}

// What wakes the printer may come at any moment of the way down.
class PowerRequests : public power_manager_test {
protected:
    // Must match the number of drivers added in SetUp(): that many calls down count as the whole
    // way.
    static constexpr int drivers = 3;

    void SetUp() override
    {
        power_manager_test::SetUp();
        add_driver<2>(pwr_mgr_reduced_power_e);
        add_driver<8>(pwr_mgr_lowest_power_e);
        add_driver<12>(pwr_mgr_lowest_power_e);
        finish_start();
        pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
    }

    static void interrupt(void (*handler)())
    {
        // The kernel has to be told that an interrupt is being served, hence the calls around the
        // handler.
        machine::interrupt([handler] {
            tx_irq_enter();
            handler();
            tx_irq_leave();
        });
    }

    static bool is_way_down(const std::string &call) { return call.find(" down ") != call.npos; }
    // Doesn't match "up for i/o 0", so only a full wake counts.
    static bool is_way_up(const std::string &call) { return call.find(" up 0") != call.npos; }

    // Makes a request at every moment of the power-down sequence, and while the core sleeps. `make`
    // is called `earlier` than the request is to arrive.
    void try_all_moments(machine::nanoseconds earlier, const std::function<void()> &make)
    {
        // With `before` the request can be made ahead of the way down: for `earlier` = 415 us and
        // moment 0 it is made at 585 us and arrives at 1 ms, just when the way down is asked for.
        constexpr machine::nanoseconds before = 1ms, step = 300ns;
        machine::event go_down{
            [] { interrupt([] { pwr_mgr_request_power_down(PWR_CAUSE_PANEL_KEY); }); }};
        machine::event request{make};
        int woken_on_the_way = 0, woken_from_sleep = 0;
        // Each round moves the request by 300 ns. The loop ends after ten rounds in which all
        // three drivers had gone down.
        for (machine::nanoseconds moment{0}; woken_from_sleep < 10; moment += step) {
            power_calls.clear();
            go_down.after(before);
            request.after(before + moment - earlier);
            board.run_for(moment + 50ms);
            // A lost request would leave the printer asleep here, since nothing else wakes it
            // within the 50 ms.
            ASSERT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e) << moment.count() << " ns";
            auto down = std::ranges::count_if(power_calls, is_way_down);
            ASSERT_EQ(std::ranges::count_if(power_calls, is_way_up), down);
            if (down == drivers)
                ++woken_from_sleep;
            else if (down > 0)
                ++woken_on_the_way;
        }
        // Shows that the steps were fine enough to hit the way down itself, with one or two
        // drivers down, and not just the time before and after it.
        EXPECT_GT(woken_on_the_way, 10);
    }
};

TEST_F(PowerRequests, are_never_lost_from_interrupts)
{
    try_all_moments(0ns, [] { interrupt([] { pwr_mgr_request_state(pwr_mgr_full_wake); }); });
}

TEST_F(PowerRequests, are_never_lost_from_the_console)
{
    constexpr machine::nanoseconds one_byte_and_silence = 415us;  // then the UART interrupts
    try_all_moments(one_byte_and_silence, [this] { board.type("x"); });
}
