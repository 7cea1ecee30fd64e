// block_map.h: which blocks of a pool are in use, and where a run of free ones begins.
//
// A bit a block says whether it is in use. A byte for each word of 32 bits says how long a free run
// may begin there, so that a search skips 8 words at a time. Hints say where a search for a run of
// a given length starts: they may be too low, never too high.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr std::uint32_t PM_HINTS = 51;  // for runs of 1 to 51 blocks; longer ones share the last
constexpr std::uint32_t PM_NO_RUN = ~0u;

struct PMblockMap {
    std::uint32_t num_blocks = 0;
    std::uint32_t blocks_in_use = 0;
    std::uint32_t words = 0;
    std::uint32_t *used_bits = nullptr;  // 1: the block is in use; a word of ones follows
    std::uint8_t *summary = nullptr;
    std::uint32_t search_start_table[PM_HINTS] = {};  // words, never falling
};

// The memory that a map of so many blocks takes.
std::size_t PMmapBytes(std::uint32_t num_blocks);
void PMmapInit(PMblockMap &map, void *memory, std::uint32_t num_blocks);

// Takes the lowest run of free blocks and returns its first block, or PM_NO_RUN.
std::uint32_t PMtakeRun(PMblockMap &map, std::uint32_t count);

// Mark blocks as used or free. False, and nothing is changed, when one of them was so already.
bool PMmarkRun(PMblockMap &map, std::uint32_t first, std::uint32_t count);
bool PMfreeRun(PMblockMap &map, std::uint32_t first, std::uint32_t count);

bool PMisUsed(const PMblockMap &map, std::uint32_t block);

// How many blocks in a row are free from `block` on, or just before it. The count may stop once it
// reaches `enough`.
std::uint32_t PMfreeAfter(const PMblockMap &map, std::uint32_t block, std::uint32_t enough = ~0u);
std::uint32_t PMfreeBefore(const PMblockMap &map, std::uint32_t block, std::uint32_t enough = ~0u);

std::uint32_t PMlongestRun(const PMblockMap &map);
std::uint32_t PMcountUsed(const PMblockMap &map);
