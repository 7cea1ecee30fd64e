// trapezon.h: rows whose left and right ends step from row to row.
#pragma once

#include <cstdint>

// Rows y to y + height - 1. The first spans xLeft to xRight, inclusive. From row r to the next,
// each edge moves by its dx, and by one more pixel when its step bit is set: bit (r mod 8), counted
// from the lowest, of byte (r div 8 - y div 8). An edge without step bits moves by its dx alone.
// The steps, and the ends of every row, fit 16 bits.
struct DLtrapezon {
    int y;
    int xLeft;
    int xRight;
    int height;
    int dxLeft;
    int dxRight;
    const std::uint8_t *leftBits = nullptr;
    const std::uint8_t *rightBits = nullptr;

    int lastRow() const { return y + height - 1; }

    // How many bytes of step bits an edge has.
    int stepBytes() const { return height > 1 ? ((y & 7) + (height - 1) + 7) / 8 : 0; }

    // The part from row `top` to row `bottom`. Its height is 0 when there is none.
    DLtrapezon rows(int top, int bottom) const;

    // Calls visit(y, xLeft, xRight) for each row, also where the edges have crossed.
    template <class Visitor>
    void forEachRow(Visitor visit) const
    {
        const DLtrapezon shape = *this;  // in registers, whatever the visitor writes to
        int left = shape.xLeft;
        int right = shape.xRight;
        for (int i = 0, bit = shape.y & 7; i < shape.height; ++i, ++bit) {
            visit(shape.y + i, left, right);
            if (i + 1 == shape.height)
                break;
            left += shape.dxLeft + stepBit(shape.leftBits, bit);
            right += shape.dxRight + stepBit(shape.rightBits, bit);
        }
    }

private:
    static int stepBit(const std::uint8_t *bits, int bit)
    {
        return bits ? bits[bit >> 3] >> (bit & 7) & 1 : 0;
    }
};
