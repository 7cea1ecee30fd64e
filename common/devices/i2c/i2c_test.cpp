/*
 * Runs the driver on a modelled board with an EEPROM on its bus, and checks returned lengths,
 * stored bytes and console output. SetUp() prepares the console, the log and the DMA, after which
 * each test calls start() to choose the hardware and open the memory. Faults are put on the bus
 * only after that, so initialisation itself meets a working one. Lengths are chosen on both sides
 * of 4 bytes, where the driver changes its way of transferring.
 */
#include "common/devices/i2c/i2c.h"

#include <cstring>
#include <numeric>

#include "common/base/debug/console.h"
#include "common/base/debug/logger.h"
#include "common/devices/cdma/cdma.h"
#include "common/devices/eeprom/eeprom.h"
#include "common/devices/uart/uart.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

constexpr std::uint32_t eeprom_device_address = 0xA0;
constexpr std::uint32_t absent_device_address = 0x20;
constexpr std::uint32_t longest = 64;

// Long reads need a buffer that starts at a cache line and shares no line; 64 bytes fill two
// blocks of 32.
alignas(32) std::uint8_t received[longest];
std::uint8_t sent[longest];

using machine::i2c_master;

struct bus_case {
    const char *name;
    std::uint32_t controller;
    unsigned address_bytes;
};

// Lets the test framework print the name of a case instead of its raw bytes.
void PrintTo(const bus_case &sample, std::ostream *output)
{
    *output << sample.name;
}

}  // namespace

class I2c : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        uart_init();
        dbg_init();
        dbg_uart_output_enable();
        logger_config_defaults();
        cdma_init();
        // Gives 0x41 to 0x80, all different, so that a lost, doubled or shifted byte shows up.
        std::iota(std::begin(sent), std::end(sent), std::uint8_t{0x41});
    }

    void start(std::uint32_t controller = i2c_master::version_1_15, unsigned address_bytes = 1)
    {
        // Has to come before i2cInit(), which reads the version to set send_stop.
        board.i2c().set_version(controller);
        board.eeprom().set_address_bytes(address_bytes);
        i2cInit();
        i2c_open(eeprom_device_address, address_bytes, &memory);
    }

    // Lets the console drain, and returns its output.
    std::string console()
    {
        board.run_for(50ms);
        return board.take_console();
    }

    i2c_handle_t *memory = nullptr;
};

class I2cBus : public I2c, public testing::WithParamInterface<bus_case> {};

// Crosses both controller versions with both address sizes. Only 1.15 makes the driver set
// send_stop, so the two ways of waiting for a write cycle are both covered.
INSTANTIATE_TEST_SUITE_P(All, I2cBus,
                         testing::Values(bus_case{"early_short", i2c_master::version_1_08, 1},
                                         bus_case{"early_long", i2c_master::version_1_08, 2},
                                         bus_case{"late_short", i2c_master::version_1_15, 1},
                                         bus_case{"late_long", i2c_master::version_1_15, 2}),
                         [](const auto &info) { return info.param.name; });

TEST_P(I2cBus, carries_writes_and_reads_of_any_length)
{
    start(GetParam().controller, GetParam().address_bytes);
    // One after another, so that each finds the memory busy with the one before.
    std::uint32_t address = 0x230;
    // 1 and 4 take the short paths, 5 and 16 the DMA and the interrupt. The writes start at 0x230,
    // 0x240, 0x250 and 0x260, so none crosses a page of 16 bytes, and the addresses need more than
    // 8 bits.
    for (std::uint32_t length : {1, 4, 5, 16}) {
        EXPECT_EQ(i2c_write_addr(memory, sent, address, length), static_cast<int>(length));
        EXPECT_EQ(std::memcmp(&board.eeprom_cells().get()[address], sent, length), 0) << length;
        EXPECT_EQ(i2c_read_addr(memory, received, address, length), static_cast<int>(length));
        EXPECT_EQ(std::memcmp(received, sent, length), 0) << length;
        address += 16;
    }
    EXPECT_EQ(i2c_read_addr(memory, received, 0x230, longest), longest);
    // 0x230 + 0x20 is 0x250, where the write of 5 bytes began.
    EXPECT_EQ(received[0x20], sent[0]);
    // Leaves the memory's own position at 0x230, where the next read, which sends no address, has
    // to find sent[0].
    EXPECT_EQ(i2c_read_addr(memory, received, 0x22F, 1), 1);
    EXPECT_EQ(i2c_read(memory, received, 4), 4) << "from where the last transfer ended";
    EXPECT_EQ(received[0], sent[0]);
}

TEST_F(I2c, fails_when_nobody_answers)
{
    start();
    board.i2c().disconnect_all();
    EXPECT_EQ(i2c_read_addr(memory, received, 0, 1), -1);
    EXPECT_EQ(machine::misuse_count(), 1) << "the model reports an absent device once";
    for (std::uint32_t length : {4, 5}) {
        EXPECT_EQ(i2c_read_addr(memory, received, 0, length), -1);
        EXPECT_THAT(console(), testing::HasSubstr("returning FAIL"));
        // Nothing is ever acknowledged, so the write is repeated until its retries run out.
        EXPECT_EQ(i2c_write_addr(memory, sent, 0, length), -1);
        EXPECT_THAT(console(), testing::HasSubstr("ERROR, write timed out"));
    }
}

TEST_F(I2c, fails_when_the_bus_is_stuck)
{
    start();
    board.i2c().hold_clock();
    for (std::uint32_t length : {4, 12}) {
        EXPECT_EQ(i2c_read_addr(memory, received, 0, length), -1);
        EXPECT_THAT(console(), testing::HasSubstr("Exiting Read with bad status"));
        // Here the bus stays busy, which ends the write at the first attempt, without retries.
        EXPECT_EQ(i2c_write_addr(memory, sent, 0, length), -1);
        EXPECT_THAT(console(), testing::HasSubstr("exiting Write with bad status"));
    }
}

TEST_F(I2c, gives_its_dma_channels_back_after_a_failure)
{
    start();
    i2c_handle_t *absent;
    i2c_open(absent_device_address, 1, &absent);
    // Each failed read opens two DMA channels. If they weren't given back, ten rounds would hold
    // twenty, and the read below would have to find two more.
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(i2c_read_addr(absent, received, 0, 16), -1);
    i2c_write_addr(memory, sent, 0, 16);
    EXPECT_EQ(i2c_read_addr(memory, received, 0, 16), 16);
    EXPECT_EQ(std::memcmp(received, sent, 16), 0);
}

TEST_F(I2c, shows_the_eeprom_on_command)
{
    start();
    eeprom_init();
    run_command("i2c write 0x20 12 0x1A5");  // only the low byte, 0xA5, counts
    EXPECT_THAT(console(), testing::HasSubstr("Write i2c complete"));
    // Reads one byte before the 12 written ones (0x20 to 0x2B) and five after them, to show that
    // the neighbours still hold 0xFF.
    run_command("i2c read 0x1F 18");
    EXPECT_THAT(console(),
                testing::HasSubstr("\r\n001f - ff a5 a5 a5 a5 a5 a5 a5 - a5 a5 a5 a5 a5 ff "
                                   "ff ff \r\n002f - ff ff \r\n"));
    run_command("i2c report");
    EXPECT_THAT(console(), testing::HasSubstr("i2c Part Block Size 16 Part Size 2048"));
    run_command("i2c read 1x 2");
    EXPECT_THAT(console(), testing::HasSubstr("bad integer offset \"1x\""));
    run_command("i2c write 0 2");  // passed over in silence, since the value is missing
    EXPECT_EQ(console(), "");
    // Rounded up to whole cache lines, this length exceeds 32 bits, so allocation fails before the
    // EEPROM is opened.
    run_command("i2c read 0 0xFFFFFFFF");
    EXPECT_THAT(console(), testing::HasSubstr("no memory"));
    run_command("i2c");
    EXPECT_THAT(console(), testing::HasSubstr("Supported cmds:"));
}
