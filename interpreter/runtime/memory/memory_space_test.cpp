/*
 * Fills a small pool, lets allocations fail and checks which reclaimers are called, in what order
 * and how often. Each reclaimer adds its letter to `called`, so a cycle can be read as a string.
 * The fixture gives every test an empty pool and a cleared space with PDL_PCL as the current
 * language.
 */
#include "interpreter/runtime/memory/memory_space.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "interpreter/runtime/memory/block_allocator.h"

namespace {

// Notes its calls, and gives back the memory that it holds.
struct reclaimer {
    char name;
    void *hoard = nullptr;
};

std::string called;
int handler_calls;

int give_back(void *data, int)
{
    auto *self = static_cast<reclaimer *>(data);
    called += self->name;
    if (!self->hoard)
        return 0;
    bitfieldFree(self->hoard);
    self->hoard = nullptr;
    return 1;
}

class MemorySpace : public testing::Test {
protected:
    MemorySpace()
    {
        called.clear();
        handler_calls = 0;
        // The tests bypass PMProlog, so registrations left by an earlier test must be cleared
        // here.
        PMGlobalSpace = {};
        bitfieldProlog(memory, sizeof memory);
        PMSetCurrentPDL(space, PDL_PCL, nullptr);
    }

    ~MemorySpace() override
    {
        // Each test has to free what it allocated, hoards included, before the pool is closed.
        EXPECT_EQ(bitfieldBytesInUse(), 0u);
        bitfieldEpilog();
    }

    std::uint8_t add(reclaimer &which, std::uint8_t step)
    {
        return PMRegisterReclaimData("give_back", space, step, give_back, &which);
    }

    alignas(64) std::uint8_t memory[200000];
    PMspace *space = &PMGlobalSpace;
};

TEST_F(MemorySpace, reclaims_in_the_order_of_steps_until_there_is_room)
{
    reclaimer first{'1'}, second{'2'}, third{'3'}, foreign{'x'};
    add(third, 9);
    add(second, 5);
    add(first, 2);
    // Registered for another language at a step that `first` also has: this is allowed, and the
    // PCL cycle must pass it by.
    PMSetCurrentPDL(space, PDL_GLOBAL, nullptr);
    add(foreign, 2);
    PMSetCurrentPDL(space, PDL_PCL, nullptr);
    first.hoard = bitfieldMalloc(100);
    second.hoard = bitfieldMalloc(2000);
    // Takes the largest free run, so that 1500 bytes can come only from a hoard. The 100 bytes of
    // step 2 are too few, the 2000 of step 5 suffice, and step 9 is not reached.
    void *rest = bitfieldMalloc(bitfieldLargestFree());

    void *found = PMallocate(space, 1500, 0);
    EXPECT_NE(found, nullptr);
    EXPECT_EQ(called, "12");
    EXPECT_EQ(PMallocate(space, 1500, MIH_INHIBIT_RECLAIM), nullptr);
    EXPECT_EQ(called, "12");
    EXPECT_EQ(space->fullCycleFailures, 0);
    bitfieldFree(found);
    bitfieldFree(rest);
}

TEST_F(MemorySpace, gives_up_reclaiming_until_something_is_freed)
{
    reclaimer only{'r'};
    add(only, 1);
    void *all = bitfieldMalloc(bitfieldLargestFree());
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(PMallocate(space, 10, 0), nullptr);
    EXPECT_EQ(called, "rrrrr");  // five cycles in a row that found nothing are enough
    bitfieldFree(all);
    // Freeing `all` has lifted the stop, so one more cycle runs and adds the sixth letter.
    all = bitfieldMalloc(bitfieldLargestFree());
    EXPECT_EQ(PMallocate(space, 10, 0), nullptr);
    EXPECT_EQ(called, "rrrrrr");
    bitfieldFree(all);
}

TEST_F(MemorySpace, allows_a_thousand_cycles_a_page)
{
    for (int i = 0; i < 1000; ++i) {
        ASSERT_EQ(PMBeginReclaim(space, "", 0), 1);
        EXPECT_EQ(PMBeginReclaim(space, "", 0), 0) << "a reclaimer must not start another cycle";
        PMEndReclaim(space);
    }
    // The thousand cycles all ended in success, so it is the count of cycles that refuses this
    // one, not that of failures.
    EXPECT_EQ(PMBeginReclaim(space, "", 0), 0);
    PMStartJobAction(space);
    EXPECT_EQ(PMBeginReclaim(space, "", 0), 1);
    PMEndReclaim(space);
}

TEST_F(MemorySpace, reuses_the_lowest_id_and_refuses_a_taken_step)
{
    reclaimer any{'a'};
    std::uint8_t first = add(any, 1);
    add(any, 2);
    PMUnregisterReclaim(space, first);
    // Ids 1 and 2 were given out and 1 was returned, so step 3 gets 1 and id 3 remains unused for
    // the last check.
    EXPECT_EQ(add(any, 3), first);
    EXPECT_DEATH(add(any, 2), "already has step 2 as Id 2, give_back");
    EXPECT_DEATH(PMUnregisterReclaim(space, 3), "reclaim Id 3 not in use");
}

}  // namespace
