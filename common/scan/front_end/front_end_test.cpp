/*
 * Runs the front end's code on a simulated board and checks what the chip's model then holds. The
 * fixture starts the coprocessor's program before it sets the chip up, because the register writes
 * depend on that program. The tests cover the set-up values, calibration, grey and colour
 * conversion, and the assertions on limits.
 */
#include "common/scan/front_end/afe.h"
#include "common/scan/front_end/ht82v42sccplite.h"
#include "common/scan/front_end/sccplite.h"
#include "kits/board/bus.h"
#include "machine/scanner/scan_mechanism.h"
#include "testing/board_fixture.h"

using machine::lamp;

class FrontEnd : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        // Together with the next line, this is afe_onetime_init() without its pause and the
        // sensor's warm-up.
        ht82v42_sccplite_onetime_init();
        afe_init();
    }

    machine::analog_front_end &chip = board.scanner().converter();
};

TEST_F(FrontEnd, starts_with_a_gain_of_three)
{
    for (lamp colour : {lamp::red, lamp::green, lamp::blue}) {
        EXPECT_EQ(chip.gain(colour), 3);
        EXPECT_EQ(chip.offset(colour), 1280);
    }
    EXPECT_FALSE(chip.is_grey());
    EXPECT_FALSE(chip.acquires_color());
}

TEST_F(FrontEnd, takes_calibrated_gains_and_offsets_for_each_colour)
{
    scansen_set_afe_gains(0, 100, 300, 157);
    EXPECT_EQ(chip.gain(lamp::red), 1);
    EXPECT_EQ(chip.gain(lamp::green), 3);
    // The code is cut to 159, and 186 / (278 - 159) is 1.563, hence the tolerance.
    EXPECT_NEAR(chip.gain(lamp::blue), 1.57, 0.01);
    // The chip has steps of 80, from -128 to 127.
    scansen_set_afe_offsets(0, -20'000, 5500, 10'240);
    EXPECT_EQ(chip.offset(lamp::red), -128 * 80);
    EXPECT_EQ(chip.offset(lamp::green), 68 * 80);
    EXPECT_EQ(chip.offset(lamp::blue), 127 * 80);
}

TEST_F(FrontEnd, converts_grey_lines_or_runs_the_colour_cycle)
{
    sccplite_acyc_run();
    EXPECT_TRUE(chip.acquires_color());
    sccplite_acyc_stop();
    EXPECT_FALSE(chip.acquires_color());
    afe_set_gray_mode();
    EXPECT_TRUE(chip.is_grey());
}

TEST_F(FrontEnd, halts_for_what_the_chips_do_not_have)
{
    // Each argument here is the first value beyond its limit: a program may have 1023 words at
    // most.
    EXPECT_HALT(afe_write_reg(0, 0x2C, 0), "regnum<=0x2B");
    EXPECT_HALT(afe_write_reg(0, 1, 0x100), "data<=0xFF");
    EXPECT_HALT(sccplite_set_iptr(1024), "SCCPLITE_REG_IPTR_INSTRPTR_MASK");
    EXPECT_HALT(sccplite_load_program(std::vector<std::uint32_t>(1024)), "buf_num_entries");
}
