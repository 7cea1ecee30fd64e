/*
 * Drives the heap through its allocation calls and checks contents, alignment, charges and free
 * size afterwards. SetUp makes two fresh limiters for each test, both on the system limiter's heap
 * with a budget of 4 MiB each, one of them set to the high side. Tests that allocate through these
 * can read the charge from their current, while a plain mem_malloc is charged to the system
 * limiter. The last tests provoke misuse and expect a halt, or a report of the address sanitizer
 * where that is built in.
 */
#include "common/base/memory/memory.h"

#include <cstring>
#include <random>
#include <vector>

#include "common/base/memory/heap.h"
#include "common/base/memory/mlimiter.h"
#include "testing/board_fixture.h"

namespace {

bool is_filled_with(const void *block, std::size_t size, unsigned char value)
{
    const auto *bytes = static_cast<const unsigned char *>(block);
    return std::all_of(bytes, bytes + size, [=](unsigned char byte) { return byte == value; });
}

}  // namespace

class Memory : public board_test {
protected:
    void SetUp() override
    {
        // The base goes first, since the lines below copy the heap pointer of the system limiter,
        // whose heap must exist by then.
        board_test::SetUp();
        // Budgets without a strategy: what is refused is refused at once.
        limiter = {.ms = mlimiter_by_name("syslimiter")->ms, .max = 4 * MiB, .active = 1};
        high_limiter = limiter;
        high_limiter.on_high_side = true;
    }

    void *allocate(std::uint32_t size, int align = 8)
    {
        return mem_malloc_limited(&limiter, size, align, __FILE__, __LINE__);
    }

    // Static, since a heap takes only owners in the firmware's memory, not on the host's heap.
    static inline mlimiter_t limiter, high_limiter;
};

// Whatever is allocated, resized and freed in whatever order: no two blocks ever overlap, the heap
// stays sound, and in the end all memory is back and nothing charged.
TEST_F(Memory, keeps_every_block_whole)
{
    struct block {
        mlimiter_t *owner;
        unsigned char *memory;
        std::uint32_t size;
        unsigned char fill;
    };
    std::vector<block> blocks;
    // A fixed seed, so a failure comes back at the same step.
    std::mt19937 random{1};
    auto any = [&](std::uint32_t below) { return static_cast<std::uint32_t>(random() % below); };
    std::uint32_t free_before = mem_get_free_size();

    for (int step = 0; step < 20000; ++step) {
        // An upper bound is drawn first, a power of two from 16 to 65536, and then a size up to
        // it. Drawn evenly from the whole range, tiny blocks would be rare.
        std::uint32_t size = 1 + any(1u << (4 + any(13)));
        // Of 100 steps about 45 allocate, 37 free and 18 resize, so blocks tend to pile up and
        // bring the budgets into play.
        if (blocks.empty() || any(100) < 45) {
            int align = 1 << any(10);
            mlimiter_t *owner = any(2) ? &limiter : &high_limiter;
            auto *memory = static_cast<unsigned char *>(
                mem_malloc_limited(owner, size, align, __FILE__, __LINE__));
            if (!memory)
                continue;
            ASSERT_EQ(reinterpret_cast<std::uintptr_t>(memory) % std::max(align, 8), 0u);
            // The fill is the low byte of the step, as memset takes it too: step 300 fills with
            // 44.
            blocks.push_back({owner, memory, size, static_cast<unsigned char>(step)});
            std::memset(memory, step, size);
            continue;
        }
        std::swap(blocks[any(blocks.size())], blocks.back());
        block &chosen = blocks.back();
        // A neighbour that wrote into this block would have changed its fill.
        ASSERT_TRUE(is_filled_with(chosen.memory, chosen.size, chosen.fill));
        if (any(3) > 0) {
            mem_free(chosen.memory);
            blocks.pop_back();
            continue;
        }
        void *resized = mem_realloc_limited(chosen.owner, chosen.memory, size, __FILE__, __LINE__);
        // A refused resize leaves the old block valid, so its entry stays unchanged.
        if (!resized)
            continue;
        ASSERT_TRUE(is_filled_with(resized, std::min(size, chosen.size), chosen.fill));
        chosen.memory = static_cast<unsigned char *>(resized);
        chosen.size = size;
        std::memset(resized, chosen.fill, size);
    }
    mspace_mallinfo(limiter.ms);  // checks the whole heap
    for (block &left : blocks)
        mem_free(left.memory);
    EXPECT_EQ(limiter.current + high_limiter.current, 0u);
    EXPECT_EQ(mem_get_free_size(), free_before);
    // A single free chunk means that the freed blocks have all merged with their neighbours.
    EXPECT_EQ(mspace_mallinfo(limiter.ms).ordblks, 1u) << "free chunks";
}

// Pages that wait for paper must not cut the room of the scanner into pieces.
TEST_F(Memory, is_whole_again_beside_blocks_of_the_other_side)
{
    std::vector<mem_owner<void>> kept, working;
    for (int i = 0; i < 100; ++i) {
        working.emplace_back(allocate(20000));
        kept.emplace_back(mem_malloc_for(&high_limiter, 10000 + i * 100));
        working.emplace_back(mem_malloc_brief(&high_limiter, 5000));
        // True for i = 0, 3, up to 99, so 34 times, and the oldest page goes each time: 10,000 to
        // 13,300 bytes, 11,650 on average.
        if (i % 3 == 0)
            kept.erase(kept.begin());
    }
    working.clear();
    heap_mallinfo info = mspace_mallinfo(limiter.ms);
    const std::uint32_t free_bytes = info.fordblks, gap = info.keepcost;
    // With working cleared, nothing is charged to this limiter. Its budget now equals the free
    // bytes, so only the shape of the heap can refuse the next block.
    limiter.max = free_bytes;
    constexpr std::uint32_t block_overhead = 64;  // at most
    EXPECT_TRUE(mem_owner<void>{allocate(gap - block_overhead)});
    // The 34 pages that were freed had less than 13,000 bytes on average.
    constexpr std::uint32_t holes_of_pages = 34 * 13000;
    EXPECT_LT(free_bytes - gap, holes_of_pages);
}

TEST_F(Memory, can_be_used_up_by_one_block)
{
    constexpr std::uint32_t unused = 256;  // some of which the block's own overhead takes
    mlimiter_t *system = mlimiter_by_name("syslimiter");
    std::uint32_t largest = mem_get_free_size() - unused;
    void *all = mem_malloc(largest);
    ASSERT_TRUE(all);
    EXPECT_FALSE(mem_malloc(2 * unused));
    EXPECT_GE(system->current, largest);
    mem_free(all);
    EXPECT_EQ(system->current, 0u);
}

TEST_F(Memory, is_held_to_the_limiters_maximum)
{
    void *first = allocate(3 * MiB);
    ASSERT_TRUE(first);
    std::uint32_t used = limiter.current;
    EXPECT_GE(used, 3 * MiB);
    // Overhead is charged too, so even 3 + 1 MiB is too much for a budget of 4 MiB.
    EXPECT_FALSE(allocate(1 * MiB));
    // Growing in place counts as well, and a refusal leaves the block alone.
    std::memset(first, 7, 3 * MiB);
    EXPECT_FALSE(mem_realloc_limited(&limiter, first, 4 * MiB, __FILE__, __LINE__));
    EXPECT_TRUE(is_filled_with(first, 3 * MiB, 7));
    EXPECT_EQ(limiter.current, used);

    EXPECT_EQ(mem_realloc_limited(&limiter, first, 1 * MiB, __FILE__, __LINE__), first);
    EXPECT_LT(limiter.current, 1 * MiB + 64);
    // The peak stays: the refused requests didn't raise it, and shrinking doesn't lower it.
    EXPECT_EQ(limiter.highwater, used);
    mem_free(first);
    EXPECT_EQ(limiter.current, 0u);
}

TEST_F(Memory, refuses_sizes_that_no_number_holds)
{
    EXPECT_FALSE(mem_malloc(0xFFFFFFFF));
    EXPECT_FALSE(mem_malloc(0xFFFFFFF0));
    // 65536 * 65537 is 2^32 + 65536, which cut to 32 bits would pass as a request for 64 KiB;
    // likewise the 2^33 below would become 0.
    EXPECT_FALSE(mem_calloc(65536, 65537));
    EXPECT_FALSE(new (mem_system) char[std::size_t{1} << 33]);
}

TEST_F(Memory, shows_what_was_never_initialised)
{
    EXPECT_TRUE(is_filled_with(allocate(100000), 100000, heap_never_used_fill));
    void *zeroed = mem_calloc_limited(&limiter, 100, 1000, 64, __FILE__, __LINE__);
    EXPECT_TRUE(is_filled_with(zeroed, 100000, 0));
}

TEST_F(Memory, for_devices_comes_from_the_uncached_region)
{
    void *address = nullptr;
    void *block = mem_malloc_uncached(&address, 1000, 128, __FILE__, __LINE__);
    EXPECT_EQ(address, block);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 128, 0u);
    EXPECT_GT(mlimiter_by_name("uncached")->current, 1000u);
    mem_free(block);
    EXPECT_EQ(mlimiter_by_name("uncached")->current, 0u);
}

TEST_F(Memory, comes_when_the_strategy_made_room)
{
    // Static, because the lambda below captures nothing.
    static void *ballast;
    ballast = allocate(3 * MiB);
    limiter.strategy = [](mlimiter_t *, std::uint32_t size) {
        if (!ballast)
            return 0;
        EXPECT_EQ(size, 2 * MiB);
        mem_free(std::exchange(ballast, nullptr));
        return 1;
    };
    // 3 + 2 MiB exceed the budget of 4, so the strategy frees the ballast and asks for another try
    // by returning 1.
    EXPECT_TRUE(allocate(2 * MiB));
    // 2 MiB are still charged and no ballast is left: the strategy returns 0, and the request
    // fails.
    EXPECT_FALSE(allocate(3 * MiB));
}

TEST_F(Memory, holds_objects)
{
    struct counted {
        explicit counted(int &alive) : alive_{alive} { ++alive_; }
        ~counted() { --alive_; }
        int &alive_;
    };
    int alive = 0;
    {
        // The end of the owner must both run the destructor and give the memory back.
        mem_owner<counted> owner{new (&limiter) counted{alive}};
        EXPECT_EQ(alive, 1);
        EXPECT_GT(limiter.current, 0u);
    }
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(limiter.current, 0u);
}

// --- misuse halts the firmware where it is noticed

TEST_F(Memory, notices_misuse)
{
    auto *block = static_cast<std::byte *>(allocate(100));
    static mlimiter_t other = limiter;
    EXPECT_HALT(mem_free(block + 16), "Assert: \"0\"");
    EXPECT_HALT(mem_free(&other), "Assert: \"0\"");
    // A block goes back only through the limiter it was charged to, even if another one has the
    // same heap.
    EXPECT_HALT(mspace_free(&other, block), "Assert: \"mlim == lim\"");
    EXPECT_HALT(
        {
            mem_free(block);
            mem_free(block);
        },
        "Assert: \"0\"");
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(Memory, is_guarded_by_the_address_sanitizer)
{
    void *block = allocate(10);
    auto *bytes = static_cast<volatile char *>(block);
    // The first byte after the 10 requested is already guarded, without rounding up to the
    // alignment.
    EXPECT_DEATH(bytes[10] = 1, "use-after-poison");
    EXPECT_DEATH(bytes[-1] = 1, "use-after-poison");
    mem_free(block);
    EXPECT_DEATH(bytes[0] = 1, "use-after-poison");
}
#else
TEST_F(Memory, notices_an_overflow)
{
    void *block = allocate(16);
    // Writes 32 bytes past the requested 16; the halt comes when the block is freed.
    EXPECT_HALT(
        {
            std::memset(block, 'x', 48);
            mem_free(block);
        },
        "Assert: \"0\"");
}
#endif
