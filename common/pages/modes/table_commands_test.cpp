#include "common/pages/modes/table_commands.h"

#include "common/pages/modes/print_mode.h"
#include "common/pages/modes/print_tables.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/host_fixture.h"
#include "testing/big_endian.h"
#include "testing/board_fixture.h"

class TableCommands : public board_test {};

TEST_F(TableCommands, replace_a_tone_curve_only_with_a_whole_one_until_it_is_discarded)
{
    std::string command = big_endian(acl_prefix, 2) + big_endian(acl_download_table, 2) +
                          big_endian(table_slot_tone, 2) + big_endian(tone_curve_size);
    command.resize(acl_block_size);
    const std::uint8_t *block = as_byte_span(command).data();
    const std::uint8_t *curve = print_tables_tone_curves(tone_document, false);

    host cut_short{std::string(tone_curve_size - 1, '\7')};
    EXPECT_EQ(color_table_download_handler(cut_short.pipe, block, 0), -1);
    EXPECT_EQ(cut_short.answer.at(acl_status_byte), 0);
    EXPECT_EQ(curve[100], 100);

    host whole{std::string(tone_curve_size, '\7')};
    EXPECT_EQ(color_table_download_handler(whole.pipe, block, 0), 0);
    EXPECT_EQ(whole.answer.at(acl_status_byte), 1);
    EXPECT_EQ(curve[100], 7);

    color_table_discard_handler(whole.pipe, block, 0);
    EXPECT_EQ(curve[100], 100);
}
