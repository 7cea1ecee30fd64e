#include "common/base/digest/md5.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// The absolute sine of 1 to 64, times 2^32.
constexpr std::uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

void hash_block(std::uint32_t (&state)[4], const std::uint8_t *block)
{
    std::uint32_t words[16];
    std::memcpy(words, block, sizeof words);

    auto [a, b, c, d] = state;
    for (unsigned i = 0; i < 64; ++i) {
        std::uint32_t mixed;
        unsigned word;
        switch (i / 16) {
        case 0:
            mixed = (b & c) | (~b & d);
            word = i;
            break;
        case 1:
            mixed = (b & d) | (c & ~d);
            word = 5 * i + 1;
            break;
        case 2:
            mixed = b ^ c ^ d;
            word = 3 * i + 5;
            break;
        default:
            mixed = c ^ (b | ~d);
            word = 7 * i;
            break;
        }
        std::uint32_t sum = a + mixed + sines[i] + words[word % 16];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, rotations[i / 16][i % 4]);
    }
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

std::uint64_t bit_length(const md5_context &context)
{
    return context.bits[0] | static_cast<std::uint64_t>(context.bits[1]) << 32;
}

}  // namespace

void md5_init(md5_context *context)
{
    *context = {.state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, .bits = {}, .block = {}};
}

void md5_update(md5_context *context, const void *data, std::size_t length)
{
    auto next = static_cast<const std::uint8_t *>(data);
    std::size_t filled = bit_length(*context) / 8 % sizeof context->block;
    std::uint64_t bits = bit_length(*context) + static_cast<std::uint64_t>(length) * 8;
    context->bits[0] = static_cast<std::uint32_t>(bits);
    context->bits[1] = static_cast<std::uint32_t>(bits >> 32);

    while (length > 0) {
        std::size_t taken = std::min(length, sizeof context->block - filled);
        std::memcpy(context->block + filled, next, taken);
        next += taken;
        length -= taken;
        filled += taken;
        if (filled == sizeof context->block) {
            hash_block(context->state, context->block);
            filled = 0;
        }
    }
}

void md5_final(md5_digest digest, md5_context *context)
{
    static constexpr std::uint8_t padding[64] = {0x80};
    std::uint32_t bits[2] = {context->bits[0], context->bits[1]};
    std::size_t filled = bit_length(*context) / 8 % sizeof padding;
    // The length takes the last eight bytes of a block.
    md5_update(context, padding, (filled < 56 ? 56 : 120) - filled);
    md5_update(context, bits, sizeof bits);
    std::memcpy(digest, context->state, sizeof context->state);
    *context = {};
}

void md5_buffer(md5_digest digest, const void *data, std::size_t length)
{
    md5_context context;
    md5_init(&context);
    md5_update(&context, data, length);
    md5_final(digest, &context);
}
