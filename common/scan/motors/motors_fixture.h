// motors_fixture.h: a board on which the drivers of the scanner's motors run.
#pragma once

#include "common/base/shell/cmd.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/timer/timer.h"
#include "common/scan/motors/smot_step.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/board_test.h"

class motors_fixture : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        gpio_init();
        timer_init();
        cdma_init();
        pwr_mgr_init_objects();
        ASSERT_EQ(
            smot_step_init(2, {.paused_at = [](std::int32_t microsteps) { paused_at = microsteps; },
                               .stopped = [] { ++stops; }}),
            0);
        gpio_open(&home_sensor, GPIO_BANK_D, 1, GPIO_DIRECTION_INPUT,
                  GPIO_LOGIC_SETTING_ACTIVE_HIGH, 0);
        smot_step_create_motor(smot_flatbed_config, is_at_home);
        smot_step_create_motor(smot_feeder_config, [] { return 0; });
        smot_step_set_position(smot_flatbed, 0);
        smot_step_set_position(smot_feeder, 0);
    }

    // In steps from the carriage's stop, as it really is.
    double carriage() { return board.scanner().carriage_line() * 32; }

    static int is_at_home()
    {
        unsigned level = 0;
        gpio_read(home_sensor, &level);
        return static_cast<int>(level);
    }

    static inline std::int32_t paused_at = 0;
    static inline int stops = 0;
    static inline gpio_handle_t home_sensor = nullptr;
};
