/*
 * Follows rows from a channel's free buffer to the finished scan. Announced blocks wait in their
 * channel's ring until every open channel has one; then one block of each becomes a single ready
 * block. Taking it moves its rows from pending to running, and completing them moves them on to
 * completed. The sum of these three never passes the expected rows, if there is a limit.
 */
#include "common/scan/mechanism/cmdq_rows.h"

#include <algorithm>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"

namespace {

template <class Ring>
void dump_ring(const Ring &rows)
{
    dbg_printf("ringbuf: ");
    rows.for_each([](std::uint32_t value) { dbg_printf("0x%x ", value); });
    dbg_printf("\n");
}

}  // namespace

// Drops all that a former scan left. A channel listed twice halts.
void cmdq_rows::open(std::span<const std::uint8_t> channels, std::uint32_t expected)
{
    *this = {};
    counts_.expected = expected;
    for (const std::uint8_t number : channels) {
        DBG_ASSERT_TEXT_VALUE("channel<MAX_CMDQ_CHANNELS", number < MAX_CMDQ_CHANNELS, number);
        DBG_ASSERT(!channels_[number].is_open);
        channels_[number].is_open = true;
    }
}

void cmdq_rows::announce(unsigned number, std::uint32_t rows)
{
    DBG_ASSERT_TEXT_VALUE("channel<MAX_CMDQ_CHANNELS", number < MAX_CMDQ_CHANNELS, number);
    DBG_ASSERT(channels_[number].is_open);
    counts_.announced += rows;
    // The sum is at most the expected rows, so this can't wrap. With 100 expected and 64 so far, a
    // block of 64 is cut to 36.
    if (counts_.expected != 0)
        rows = std::min(rows, counts_.expected - so_far());
    // An empty block in the ring would later look like the 0 with which take_next() says that
    // there is none.
    if (rows == 0)
        return;

    channels_[number].announced.push(rows);
    if (!all_have_announced())
        return;
    // One round is enough: before this call some open channel's ring was empty, so it is empty
    // again after one block is taken from each.
    const std::uint32_t ready = take_from_all();
    counts_.pending += ready;
    ready_.push(ready);
}

bool cmdq_rows::all_have_announced() const
{
    return std::ranges::none_of(
        channels_, [](const channel &c) { return c.is_open && c.announced.is_empty(); });
}

// announce() cuts what goes beyond the expected rows, but too little of it for a channel that is
// ahead of the others: so_far() lacks the rows that they haven't announced. So the least counts.
std::uint32_t cmdq_rows::take_from_all()
{
    // With 100 rows expected, channel 0 may announce 64 twice before channel 2 does. The second
    // blocks are then 64 and 36, and the least brings the sum to exactly 100.
    std::uint32_t least = ~0u;
    for (channel &c : channels_)
        if (c.is_open)
            least = std::min(least, c.announced.pop());
    return least;
}

std::uint32_t cmdq_rows::take_next()
{
    // An empty ring gives 0, which leaves the counts as they are.
    const std::uint32_t rows = ready_.pop();
    counts_.pending -= rows;
    counts_.running += rows;
    counts_.commanded += rows;
    return rows;
}

void cmdq_rows::complete(std::uint32_t rows)
{
    // More rows than are running would wrap the unsigned count.
    DBG_ASSERT_VALUE(rows <= counts_.running, counts_.running);
    counts_.running -= rows;
    counts_.completed += rows;
}

// Bit i stands for channel i: channels 0 and 2 give 0x5.
std::uint32_t cmdq_rows::mask(bool (*belongs)(const channel &)) const
{
    std::uint32_t result = 0;
    for (unsigned i = 0; i < MAX_CMDQ_CHANNELS; ++i)
        result |= belongs(channels_[i]) ? 1u << i : 0;
    return result;
}

void cmdq_rows::dump() const
{
    dbg_printf("scancmdq curr_queued=0x%x all_queued=0x%x\n",
               mask([](const channel &c) { return !c.announced.is_empty(); }),
               mask([](const channel &c) { return c.is_open; }));
    dbg_printf("scancmdq pending max=%d count=%d\n", ring_size, ready_.count());
    dump_ring(ready_);
    for (unsigned i = 0; i < MAX_CMDQ_CHANNELS; ++i) {
        if (!channels_[i].is_open)
            continue;
        dbg_printf("scancmdq ch=%d ringbuf max=%d count=%d\n", i, ring_size,
                   channels_[i].announced.count());
        dump_ring(channels_[i].announced);
    }
}
