/*
 * Keeps freed blocks in one linked list per power of two, with the links inside the blocks
 * themselves. NFalloc() looks there before it asks the memory space, and NFfree() refills the
 * lists while a user is registered and the limit allows. Larger blocks bypass the lists.
 */
#include "interpreter/graphics/fill/pool.h"

#include <bit>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/runtime/memory/poison.h"

namespace {

constexpr std::size_t smallest_block = 256;
constexpr int size_classes = 7;
// 256 << 6 = 16384 bytes.
constexpr std::size_t largest_block = smallest_block << (size_classes - 1);

// Spare blocks are out of the reclaimers' reach, so their total is limited.
constexpr std::size_t most_spare_bytes = 64 * 1024;

struct spare_block {
    spare_block *next;
};

struct {
    int users;
    spare_block *spare[size_classes];
    std::size_t spare_bytes;
} pool;

// Takes only sizes from NFblockSize() up to largest_block: 1024 / 256 = 4 has two trailing zero
// bits, so it uses spare[2].
spare_block *&spares_of(std::size_t block_size)
{
    return pool.spare[std::countr_zero(block_size / smallest_block)];
}

void *take_spare(std::size_t block_size)
{
    spare_block *block = spares_of(block_size);
    if (block) {
        // NFfree() hid the block, so it is revealed before its link is read.
        PMreveal(block, block_size);
        spares_of(block_size) = block->next;
        pool.spare_bytes -= block_size;
    }
    return block;
}

}  // namespace

void NFmemPrologue()
{
    ++pool.users;
}

void NFmemEpilogue()
{
    // Only the last user empties the lists; a surplus call does nothing.
    if (pool.users == 0 || --pool.users > 0)
        return;
    for (std::size_t size = smallest_block; size <= largest_block; size *= 2)
        while (void *block = take_spare(size))
            PDI1free(block);
}

std::size_t NFblockSize(std::size_t size)
{
    // 10 becomes 256, 300 becomes 512, and 20000 stays.
    return size > largest_block ? size : std::bit_ceil(std::max(size, smallest_block));
}

void *NFalloc(std::size_t size)
{
    size = NFblockSize(size);
    void *block = size <= largest_block ? take_spare(size) : nullptr;
    return block ? block : PDI1alloc(size);
}

void NFfree(void *block, std::size_t size)
{
    size = NFblockSize(size);
    if (pool.users == 0 || size > largest_block || pool.spare_bytes + size > most_spare_bytes)
        return PDI1free(block);
    spares_of(size) = new (block) spare_block{spares_of(size)};
    pool.spare_bytes += size;
    PMhide(block, size);
}

// The memory space can often enlarge a block where it lies, so that a large array needs no second
// one beside it.
void *NFenlarge(void *block, std::size_t size, std::size_t newSize)
{
    if (NFblockSize(size) > largest_block)
        return PDI1realloc(block, newSize);
    void *larger = NFalloc(newSize);
    if (larger) {
        // The copy comes first, since NFfree() may write a link into the old block.
        std::memcpy(larger, block, size);
        NFfree(block, size);
    }
    return larger;
}
