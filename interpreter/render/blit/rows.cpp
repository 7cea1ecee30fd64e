#include "interpreter/render/blit/rows.h"

#include <algorithm>
#include <array>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace {

// By four bits of a bit row: the word of depth 8 for these pixels.
constexpr auto nibbleByteMasks = [] {
    std::array<std::uint32_t, 16> masks{};
    for (unsigned nibble = 0; nibble < masks.size(); ++nibble)
        for (int pixel = 0; pixel < 4; ++pixel)
            if (nibble & 8 >> pixel)
                masks[nibble] |= 0xffu << 8 * pixel;
    return masks;
}();

// Each of the low 16 bits twice.
std::uint32_t doubled(std::uint32_t bits)
{
    bits = (bits | bits << 8) & 0x00ff00ff;
    bits = (bits | bits << 4) & 0x0f0f0f0f;
    bits = (bits | bits << 2) & 0x33333333;
    bits = (bits | bits << 1) & 0x55555555;
    return bits * 3;
}

template <class T>
T load(const std::uint8_t *bytes)
{
    T value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}

#ifdef __SSE2__

// Reverses the bytes of each of the four words. SSE2 has no instruction that shuffles bytes.
__m128i reverse_each_word(__m128i words)
{
    constexpr int pairs_swapped = _MM_SHUFFLE(2, 3, 0, 1);
    words = _mm_shufflehi_epi16(_mm_shufflelo_epi16(words, pairs_swapped), pairs_swapped);
    return _mm_or_si128(_mm_slli_epi16(words, 8), _mm_srli_epi16(words, 8));
}

// The top bits of 16 bytes, the first byte's in bit 15.
std::uint32_t top_bits(const std::uint8_t *greys)
{
    // Gathering puts the first byte lowest, so the bytes are reversed before.
    constexpr int reversed = _MM_SHUFFLE(0, 1, 2, 3);
    return _mm_movemask_epi8(reverse_each_word(_mm_shuffle_epi32(load<__m128i>(greys), reversed)));
}
#else

std::uint32_t top_bits(const std::uint8_t *greys)
{
    // The product moves the bit of byte i to bit 63 - i, and no two partial products overlap.
    auto of_eight = [](const std::uint8_t *bytes) {
        return (load<std::uint64_t>(bytes) >> 7 & 0x0101010101010101) * 0x8040201008040201 >> 56;
    };
    return static_cast<std::uint32_t>(of_eight(greys) << 8 | of_eight(greys + 8));
}

#endif

// The top two bits of 4 bytes, the first byte's in bits 7 and 6.
std::uint32_t top_pairs(const std::uint8_t *greys)
{
    // The product moves the bits of byte i to bits 31 - 2i and 30 - 2i, again without overlaps.
    return (load<std::uint32_t>(greys) >> 6 & 0x03030303) * 0x40100401 >> 24;
}

template <class T>
void repeat(const T *period, int length, int phase, T *to, int count)
{
    int head = std::min(count, length - phase);
    std::copy_n(period + phase, head, to);
    std::copy_n(period, std::min(count - head, phase), to + head);
    for (int done = length; done < count; done *= 2)
        std::copy_n(to, std::min(done, count - done), to + done);
}

template <int depth>
std::uint8_t grey_at(const void *data, std::ptrdiff_t pixel)
{
    if constexpr (depth == 8) {
        return static_cast<const std::uint8_t *>(data)[pixel];
    } else {
        constexpr std::uint32_t darkest = (1 << depth) - 1;
        std::ptrdiff_t bit = pixel * depth;
        std::uint32_t word = static_cast<const std::uint32_t *>(data)[bit >> 5];
        return (word >> (32 - depth - (bit & 31)) & darkest) * (255 / darkest);
    }
}

// Walks the source, not the destination: each source pixel s is stored several times over at the
// place where its run begins, and the next one overwrites what was too much. That place is
// ceil((s * dest - bias) / source). It is kept with 32 fraction bits and rounded up, which is exact
// because the error stays below 1 / source.
template <int depth, bool has_short_runs>
void scale(DLpixelLine line, DLscaler scaler, int first, std::uint8_t *to, int count)
{
    auto fixed = [&](std::int64_t numerator) {
        return ((numerator << 32) + scaler.source - 1) / scaler.source;
    };
    int s = scaler.sourceOf(first);
    int last = scaler.sourceOf(first + count - 1);
    std::int64_t step = fixed(scaler.dest);
    std::int64_t next = fixed((s + 1) * scaler.dest - scaler.bias + scaler.source - 1) -
                        (std::int64_t{first} << 32);
    std::ptrdiff_t pixel = line.first + s * line.step;
    for (std::int64_t at = 0; s <= last; ++s, pixel += line.step, next += step) {
        std::uint8_t grey = grey_at<depth>(line.data, pixel);
        if constexpr (has_short_runs) {
            std::uint64_t run = grey * std::uint64_t{0x0101010101010101};
            static_assert(sizeof run == DL_SCALE_SLACK);
            std::memcpy(to + at, &run, sizeof run);
        } else {
            std::memset(to + at, grey, std::min<std::int64_t>(next >> 32, count) - at);
        }
        at = next >> 32;
    }
}

template <int depth>
void scale(const DLpixelLine &line, DLscaler scaler, int first, std::uint8_t *to, int count)
{
    if (scaler.dest <= scaler.source * DL_SCALE_SLACK)
        scale<depth, true>(line, scaler, first, to, count);
    else
        scale<depth, false>(line, scaler, first, to, count);
}

void double_bytes(const std::uint8_t *__restrict source, std::uint8_t *__restrict to, int pairs)
{
    for (int i = 0; i < pairs; ++i)
        to[2 * i] = to[2 * i + 1] = source[i];
}

}  // namespace

void bitRowCopy(const std::uint32_t *source, int from, std::uint32_t *to, int offset, int count)
{
    source += from >> 5;
    from &= 31;
    int source_words = (from + count + 31) >> 5;
    int words = (offset + count + 31) >> 5;
    if (from == offset) {
        std::copy_n(source, words, to);
        return;
    }
    // Each word is the low end of one source word and the high end of the next.
    int right = (offset - from) & 31;
    if (offset > from) {
        *to++ = source[0] >> right;
        --words;
    }
    int whole = std::min(words, source_words - 1);
    for (int i = 0; i < whole; ++i)
        to[i] = source[i] << (32 - right) | source[i + 1] >> right;
    if (whole < words)
        to[whole] = source[whole] << (32 - right);
}

void bitRowExpand2(const std::uint32_t *source, std::uint32_t *to, int words)
{
    for (int i = 0; i < words; ++i)
        to[i] = doubled(source[i / 2] >> (i % 2 ? 0 : 16) & 0xffff);
}

void bitRowExpand8(const std::uint32_t *source, std::uint32_t *to, int words)
{
    for (int i = 0; i < words; ++i)
        to[i] = nibbleByteMasks[source[i / 8] >> (28 - i % 8 * 4) & 15];
}

void byteRowPack(DLpixelLayout layout, const std::uint8_t *greys, std::uint32_t *to, int words)
{
    if (layout.depth == 1) {
        for (int i = 0; i < words; ++i, greys += 32)
            to[i] = top_bits(greys) << 16 | top_bits(greys + 16);
    } else if (layout.depth == 2) {
        for (int i = 0; i < words; ++i, greys += 16)
            to[i] = top_pairs(greys) << 24 | top_pairs(greys + 4) << 16 |
                    top_pairs(greys + 8) << 8 | top_pairs(greys + 12);
    } else {
        std::memcpy(to, greys, words * sizeof *to);
    }
}

void byteRowRepeat(const std::uint8_t *period, int length, int phase, std::uint8_t *to, int count)
{
    repeat(period, length, phase, to, count);
}

void wordRowRepeat(const std::uint32_t *period, int length, int phase, std::uint32_t *to, int count)
{
    if (length == 1)
        std::fill_n(to, count, *period);
    else
        repeat(period, length, phase, to, count);
}

void byteRowScale(const DLpixelLine &line, DLscaler scaler, int first, std::uint8_t *to, int count)
{
    if (line.depth == 1)
        return scale<1>(line, scaler, first, to, count);
    if (line.depth == 2)
        return scale<2>(line, scaler, first, to, count);
    // Pictures at the device's resolution and at half of it have the most pixels to move.
    const std::uint8_t *row = static_cast<const std::uint8_t *>(line.data) + line.first;
    if (line.step == 1 && scaler.dest == scaler.source)
        std::memcpy(to, row + first, count);
    else if (line.step == 1 && scaler.dest == 2 * scaler.source && first % 2 == 0)
        double_bytes(row + first / 2, to, (count + 1) / 2);
    else
        scale<8>(line, scaler, first, to, count);
}

void wordRowToBytes(std::uint32_t *words, std::size_t count)
{
    std::size_t i = 0;
#ifdef __SSE2__
    for (; i + 4 <= count; i += 4) {
        auto *four = reinterpret_cast<__m128i *>(words + i);
        _mm_storeu_si128(four, reverse_each_word(_mm_loadu_si128(four)));
    }
#endif
    for (; i < count; ++i)
        words[i] = __builtin_bswap32(words[i]);
}
