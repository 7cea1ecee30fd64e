/*
 * Lets a simulated board idle for minutes and checks at which tick the printer switches itself
 * off. The fixture puts a pretended cable on a port of the auto-off clock, and its callback notes
 * the moment in off_at, which the tests compare with the expected minute. Another test starts the
 * power manager twice to see that its settings are kept.
 */
#include "common/devices/timer/timer.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/power/erp_mgr.h"
#include "common/system/power/power_manager_fixture.h"
#include "testing/power_fixture.h"

namespace {

std::uint32_t off_at = 0;  // in system ticks, 0: still on
bool cable = false;

void set_auto_off(std::uint16_t condition, std::uint16_t minutes)
{
    plat_set_oem_setting(&oem_settings_record::auto_off_condition, condition);
    plat_set_oem_setting(&oem_settings_record::auto_off_delay, minutes);
}

constexpr std::uint32_t ticks_per_minute = 60 * TX_TICKS_PER_SECOND;

}  // namespace

// The time until the printer is off begins when it saves power, after a minute.
class AutoOff : public power_manager_test {
protected:
    void SetUp() override
    {
        power_manager_test::SetUp();
        router_init();
        resource_mgr_init();
        sys_job_mgr_init();
        erp_mgr_add_port([] { return cable; });
        erp_mgr_init();
        // Stage 4 releases the threads that wait for it, so the port and the clock have to be in
        // place first.
        finish_start();
        pwr_schema_set_wake_type(PWR_WAKE_TYPE_ALL);
        pwr_mgr_set_off_callback([] {
            // The services have ended, and the hardware timers with them.
            std::uint32_t usec = timer_get_usec();
            for (auto end = machine::now() + 1ms; machine::now() < end;)
                ASSERT_EQ(timer_get_usec(), usec);
            EXPECT_EQ(pwr_mgr_get_state(), pwr_mgr_ready_e);
            if (off_at == 0)
                off_at = machine::now() / 10ms;
        });
    }
};

// The core sleeps meanwhile, so no thread can measure the time.
TEST_F(AutoOff, comes_when_the_printer_was_idle_for_long_enough)
{
    set_auto_off(AUTO_OFF_IDLE, 30);
    board.run_for(31min - 1s);
    EXPECT_EQ(off_at, 0);
    board.run_for(1min);
    EXPECT_NEAR(off_at, (1 + 30) * ticks_per_minute, 300);
}

TEST_F(AutoOff, can_be_set_to_never)
{
    set_auto_off(AUTO_OFF_IDLE, 5);
    board.run_for(3min);
    // About two of the five minutes have passed. The next update reads 0 minutes and stops the
    // clock, so nothing happens at minute 6.
    set_auto_off(AUTO_OFF_IDLE, 0);
    board.run_for(10min);
    EXPECT_EQ(off_at, 0);
}

// While connected, the clock stands and the core sleeps for up to the whole limit between two
// looks: at minutes 1, 11 and 21. The ten minutes count from 21, so the printer is on at 30 and
// off before 32.
TEST_F(AutoOff, waits_while_something_is_connected)
{
    set_auto_off(AUTO_OFF_NOT_CONNECTED, 10);
    cable = true;
    machine::event unplug{[] { cable = false; }};
    unplug.after(15min);  // the printer notices when it looks again, after 21 minutes
    board.run_for(30min);
    EXPECT_EQ(off_at, 0);
    board.run_for(2min);
    EXPECT_NEAR(off_at, (21 + 10) * ticks_per_minute, 500);
}

TEST_F(AutoOff, follows_the_power_schema_as_well)
{
    // A delay of 0 alone would keep the printer on, so going off at minute 6 shows that the
    // schema's delay counts.
    set_auto_off(AUTO_OFF_IDLE, 0);
    pwr_schema_set_power_off_delay_in_minutes(5);
    board.run_for(10min);
    EXPECT_NEAR(off_at, (1 + 5) * ticks_per_minute, 300);
}

class PowerSettings : public power_test {};

TEST_F(PowerSettings, outlive_the_power)
{
    run([](test_board &) {
        start_power_manager();
        std::uint32_t events;
        EXPECT_EQ(pwr_schema_get_wake_on_events(&events), 0);
        EXPECT_EQ(events, pwr_wake_on_everything);
        EXPECT_EQ(pwr_mgr_get_idle_time(), 60);
        pwr_schema_set_wake_on_events(PWR_WAKE_PANEL);
        pwr_schema_set_power_off_delay_in_minutes(90);
        plat_set_sleep_delay(300);
        EXPECT_EQ(pwr_mgr_get_idle_time(), 300);
        nvram_shutdown();
    });
    // The first run found other values at its start, so these can only come from storage.
    run([](test_board &) {
        start_power_manager();
        std::uint32_t events;
        pwr_schema_get_wake_on_events(&events);
        EXPECT_EQ(events, PWR_WAKE_PANEL);
        EXPECT_EQ(pwr_schema_get_power_off_delay_in_minutes(), 90);
        EXPECT_EQ(pwr_mgr_get_idle_time(), 300);
    });
}
