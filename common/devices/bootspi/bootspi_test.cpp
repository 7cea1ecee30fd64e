/*
 * Runs the boot flash driver and its shell commands against a simulated board. The board's flash
 * model supplies the identification bytes, holds the cells and counts misuse. Each test calls
 * start() to bring up the driver and open the chip; a test that needs another identification sets
 * it before that. Results are then checked both through the driver and in the model's own cells,
 * so that an error in reading can't hide one in writing.
 */
#include "common/devices/bootspi/bootspi.h"

#include <cstring>
#include <numeric>
#include <vector>

#include "common/devices/gpio/gpio.h"
#include "kits/board/bus.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/command.h"

namespace {

// Together with chip_size this makes 128 blocks, numbered 0 to 127, as the table of
// identifications expects of the board's defaults.
constexpr std::uint32_t block_size = 0x10000;
constexpr std::uint32_t chip_size = 0x800000;
// Expected to be high at each change of the cells, and low again once a write has returned.
constexpr machine::pin protecting_pin{GPIO_BANK_A, 22};

// The standard description of a chip: "QRY" at 16, the sizes of chip and page as powers of 2 at 39
// and 42, and the number of regions at 44. Each region has 4 bytes, which end with the pages of a
// block.
std::vector<std::uint8_t> describe(std::uint8_t maker, std::uint8_t total_power,
                                   std::vector<std::uint16_t> block_pages)
{
    // Room for four regions, as 45 + 4 * 4 = 61. The type and the capacity stay 0, so with maker
    // 0xC2 the maker's rule sets nothing when the description is refused, and the board's defaults
    // remain.
    std::vector<std::uint8_t> bytes(61);
    bytes[0] = maker;
    std::memcpy(&bytes[16], "QRY", 3);
    bytes[39] = total_power;
    // 2^8 = 256, the page size that all cases expect.
    bytes[42] = 8;
    bytes[44] = static_cast<std::uint8_t>(block_pages.size());
    for (std::size_t i = 0; i < block_pages.size(); ++i) {
        // Region i begins at 45 + 4 * i, and its last two bytes hold the pages of a block, low
        // byte first. 0x400 pages become 0x00, 0x04 and mean blocks of 0x400 * 256 = 0x40000
        // bytes.
        bytes[47 + 4 * i] = static_cast<std::uint8_t>(block_pages[i]);
        bytes[48 + 4 * i] = static_cast<std::uint8_t>(block_pages[i] >> 8);
    }
    return bytes;
}

}  // namespace

class BootFlash : public board_test {
protected:
    // Called by the tests themselves, so that they can prepare the chip before the driver looks at
    // it.
    void start()
    {
        gpio_init();
        EXPECT_EQ(InitBootSpiAPI(), 0);
        EXPECT_EQ(bspi_open(MEM_SPI0, &flash), 0);
    }

    std::span<const std::byte> stored() { return board.flash_cells().get(); }

    bspi_handle_t *flash = nullptr;
};

TEST_F(BootFlash, is_measured_by_its_identification)
{
    // For ST, capacity 0x18 gives 64 KiB << 8 = 16 MiB, in blocks of 1024 pages of 256 bytes, so
    // 64 blocks of 0x40000. Atmel's size is in the type: 0x47 & 0x1F = 7, and 32 KiB << 7 = 4 MiB,
    // or 64 blocks. With two described regions the last one decides: 2^24 / 0x40000 = 64.
    const struct {
        std::vector<std::uint8_t> identification;  // maker, type, capacity, and two more bytes
        std::uint32_t block_size, blocks;
    } cases[] = {
        {{0x20, 0x20, 0x17, 0, 0}, 0x10000, 128},  // ST
        {{0x20, 0x20, 0x18, 0, 0}, 0x40000, 64},
        {{0x20, 0x20, 0x10, 0, 0}, 0x8000, 2},
        {{0x20, 0x20, 0x1F, 0, 0}, 0x10000, 128},  // unknown: the board's defaults
        {{0xC2, 0x20, 0x18, 0, 0}, 0x10000, 256},  // Macronix
        {{0x01, 0x02, 0x15, 0, 0}, 0x10000, 64},   // Spansion
        {{0x01, 0x20, 0x18, 0, 1}, 0x10000, 256},
        {{0x01, 0x20, 0x18, 0, 0}, 0x40000, 64},
        {{0xEF, 0x40, 0x16, 0, 0}, 0x10000, 64},         // Winbond
        {{0x1F, 0x47, 0x00, 0, 0}, 0x10000, 64},         // Atmel
        {{0xC8, 0x40, 0x14, 0, 0}, 0x10000, 16},         // Gigadevice
        {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF}, 0x10000, 128},  // no answer: the board's defaults
        {describe(0xEF, 22, {0x100}), 0x10000, 64},
        {describe(0xC2, 24, {0x10, 0x400}), 0x40000, 64},
        {describe(0xC2, 24, {0}), 0x10000, 128},  // nonsense: the maker's rule counts
    };
    for (const auto &sample : cases) {
        // Each case runs in a process of its own, so the driver starts afresh every time. Failed
        // expectations in there reach the parent only through the exit code, hence HasFailure().
        EXPECT_EXIT(
            {
                board.flash().set_identification(sample.identification);
                start();
                memory_device_report_t about;
                bspi_report(flash, &about);
                EXPECT_EQ(about.page_size, 256);
                EXPECT_EQ(about.block_size, sample.block_size);
                EXPECT_EQ(about.number_of_blocks, sample.blocks);
                _exit(HasFailure());
            },
            testing::ExitedWithCode(0), "")
            << std::hex << int{sample.identification[0]} << " " << int{sample.identification[2]};
    }
}

TEST_F(BootFlash, keeps_what_is_written_across_pages_and_blocks)
{
    start();
    std::uint8_t bytes[300], read[sizeof bytes];
    std::iota(std::begin(bytes), std::end(bytes), std::uint8_t{1});
    constexpr std::uint32_t in_block_3 = 128;  // the other bytes lie in block 4
    // This is 0x3FF80: 128 bytes fill block 3 to its end and 172 go on in block 4. The border
    // between them is a page border too.
    constexpr std::uint32_t address = 4 * block_size - in_block_3;
    // The &= keeps a single low reading until the check after the write.
    bool writable = true;
    board.flash_cells().on_change(
        [&](machine::change_state) { writable &= board.pins().get(protecting_pin); });
    EXPECT_EQ(bspi_write(flash, bytes, address, sizeof bytes), sizeof bytes);
    EXPECT_TRUE(writable) << "the protecting pin was low in a change";
    EXPECT_FALSE(board.pins().get(protecting_pin));
    EXPECT_EQ(std::memcmp(&stored()[address], bytes, sizeof bytes), 0);
    EXPECT_EQ(bspi_read(flash, read, address, sizeof read), sizeof read);
    EXPECT_EQ(std::memcmp(read, bytes, sizeof bytes), 0);
    // Reads past the driver, through the window in which the chip appears on the bus.
    EXPECT_EQ(bus_read8(flash->window_base + address + 5), bytes[5]);

    EXPECT_EQ(bspi_blank_check(flash, 3), -1);
    EXPECT_EQ(bspi_erase_sector(flash, 3), 0);
    EXPECT_EQ(bspi_blank_check(flash, 3), 0);
    // Erasing block 3 must not touch the 172 bytes in block 4.
    EXPECT_EQ(std::memcmp(&stored()[4 * block_size], bytes + in_block_3, sizeof bytes - in_block_3),
              0);
    EXPECT_EQ(bspi_erase_all(flash), 0);
    EXPECT_EQ(bspi_blank_check(flash, 4), 0);
    EXPECT_EQ(machine::misuse_count(), 0);
}

TEST_F(BootFlash, compares_words)
{
    start();
    std::uint32_t words[100];
    std::iota(std::begin(words), std::end(words), 7);
    bspi_write(flash, words, 0x100, sizeof words);
    // The length counts words here, while bspi_write() takes bytes.
    EXPECT_EQ(bspi_verify(flash, words, 0x100, std::size(words)), 0);
    // Changes only the buffer; the flash still holds 106 there. The first 99 words therefore
    // match, and the hundredth does not.
    words[99] = 0;
    EXPECT_EQ(bspi_verify(flash, words, 0x100, 99), 0);
    EXPECT_EQ(bspi_verify(flash, words, 0x100, 100), -1);
}

TEST_F(BootFlash, shows_a_write_without_an_erase)
{
    start();
    const std::uint8_t first = 0xF0, second = 0x3C;
    bspi_write(flash, &first, 9, 1);
    EXPECT_EQ(machine::misuse_count(), 0);
    bspi_write(flash, &second, 9, 1);
    EXPECT_EQ(machine::misuse_count(), 1);
    // Programming can only clear bits, so the cell ends as 0xF0 & 0x3C = 0x30.
    EXPECT_EQ(stored()[9], std::byte{0x30});
}

TEST_F(BootFlash, halts_on_misuse_and_on_a_chip_that_never_gets_done)
{
    start();
    std::uint32_t word = 0;
    // The last word may be read, since its end equals the chip's size. One byte further on halts.
    EXPECT_EQ(bspi_read(flash, &word, chip_size - 4, 4), 4);
    EXPECT_HALT(bspi_read(flash, &word, chip_size - 3, 4), "Address + Length <=");
    // Cut to 32 bits this address would be 0 and look valid.
    EXPECT_HALT(bspi_read(flash, &word, 0x100000000, 4), "(Address & U64MASK) == 0");
    EXPECT_HALT(bspi_open(MEM_I2C, &flash), "MEM_SPI0 == Device");
    bspi_handle_t *second = nullptr;
    EXPECT_EQ(bspi_open(MEM_SPI4, &second), -1);

    board.flash().wear_out();
    EXPECT_HALT(bspi_write(flash, &word, 0, 4), "status == OK");
    board.boot_bus().connect(nullptr);  // without a chip, its status reads as busy
    EXPECT_HALT(bspi_erase_sector(flash, 0), "status == OK");
}

TEST_F(BootFlash, is_worked_on_by_commands)
{
    start();
    // The order matters, as the read shows what the write before it left: 0x141 is cut to the byte
    // 0x41, an "A", and stands three times from 0x12 on.
    const struct {
        const char *command, *answer;
    } cases[] = {
        {"bspi report 0", "\tSPI Block Size 0x10000\n\tNumBlocks 0x80\n\tSize 8388608\n"},
        {"bspi write 0 0x12 3 0x141", "Write bspi complete\n"},
        {"bspi read 0 0x10 20", "\n0010 - ff ff 41 41 41 ff ff ff - ff ff ff ff ff ff ff ff "
                                "..AAA...........\n0020 - ff ff ff ff \n"},
        {"bspi read 7 0 1", ""},
        {"bspi read", ""},
        {"bspi write 0", ""},
        {"bspi erase 0", ""},
        {"bspi debug error info", ""},
    };
    for (const auto &[command, answer] : cases)
        EXPECT_EQ(run_command(command), std::string{answer} + "\r\n\r\n") << command;
    const struct {
        const char *command, *complaint;
    } failures[] = {
        {"bspi read x", "bad integer \"x\"\n"},
        {"bspi read 0 0", "bad integer length \"\"\n"},
        {"bspi read 0 0x7FFFFF 2", "bad integer length \"2\"\n"},
        {"bspi write 0 0 1", "bad integer value \"\"\n"},
        {"bspi erase", "bad integer chip \"\"\n"},
        {"bspi report 7", ""},
        {"bspi debug loud", ""},
        {"bspi debug", ""},
    };
    // What the shell says itself when a command fails.
    std::string failed = run_command("bspi report 7");
    // This command has no complaint of its own, so its answer is just the shell's part, which the
    // other failures must end with.
    EXPECT_NE(failed, "");
    for (const auto &[command, complaint] : failures)
        EXPECT_EQ(run_command(command), complaint + failed) << command;
    EXPECT_THAT(run_command("bspi"), testing::HasSubstr("Supported cmds:"));
}

TEST_F(BootFlash, is_erased_up_to_its_end_by_command)
{
    start();
    const std::uint8_t zero = 0;
    for (std::uint32_t block : {0, 126, 127})
        bspi_write(flash, &zero, block * block_size, 1);
    // 0x7F0000 is the start of block 127, the last one. Block 126 has to keep its zero.
    run_command("bspi erase 0 0x7F0000 4");
    EXPECT_EQ(stored()[127 * block_size], std::byte{0xFF});
    EXPECT_EQ(stored()[126 * block_size], std::byte{0});
    run_command("bspi erase 0 all");
    EXPECT_EQ(stored()[0], std::byte{0xFF});
}
