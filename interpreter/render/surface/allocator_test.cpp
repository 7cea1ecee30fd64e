#include "interpreter/render/surface/allocator.h"

#include <numeric>

#include "interpreter/host/testing.h"

namespace {

// The pool is cut into holes of one size, with nothing else free.
class ChainedAllocator : public hosted_test {
protected:
    ChainedAllocator() : data(10000)
    {
        std::iota(data.begin(), data.end(), 0);
        std::vector<void *> holes;
        while (void *hole = bitfieldMalloc(hole_size)) {
            holes.push_back(hole);
            walls.push_back(bitfieldMalloc(1));
        }
        walls.push_back(bitfieldMalloc(bitfieldLargestFree()));
        std::ranges::for_each(holes, [](void *hole) { bitfieldFree(hole); });
        chain = DLAllocatorDuplicate(nullptr, data.data(), allocator, data.size());
    }

    ~ChainedAllocator() override
    {
        allocator->free(allocator, chain, __FILE__, __LINE__);
        free_walls();
    }

    void free_walls()
    {
        for (void *wall : std::exchange(walls, {}))
            DLAllocatorFree(wall);
    }

    std::vector<std::size_t> segment_sizes()
    {
        std::vector<std::size_t> sizes;
        void *cursor = nullptr;
        while (std::size_t size = allocator->nextSegment(allocator, chain, &cursor))
            sizes.push_back(size);
        return sizes;
    }

    bool starts_with_data(std::size_t size)
    {
        std::vector<std::uint8_t> copy(size);
        DLAllocatorCopy(allocator, chain, nullptr, copy.data(), size);
        return std::equal(copy.begin(), copy.end(), data.begin());
    }

    static constexpr std::size_t hole_size = 4096 - sizeof(PMblockHeader);
    static constexpr std::size_t segment_size = hole_size - 16;  // without the chain's own header
    DLallocator *const allocator = &DLchainedAllocator;
    std::vector<std::uint8_t> data;
    std::vector<void *> walls;
    void *chain;
};

using testing::ElementsAre;

TEST_F(ChainedAllocator, shrinks_and_grows_at_its_end)
{
    EXPECT_THAT(segment_sizes(),
                ElementsAre(segment_size, segment_size, data.size() - 2 * segment_size));
    chain = allocator->realloc(allocator, chain, 5000, __FILE__, __LINE__);
    EXPECT_THAT(segment_sizes(), ElementsAre(segment_size, 5000 - segment_size));
    chain = allocator->realloc(allocator, chain, 6000, __FILE__, __LINE__);
    EXPECT_EQ(allocator->realloc(allocator, chain, 1 << 20, __FILE__, __LINE__), nullptr);
    EXPECT_THAT(segment_sizes(), ElementsAre(segment_size, 5000 - segment_size, 1000));
    EXPECT_TRUE(starts_with_data(5000));
}

TEST_F(ChainedAllocator, is_rebuilt_from_the_largest_free_blocks)
{
    DLAllocatorFree(std::exchange(walls[10], nullptr));  // two holes become one
    chain = allocator->compact(allocator, chain, __FILE__, __LINE__);
    EXPECT_EQ(segment_sizes().size(), 2u);
    EXPECT_TRUE(starts_with_data(data.size()));
    free_walls();
    chain = allocator->compact(allocator, chain, __FILE__, __LINE__);
    EXPECT_THAT(segment_sizes(), ElementsAre(10000));
    EXPECT_TRUE(starts_with_data(data.size()));
}

}  // namespace
