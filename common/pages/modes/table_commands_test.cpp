#include "common/pages/modes/table_commands.h"

#include "common/pages/modes/print_tables.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/board_fixture.h"

class TableCommands : public board_test {};

TEST_F(TableCommands, replace_a_tone_curve_only_with_a_whole_one_until_it_is_discarded)
{
    constexpr std::size_t status_byte = 5;
    // The prefix 0x00AC, the command 0x0300, the slot, and the table's length: 256.
    const std::uint8_t block[16] = {0, 0xAC, 3, 0, 0, table_slot_tone, 0, 0, 1, 0};
    const std::uint8_t *curve = print_tables_tone_curves(tone_document, false);

    host cut_short{std::string(255, '\7')};
    EXPECT_EQ(color_table_download_handler(cut_short.pipe, block, 0), -1);
    EXPECT_EQ(cut_short.answer.at(status_byte), 0);
    EXPECT_EQ(curve[100], 100);

    host whole{std::string(256, '\7')};
    EXPECT_EQ(color_table_download_handler(whole.pipe, block, 0), 0);
    EXPECT_EQ(whole.answer.at(status_byte), 1);
    EXPECT_EQ(curve[100], 7);

    color_table_discard_handler(whole.pipe, block, 0);
    EXPECT_EQ(curve[100], 100);
}
