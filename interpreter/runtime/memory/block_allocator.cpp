/*
 * Serves allocations from one pool that is cut into blocks of BLOCKSIZE bytes. A map with a bit
 * for each block tells which are used, and a header before each allocation holds its block count,
 * its waste and its owner. bitfieldMalloc() takes a run of blocks from the map and hand_out()
 * makes it an allocation; bitfieldFree() finds the header from the address and returns the run;
 * bitfieldRealloc() does both and moves the contents. All share PMblocks and `allocator`, which
 * bitfieldProlog() sets up and which must therefore come first. PMnextPiece() walks the pool by
 * its headers, so a damaged one misleads every walk.
 */
#include "interpreter/runtime/memory/block_allocator.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/allocator_reports.h"
#include "interpreter/runtime/memory/memory_space.h"
#include "interpreter/runtime/memory/poison.h"
#include "interpreter/runtime/memory/pool.h"
#include "interpreter/runtime/memory/source_name.h"
#include "interpreter/runtime/memory/trace.h"

PMpool PMblocks;

namespace {

// The memory handed out begins right behind the header. With 16 bytes, it keeps the alignment of a
// block that begins at a multiple of 16, which is enough for any type.
static_assert(sizeof(PMblockHeader) == 16 && alignof(std::max_align_t) <= 16);

// Of a larger region, only this many blocks are used.
constexpr std::size_t max_blocks = (1 << 24) - 1;  // what a header can count

// With these options, free memory holds its pattern.
constexpr std::uint32_t PM_FILL_FREE = PM_STRIPE | PM_VERIFY | PM_STRIPEFREE;

constexpr std::uint8_t FREE_PATTERN = 0x33;  // in every byte
constexpr std::uint8_t new_pattern = 0x55;
constexpr std::uint8_t guard_pattern[4] = {0xEF, 0xCD, 0xAB, 0x89};

// What belongs to the run and not to the map. read_options() clears it, so a new pool also forgets
// the last failure and may report one again.
struct {
    std::uint32_t options = 0;
    std::uint32_t free_calls = 0;
    bool failure_reported = false;
    char last_failure[256] = "unknown";
    std::uint32_t requests_to_serve;  // before those that are made to fail
    std::uint32_t requests_to_fail;
    bool has_refused;
} allocator;

bool is_made_to_fail()
{
    // After bitfieldFailRequests(2, 1), two requests are served, the third is refused, and from
    // the fourth on all are treated as usual.
    if (allocator.requests_to_fail == 0)
        return false;
    if (allocator.requests_to_serve > 0) {
        --allocator.requests_to_serve;
        return false;
    }
    --allocator.requests_to_fail;
    allocator.has_refused = true;
    return true;
}

bool has(std::uint32_t option)
{
    // With several bits in `option`, one that is set is enough.
    return (allocator.options & option) != 0;
}

// The sanitizer watches free memory, unless patterns do.
bool hides_free_memory()
{
    // Patterns are checked by reading free memory and guards, which the sanitizer would report if
    // they were hidden.
    return !has(PM_FILL_FREE | PM_CHKOVERRUN);
}

__attribute__((format(printf, 1, 2))) void note_failure(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    // A longer text is cut to 255 characters and stays terminated.
    std::vsnprintf(allocator.last_failure, sizeof allocator.last_failure, format, arguments);
    va_end(arguments);
}

// Headers are hidden from everybody else.
__attribute__((no_sanitize("address"))) PMblockHeader header_at(const void *address)
{
    return *static_cast<const PMblockHeader *>(address);
}

__attribute__((no_sanitize("address"))) void set_header(void *address, PMblockHeader header)
{
    *static_cast<PMblockHeader *>(address) = header;
}

std::uint8_t *block_address(std::uint32_t block)
{
    return PMblocks.pool_base + block * BLOCKSIZE;
}

PMpiece piece_of(const void *memory)
{
    // An address before the pool wraps to a huge offset, so the first assertion catches it too.
    // The second finds pointers into the middle of a block. Whether the block is in use isn't
    // checked here; bitfieldRelease() learns that from the map.
    std::size_t offset =
        static_cast<const std::uint8_t *>(memory) - sizeof(PMblockHeader) - PMblocks.pool_base;
    DBGassert(offset < PMblocks.map.num_blocks * BLOCKSIZE);
    DBGassert(offset % BLOCKSIZE == 0);
    PMpiece piece{.first = static_cast<std::uint32_t>(offset / BLOCKSIZE), .used = true};
    piece.header = header_at(piece.address());
    piece.blocks = piece.header.blocks;
    return piece;
}

bool holds_pattern(std::uint32_t first, std::uint32_t blocks)
{
    const std::uint8_t *address = block_address(first);
    return std::all_of(address, address + blocks * BLOCKSIZE,
                       [](std::uint8_t byte) { return byte == FREE_PATTERN; });
}

void bitfieldVerify()
{
    if (!has(PM_VERIFY))
        return;
    // Goes through the whole pool, so with PM_VERIFY each call costs time in proportion to its
    // size.
    for (PMpiece piece; PMnextPiece(piece);)
        DBGassert(piece.used || holds_pattern(piece.first, piece.blocks));
}

// Fills free blocks with their pattern or hides them, so that a later use of them is noticed.
void watch_free_blocks(std::uint32_t first, std::uint32_t blocks)
{
    // Must come first, as the pattern can't be written to hidden memory.
    PMreveal(block_address(first), blocks * BLOCKSIZE);  // caches hide what they keep
    if (has(PM_FILL_FREE))
        std::memset(block_address(first), FREE_PATTERN, blocks * BLOCKSIZE);
    if (hides_free_memory())
        PMhide(block_address(first), blocks * BLOCKSIZE);
}

// The guard takes all bytes behind the allocation. The pattern follows the address.
void write_guard(const PMpiece &piece)
{
    std::uint8_t *end = piece.address() + piece.blocks * BLOCKSIZE;
    // The index counts from the pool's base, not from the guard's start: a guard that begins at
    // offset 70 starts with guard_pattern[2]. The check must count the same way.
    for (std::uint8_t *byte = piece.memory() + piece.usableBytes(); byte < end; ++byte)
        *byte = guard_pattern[(byte - PMblocks.pool_base) % sizeof guard_pattern];
}

void bitfieldCheckGuard(const PMpiece &piece, const char *label)
{
    if (!has(PM_CHKOVERRUN))
        return;
    const std::uint8_t *end = piece.address() + piece.blocks * BLOCKSIZE;
    const std::uint8_t *byte = piece.memory() + piece.usableBytes();
    while (byte < end && *byte == guard_pattern[(byte - PMblocks.pool_base) % sizeof guard_pattern])
        ++byte;
    // Damage is only reported, and only with the module's warnings on; the caller goes on in
    // either case.
    if (byte == end || !DBGenabled(DBGMEMORY))
        return;
    BIOSprintf("%s: Overrun detected on allocated memory at %p", label, piece.memory());
    BIOSprintf(" at %s line %d (%d blocks, %d bytes)!\n", PMsourceName(piece.header.file),
               piece.header.line, piece.blocks, static_cast<int>(piece.usableBytes()));
}

std::uint32_t blocks_for(std::size_t size)
{
    // Rounds up, with the header and the guard included. With blocks of 64 bytes and no guard, 48
    // bytes still fit one block and 49 take two.
    return (size + sizeof(PMblockHeader) + PMblocks.guardBytes + BLOCKSIZE - 1) / BLOCKSIZE;
}

// Makes blocks an allocation of `size` bytes.
void *hand_out(std::uint32_t first, std::uint32_t blocks, std::size_t size, const char *file,
               int line)
{
    PMpiece piece{.first = first, .blocks = blocks, .used = true};
    // The header's waste is still 0 here, so this is all that the blocks can hold beyond `size`.
    std::size_t waste = piece.usableBytes() - size;
    piece.header = {.blocks = blocks,
                    .waste = static_cast<std::uint32_t>(waste),
                    .line = static_cast<std::uint32_t>(line),
                    .file = file};
    // bitfieldRelease() takes the same number off again, from the header. A new size in place must
    // take off the old one first.
    PMblocks.waste += waste;
    set_header(piece.address(), piece.header);
    if (has(PM_CHKOVERRUN))
        write_guard(piece);
    if (hides_free_memory()) {
        // Hides everything and then reveals just `size` bytes, so that the header and the waste
        // stay hidden and a use behind the end is noticed.
        PMhide(piece.address(), blocks * BLOCKSIZE);
        PMreveal(piece.memory(), size);
    }
    return piece.memory();
}

bool exceeds_pool(const char *format, std::size_t size)
{
    // A size equal to the pool's is refused too, as the header needs room. Without a pool the size
    // is 0 and every request ends here. The limit also keeps the sum in blocks_for() from
    // overflowing.
    if (size < bitfieldPoolSize())
        return false;
    DBGwarn(DBG, format, static_cast<int>(size), static_cast<int>(bitfieldPoolSize()));
    return true;
}

void *allocate(std::size_t size, const char *file, int line)
{
    if (exceeds_pool("bitfieldMalloc: called to allocate %d bytes which exceeds the memory pool "
                     "size (%d)\n",
                     size))
        return nullptr;
    std::uint32_t blocks = blocks_for(size);
    // Before the run is taken, while the free memory still has to hold its pattern everywhere.
    bitfieldVerify();
    std::uint32_t first = PMtakeRun(PMblocks.map, blocks);
    if (first == PM_NO_RUN)
        return nullptr;
    if (has(PM_STRIPE)) {
        if (!holds_pattern(first, blocks) && DBGenabled(DBGMEMORY))
            BIOSprintf("bitfieldMalloc: free memory was written at %p\n", block_address(first));
        // Covers the header's place too, so it must precede hand_out().
        std::memset(block_address(first), new_pattern, blocks * BLOCKSIZE);
    }
    return hand_out(first, blocks, size, file, line);
}

// Returns the blocks to the map, but leaves their contents.
void bitfieldRelease(const PMpiece &piece, const char *file, int line)
{
    // A damaged block count would free blocks of others, or go beyond the map.
    DBGassert(piece.blocks > 0 && piece.first + piece.blocks <= PMblocks.map.num_blocks);
    if (!PMfreeRun(PMblocks.map, piece.first, piece.blocks)) {
        DBGwarn(DBGMEMORY, "bitfieldFree: %p is not allocated, free call #%d from %s:%d\n",
                piece.memory(), allocator.free_calls, PMsourceName(file), line);
        DBGstop();
    }
    PMblocks.waste -= piece.header.waste;
}

// The old blocks may serve again: the contents stay in place until they are moved.
void *resize(const PMpiece &old, std::size_t size, const char *file, int line)
{
    // Three outcomes: the same blocks with a new header, a new run with the contents moved, or
    // null with the old allocation as it was.
    std::uint32_t blocks = blocks_for(size);
    if (blocks == old.blocks) {
        // This path goes around bitfieldRelease(), so the old waste is taken off by hand before
        // hand_out() adds the new one.
        PMblocks.waste -= old.header.waste;
        return hand_out(old.first, blocks, size, file, line);
    }
    // Freed first, so that the new run may overlap the old one. A smaller size thus finds at least
    // its own old blocks.
    bitfieldRelease(old, file, line);
    std::uint32_t first = PMtakeRun(PMblocks.map, blocks);
    if (first == PM_NO_RUN) {
        // Nothing has been written yet, so marking the blocks and restoring the waste undoes the
        // release completely.
        PMmarkRun(PMblocks.map, old.first, old.blocks);
        PMblocks.waste += old.header.waste;
        return nullptr;
    }
    PMreveal(block_address(first), blocks * BLOCKSIZE);
    // The runs may overlap, which memcpy() doesn't allow. `old` is a copy of the header, so its
    // numbers survive the move.
    std::memmove(block_address(first) + sizeof(PMblockHeader), old.memory(),
                 std::min(old.usableBytes(), size));
    // Old blocks before and behind the new run are free now.
    std::uint32_t old_end = old.first + old.blocks;
    // With the old blocks 10 to 13 and a new run from 12, blocks 10 and 11 are left. A run wholly
    // behind the old one leaves all four.
    if (old.first < first)
        watch_free_blocks(old.first, std::min(first, old_end) - old.first);
    // With the old blocks 10 to 15 and a new run of 8 to 11, blocks 12 to 15 are left. The maximum
    // matters when the new run ends before the old one begins: then only old blocks are treated.
    std::uint32_t behind = std::max(first + blocks, old.first);
    if (behind < old_end)
        watch_free_blocks(behind, old_end - behind);
    PMNotifyReclaim(&PMGlobalSpace, __FILE__, __LINE__);
    return hand_out(first, blocks, size, file, line);
}

// Once in a run: who holds the memory that is missing now.
void report_failure(std::size_t size, const char *file, int line)
{
    if ((DBGmask(DBGMEMORY) & MEMORY_TRACE_FAILURES) == 0 || allocator.failure_reported)
        return;
    allocator.failure_reported = true;
    BIOSprintf("======\n  Allocation of %d bytes failed\n======\n", static_cast<int>(size));
    BIOSprintf("%s line %d\n", PMsourceName(__FILE__), __LINE__);
    BIOSprintf("Allocator %s line %d\n", PMsourceName(file), line);
    bitfieldHeapSummary();
    bitfieldSizeReport(1, PM_SORT_BY_SIZE);
    BIOSprintf("======\nbiggest block %u\n======\n\n",
               static_cast<unsigned>(bitfieldLargestFree()));
    bitfieldWalk();
}

void read_options()
{
    static constexpr struct {
        std::uint32_t option;
        const char *name;
    } names[] = {
        {PM_STRIPE, "PM_STRIPE"},   {PM_STRIPEFREE, "PM_STRIPEFREE"}, {PM_VERIFY, "PM_VERIFY"},
        {PM_CHKLEAK, "PM_CHKLEAK"}, {PM_CHKOVERRUN, "PM_CHKOVERRUN"},
    };
    allocator = {};
    // The mask holds the trace bits and the PM_ options together. It is read once, because guards
    // and patterns already in the pool depend on it.
    allocator.options = DBGmask(DBGMEMORY);
    for (const auto &[option, name] : names)
        if (has(option))
            BIOSprintf("bitfieldProlog: %s enabled\n", name);
}

std::uint8_t *align_up(std::uint8_t *address, std::size_t alignment)
{
    std::size_t excess = reinterpret_cast<std::uintptr_t>(address) % alignment;
    return excess ? address + alignment - excess : address;
}

// The map lies before the blocks, which begin at a multiple of their size.
std::uint8_t *pool_after_map(std::uint8_t *base, std::uint32_t num_blocks)
{
    return align_up(base + PMmapBytes(num_blocks), BLOCKSIZE);
}

}  // namespace

int bitfieldProlog(void *base, std::size_t size)
{
    DBGprint(DBGMEMORY, MEMORY_TRACE_SETUP,
             "bitfieldProlog: baseAddrReq %p, poolSizeReq 0x%x (%d)\n", base,
             static_cast<unsigned>(size), static_cast<int>(size));
    read_options();
    // Done before the checks below, so that a failed start leaves an empty pool that refuses
    // requests, not the previous one.
    PMblocks = {};
    if (!base) {
        DBGwarn(DBGMEMORY, "bitfieldProlog: empty pool\n");
        return 1;
    }
    std::uint8_t *end = static_cast<std::uint8_t *>(base) + size;
    std::uint8_t *start = align_up(static_cast<std::uint8_t *>(base), alignof(std::uint32_t));
    // Starts with the count that would fit without a map, and goes down until the map, the gap and
    // the blocks end within the region.
    std::uint32_t num_blocks = std::min(size / BLOCKSIZE, max_blocks);
    while (num_blocks > 0 && pool_after_map(start, num_blocks) + num_blocks * BLOCKSIZE > end)
        --num_blocks;
    if (num_blocks == 0)
        return 2;

    PMreveal(base, size);
    // Fixed for the life of the pool: the sizes of all allocations are reckoned with it.
    PMblocks.guardBytes = has(PM_CHKOVERRUN) ? sizeof guard_pattern : 0;
    PMmapInit(PMblocks.map, start, num_blocks);
    PMblocks.free_list_base = start;
    PMblocks.pool_base = pool_after_map(start, num_blocks);
    watch_free_blocks(0, num_blocks);
    DBGprint(DBGMEMORY, MEMORY_TRACE_SETUP,
             "bitfieldProlog: pool is %d blocks (%d bytes) at pool_base %p\n", num_blocks,
             static_cast<int>(bitfieldPoolSize()), PMblocks.pool_base);
    return 0;
}

void bitfieldEpilog()
{
    // The list needs the map and the headers, so it comes before the reset.
    if (has(PM_CHKLEAK))
        for (PMpiece piece; PMnextPiece(piece);)
            if (piece.used) {
                BIOSprintf("Memory at %p not freed, allocated", piece.memory());
                BIOSprintf(" at %s line %d: ", PMsourceName(piece.header.file), piece.header.line);
                PMprintPiece(piece.blocks, piece.usableBytes());
            }
    // The region goes back to its owner, who may use all of it again.
    if (PMblocks.pool_base)
        PMreveal(PMblocks.pool_base, bitfieldPoolSize());
    PMblocks = {};
}

void *bitfieldMalloc(std::size_t size, const char *file, int line)
{
    if (size == 0) {
        DBGwarn(DBG, "bitfieldMalloc: Called to allocate zero bytes from %s:%d\n",
                PMsourceName(file), line);
        note_failure("alloc(0) from %s:%d", PMsourceName(file), line);
        return nullptr;
    }
    // A refusal on request takes the same path as a full pool, with its trace, note and report.
    void *memory = is_made_to_fail() ? nullptr : allocate(size, file, line);
    DBGprint(DBGMEMORY, MEMORY_TRACE_MALLOC, "bitfieldMalloc: %d bytes giving %p %s(%s:%d)\n",
             static_cast<int>(size), memory, memory ? "" : "(FAIL) ", PMsourceName(file), line);
    if (!memory) {
        note_failure("alloc(%d) from %s:%d", static_cast<int>(size), PMsourceName(file), line);
        report_failure(size, file, line);
    }
    return memory;
}

void bitfieldFree(void *memory, const char *file, int line)
{
    if (!memory) {
        DBGwarn(DBGMEMORY, "bitfieldFree: Null pointer free attempt from %s:%d!\n",
                PMsourceName(file), line);
        return;
    }
    ++allocator.free_calls;
    // The piece is read, checked and released before its blocks are filled, since the pattern
    // overwrites the header and the guard.
    PMNotifyReclaim(&PMGlobalSpace, __FILE__, __LINE__);
    PMpiece piece = piece_of(memory);
    bitfieldCheckGuard(piece, "bitfieldFree()");
    bitfieldRelease(piece, file, line);
    watch_free_blocks(piece.first, piece.blocks);
    bitfieldVerify();
    DBGprint(DBGMEMORY, MEMORY_TRACE_FREE, "bitfieldFree: %d bytes at %p (%s:%d), waste now %d\n",
             static_cast<int>(piece.usableBytes()), memory, PMsourceName(file), line,
             static_cast<int>(PMblocks.waste));
}

void *bitfieldRealloc(void *memory, std::size_t size, const char *file, int line)
{
    if (exceeds_pool("bitfieldRealloc: called to reallocate %d bytes which exceeds the memory pool "
                     "size (%d)\n",
                     size))
        return nullptr;
    // Goes through bitfieldMalloc(), which counts it as one request and makes its own note; the
    // note here replaces that.
    if (!memory) {
        void *fresh = bitfieldMalloc(size, file, line);
        if (!fresh)
            note_failure("realloc(NULL, %d) from %s:%d", static_cast<int>(size), PMsourceName(file),
                         line);
        return fresh;
    }
    // Null is the success of a free here, and no failure is noted.
    if (size == 0) {
        bitfieldFree(memory, file, line);
        return nullptr;
    }

    PMpiece old = piece_of(memory);
    bitfieldCheckGuard(old, "bitfieldRealloc()");
    // Only growth counts as a request that can be refused on demand.
    bool fails = size > old.usableBytes() && is_made_to_fail();
    void *resized = fails ? nullptr : resize(old, size, file, line);
    // The old allocation is still valid and still belongs to the caller.
    if (!resized) {
        note_failure("realloc(%p, %d) from %s:%d", memory, static_cast<int>(size),
                     PMsourceName(file), line);
        return nullptr;
    }
    // Only the bytes that were added; those before them are the caller's contents.
    if (has(PM_STRIPE) && size > old.usableBytes())
        std::memset(static_cast<std::uint8_t *>(resized) + old.usableBytes(), new_pattern,
                    size - old.usableBytes());
    bitfieldVerify();
    if (resized == memory)
        DBGprint(DBGMEMORY, MEMORY_TRACE_REALLOC,
                 "bitfieldRealloc: %p from %d to %d bytes at same address (%s:%d)\n", memory,
                 static_cast<int>(old.usableBytes()), static_cast<int>(size), PMsourceName(file),
                 line);
    else
        DBGprint(DBGMEMORY, MEMORY_TRACE_REALLOC,
                 "bitfieldRealloc: %p from %d to %d bytes giving %p (%s:%d)\n", memory,
                 static_cast<int>(old.usableBytes()), static_cast<int>(size), resized,
                 PMsourceName(file), line);
    return resized;
}

void bitfieldFailRequests(std::uint32_t after, std::uint32_t count)
{
    allocator.requests_to_serve = after;
    allocator.requests_to_fail = count;
    allocator.has_refused = false;
}

bool bitfieldStopFailing()
{
    // Ends the refusals even when some are left, and tells whether one took place, so that a test
    // knows if it reached the point it aimed at.
    allocator.requests_to_fail = 0;
    return allocator.has_refused;
}

std::size_t bitfieldBlockSize(const void *memory)
{
    return piece_of(memory).usableBytes();
}

std::size_t bitfieldPoolSize()
{
    return PMblocks.map.num_blocks * BLOCKSIZE;
}

std::size_t bitfieldBytesInUse()
{
    // Whole blocks, so headers, guards and waste are included.
    return lpcnt() * BLOCKSIZE;
}

std::size_t bitfieldLargestFree()
{
    std::size_t bytes = PMlongestRun(PMblocks.map) * BLOCKSIZE;
    // The largest size that bitfieldMalloc() could serve now: with the header and guard added
    // again, it fills the longest run exactly.
    return bytes == 0 ? 0 : bytes - sizeof(PMblockHeader) - PMblocks.guardBytes;
}

std::uint32_t lpcnt()
{
    // Counts the bits and compares them with the running count, so each question for the bytes in
    // use also checks the map.
    std::uint32_t used = PMcountUsed(PMblocks.map);
    if (used != PMblocks.map.blocks_in_use) {
        std::uint32_t num_blocks = PMblocks.map.num_blocks;
        BIOSprintf("blocks_in_use[%d] != (num_blocks[%d] - num[%d]) [%d]\n",
                   PMblocks.map.blocks_in_use, num_blocks, num_blocks - used, used);
        bitfieldDumpBitmap();
        DBGstop();
    }
    return used;
}

int bitfieldChkstats(bitfieldStats *stats)
{
    // Without a pool, `stats` stays untouched.
    if (PMblocks.map.num_blocks == 0)
        return 1;
    *stats = {};
    stats->poolSize = bitfieldPoolSize();
    stats->used = bitfieldBytesInUse();
    stats->free = stats->poolSize - stats->used;
    stats->largestFree = bitfieldLargestFree();
    stats->waste = PMblocks.waste;
    for (PMpiece piece; PMnextPiece(piece);)
        ++(piece.used ? stats->usedSegments : stats->freeSpans);
    return 0;
}

const char *PMlastFailure()
{
    // The buffer itself, which the next failure overwrites. Successful calls don't clear it.
    return allocator.last_failure;
}

void bitfieldReown(void *memory, const char *file, int line)
{
    PMpiece piece = piece_of(memory);
    // The pointer is stored, not the text, so the name must live as long as the allocation. Block
    // count and waste are written back unchanged.
    piece.header.file = file;
    piece.header.line = line;
    set_header(piece.address(), piece.header);
}

bool PMnextPiece(PMpiece &piece)
{
    // A fresh piece has first and blocks 0, so the walk starts at block 0; after a piece of 2
    // blocks at 3 it goes on at 5. Its only state is `piece`, so the pool mustn't change between
    // steps.
    std::uint32_t next = piece.first + piece.blocks;
    if (next >= PMblocks.map.num_blocks)
        return false;
    piece = {.first = next, .used = PMisUsed(PMblocks.map, next)};
    if (piece.used) {
        piece.header = header_at(piece.address());
        piece.blocks = piece.header.blocks;
        // With a count of 0 the walk would stay at this block forever.
        DBGassert(piece.blocks > 0);
    } else {
        // Free memory has no header; its length comes from the map, so neighbouring free blocks
        // form one span.
        piece.blocks = PMfreeAfter(PMblocks.map, next);
    }
    return true;
}
