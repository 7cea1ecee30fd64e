#include "interpreter/graphics/memory/memory_cache.h"

#include <gtest/gtest.h>

#include <vector>

#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// The cache rounds sizes up to multiples of 48 bytes, which a block of the pool holds beside its
// header.
class MemoryCache : public testing::Test {
protected:
    MemoryCache()
    {
        handler_calls = 0;
        PMGlobalSpace = {};
        bitfieldProlog(memory, sizeof memory);
        PMSetCurrentPDL(space, PDL_PCL, nullptr);
        PDIMemProlog(space);
        PDIMemSetNoMemHandler(space, [] { ++handler_calls; });
        PDIMemCacheEnable(1);
    }

    ~MemoryCache() override
    {
        PDIMemEpilog(space);
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
        bitfieldEpilog();
    }

    alignas(64) std::uint8_t memory[200000];
    PMspace *space = &PMGlobalSpace;
    static inline int handler_calls;
};

TEST_F(MemoryCache, hands_a_freed_block_to_the_next_request_of_its_size)
{
    void *tiny = pdiAlloc(space, 1, 0);
    void *big = pdiAlloc(space, 100, 0);
    EXPECT_EQ(pdiBlockSize(tiny), 48u);
    EXPECT_EQ(pdiBlockSize(big), 144u);
    pdiFree(tiny);
    pdiFree(big);
    void *other = pdiAlloc(space, 150, 0);
    EXPECT_NE(other, big);
    EXPECT_EQ(pdiAlloc(space, 144, 0), big);
    EXPECT_EQ(pdiAlloc(space, 48, 0), tiny);
    for (void *block : {tiny, big, other})
        pdiFree(block);
}

// The cache keeps at most 1000 blocks of 48 bytes, and 50,000 bytes of bigger ones.
TEST_F(MemoryCache, keeps_no_more_than_its_share)
{
    std::vector<void *> blocks;
    for (int i = 0; i < 1100; ++i)
        blocks.push_back(pdiAlloc(space, 48, 0));
    for (int i = 0; i < 12; ++i)
        blocks.push_back(pdiAlloc(space, 6000, 0));
    for (void *block : blocks)
        pdiFree(block);
    EXPECT_EQ(bitfieldBytesInUse(), 1000 * BLOCKSIZE + 8 * (6000 + sizeof(PMblockHeader)));
    EXPECT_EQ(PDIMemCacheFlush(), 1);
    EXPECT_EQ(bitfieldBytesInUse(), 0u);
    EXPECT_EQ(PDIMemCacheFlush(), 0);
}

TEST_F(MemoryCache, gives_up_its_blocks_before_a_request_fails)
{
    void *cached = pdiAlloc(space, 3000, 0);
    void *rest = bitfieldMalloc(bitfieldLargestFree());
    pdiFree(cached);
    cached = pdiAlloc(space, 2000, MIH_INHIBIT_RECLAIM);
    EXPECT_NE(cached, nullptr);
    EXPECT_EQ(pdiAlloc(space, 3000, 0), nullptr);
    EXPECT_EQ(handler_calls, 1);
    EXPECT_EQ(pdiAlloc(space, 3000, MIH_INHIBIT_NO_MEM_ERR), nullptr);
    EXPECT_EQ(handler_calls, 1);
    pdiFree(cached);
    pdiFree(rest);
}

}  // namespace
