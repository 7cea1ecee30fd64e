#include "interpreter/runtime/memory/block_map.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

constexpr std::uint32_t word_bits = 32;
constexpr std::uint8_t end_of_summary = 127;  // more than any run, so it ends every search
constexpr std::uint64_t every_byte = 0x0101010101010101;

// Calls use(word, mask) for each word that holds blocks of the run, until it returns false.
template <class Use>
bool each_word(std::uint32_t first, std::uint32_t count, Use use)
{
    while (count > 0) {
        std::uint32_t offset = first % word_bits;
        std::uint32_t bits = std::min(word_bits - offset, count);
        if (!use(first / word_bits, ~0u >> (word_bits - bits) << offset))
            return false;
        first += bits;
        count -= bits;
    }
    return true;
}

// The places from which `count` bits are set.
std::uint64_t runs_of(std::uint64_t bits, std::uint32_t count)
{
    while (count > 1) {
        std::uint32_t half = count / 2;
        bits &= bits >> half;
        count -= half;
    }
    return bits;
}

// The length of the longest run of set bits: grows by doubling, then by ever smaller steps.
std::uint32_t longest_run(std::uint32_t bits)
{
    if (bits == 0)
        return 0;
    std::uint32_t runs[5] = {bits};  // of 1, 2, 4, 8 and 16 bits
    int step = 0;
    for (; step < 4; ++step) {
        runs[step + 1] = runs[step] & runs[step] >> (1 << step);
        if (runs[step + 1] == 0)
            break;
    }
    std::uint32_t length = 1u << step;
    std::uint32_t found = runs[step];
    while (--step >= 0) {
        std::uint32_t longer = found & runs[step] >> length;
        if (longer != 0) {
            found = longer;
            length += 1u << step;
        }
    }
    return length;
}

// Runs may go on in the next word, so the word before the first one may change too.
void bitfieldUpdateSummary(PMblockMap &map, std::uint32_t first, std::uint32_t last)
{
    if (first > 0 && map.used_bits[first - 1] >> (word_bits - 1) == 0)
        --first;
    std::uint32_t carry = std::countr_zero(map.used_bits[last + 1]);
    for (std::uint32_t word = last + 1; word-- > first;) {
        std::uint32_t top = std::countl_zero(map.used_bits[word]);
        if (top == word_bits)
            map.summary[word] = word_bits + carry;
        else
            map.summary[word] =
                std::max(longest_run(~map.used_bits[word]), top > 0 ? top + carry : 0);
        carry = std::countr_zero(map.used_bits[word]);
    }
}

// The next word from here on in which a free run of `length` may begin, or the end.
std::uint32_t next_candidate(const PMblockMap &map, std::uint32_t word, std::uint32_t length)
{
    for (;; word += 8) {
        std::uint64_t runs;
        std::memcpy(&runs, map.summary + word, sizeof runs);
        // The top bit of each byte tells whether the run is long enough: no byte exceeds 127.
        std::uint64_t enough = (runs + every_byte * (128 - length)) & every_byte * 128;
        if (enough != 0)
            return word + std::countr_zero(enough) / 8;
    }
}

std::uint32_t find_run(const PMblockMap &map, std::uint32_t count)
{
    std::uint32_t word = map.search_start_table[std::min(count, PM_HINTS) - 1];
    for (;;) {
        // The summary looks no further than the next word, so longer runs are measured below.
        word = next_candidate(map, word, std::min(count, word_bits + 1));
        if (word >= map.words)
            return PM_NO_RUN;
        if (count <= word_bits) {
            std::uint64_t free =
                ~(map.used_bits[word] | std::uint64_t{map.used_bits[word + 1]} << word_bits);
            return word * word_bits + std::countr_zero(runs_of(free, count));
        }
        // So long a run reaches the end of its first word.
        std::uint32_t length = std::countl_zero(map.used_bits[word]);
        std::uint32_t first = (word + 1) * word_bits - length;
        for (++word; length < count && map.used_bits[word] == 0; ++word)
            length += word_bits;
        if (length < count)
            length += std::countr_zero(map.used_bits[word]);
        if (length >= count)
            return first;
    }
}

// No run of `count` blocks or more begins before `word`.
void raise_hints(PMblockMap &map, std::uint32_t count, std::uint32_t word)
{
    for (std::uint32_t i = count - 1; i < PM_HINTS && map.search_start_table[i] < word; ++i)
        map.search_start_table[i] = word;
}

// The blocks join the free ones around them, and a run may now begin earlier than the hints say.
void lower_hints(PMblockMap &map, std::uint32_t first)
{
    std::uint32_t before = PMfreeBefore(map, first, PM_HINTS);
    if (before >= PM_HINTS)
        return;  // runs of all these lengths began there already
    std::uint32_t length = before + PMfreeAfter(map, first, PM_HINTS);
    std::uint32_t word = (first - before) / word_bits;
    for (std::uint32_t i = std::min(length, PM_HINTS); i-- > 0 && map.search_start_table[i] > word;)
        map.search_start_table[i] = word;
}

}  // namespace

std::size_t PMmapBytes(std::uint32_t num_blocks)
{
    std::size_t words = (num_blocks + word_bits - 1) / word_bits;
    return (words + 1) * sizeof(std::uint32_t) + words + sizeof(std::uint64_t);
}

void PMmapInit(PMblockMap &map, void *memory, std::uint32_t num_blocks)
{
    std::memset(memory, 0, PMmapBytes(num_blocks));
    map = {};
    map.num_blocks = num_blocks;
    map.words = (num_blocks + word_bits - 1) / word_bits;
    map.used_bits = static_cast<std::uint32_t *>(memory);
    map.used_bits[map.words] = ~0u;
    if (num_blocks % word_bits != 0)
        map.used_bits[map.words - 1] = ~0u << num_blocks % word_bits;
    map.summary = reinterpret_cast<std::uint8_t *>(map.used_bits + map.words + 1);
    bitfieldUpdateSummary(map, 0, map.words - 1);
    std::memset(map.summary + map.words, end_of_summary, sizeof(std::uint64_t));
}

std::uint32_t PMtakeRun(PMblockMap &map, std::uint32_t count)
{
    std::uint32_t first = find_run(map, count);
    raise_hints(map, count, first == PM_NO_RUN ? map.words : (first + count) / word_bits);
    if (first != PM_NO_RUN)
        PMmarkRun(map, first, count);
    return first;
}

bool PMmarkRun(PMblockMap &map, std::uint32_t first, std::uint32_t count)
{
    if (!each_word(first, count,
                   [&](auto word, auto mask) { return (map.used_bits[word] & mask) == 0; }))
        return false;
    each_word(first, count, [&](auto word, auto mask) {
        map.used_bits[word] |= mask;
        return true;
    });
    map.blocks_in_use += count;
    bitfieldUpdateSummary(map, first / word_bits, (first + count - 1) / word_bits);
    return true;
}

bool PMfreeRun(PMblockMap &map, std::uint32_t first, std::uint32_t count)
{
    if (!each_word(first, count,
                   [&](auto word, auto mask) { return (~map.used_bits[word] & mask) == 0; }))
        return false;
    each_word(first, count, [&](auto word, auto mask) {
        map.used_bits[word] &= ~mask;
        return true;
    });
    map.blocks_in_use -= count;
    bitfieldUpdateSummary(map, first / word_bits, (first + count - 1) / word_bits);
    lower_hints(map, first);
    return true;
}

bool PMisUsed(const PMblockMap &map, std::uint32_t block)
{
    return (map.used_bits[block / word_bits] >> block % word_bits & 1) != 0;
}

std::uint32_t PMfreeAfter(const PMblockMap &map, std::uint32_t block, std::uint32_t enough)
{
    std::uint32_t word = block / word_bits;
    std::uint32_t offset = block % word_bits;
    std::uint32_t rest = map.used_bits[word] >> offset;
    if (rest != 0)
        return std::countr_zero(rest);
    std::uint32_t free = word_bits - offset;
    while (free < enough && map.used_bits[++word] == 0)
        free += word_bits;
    return free < enough ? free + std::countr_zero(map.used_bits[word]) : free;
}

std::uint32_t PMfreeBefore(const PMblockMap &map, std::uint32_t block, std::uint32_t enough)
{
    std::uint32_t word = block / word_bits;
    std::uint32_t offset = block % word_bits;
    std::uint32_t free = 0;
    if (offset > 0) {
        free = std::countl_zero(map.used_bits[word] << (word_bits - offset));
        if (free < offset)
            return free;
        free = offset;
    }
    while (word-- > 0 && free < enough) {
        std::uint32_t top = std::countl_zero(map.used_bits[word]);
        free += top;
        if (top < word_bits)
            break;
    }
    return free;
}

std::uint32_t PMlongestRun(const PMblockMap &map)
{
    std::uint32_t longest = 0;
    std::uint32_t run = 0;  // reaches the end of the word before
    for (std::uint32_t word = 0; word < map.words; ++word) {
        std::uint32_t used = map.used_bits[word];
        run += std::countr_zero(used);
        longest = std::max({longest, run, std::uint32_t{map.summary[word]}});
        if (used != 0)
            run = std::countl_zero(used);
    }
    return longest;
}

std::uint32_t PMcountUsed(const PMblockMap &map)
{
    std::uint32_t free = 0;
    for (std::uint32_t word = 0; word < map.words; ++word)
        free += std::popcount(~map.used_bits[word]);
    return map.num_blocks - free;
}
