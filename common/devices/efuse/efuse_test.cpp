/*
 * Compares the loaded table with the board's five banks, and checks that a lookup before loading
 * halts.
 */
#include "common/devices/efuse/efuse.h"

#include "testing/board_fixture.h"

class Efuse : public board_test {};

TEST_F(Efuse, has_five_banks)
{
    EXPECT_HALT(efuse_bank_base(0), "bank_bases");  // the table isn't loaded yet
    EXPECT_EQ(efuse_table_load(), 5);
    constexpr std::uint32_t first_base = 0xFD0D0080, distance = 0x40;
    EXPECT_EQ(efuse_bank_base(0), first_base);
    // 0xFD0D0080 + 4 * 0x40 = 0xFD0D0180.
    EXPECT_EQ(efuse_bank_base(4), first_base + 4 * distance);
    EXPECT_EQ(efuse_bank_id(3), 3);
}
