#include "common/devices/timer/timer.h"

#include "common/base/memory/memory.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/timer/timer_registers.h"
#include "kits/board/bus.h"
#include "kits/kernel/guards.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

void count_up(std::uintptr_t counter)
{
    ++*reinterpret_cast<unsigned *>(counter);
}

}  // namespace

class Timers : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        timer_init();
    }

    // Starts a timer that counts its expiries.
    apb_timer_t *start(std::uint32_t period, timer_base_t base, std::uint32_t count)
    {
        apb_timer_t *timer = TimerOpen(TIMER_ANY);
        timer_settings_t settings = {.period = period,
                                     .time_base = base,
                                     .count = count,
                                     .callback = count_up,
                                     .user_data = reinterpret_cast<std::uintptr_t>(&expiries)};
        TimerConfigure(timer, &settings);
        TimerStart(timer);
        return timer;
    }

    unsigned expiries = 0;
};

// The exception is a count of 1, which means once, as 0 does.
TEST_F(Timers, expire_once_more_than_their_count)
{
    const struct {
        std::uint32_t count;
        unsigned expiries;
    } cases[] = {{0, 1}, {1, 1}, {3, 4}};
    for (const auto &sample : cases) {
        expiries = 0;
        apb_timer_t *timer = start(5, TIMER_BASE_1_MSEC, sample.count);
        board.run_for(4ms);
        EXPECT_EQ(expiries, 0);
        board.run_for(100ms);
        EXPECT_EQ(expiries, sample.expiries) << "count " << sample.count;
        TimerClose(timer);
    }
}

TEST_F(Timers, go_on_for_ever_until_they_are_stopped)
{
    apb_timer_t *timer = start(100, TIMER_BASE_10_USEC, TIMER_FOREVER);
    board.run_for(100500us);
    EXPECT_EQ(expiries, 100);
    TimerStop(timer);
    board.run_for(100ms);
    EXPECT_EQ(expiries, 100);
}

TEST_F(Timers, are_handed_out_from_the_highest_free_id)
{
    EXPECT_NE(TimerOpen(TIMER_ANY_APB), nullptr);
    EXPECT_NE(TimerOpen(TIMER_ANY_APB), nullptr);
    EXPECT_EQ(TimerOpen(TIMER_ANY_APB), nullptr);
    EXPECT_EQ(TimerOpen(1), nullptr) << "the microsecond clock was given away";
    apb_timer_t *highest = TimerOpen(TIMER_ANY);
    EXPECT_EQ(TimerOpen(MAX_TIMER_ID), nullptr);
    TimerClose(highest);
    EXPECT_EQ(TimerOpen(MAX_TIMER_ID), highest);
    EXPECT_HALT(TimerOpen(MAX_TIMER_ID + 1), "\"0\"");  // the text of this assertion
}

TEST_F(Timers, take_another_period_from_their_callback)
{
    static apb_timer_t *timer = TimerOpen(TIMER_ANY);
    static timer_settings_t longer = {.period = 50,
                                      .time_base = TIMER_BASE_1_MSEC,
                                      .count = TIMER_FOREVER,
                                      .callback = nullptr,
                                      .user_data = 0};
    timer_settings_t settings = longer;
    settings.period = 10;
    settings.callback = [](std::uintptr_t) { TimerConfigure(timer, &longer); };
    TimerConfigure(timer, &settings);
    TimerStart(timer);
    board.run_for(45500us);
    EXPECT_EQ(timer_get_count(timer), 35);  // since the callback, which came after 10 ms
}

TEST_F(Timers, keep_the_time_beyond_the_wrap_of_the_microsecond_clock)
{
    std::uint32_t before = timer_get_usec();
    board.run_for(25ms);
    EXPECT_NEAR(timer_get_usec() - before, 25000, 2);
    board.run_for(72min);
    EXPECT_EQ(timer_get_usec_wraps(), 1);
    constexpr std::uint64_t minute_usec = 60'000'000;
    EXPECT_NEAR(timer_get_usec(), before + 25000 + 72 * minute_usec - (1ull << 32), 10);
}

TEST_F(Timers, forget_an_expiry_that_nobody_saw_when_they_start_again)
{
    apb_timer_t *timer = start(5, TIMER_BASE_1_MSEC, 1);
    {
        irq_guard masked;
        cpu_spin_delay_usec(6000);
        TimerStart(timer);
    }
    EXPECT_EQ(expiries, 0);
    board.run_for(6ms);
    EXPECT_EQ(expiries, 1);
}

TEST_F(Timers, may_close_each_other_though_both_are_due)
{
    static apb_timer_t *timers[2];  // with the ids 11 and 10
    timer_settings_t settings = {
        .period = 5,
        .time_base = TIMER_BASE_1_MSEC,
        .count = 1,
        .callback = [](std::uintptr_t other) { TimerClose(timers[other]); },
        .user_data = 0};
    for (std::uintptr_t i : {0, 1}) {
        timers[i] = TimerOpen(TIMER_ANY);
        settings.user_data = 1 - i;
        TimerConfigure(timers[i], &settings);
    }
    irq_guard masked;
    TimerStart(timers[0]);
    TimerStart(timers[1]);
    cpu_spin_delay_usec(6000);
    cpu_set_irq_masked(false);
    // The interrupt of timer 10 is served first, and that of the closed timer not at all.
    EXPECT_EQ(TimerOpen(11), timers[0]);
    EXPECT_EQ(TimerOpen(10), nullptr);
}

TEST_F(Timers, tell_what_they_were_given)
{
    apb_timer_t *timer = TimerOpen(TIMER_ANY);
    timer_settings_t settings = {.period = 7,
                                 .time_base = TIMER_BASE_1_MSEC,
                                 .count = 5,
                                 .callback = nullptr,
                                 .user_data = 9};
    TimerConfigure(timer, &settings);
    EXPECT_EQ(settings.count, 4);
    mem_owner<timer_settings_t> told{TimerGetConfig(timer)};
    EXPECT_EQ(told->period, 7);
    EXPECT_EQ(told->count, 5);
    EXPECT_EQ(told->user_data, 9);
    timer_settings_t count;
    TimerGetCount(timer, &count);
    EXPECT_EQ(count.count, 4);
}

class EarlyTimers : public board_test {};

TEST_F(EarlyTimers, cannot_be_opened_before_the_start)
{
    EXPECT_EQ(TimerOpen(TIMER_ANY), nullptr);
}

TEST_F(EarlyTimers, stay_with_whoever_started_them_before_the_firmware)
{
    bus_write32(timer_address(11, timer_control), timer_enabled);
    timer_init();
    EXPECT_EQ(TimerOpen(11), nullptr);
}

class Watchdog : public Timers {
protected:
    void SetUp() override
    {
        Timers::SetUp();
        board.on_reset([this] { ++resets; });
    }

    unsigned resets = 0;
};

TEST_F(Watchdog, resets_the_chip_unless_it_is_kicked)
{
    watchdog_set_config(10, TIMER_BASE_100_MSEC);  // one second
    watchdog_enable();
    for (int i = 0; i < 5; ++i) {
        board.run_for(800ms);
        watchdog_kick();
    }
    EXPECT_EQ(resets, 0);
    board.run_for(1100ms);
    EXPECT_EQ(resets, 1);
}

TEST_F(Watchdog, lets_go_when_it_is_disabled)
{
    watchdog_set_config(10, TIMER_BASE_100_MSEC);
    watchdog_enable();
    watchdog_disable();
    board.run_for(5s);
    EXPECT_EQ(resets, 0);
}

TEST_F(Watchdog, is_kicked_by_its_thread)
{
    watchdog_start(2);
    board.run_for(1min);
    EXPECT_EQ(resets, 0);
}

TEST_F(Timers, have_commands_to_read_the_clock_and_to_sleep)
{
    std::uint32_t before = timer_get_usec();
    std::uint32_t told = std::stoul(run_command("timer_usec"));
    EXPECT_GT(told, before);
    EXPECT_LE(told, timer_get_usec());
    run_command("msleep 250");
    EXPECT_GE(timer_get_usec() - told, 240000);
    for (const char *line : {"msleep", "msleep ten"})
        EXPECT_THAT(run_command(line), testing::HasSubstr("<milliseconds>")) << line;
}
