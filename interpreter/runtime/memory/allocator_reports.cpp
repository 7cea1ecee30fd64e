/*
 * Prints what the pool holds, in several forms. The reports that go through the pieces do so with
 * PMnextPiece(), which yields allocations and free spans in the order of their addresses, and only
 * read the pool. The size report first gathers the pieces in the static table `sizes`, which lies
 * outside the pool, and then sorts and prints its lines. bitfieldMalloc() calls some of these
 * reports when it has failed, so they must work with a full pool.
 */
#include "interpreter/runtime/memory/allocator_reports.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/pool.h"
#include "interpreter/runtime/memory/source_name.h"

namespace {

// Pieces of one size and one owner make a line of the size report.
struct size_line {
    // Of one piece, not of the line; total() gives those of the line.
    std::uint32_t blocks;
    std::uint32_t count;
    const char *file;  // null for free memory
    std::uint32_t line;

    std::uint32_t total() const { return blocks * count; }
};

// The lines that the table holds. Pieces that would need another line are only counted.
constexpr int IMAX = 250;

struct {
    size_line lines[IMAX];
    int used;
    int unrecorded;
} sizes;

int as_int(std::size_t value)
{
    return static_cast<int>(value);
}

// The table stays sorted by size; pieces of equal size stay in the order in which they came.
void bitfieldRecordChunk(const PMpiece &piece)
{
    // A free piece has no owner, so free spans of equal size share one line.
    const PMblockHeader &owner = piece.header;
    size_line *end = sizes.lines + sizes.used;
    // File names are compared as pointers, not as text: the same name at two addresses makes two
    // lines.
    size_line *same = std::find_if(sizes.lines, end, [&](const size_line &line) {
        return line.blocks == piece.blocks && line.file == owner.file && line.line == owner.line;
    });
    if (same != end) {
        ++same->count;
        return;
    }
    // This follows the search, so that a full table still counts pieces for the lines it has. It
    // also guarantees the room that the move below needs.
    if (sizes.used == IMAX) {
        ++sizes.unrecorded;
        return;
    }
    // The first larger size is the place: with lines of 1, 3, 3 and 8 blocks, another 3 goes right
    // before the 8.
    size_line *place = std::find_if(
        sizes.lines, end, [&](const size_line &line) { return line.blocks > piece.blocks; });
    std::move_backward(place, end, end + 1);
    *place = {piece.blocks, 1, owner.file, owner.line};
    ++sizes.used;
}

// "1,234,567" at the right end of a field of `width` characters.
void print_bytes(std::size_t bytes, int width)
{
    char text[32];
    // The groups behind the first keep their zeros: 1050 becomes "1,050". From a thousand million
    // on, the first group just grows, as in "1234,567,890".
    if (bytes >= 1000000)
        std::snprintf(text, sizeof text, "%d,%03d,%03d", as_int(bytes / 1000000),
                      as_int(bytes / 1000 % 1000), as_int(bytes % 1000));
    else if (bytes >= 1000)
        std::snprintf(text, sizeof text, "%d,%03d", as_int(bytes / 1000), as_int(bytes % 1000));
    else
        std::snprintf(text, sizeof text, "%d", as_int(bytes));
    // Padded as a finished text, since the commas belong to the width.
    BIOSprintf("%*s", width, text);
}

void print_line(const size_line &line)
{
    print_bytes(line.total() * BLOCKSIZE, 12);
    // The blank in place of the "s" keeps the columns behind it aligned.
    BIOSprintf(" bytes in %4d chunk%s of ", line.count, line.count > 1 ? "s" : " ");
    print_bytes(line.blocks * BLOCKSIZE, 9);
    if (line.file)
        BIOSprintf(" bytes allocated by %s at line %d\n", PMsourceName(line.file), line.line);
    else
        BIOSprintf(" bytes\n");
}

double percent(double part, double whole)
{
    // An empty pool, or one without free memory, gives 0 instead of a division by zero.
    return whole > 0 ? part * 100 / whole : 0;
}

}  // namespace

// The caller decides what `bytes` means: for an allocation the bytes its owner can use, for a free
// span those of the whole blocks.
void PMprintPiece(std::uint32_t blocks, std::size_t bytes)
{
    if (blocks == 1)
        BIOSprintf("one block (%d bytes)\n", as_int(bytes));
    else
        BIOSprintf("%d blocks (%d bytes)\n", blocks, as_int(bytes));
}

void bitfieldHeapSummary()
{
    std::size_t used = bitfieldBytesInUse();
    // The map and the gap that aligns the first block behind it.
    std::size_t overhead = PMblocks.pool_base - PMblocks.free_list_base;
    std::size_t heap = overhead + bitfieldPoolSize();
    // Wide enough for the digits of the heap size, which no other number here exceeds: 12345678
    // gives 8. Smaller heaps get 7.
    int width = heap > 999999999 ? 10 : heap > 99999999 ? 9 : heap > 9999999 ? 8 : 7;
    BIOSprintf("Block size         = %d bytes\n", as_int(BLOCKSIZE));
    BIOSprintf("Heap size          = %*d\n\n", width, as_int(heap));
    BIOSprintf("Free space         = %*d\n", width, as_int(bitfieldPoolSize() - used));
    BIOSprintf("Largest free block = %*u\n", width, as_int(bitfieldLargestFree()));
    BIOSprintf("Waste              = %*d\n", width, as_int(PMblocks.waste));
    BIOSprintf("Bitfield overhead  = %*d\n\n", width, as_int(overhead));
    // Waste is only what rounding to whole blocks adds, so headers and guards still count as used
    // here.
    BIOSprintf("Net utilization    = %.2f%%\n", percent(used - PMblocks.waste, heap));
}

void bitfieldFragReport(int withHistogram)
{
    constexpr std::uint32_t many = 40;
    std::uint32_t histogram[many] = {};  // by blocks; the first counts spans of `many` and more
    std::uint32_t spans = 0;
    std::uint32_t free = 0;
    std::uint32_t longest = 0;
    for (PMpiece piece; PMnextPiece(piece);) {
        if (piece.used)
            continue;
        ++spans;
        free += piece.blocks;
        longest = std::max(longest, piece.blocks);
        // No span has 0 blocks, which leaves the first counter free for the long ones: 39 blocks
        // count at 39, 40 blocks at 0.
        ++histogram[piece.blocks < many ? piece.blocks : 0];
    }
    double average = spans > 0 ? double(free) / spans : 0;
    // The longest span is left out, as it hides how small the others are: spans of 2, 4 and 30
    // blocks average 12, but the others only 3.
    double average_of_others = spans > 1 ? double(free - longest) / (spans - 1) : 0;
    BIOSprintf("Fragmentation Report:\n");
    // This share is of the whole pool; those in the lines below are of the free memory.
    BIOSprintf("- Free Space:           %u spans, %u blocks, %u bytes, %2.2f%%\n", spans, free,
               unsigned(free * BLOCKSIZE), percent(free, PMblocks.map.num_blocks));
    BIOSprintf("- Largest Span Size:    %u blocks, %u bytes, %2.2f%%\n", longest,
               unsigned(longest * BLOCKSIZE), percent(longest, free));
    BIOSprintf("- Avg. Span Size:       %2.2f blocks, %2.2f bytes, %2.2f%%\n", average,
               average * BLOCKSIZE, percent(average, free));
    BIOSprintf("- Adj. Avg. Span Size:  %2.2f blocks, %2.2f bytes, %2.2f%%\n", average_of_others,
               average_of_others * BLOCKSIZE, percent(average_of_others, free));
    if (!withHistogram)
        return;
    BIOSprintf("- Free Block Size Histogram:\n");
    for (std::uint32_t blocks = 1; blocks < many; ++blocks)
        BIOSprintf("\t- # spans with %2d free blocks:  %u\n", blocks, histogram[blocks]);
    BIOSprintf("\t- # spans over %2u free blocks:  %u\n", many, histogram[0]);
}

void bitfieldListMemory(int withFree)
{
    for (PMpiece piece; PMnextPiece(piece);) {
        if (piece.used) {
            BIOSprintf("Memory at %p inuse, allocated", piece.memory());
            BIOSprintf(" at %s, line %d: ", PMsourceName(piece.header.file), piece.header.line);
            PMprintPiece(piece.blocks, piece.usableBytes());
        } else if (withFree) {
            BIOSprintf("Free memory span beginning at %p: ", piece.memory());
            BIOSprintf("%d block(s) (%d bytes)\n", piece.blocks, as_int(piece.blocks * BLOCKSIZE));
        }
    }
}

void bitfieldWalk()
{
    int used = 0;
    int free = 0;
    BIOSprintf("Pool base at %p, %d blocks of %d bytes = %d\n", PMblocks.pool_base,
               PMblocks.map.num_blocks, as_int(BLOCKSIZE), as_int(bitfieldPoolSize()));
    for (PMpiece piece; PMnextPiece(piece);) {
        if (piece.used) {
            ++used;
            BIOSprintf("Block %d (%p) ", piece.first, piece.memory());
            BIOSprintf("by %s line %d: ", PMsourceName(piece.header.file), piece.header.line);
            PMprintPiece(piece.blocks, piece.usableBytes());
        } else {
            ++free;
            BIOSprintf("Free at %p: ", piece.address());
            // No header or guard is taken off a free span.
            PMprintPiece(piece.blocks, piece.blocks * BLOCKSIZE);
        }
    }
    if (used == 0)
        BIOSprintf("nothing allocated, ");
    else if (used == 1)
        BIOSprintf("one used segment, ");
    else
        BIOSprintf("%d used segments, ", used);
    if (free == 0)
        BIOSprintf("NO free segments!\n");
    else if (free == 1)
        BIOSprintf("one free segment\n");
    else
        BIOSprintf("%d free segments\n", free);
}

void bitfieldDumpBitmap()
{
    const PMblockMap &map = PMblocks.map;
    if (!DBGenabled(DBGMEMORY))
        return;
    for (std::uint32_t word = 0; word < map.words; ++word) {
        std::uint32_t used = map.used_bits[word];
        BIOSprintf("%6d: %08x\n", word * 32, used);
        // Only words that are all free or all used are folded; mixed ones are printed even when
        // they repeat.
        if (used != 0 && used != ~0u)
            continue;
        std::uint32_t last = word;  // of a run of equal words
        while (last + 1 < map.words && map.used_bits[last + 1] == used)
            ++last;
        if (last > word)
            BIOSprintf(".................\n");
        // The loop's own step then goes to the first word that differs.
        word = last;
    }
}

void bitfieldSizeReport(int used, int order)
{
    if (order == PM_SORT_BY_SIZE) {
        BIOSprintf("Report is sorted by the individual allocation size\n\n");
    } else if (order == PM_SORT_BY_TOTAL) {
        BIOSprintf("Report is sorted by the total size for each line\n\n");
    } else {
        // Any other order explains the argument and ends before the pool is walked.
        BIOSprintf("\n2nd argument controls the order of report lines:\n"
                   "  1 to sort allocations by the individual allocation size.\n"
                   "  2 to sort allocations by the total size for each line.\n");
        return;
    }
    // The table outlives the call, so the lines of the last report must go.
    sizes.used = sizes.unrecorded = 0;
    for (PMpiece piece; PMnextPiece(piece);)
        if (piece.used == (used != 0))
            bitfieldRecordChunk(piece);

    const char *kind = used ? "Used" : "Free";
    if (sizes.unrecorded > 0)
        BIOSprintf("%s blocks of size %d (%d unrecorded because IMAX too small\n\n", kind,
                   as_int(BLOCKSIZE), sizes.unrecorded);
    else
        BIOSprintf("%s blocks of size %d\n\n", kind, as_int(BLOCKSIZE));
    size_line *end = sizes.lines + sizes.used;
    // Otherwise the lines are already in order, since they were inserted by size. Lines of equal
    // total may come in any order.
    if (order == PM_SORT_BY_TOTAL)
        std::sort(sizes.lines, end,
                  [](const size_line &a, const size_line &b) { return a.total() < b.total(); });
    std::size_t total = 0;
    for (const size_line *line = sizes.lines; line < end; ++line) {
        print_line(*line);
        // Pieces without a line aren't in this sum, hence "recorded" below and the warning.
        total += line->total() * BLOCKSIZE;
    }
    print_bytes(total, 12);
    BIOSprintf(" bytes recorded.\n");
    if (sizes.unrecorded > 0)
        BIOSprintf("\nWARNING: %d allocations were unrecorded because IMAX is too small\n\n",
                   sizes.unrecorded);
}
