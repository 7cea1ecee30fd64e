// rop.h: the 256 raster operations on destination, source and pattern.
//
// Bit (4P + 2S + D) of a code is the result for the operand bits P, S and D: 0xF0 is the pattern,
// 0xCC the source, 0xAA the destination. The operations work bit by bit, so they serve all depths.
#pragma once

#include <array>
#include <cstdint>

constexpr std::uint8_t ROP_DESTINATION = 0xaa;
constexpr std::uint8_t ROP_SOURCE = 0xcc;
constexpr std::uint8_t ROP_PATTERN = 0xf0;
constexpr std::uint8_t ROP_SET_SOURCE = 0xee;    // D or S
constexpr std::uint8_t ROP_CLEAR_SOURCE = 0x22;  // D and not S
constexpr std::uint8_t ROP_ALL_ONES = 0xff;

// The languages state operations on light (1 is white), while planes hold ink. This is the same
// operation with all operands and the result complemented.
constexpr std::uint8_t ropForInk(std::uint8_t rop)
{
    std::uint8_t ink = 0;
    for (int bit = 0; bit < 8; ++bit)
        ink |= (~rop >> (7 - bit) & 1) << bit;
    return ink;
}

// The operation that remains when an operand has the same value in all bits: the code's bits for
// that value also take the places of those for the other.
constexpr std::uint8_t ropWithSource(std::uint8_t rop, bool source)
{
    return (rop >> (source ? 2 : 0) & 0x33) * 0x05;
}
constexpr std::uint8_t ropWithPattern(std::uint8_t rop, bool pattern)
{
    return (rop >> (pattern ? 4 : 0) & 0x0f) * 0x11;
}

constexpr std::uint8_t ropWithSourceInverted(std::uint8_t rop)
{
    return (rop & 0x33) << 2 | (rop & 0xcc) >> 2;
}

constexpr bool ropUsesSource(std::uint8_t rop)
{
    return ropWithSource(rop, false) != rop;
}
constexpr bool ropUsesPattern(std::uint8_t rop)
{
    return ropWithPattern(rop, false) != rop;
}

// Takes the bits of `ones` where `selector` has a 1, and those of `zeros` elsewhere.
constexpr std::uint32_t bitSelect(std::uint32_t selector, std::uint32_t ones, std::uint32_t zeros)
{
    return zeros ^ ((ones ^ zeros) & selector);
}

// One word of the result: the code is split by one operand after the other, until two entries of
// it are left. The compiler folds that into a few instructions.
template <std::uint8_t rop>
constexpr std::uint32_t ropOp(std::uint32_t d, std::uint32_t s, std::uint32_t p)
{
    if constexpr (ropUsesPattern(rop))
        return bitSelect(p, ropOp<ropWithPattern(rop, true)>(d, s, p),
                         ropOp<ropWithPattern(rop, false)>(d, s, p));
    else if constexpr (ropUsesSource(rop))
        return bitSelect(s, ropOp<ropWithSource(rop, true)>(d, s, p),
                         ropOp<ropWithSource(rop, false)>(d, s, p));
    else
        return (rop & 2 ? d : 0) | (rop & 1 ? ~d : 0);
}

// Word i of each row belongs to word i of `dst`, and no row overlaps `dst`. A row that the
// operation doesn't use may be null.
using DLblitKernel = void (*)(std::uint32_t *dst, const std::uint32_t *src,
                              const std::uint32_t *pattern, const std::uint32_t *maskRow,
                              int renderWords);

struct ROPtableRow {
    DLblitKernel ropBlit;        // changes all bits
    DLblitKernel ropBlitMasked;  // changes those that are set in `maskRow`
};

extern const std::array<ROPtableRow, 256> ROPtable;

// The words of a row that hold a run of pixels, and the run's bits in the first and the last.
struct DLwordRun {
    int first;
    int count;  // at least 1
    std::uint32_t leftMask;
    std::uint32_t rightMask;
};

// Applies an operation to a run. `dst` and the operands start at its first word; `maskRow` may be
// null. The kernel does whole words, and the bits outside the run are put back afterwards.
inline void DLXBlt32(std::uint8_t rop, const DLwordRun &run, std::uint32_t *dst,
                     const std::uint32_t *src, const std::uint32_t *pattern,
                     const std::uint32_t *maskRow)
{
    std::uint32_t &first = dst[0];
    std::uint32_t &last = dst[run.count - 1];
    std::uint32_t old_first = first;
    std::uint32_t old_last = last;
    const ROPtableRow &row = ROPtable[rop];
    (maskRow ? row.ropBlitMasked : row.ropBlit)(dst, src, pattern, maskRow, run.count);
    first = bitSelect(run.leftMask, first, old_first);
    last = bitSelect(run.rightMask, last, old_last);
}
