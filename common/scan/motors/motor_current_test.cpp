/*
 * Checks on a simulated board when a motor's current counts as settled: at the voltage that
 * belongs to its duty, or after eight wrong measurements. settle() feeds the flatbed's sensor a
 * fixed voltage, polls until the driver is content and returns how often the sensor was read.
 */
#include "common/scan/motors/motor_current.h"

#include "common/devices/config/engine_config.h"
#include "common/scan/motors/motors_fixture.h"
#include "machine/engine/print_engine.h"

// The first column of the duty table, with the voltages that belong to it at full steps.
constexpr std::uint8_t first_mode = 0;
constexpr int flatbed_mv = 590, feeder_mv = 538;
constexpr int mv_without_current = 356;  // on the simulated board

class MotorCurrent : public motors_fixture {
protected:
    // Returns after how many measurements the current counts as settled.
    int settle(int millivolts)
    {
        int measured = 0;
        // Each reading of the sensor is one measurement by the driver. The converter takes volts,
        // hence the division.
        board.engine().converter().connect(board_adc_flatbed_current, [&measured, millivolts] {
            ++measured;
            return millivolts / 1000.0;
        });
        smot_set_current_mode(smot_flatbed, first_mode, smot_grey_300);
        while (!smot_current_is_ready(smot_flatbed))
            board.run_for(20ms);
        smot_current_off(smot_flatbed);
        EXPECT_FALSE(smot_current_is_ready(smot_flatbed));
        return measured;
    }
};

TEST_F(MotorCurrent, settles_at_the_voltage_that_belongs_to_its_duty)
{
    for (std::int8_t motor : {smot_flatbed, smot_feeder}) {
        smot_set_current_mode(motor, first_mode, smot_grey_300);
        EXPECT_FALSE(smot_current_is_ready(motor));
        board.run_for(20ms);
        EXPECT_TRUE(smot_current_is_ready(motor));
    }
    EXPECT_NEAR(smot_read_current_mv(smot_flatbed), flatbed_mv, 6);
    EXPECT_NEAR(smot_read_current_mv(smot_feeder), feeder_mv, 6);
    // One more than the whole duty switches the current off.
    smot_set_current_duty(smot_flatbed, smot_whole_duty + 1);
    EXPECT_NEAR(smot_read_current_mv(smot_flatbed), mv_without_current, 2);
}

TEST_F(MotorCurrent, counts_as_settled_after_eight_wrong_measurements)
{
    EXPECT_EQ(settle(flatbed_mv), 1);
    constexpr int wrong_mv = 700;
    // 700 mV lie outside the 572 to 607 mV that count as settled for 590.
    EXPECT_EQ(settle(wrong_mv), 8);
}
