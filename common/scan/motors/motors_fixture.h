// motors_fixture.h: a board on which the drivers of the scanner's motors run.
#pragma once

#include "common/base/shell/cmd.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/timer/timer.h"
#include "common/scan/motors/smot_step.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/board_fixture.h"

class motors_fixture : public board_test {
protected:
    // The order counts: smot_step_init() comes before the motors are made, and the home sensor is
    // opened before the flatbed gets the check that reads it. A failed ASSERT leaves SetUp() at
    // once, without motors.
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        gpio_init();
        timer_init();
        cdma_init();
        pwr_mgr_init_objects();
        constexpr int motors = 2;
        ASSERT_EQ(smot_step_init(
                      motors, {.paused_at = [](std::int32_t microsteps) { paused_at = microsteps; },
                               .stopped = [] { ++stops; }}),
                  SCANERR_NONE);
        gpio_open(&home_sensor, GPIO_BANK_D, 1, GPIO_DIRECTION_INPUT,
                  GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
        smot_step_create_motor(smot_flatbed_config, is_at_home);
        // The feeder's stop check answers 0 whatever happens, so it reports no stop.
        smot_step_create_motor(smot_feeder_config, [] { return 0; });
        smot_step_set_position(smot_flatbed, 0);
        smot_step_set_position(smot_feeder, 0);
    }

    static constexpr std::int32_t steps_per_line = 32;  // a line is 1/600 inch

    // Where the carriage really is, in steps from its stop.
    double carriage() { return board.scanner().carriage_line() * steps_per_line; }

    // Static, since the stop check is called without an object.
    static int is_at_home()
    {
        unsigned level = 0;
        gpio_read(home_sensor, &level);
        return static_cast<int>(level);
    }

    // What the driver reported: see smot_listener_t.
    static inline std::int32_t paused_at = 0;
    // Static because the listener's lambdas capture nothing. SetUp() doesn't set it back, so the
    // count goes on from one test to the next in a process.
    static inline int stops = 0;
    static inline gpio_handle_t home_sensor = nullptr;
};
