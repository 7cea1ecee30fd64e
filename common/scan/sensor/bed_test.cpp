// bed_test.cpp: lines of the moving carriage, over what lies on the scanner's bed.
#include "common/base/shell/cmd.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/gpio/gpio.h"
#include "common/devices/timer/timer.h"
#include "common/scan/front_end/afe.h"
#include "common/scan/motors/smot_step.h"
#include "common/scan/sensor/scan_lines_fixture.h"
#include "common/system/power/pwr_mgr.h"
#include "machine/scanner/scan_mechanism.h"

class MovingLines : public scan_lines_fixture {
protected:
    void SetUp() override
    {
        scan_lines_fixture::SetUp();
        cmd_init();
        gpio_init();
        timer_init();
        cdma_init();
        pwr_mgr_init_objects();
        constexpr int motors = 1;
        ASSERT_EQ(smot_step_init(motors), SCANERR_NONE);
        smot_step_create_motor(smot_flatbed_config, [] { return 0; });
        smot_step_set_position(smot_flatbed, 0);
        board.scan().connect(board.scanner());
        afe_init();
        // About what a calibration finds.
        scansen_set_afe_gains(scanimg_only_sensor, 150, 150, 150);
    }

    // Scans in grey at 300 dpi, while the carriage moves from its stop over the bed. The lines
    // begin with the motor.
    plane sweep(std::uint32_t rows)
    {
        constexpr std::uint32_t steps_per_row = carriage_steps_per_inch / 300;
        constexpr std::uint32_t ramp_steps = 10000;  // more than the motor's ramps take
        constexpr bool line_sync = true;
        open(SCAN_CMODE_MONO, 300, rows, 50);
        scif_set_mcfg(scif_lines_wait_for_motor);
        scif_queue_scmd(scif_with_pixels, sclkper, rows);
        smot_step_move(smot_flatbed, smot_grey_300, rows * steps_per_row + ramp_steps, smot_forward,
                       line_sync);
        plane bed = receive()[0];
        close();
        return bed;
    }
};

// The white strip is 240 lines of 1/600 inch high. The dark mark in it begins at line 170, is 39
// high and ends 3.335 inch from the left, less the light that is lost between four chips. So at 300
// dpi, column 500 crosses the mark, and column 1100 doesn't.
TEST_F(MovingLines, show_the_white_strip_and_its_mark_true_to_scale)
{
    constexpr std::uint32_t rows = 500;
    constexpr std::uint16_t least_white = 10000;
    plane bed = sweep(rows);
    auto edge = [&](std::uint32_t x, std::uint32_t from, bool bright) {
        while (from < rows - 1 && (bed.at(from, x) > least_white) != bright)
            ++from;
        return from;
    };
    std::uint32_t strip = edge(500, 0, true);
    std::uint32_t mark = edge(500, strip, false);
    EXPECT_NEAR(mark - strip, 85, 1);
    EXPECT_NEAR(edge(500, mark, true) - mark, 19.5, 1);
    EXPECT_EQ(edge(1100, strip, false), edge(500, edge(500, mark, true), false)) << "no mark here";
    std::uint32_t end = 500;
    while (bed.at(mark + 10, end) < least_white)
        ++end;
    EXPECT_NEAR(end, 3.335 * 300 - 2, 1);
}
