#include <array>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/base/bytes/byte_reader.h"
#include "common/base/bytes/byte_writer.h"

using testing::ElementsAre;

TEST(ByteReader, reads_both_byte_orders)
{
    byte_reader in{as_byte_span("\1\2\1\2\1\2\3\4\1\2\3\4ab")};
    EXPECT_EQ(in.be16(), 0x0102);
    EXPECT_EQ(in.le16(), 0x0201);
    EXPECT_EQ(in.be32(), 0x01020304u);
    EXPECT_EQ(in.le32(), 0x04030201u);
    EXPECT_EQ(in.text(2), "ab");
    EXPECT_FALSE(in.failed());
}

TEST(ByteReader, gives_nothing_more_after_a_read_past_the_end)
{
    byte_reader in{as_byte_span("\1\2\3")};
    EXPECT_TRUE(in.nested(SIZE_MAX).failed());
    EXPECT_EQ(in.u8(), 0);
    EXPECT_TRUE(in.failed());
}

TEST(ByteWriter, fills_in_a_length_afterwards_and_drops_what_does_not_fit)
{
    std::array<std::uint8_t, 7> buffer{};
    byte_writer out{buffer};
    byte_writer length = out.reserve(2);
    out.le32(0x04030201);
    length.be16(out.size());
    EXPECT_FALSE(out.failed());

    out.be16(0xFFFF);
    out.u8(0xFF);
    EXPECT_TRUE(out.failed());
    EXPECT_THAT(buffer, ElementsAre(0, 6, 1, 2, 3, 4, 0));
}
