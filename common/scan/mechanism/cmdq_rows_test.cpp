/*
 * Checks how announced rows become pending, commanded and complete, with and without a limit, with
 * channels in step or one ahead, and with a full ring.
 */
#include "common/scan/mechanism/cmdq_rows.h"

#include "testing/board_fixture.h"

namespace {

// Channel 1 between them stays closed, so these tests also show that a closed channel isn't waited
// for.
constexpr std::uint8_t both[] = {0, 2};
constexpr std::uint8_t one[] = {0};

class CommandQueueRows : public board_test {
protected:
    cmdq_rows rows;
};

TEST_F(CommandQueueRows, count_when_every_channel_has_room)
{
    rows.open(both, 0);
    rows.announce(0, 64);
    rows.announce(0, 64);
    EXPECT_EQ(rows.counts().pending, 0);
    rows.announce(2, 64);
    EXPECT_EQ(rows.counts().pending, 64);
    EXPECT_EQ(rows.take_next(), 64);
    // Channel 0 has a second block, but channel 2 has none to match it.
    EXPECT_EQ(rows.take_next(), 0);
}

TEST_F(CommandQueueRows, end_with_the_expected_ones)
{
    rows.open(both, 100);
    // The third round lies wholly beyond the 100 rows and must add nothing.
    for (int i = 0; i < 3; ++i) {
        rows.announce(0, 64);
        rows.announce(2, 64);
    }
    EXPECT_TRUE(rows.all_announced());
    EXPECT_EQ(rows.take_next(), 64);
    // What the limit leaves of the second block: 100 - 64.
    EXPECT_EQ(rows.take_next(), 36);
    rows.complete(64);
    EXPECT_FALSE(rows.all_complete());
    rows.complete(36);
    EXPECT_TRUE(rows.all_complete());
}

// One channel may be far ahead of the other when the end comes near.
TEST_F(CommandQueueRows, end_with_the_expected_ones_whoever_is_ahead)
{
    rows.open(both, 100);
    for (int i = 0; i < 2; ++i)
        rows.announce(0, 64);
    for (int i = 0; i < 2; ++i)
        rows.announce(2, 64);
    // Channel 0's second block wasn't cut, as nothing was pending yet; channel 2's was, to 36, and
    // the smaller one counts.
    EXPECT_EQ(rows.counts().pending, 100);
}

TEST_F(CommandQueueRows, never_end_without_a_limit)
{
    rows.open(one, 100);
    rows.expect_no_end();
    // The limit of 100 is gone, so all 200 rows stay.
    rows.announce(0, 200);
    rows.complete(rows.take_next());
    EXPECT_FALSE(rows.all_announced());
    EXPECT_FALSE(rows.all_complete());
}

TEST_F(CommandQueueRows, halt_when_too_many_blocks_wait)
{
    rows.open(both, 0);
    // Channel 2 announces nothing, so these blocks stay and fill channel 0's ring to its last
    // usable slot.
    for (int i = 0; i < scan_cmdq_most_buffers; ++i)
        rows.announce(0, 1);
    EXPECT_HALT(rows.announce(0, 1), "next != read");
}

}  // namespace
