/*
 * Reads and writes bit fields in a store that is accessed by bytes. A `window` loads the bytes
 * around a field as one number; setting a field changes only the masked bits and writes all these
 * bytes back. Longer strings of bits pass through the same functions in pieces of up to eight.
 */
#include "interpreter/runtime/options/nv_bits.h"

#include <algorithm>

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/options/nv_store.h"

namespace {

// The bytes that hold a field of up to 32 bits, as one number, and where the field lies in it.
struct window {
    int first_byte, bytes;
    int shift;  // bits after the field
    std::uint64_t mask;

    // Offset 6 and width 5 cover bits 6 to 10: first_byte 0, bytes 2, shift 5 and mask 0x3E0.
    window(int bitOffset, int width)
        : first_byte(bitOffset / 8), bytes((bitOffset + width - 1) / 8 - first_byte + 1),
          shift(7 - (bitOffset + width - 1) % 8), mask(((std::uint64_t{1} << width) - 1) << shift)
    {
    }

    std::uint64_t read() const
    {
        // Five bytes are enough: 32 bits that start at the last bit of a byte end in the fifth.
        std::uint8_t buffer[5] = {};
        NVReadBytes(first_byte, buffer, bytes);
        std::uint64_t number = 0;
        for (int i = 0; i < bytes; ++i)
            number = number << 8 | buffer[i];
        return number;
    }

    void write(std::uint64_t number) const
    {
        std::uint8_t buffer[5];
        for (int i = bytes; i-- > 0; number >>= 8)
            buffer[i] = static_cast<std::uint8_t>(number);
        NVWriteBytes(first_byte, buffer, bytes);
    }
};

}  // namespace

std::uint32_t OMnvGetField(int bitOffset, int width)
{
    DBGassert(width <= 32);
    window field(bitOffset, width);
    return static_cast<std::uint32_t>((field.read() & field.mask) >> field.shift);
}

int OMnvSetField(std::uint32_t value, int bitOffset, int width)
{
    DBGassert(width <= 32);
    window field(bitOffset, width);
    field.write((field.read() & ~field.mask) | (std::uint64_t{value} << field.shift & field.mask));
    return 0;
}

int OMnvReadBits(void *buffer, int bitOffset, int bitCount)
{
    auto *byte = static_cast<std::uint8_t *>(buffer);
    for (; bitCount > 0; bitOffset += 8, bitCount -= 8) {
        // The last piece may be shorter and is left-aligned: 12 bits fill one byte and the upper
        // half of the next, whose lower half becomes 0.
        int width = std::min(bitCount, 8);
        *byte++ = static_cast<std::uint8_t>(OMnvGetField(bitOffset, width) << (8 - width));
    }
    return 0;
}

int OMnvWriteBits(const void *buffer, int bitOffset, int bitCount)
{
    auto *byte = static_cast<const std::uint8_t *>(buffer);
    for (; bitCount > 0; bitOffset += 8, bitCount -= 8) {
        int width = std::min(bitCount, 8);
        OMnvSetField(*byte++ >> (8 - width), bitOffset, width);
    }
    return 0;
}
