// The buffers that pages get, while their needs change and when memory runs out.
#include "interpreter/output/buffers/buffer_manager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/memory_space.h"

namespace {

// Gives each test its own memory and an empty buffer manager, and checks at the end that all
// memory came back.
class BandBuffers : public testing::Test {
protected:
    BandBuffers()
    {
        PMGlobalSpace = {};
        // The allocator needs its memory before the first need(), which allocates page records,
        // pool tables and buffers from it.
        bitfieldProlog(pool, sizeof pool);
        BuffMgrProlog();
    }

    ~BandBuffers() override
    {
        // Removing both pages first keeps BuffMgrEpilog() from reporting a leak. For a page that
        // the test never added this returns BM_UNKNOWN_CONTEXT, which does no harm here.
        BuffMgrRemoveRequirements(&PMGlobalSpace, &first_page);
        BuffMgrRemoveRequirements(&PMGlobalSpace, &second_page);
        BuffMgrEpilog();
        // This has to stand between the two epilogs: the buffers and tables are freed by now, and
        // the allocator can still count.
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
        bitfieldEpilog();
    }

    // Adds a mask and some bands to what a page needs. The page's address stands for it.
    int need(const int &page, std::uint32_t count, std::uint32_t size)
    {
        BMrequirementRecord masks{.next = nullptr,
                                  .bufferClass = BMClassMask,
                                  .name = "Mask Buffer",
                                  .size = 100,
                                  .count = 1,
                                  .id = 2};
        BMrequirementRecord bands{.next = &masks,
                                  .bufferClass = BMClassBand,
                                  .name = "Band Buffer",
                                  .size = size,
                                  .count = count,
                                  .id = 1};
        // Needs add up: a second call for the same page adds its bands, and one more mask, to the
        // first.
        return BuffMgrAddRequirements(&PMGlobalSpace, &page, &bands);
    }

    static void *take(std::uint32_t size = 1) { return BuffMgrGetBuffer(BMClassBand, size); }

    // How many bands can be had at once.
    static int available()
    {
        // The buffers are held until none is left, since a buffer released at once would be handed
        // out again and the loop would not end.
        std::vector<void *> taken;
        while (void *buffer = take())
            taken.push_back(buffer);
        for (void *buffer : taken)
            EXPECT_EQ(BuffMgrReleaseBuffer(buffer), BM_OK);
        return static_cast<int>(taken.size());
    }

    // Room for a few large bands: 3 of 40000 bytes fit, while 20 of 60000 would take 1200000.
    alignas(64) std::uint8_t pool[500000];
    int first_page = 0;
    int second_page = 0;
};

TEST_F(BandBuffers, suffice_for_the_most_demanding_page)
{
    EXPECT_EQ(need(first_page, 3, 40000), BM_OK);
    EXPECT_EQ(need(second_page, 3, 40000), BM_OK);
    // Two pages that need 3 bands each share 3, not 6.
    EXPECT_EQ(available(), 3);
    EXPECT_EQ(need(first_page, 2, 1000), BM_OK);
    // The first page now needs 3 + 2 = 5 bands. Their size stays at 40000, the larger of its two
    // requests.
    EXPECT_EQ(available(), 5);
    EXPECT_EQ(take(40001), nullptr);
    BuffMgrRemoveRequirements(&PMGlobalSpace, &first_page);
    EXPECT_EQ(available(), 5) << "buffers stay for the next page";
    EXPECT_EQ(BuffMgrRemoveRequirements(&PMGlobalSpace, &first_page), BM_UNKNOWN_CONTEXT);
}

TEST_F(BandBuffers, know_who_holds_them)
{
    need(first_page, 1, 1000);
    // The place is passed explicitly so that the description can be compared; its directory is
    // dropped.
    void *buffer = BuffMgrGetBuffer(BMClassBand, 10, "../dl/page.cpp", 12);
    EXPECT_STREQ(BuffMgrDescribeBuffer(buffer), "BMClassBand buffer #1 (page.cpp:12)");
    EXPECT_EQ(BuffMgrGetClass(buffer), BMClassBand);
    EXPECT_EQ(BuffMgrGetSize(buffer), 1000u);
    BuffMgrSetBusy(buffer, 1);
    EXPECT_TRUE(BuffMgrTestBusy(buffer));
    EXPECT_EQ(BuffMgrReleaseBuffer(buffer), BM_OK);
    EXPECT_EQ(BuffMgrReleaseBuffer(buffer), BM_NOT_FOUND);
    // The fixture's own address is not the start of a buffer, although the buffers lie inside the
    // fixture.
    EXPECT_EQ(BuffMgrReleaseBuffer(this), BM_NOT_OURS);
    EXPECT_EQ(BuffMgrReleaseBuffer(nullptr), BM_NOT_OURS);
}

TEST_F(BandBuffers, have_the_same_number_in_all_traces)
{
    need(first_page, 1, 1000);
    testing::internal::CaptureStderr();
    // Tracing starts after need(), so the output comes from taking and releasing alone.
    DBGsetMask(DBGBUFFERMANAGER, ~0u);
    BuffMgrReleaseBuffer(take());
    DBGsetMask(DBGBUFFERMANAGER, 0);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                testing::AllOf(testing::HasSubstr("band buffer #1 at "),
                               testing::HasSubstr("band buffer #1 released ")));
}

TEST_F(BandBuffers, grow_around_those_that_are_held)
{
    need(first_page, 2, 1000);
    void *held = take();
    // The free band is replaced by one of 5000 bytes. The held one keeps its 1000 bytes and is
    // marked, hence BM_IN_USE.
    EXPECT_EQ(need(second_page, 2, 5000), BM_IN_USE);
    void *large = take(5000);
    EXPECT_NE(large, nullptr);
    // The pool has two entries, and both are held now.
    EXPECT_EQ(take(), nullptr);
    BuffMgrReleaseBuffer(held);
    EXPECT_EQ(take(), nullptr) << "the small buffer is not handed out again";
    BuffMgrReleaseBuffer(large);
    // This needs no more bands, but the pools are adjusted again.
    EXPECT_EQ(need(second_page, 0, 5000), BM_OK);
    EXPECT_EQ(available(), 2);
}

TEST_F(BandBuffers, give_back_what_they_took_when_memory_runs_out)
{
    std::size_t before = bitfieldBytesInUse();
    EXPECT_EQ(need(first_page, 20, 60000), BM_NO_MEMORY);
    // The page's record outlives the failure, so it has to be removed here.
    BuffMgrRemoveRequirements(&PMGlobalSpace, &first_page);
    // The tables of the pools stay.
    EXPECT_LT(bitfieldBytesInUse(), before + 5000);
}

TEST_F(BandBuffers, serve_the_next_page_after_one_that_was_too_large)
{
    // One buffer is larger than all memory; or the first few fit, but not all of them.
    for (auto [count, size] : {std::pair{1, 600000}, {20, 60000}}) {
        EXPECT_EQ(need(first_page, count, size), BM_NO_MEMORY);
        BuffMgrRemoveRequirements(&PMGlobalSpace, &first_page);
        EXPECT_EQ(need(second_page, 2, 60000), BM_OK);
        // This fails if anything of the first page's needs is remembered: the pool would then try
        // for 600000 bytes a band, or for 20 bands.
        EXPECT_EQ(available(), 2);
        BuffMgrRemoveRequirements(&PMGlobalSpace, &second_page);
    }
}

}  // namespace
