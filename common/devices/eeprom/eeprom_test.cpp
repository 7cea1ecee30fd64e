/*
 * Checks the EEPROM functions against the board's memory cells, which the tests can also see
 * directly. The fixture starts DMA and I2C before the EEPROM and then opens one handle.
 * count_changes() writes a text, compares the cells with it and returns how many stores that took,
 * which shows whether equal bytes were left alone.
 */
#include "common/devices/eeprom/eeprom.h"

#include <cstring>

#include "common/devices/cdma/cdma.h"
#include "common/devices/i2c/i2c.h"
#include "testing/board_fixture.h"

class Eeprom : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cdma_init();
        i2cInit();
        eeprom_init();
        eeprom_open(MEM_I2C, &eeprom);
    }

    // How often the memory stores something while `text` is written.
    int count_changes(const char *text, std::uint32_t address)
    {
        int changes = 0;
        // The callback holds a reference to the local counter, so it must be removed before the
        // function returns.
        board.eeprom_cells().on_change([&](machine::change_state state) {
            if (state == machine::change_state::after)
                ++changes;
        });
        auto length = static_cast<std::uint32_t>(std::strlen(text));
        EXPECT_EQ(eeprom_write(eeprom, text, address, length), static_cast<int>(length));
        EXPECT_EQ(std::memcmp(&board.eeprom_cells().get()[address], text, length), 0);
        board.eeprom_cells().on_change({});
        return changes;
    }

    eeprom_handle_t *eeprom = nullptr;
};

TEST_F(Eeprom, is_written_only_where_it_changes)
{
    EXPECT_EQ(count_changes("twenty bytes of text", 10), 2) << "one for each page";
    EXPECT_EQ(count_changes("twenty bytes of text", 10), 0);
    // The runs are "E", "F" and "TE"; the equal space before "TE" separates the last two.
    EXPECT_EQ(count_changes("twEnty bytes oF TExt", 10), 3);
    // This is compared with the text of the line before, so "T", "e" and "Y" differ.
    EXPECT_EQ(count_changes("TwentY", 10), 3) << "equal bytes were written again";
    EXPECT_EQ(count_changes("", 10), 0);
}

TEST_F(Eeprom, can_be_filled_to_its_end)
{
    alignas(32) static std::uint8_t bytes[2048], stored[2048];
    // i * 7 alone would repeat after 256 bytes. The second term makes neighbouring blocks differ,
    // so a mixed-up upper part of the address shows.
    for (std::size_t i = 0; i < sizeof bytes; ++i)
        bytes[i] = static_cast<std::uint8_t>(i * 7 + i / 256);
    EXPECT_EQ(eeprom_write(eeprom, bytes, 0, sizeof bytes), 2048);
    eeprom_handle_t *other;
    eeprom_open(MEM_I2C, &other);
    EXPECT_EQ(eeprom_read(other, stored, 0, sizeof stored), 2048);
    EXPECT_EQ(std::memcmp(stored, bytes, sizeof bytes), 0);
    EXPECT_EQ(eeprom_write(eeprom, stored, 2047, 2), -1);
    // The low 32 bits of this address are 0, so a cut address would wrongly read the first cell.
    EXPECT_EQ(eeprom_read(eeprom, stored, 0x1'0000'0000, 1), -1);
    EXPECT_EQ(std::memcmp(board.eeprom_cells().get().data(), bytes, sizeof bytes), 0);
}

TEST_F(Eeprom, says_when_it_does_not_answer)
{
    board.i2c().disconnect_all();
    std::uint8_t byte = 0;
    EXPECT_EQ(eeprom_read(eeprom, &byte, 0, 1), -1);
    EXPECT_EQ(eeprom_write(eeprom, &byte, 0, 1), -1);
    EXPECT_HALT(eeprom_read(nullptr, &byte, 0, 1), "Handle != NULL");
}
