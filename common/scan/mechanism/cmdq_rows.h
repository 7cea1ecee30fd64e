// cmdq_rows.h: how many rows have room in the buffers of every channel, are commanded, and are
// complete.
//
// All channels take the same rows, so rows have room when each open channel has announced them. The
// owner keeps the scan interrupt off while he calls.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/scan/mechanism/ring.h"
#include "common/scan/mechanism/scan_cmdq.h"

struct cmdq_row_counts {
    std::uint32_t expected = 0;
    std::uint32_t pending = 0;  // with room, and not commanded
    std::uint32_t running = 0;  // commanded, and not complete
    std::uint32_t completed = 0;
    std::uint32_t commanded = 0;  // in the whole scan
    std::uint32_t announced = 0;  // the sum of all channels, also beyond the expected ones
};

class cmdq_rows {
public:
    // 0 expected rows: no limit.
    void open(std::span<const std::uint8_t> channels, std::uint32_t expected);
    void expect_no_end() { counts_.expected = 0; }

    // A channel has room for so many rows more. Those beyond the expected ones don't count.
    void announce(unsigned channel, std::uint32_t rows);

    // The next rows to command at a time, 0 when there are none.
    std::uint32_t take_next();
    void complete(std::uint32_t rows);

    const cmdq_row_counts &counts() const { return counts_; }
    // Every row that the scan needs has room, is commanded or complete.
    bool all_announced() const { return counts_.expected != 0 && so_far() == counts_.expected; }
    bool all_complete() const
    {
        return counts_.expected != 0 && counts_.completed == counts_.expected;
    }

    void dump() const;

private:
    static constexpr unsigned ring_size = scan_cmdq_most_buffers + 1;
    using row_ring = ring<std::uint32_t, ring_size>;

    struct channel {
        bool is_open = false;
        row_ring announced;  // and not yet by all others
    };

    std::uint32_t so_far() const { return counts_.pending + counts_.running + counts_.completed; }
    bool all_have_announced() const;
    std::uint32_t take_from_all();
    std::uint32_t mask(bool (*belongs)(const channel &)) const;

    cmdq_row_counts counts_;
    row_ring ready_;  // the pending rows, in the blocks in which they came
    std::array<channel, MAX_CMDQ_CHANNELS> channels_;
};
