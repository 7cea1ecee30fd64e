/*
 * Checks the block map against a slow but obvious reference, then the allocator built on it
 * through its public calls. The map tests run the same random takes and releases on both and
 * compare the answers. The allocator tests share a fixture that sets the trace options, hands over
 * a fresh pool and shuts it down again, so that derived fixtures differ only in the options they
 * pass. Random sequences use fixed seeds, so a failure can be repeated.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/allocator_reports.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/block_map.h"
#include "interpreter/runtime/memory/poison.h"
#include "interpreter/runtime/memory/pool.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

// With 8-byte pointers this is 16 bytes, which leaves 48 for the caller in a single block.
constexpr std::size_t header = sizeof(PMblockHeader);

// A map beside the plainest one there is.
struct model {
    // The division rounds down, so one more word is added to hold the last bytes. The map keeps
    // pointers into `memory`, so that vector must not be resized, nor a model copied.
    explicit model(std::uint32_t blocks)
        : used(blocks), memory(PMmapBytes(blocks) / sizeof(std::uint32_t) + 1)
    {
        PMmapInit(map, memory.data(), blocks);
    }

    // Stops as soon as the run reaches `count`, which makes it the lowest. With only block 0 used
    // and a count of 2, the run reaches 2 at block 2 and the result is 2 + 1 - 2 = 1. The count
    // must be at least 1.
    std::uint32_t lowest_run(std::uint32_t count) const
    {
        std::uint32_t run = 0;
        for (std::uint32_t block = 0; block < used.size(); ++block) {
            run = used[block] ? 0 : run + 1;
            if (run == count)
                return block + 1 - count;
        }
        return PM_NO_RUN;
    }

    // Ends at the latest when the length asked for exceeds the number of blocks, since no run can
    // then be found.
    std::uint32_t longest_run() const
    {
        std::uint32_t longest = 0;
        while (lowest_run(longest + 1) != PM_NO_RUN)
            ++longest;
        return longest;
    }

    void set(std::uint32_t first, std::uint32_t count, bool value)
    {
        std::fill_n(used.begin() + first, count, value);
    }

    std::vector<bool> used;
    std::vector<std::uint32_t> memory;
    PMblockMap map;
};

struct run {
    std::uint32_t first;
    std::uint32_t count;
};

class BlockMap : public testing::TestWithParam<std::uint32_t> {};

// Short runs, runs over word boundaries and runs of many words, in a map that is nearly full.
TEST_P(BlockMap, always_takes_the_lowest_run_that_fits)
{
    // The parameter is both the number of blocks and the seed.
    model blocks(GetParam());
    std::mt19937 random(GetParam());
    std::vector<run> runs;
    for (int step = 0; step < 5000; ++step) {
        // Six steps in ten take a run and at most four release one, which keeps the map crowded.
        std::uint32_t kind = random() % 10;
        if (kind < 6) {
            // Half of the requests are for up to 4 blocks, a third for up to 70, which can span
            // several words, and a sixth for up to 300.
            std::uint32_t limit = kind < 3 ? 4 : kind < 5 ? 70 : 300;
            std::uint32_t count = random() % limit + 1;
            std::uint32_t expected = blocks.lowest_run(count);
            ASSERT_EQ(PMtakeRun(blocks.map, count), expected) << count << " at step " << step;
            if (expected == PM_NO_RUN)
                continue;
            blocks.set(expected, count, true);
            runs.push_back({expected, count});
        } else if (!runs.empty()) {
            // Moves a random run to the back, where it can be removed cheaply; the order of `runs`
            // has no meaning.
            std::swap(runs[random() % runs.size()], runs.back());
            auto [first, count] = runs.back();
            runs.pop_back();
            ASSERT_TRUE(PMfreeRun(blocks.map, first, count));
            blocks.set(first, count, false);
        }
        // The reference rescans all blocks for each length it tries, so this comparison is made
        // only now and then. The second one sets a fresh count of the bits against the counter
        // kept by each take and release.
        if (step % 100 == 0) {
            ASSERT_EQ(PMlongestRun(blocks.map), blocks.longest_run());
            ASSERT_EQ(PMcountUsed(blocks.map), blocks.map.blocks_in_use);
        }
    }
}

// The first four sizes lie around the 32 bits of a word. The larger ones end inside a word: 700
// blocks are 21 words and 28 bits, so the 4 bits left over must never be handed out.
INSTANTIATE_TEST_SUITE_P(Sizes, BlockMap, testing::Values(1, 31, 32, 33, 700, 1500));

class BlockAllocator : public testing::Test {
protected:
    explicit BlockAllocator(std::uint32_t options = 0)
    {
        // The options must be set before the pool is handed over, because they are read only then.
        // This is why derived fixtures pass them through the constructor.
        DBGsetMask(DBGMEMORY, options);
        EXPECT_EQ(bitfieldProlog(memory, sizeof memory), 0);
    }

    ~BlockAllocator() override
    {
        bitfieldEpilog();
        DBGsetMask(DBGMEMORY, 0);
    }

    // Not a multiple of the block size: 100000 / 64 is 1562.5.
    alignas(64) std::uint8_t memory[100000];
};

TEST_F(BlockAllocator, rounds_requests_to_blocks)
{
    auto *first = static_cast<std::uint8_t *>(bitfieldMalloc(BLOCKSIZE - header));
    auto *second = static_cast<std::uint8_t *>(bitfieldMalloc(BLOCKSIZE - header + 1));
    auto *third = static_cast<std::uint8_t *>(bitfieldMalloc(1));
    // The distances hold because a fresh pool serves requests from its lowest blocks upwards. With
    // a header of 16 bytes, 48 bytes fill one block and 49 need two, so the three requests take 1
    // + 2 + 1 blocks.
    EXPECT_EQ(second - first, BLOCKSIZE);
    EXPECT_EQ(third - second, 2 * BLOCKSIZE);
    EXPECT_EQ(bitfieldBlockSize(second), BLOCKSIZE - header + 1);
    EXPECT_EQ(bitfieldBytesInUse(), 4 * BLOCKSIZE);
}

TEST_F(BlockAllocator, refuses_what_the_pool_cannot_hold)
{
    EXPECT_EQ(bitfieldMalloc(0), nullptr);
    EXPECT_EQ(bitfieldMalloc(bitfieldPoolSize()), nullptr);
    // Adding the header to this size would wrap around to a small number, so it has to be refused
    // before that. The message prints the size as a signed number, hence the -1 below.
    EXPECT_EQ(bitfieldMalloc(~std::size_t{0}), nullptr);
    EXPECT_THAT(PMlastFailure(), testing::StartsWith("alloc(-1) from block_allocator_test"));
    void *all = bitfieldMalloc(bitfieldLargestFree());
    EXPECT_NE(all, nullptr);
    EXPECT_EQ(bitfieldLargestFree(), 0u);
    EXPECT_EQ(bitfieldMalloc(1), nullptr);
    // The failed call leaves the allocation in place, so it still has to be freed.
    EXPECT_EQ(bitfieldRealloc(all, ~std::size_t{0}), nullptr);
    bitfieldFree(all);
    EXPECT_EQ(bitfieldBytesInUse(), 0u);
}

TEST_F(BlockAllocator, keeps_the_old_block_when_it_cannot_grow)
{
    auto *text = static_cast<char *>(bitfieldMalloc(100));
    std::strcpy(text, "still here");
    // Takes the only free run left, so there is nowhere to grow or move to.
    void *rest = bitfieldMalloc(bitfieldLargestFree());
    std::size_t used = bitfieldBytesInUse();
    EXPECT_EQ(bitfieldRealloc(text, 5000), nullptr);
    EXPECT_STREQ(text, "still here");
    EXPECT_EQ(bitfieldBytesInUse(), used);
    bitfieldFree(rest);
    bitfieldFree(text);
}

TEST_F(BlockAllocator, stops_at_a_second_release)
{
    void *block = bitfieldMalloc(10);
    bitfieldFree(block);
    EXPECT_DEATH(bitfieldFree(block), "is not allocated");
}

TEST_F(BlockAllocator, reports_owners_and_fragments)
{
    void *blocks[5];
    for (void *&block : blocks)
        block = bitfieldMalloc(40, "../pcl/font.cpp", 7);
    // Freeing every other block leaves two gaps of one block each, which with the rest of the pool
    // makes three spans.
    bitfieldFree(blocks[1]);
    bitfieldFree(blocks[3]);
    testing::internal::CaptureStderr();
    bitfieldSizeReport(1, PM_SORT_BY_SIZE);
    bitfieldFragReport(1);
    std::string report = testing::internal::GetCapturedStderr();
    EXPECT_THAT(report, testing::HasSubstr("         192 bytes in    3 chunks of        64 bytes "
                                           "allocated by font.cpp at line 7\n"));
    EXPECT_THAT(report, testing::HasSubstr("- Free Space:           3 spans, "));
    EXPECT_THAT(report, testing::HasSubstr("\t- # spans with  1 free blocks:  2\n"));
    bitfieldStats stats;
    ASSERT_EQ(bitfieldChkstats(&stats), 0);
    EXPECT_EQ(stats.usedSegments, 3u);
    EXPECT_EQ(stats.freeSpans, 3u);
    // Each request uses 16 + 40 of 64 bytes with a 16-byte header, so 8 are wasted, 24 in all.
    EXPECT_EQ(stats.waste, 3 * (BLOCKSIZE - header - 40));
}

// All the ways to watch memory: patterns, verification, guards.
class WatchedAllocator : public BlockAllocator, public testing::WithParamInterface<std::uint32_t> {
protected:
    WatchedAllocator() : BlockAllocator(GetParam()) {}
};

TEST_P(WatchedAllocator, keeps_contents_through_a_life_of_resizing)
{
    struct allocation {
        std::uint8_t *memory;
        std::size_t size;
        std::uint8_t value;
    };
    std::mt19937 random(1);
    std::vector<allocation> live;
    for (int step = 0; step < 3000; ++step) {
        // Every seventh size may reach 9000 bytes, so that resizing has to cross many blocks and
        // sometimes move.
        std::size_t size = random() % (step % 7 == 0 ? 9000 : 300) + 1;
        std::uint8_t value = random();
        if (live.empty() || random() % 3 == 0) {
            if (void *memory = bitfieldMalloc(size)) {
                std::memset(memory, value, size);
                live.push_back({static_cast<std::uint8_t *>(memory), size, value});
            }
            continue;
        }
        std::swap(live[random() % live.size()], live.back());
        allocation &last = live.back();
        ASSERT_EQ(bitfieldBlockSize(last.memory), last.size);
        ASSERT_EQ(std::count(last.memory, last.memory + last.size, last.value),
                  std::ptrdiff_t(last.size));
        if (random() % 2 == 0) {
            PMhide(last.memory, last.size);  // as a cache does before it gives memory back
            bitfieldFree(last.memory);
            live.pop_back();
        } else if (void *moved = bitfieldRealloc(last.memory, size)) {
            last.memory = static_cast<std::uint8_t *>(moved);
            // `last.size` is still the old size here: only the part common to both sizes must
            // survive, so the record is updated afterwards. If the resize fails, the record stays
            // as it is and its contents are checked again when it is next picked.
            ASSERT_EQ(std::count(last.memory, last.memory + std::min(size, last.size), last.value),
                      std::ptrdiff_t(std::min(size, last.size)));
            last = {last.memory, size, value};
            std::memset(last.memory, value, size);
        }
    }
    for (const allocation &each : live)
        bitfieldFree(each.memory);
    EXPECT_EQ(bitfieldBytesInUse(), 0u);
    bitfieldStats stats;
    bitfieldChkstats(&stats);
    EXPECT_EQ(stats.waste, 0u);
    // A single span shows that all neighbouring free blocks were joined again.
    EXPECT_EQ(stats.freeSpans, 1u);
}

INSTANTIATE_TEST_SUITE_P(Options, WatchedAllocator,
                         testing::Values(0, PM_VERIFY, PM_CHKOVERRUN,
                                         PM_STRIPE | PM_VERIFY | PM_CHKOVERRUN));

class GuardedAllocator : public BlockAllocator {
protected:
    GuardedAllocator() : BlockAllocator(PM_CHKOVERRUN | PM_CHKLEAK) {}
};

TEST_F(GuardedAllocator, reports_overruns_and_leaks)
{
    auto *text = static_cast<char *>(bitfieldMalloc(10, "a.cpp", 3));
    bitfieldMalloc(20, "b.cpp", 4);
    // The first byte past the request, yet still inside its own block, so the header of the next
    // allocation stays intact.
    text[10] = 0;
    testing::internal::CaptureStderr();
    bitfieldFree(text);
    // Called here so that the leak report is captured; the fixture's destructor calls it a second
    // time.
    bitfieldEpilog();
    std::string report = testing::internal::GetCapturedStderr();
    EXPECT_THAT(report, testing::HasSubstr(" at a.cpp line 3 (1 blocks, 10 bytes)!\n"));
    EXPECT_THAT(report, testing::HasSubstr("not freed, allocated at b.cpp line 4: one block (20"));
    EXPECT_EQ(bitfieldMalloc(1), nullptr);
}

}  // namespace
