/*
 * Checks the PLL's start by the words that it leaves in the registers, the switching by the shared
 * output register, and the shell command by its text on the console. The fixture starts the PLL
 * before each test, after the UART and the logger that carry the command's answers.
 */
#include "common/devices/hips_pll/hips_pll.h"

#include "common/base/debug/console.h"
#include "common/base/debug/logger.h"
#include "common/devices/config/pll_config.h"
#include "common/devices/uart/uart.h"
#include "kits/board/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

constexpr std::uint32_t outputs = 0xF9250000;  // a bit for each channel
constexpr std::uint32_t PLL1_CR0 = 0xFD000120, PLL1_CR1 = 0xFD000124, PLL1_CR2 = 0xFD000128,
                        PLL1_STATUS = 0xFD000130;

}  // namespace

class HipsPll : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        uart_init();
        dbg_init();
        dbg_uart_output_enable();
        logger_config_defaults();
        hips_pll_init();
    }

    // The answers are logged, so they are taken from the console and not from run_command(). The
    // 20 ms give them time to get out.
    std::string say(const char *command)
    {
        run_command(command);
        board.run_for(20ms);
        return board.take_console();
    }
};

TEST_F(HipsPll, runs_with_its_final_settings)
{
    // The board's words with the bits that the start changes, and the word that it leaves in CR2.
    EXPECT_EQ(bus_read32(PLL1_CR0), (pll_cfg_reg0() | 1u << 0) & ~(1u << 1));
    EXPECT_EQ(bus_read32(PLL1_CR1), (pll_cfg_reg1() | 1u << 19) & ~(1u << 23));
    EXPECT_EQ(bus_read32(PLL1_CR2), 0x050C5924);
    EXPECT_EQ(bus_read32(PLL1_STATUS), 1) << "not locked";
}

TEST_F(HipsPll, switches_one_output_at_a_time)
{
    // Bit 7 is set in advance to show that opening and closing leave other channels alone: 0x80 +
    // 1 + 2 = 0x83, and 0x82 without channel 0.
    bus_write32(outputs, 0x80);
    hips_pll_handle_t *first, *second;
    hips_pll_open(&first, 0);
    hips_pll_open(&second, 1);
    EXPECT_EQ(bus_read32(outputs), 0x83);
    hips_pll_close(first);
    EXPECT_EQ(bus_read32(outputs), 0x82);
    EXPECT_HALT(hips_pll_open(&first, 8), "channel < hips_pll_num_chans()");
}

TEST_F(HipsPll, answers_on_command)
{
    EXPECT_THAT(say("hips open 3"), testing::HasSubstr("hips output complete"));
    // Channel 3 alone is on, so the register reads 1 << 3 = 0x8.
    EXPECT_THAT(say("hips disp"), testing::HasSubstr("Hips 0x8"));
    EXPECT_THAT(say("hips open 8"), testing::HasSubstr("bad integer \"8\""));
    EXPECT_THAT(say("hips close"), testing::HasSubstr("hips output complete"));
    EXPECT_THAT(say("hips disp"), testing::HasSubstr("Hips 0x0"));
    EXPECT_THAT(say("hips regs"), testing::HasSubstr("PLL1_CR2= 0x050c5924"));
    EXPECT_THAT(say("hips"), testing::HasSubstr("Display Value"));
}
