#include "common/base/bytes/byte_order.h"

#include <gtest/gtest.h>

TEST(ByteOrder, is_swapped_for_big_endian_fields_only)
{
    EXPECT_EQ(cpu_to_be32(0x12345678), 0x78563412u);
    EXPECT_EQ(cpu_to_be16(0x12345678), 0x7856u);
    EXPECT_EQ(cpu_to_le16(0x12345678), 0x5678u);
}
