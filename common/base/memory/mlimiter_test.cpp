#include "common/base/memory/mlimiter.h"

#include "common/base/memory/memory_commands.h"
#include "testing/board_fixture.h"

class Limiters : public board_test {
protected:
    mlimiter_t &named(const char *name) { return *mlimiter_by_name(name); }
};

TEST_F(Limiters, are_found_by_name_and_place)
{
    constexpr int print_place = 3, limiter_count = 10;
    EXPECT_STREQ(mlimiter_name(mlimiter_by_index(print_place)), "print");
    EXPECT_EQ(mlimiter_by_name("PRINT"), mlimiter_by_index(print_place));
    EXPECT_EQ(mlimiter_by_name("html"), nullptr);
    EXPECT_EQ(mlimiter_by_index(limiter_count), nullptr);
    EXPECT_EQ(mlimiter_by_index(-1), nullptr);
}

TEST_F(Limiters, share_the_heap_up_to_their_caps)
{
    std::uint32_t heap = named("syslimiter").max;
    EXPECT_EQ(named("sys_retry_forever").max, 2 * MiB);
    EXPECT_EQ(named("scan").max, 0u);
    // It may allocate before its first start: all but syslimiter's floor.
    EXPECT_EQ(named("ipage_print").max, heap - 2 * MiB);

    mlimiter_start(&named("print"));
    mlimiter_start(&named("scan"));
    std::uint32_t share = named("print").max;
    EXPECT_EQ(named("scan").max, share);
    // syslimiter keeps its floor of 2 MiB, and sys_retry_forever gets its cap of 2 MiB.
    EXPECT_NEAR(2.0 * share, heap - 4.0 * MiB, 2);

    // A second start only raises the count.
    mlimiter_start(&named("scan"));
    mlimiter_stop(&named("scan"));
    EXPECT_EQ(named("print").max, share);
    mlimiter_stop(&named("scan"));
    EXPECT_NEAR(named("print").max, 2.0 * share, 2);
}

TEST_F(Limiters, keep_what_they_use)
{
    mlimiter_start(&named("print"));
    mem_owner<void> page{mem_malloc_for(&named("print"), 20 * MiB)};
    ASSERT_TRUE(page);
    mlimiter_start(&named("scan"));
    EXPECT_GT(named("print").max, 20 * MiB);
    // The test's board has 32 MiB of RAM, so the page leaves less than 12, which scan shares with
    // three others.
    EXPECT_LT(named("scan").max, 8 * MiB);
    EXPECT_GT(mlimiter_available(&named("print")), 0);
}

// With nothing left to share, a limiter without a floor must not take the turn of those that have
// one.
TEST_F(Limiters, are_all_sure_of_their_floors)
{
    std::uint32_t heap = named("syslimiter").max;
    // The floors of syslimiter, sys_retry_forever and print are 2 MiB, 64 KiB and 1 MiB.
    mlimiter_init(&named("scan"), heap - 3 * MiB - 64 * KiB, heap);
    for (const char *name : {"fax", "scan", "print"})
        mlimiter_start(&named(name));
    EXPECT_EQ(named("fax").max, 0u);
    EXPECT_EQ(named("print").max, 1 * MiB);
    EXPECT_EQ(named("scan").max, heap - 3 * MiB - 64 * KiB);
}

TEST_F(Limiters, never_pass_a_cap_that_was_lowered)
{
    mlimiter_start(&named("scan"));
    mem_owner<void> page{mem_malloc_for(&named("scan"), 8 * MiB)};
    mlimiter_init(&named("scan"), 1 * MiB, 4 * MiB);
    mlimiter_recompute(nullptr);
    EXPECT_EQ(named("scan").max, 4 * MiB);
    EXPECT_FALSE(mem_malloc_for(&named("scan"), 1));
}

TEST_F(Limiters, pass_their_own_test)
{
    std::uint32_t free_before = mem_get_free_size();
    mlimiter_test();
    EXPECT_EQ(mem_get_free_size(), free_before);
    EXPECT_EQ(named("scan").strategy, nullptr);  // mlimiter_test() sets another meanwhile
}
