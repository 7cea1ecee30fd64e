// entries.h: how a band stores the operations that it has recorded.
//
// Entries lie one behind the other in a chain of blocks. Each is a header and a payload, padded to
// 4 bytes. Pointers in a payload may therefore be misaligned, and payloads are copied in and out.
#pragma once

#include <cstdint>
#include <cstring>

#include "interpreter/render/display_list/context.h"

// Behind each opcode stands the type of its payload.
enum DLopcode : std::uint16_t {
    DLOP_NOP = 2,                       // a cancelled entry
    DLOP_SET_FILL_COLOR = 3,            // DLcolor
    DLOP_SET_FILL_GRADIENT = 4,         // DLgradient
    DLOP_SET_SCREEN = 5,                // one DLreference a screen
    DLOP_CLIP_PUSH = 6,                 // DLreference
    DLOP_CLIP_POP = 7,                  // none
    DLOP_SET_ROP = 8,                   // std::uint8_t
    DLOP_SET_TRANSPARENCY = 9,          // DLtransparency
    DLOP_SET_NEUTRAL_AXIS = 10,         // DLneutralAxis
    DLOP_DRAW_CHARACTER = 11,           // DLreference, then DLpointEntry
    DLOP_DRAW_PATCH = 12,               // DLreference
    DLOP_DRAW_RECTANGLE = 13,           // DLrectangleEntry
    DLOP_DRAW_TRAPEZON = 14,            // DLtrapezonEntry
    DLOP_DRAW_TRAPEZON_L = 15,          // the same, then the left step bits
    DLOP_DRAW_TRAPEZON_R = 16,          // the same, then the right step bits
    DLOP_DRAW_TRAPEZON_LR = 17,         // the same, then both
    DLOP_DRAW_XLINE = 18,               // DLxlineEntry
    DLOP_SET_FILL_PATTERN = 19,         // DLreference
    DLOP_SET_FILL_PATTERN_ORIGIN = 20,  // DLoriginEntry
    DLOP_SET_FILL_PATTERN_COLOR = 21,   // DLcolor
    DLOP_SET_STATE_PAIR = 30,           // DLstatePair
    DLOP_ERASE = 31                     // none
};

// The entry holds one reference to the object, unless it is null.
using DLreference = RefCountObject *;
using DLstatePair = std::array<std::uint8_t, 2>;

struct DLpointEntry {
    std::int16_t x, y;
};
struct DLoriginEntry {
    std::int32_t x, y;
};
struct DLrectangleEntry {
    std::int16_t x1, y1, x2, y2;
};
struct DLxlineEntry {
    std::int16_t y, x1, x2;
};
struct DLtrapezonEntry {
    std::int16_t y, xLeft, xRight, height, dxLeft, dxRight;
};

constexpr DLopcode DLtrapezonOpcode(const DLtrapezon &trapezon)
{
    if (trapezon.leftBits)
        return trapezon.rightBits ? DLOP_DRAW_TRAPEZON_LR : DLOP_DRAW_TRAPEZON_L;
    return trapezon.rightBits ? DLOP_DRAW_TRAPEZON_R : DLOP_DRAW_TRAPEZON;
}

struct DLentry {
    std::uint8_t *payload(std::size_t offset = 0)
    {
        return reinterpret_cast<std::uint8_t *>(this + 1) + offset;
    }

    template <class T>
    T get(std::size_t offset = 0)
    {
        T value;
        std::memcpy(&value, payload(offset), sizeof value);
        return value;
    }

    template <class T>
    void put(const T &value, std::size_t offset = 0)
    {
        std::memcpy(payload(offset), &value, sizeof value);
    }

    // The references come first in a payload.
    int referenceCount() const
    {
        if (opcode == DLOP_SET_SCREEN)
            return static_cast<int>((length - sizeof *this) / sizeof(DLreference));
        bool has_object = opcode == DLOP_CLIP_PUSH || opcode == DLOP_DRAW_CHARACTER ||
                          opcode == DLOP_DRAW_PATCH || opcode == DLOP_SET_FILL_PATTERN;
        return has_object ? 1 : 0;
    }

    template <class T>
    T *object(int index = 0)
    {
        return static_cast<T *>(get<DLreference>(index * sizeof(DLreference)));
    }

    // The shape of an entry with a trapezon opcode. Its step bits point into the entry.
    DLtrapezon trapezon()
    {
        auto [y, xLeft, xRight, height, dxLeft, dxRight] = get<DLtrapezonEntry>();
        DLtrapezon shape{y, xLeft, xRight, height, dxLeft, dxRight};
        const std::uint8_t *bits = payload(sizeof(DLtrapezonEntry));
        if (opcode == DLOP_DRAW_TRAPEZON_L || opcode == DLOP_DRAW_TRAPEZON_LR) {
            shape.leftBits = bits;
            bits += shape.stepBytes();
        }
        if (opcode == DLOP_DRAW_TRAPEZON_R || opcode == DLOP_DRAW_TRAPEZON_LR)
            shape.rightBits = bits;
        return shape;
    }

    DLopcode opcode;
    std::uint16_t length;  // bytes, with this header
};

struct DLblock {
    // With the allocator's own header, the record fills 11 units of 64 bytes exactly.
    static constexpr std::uint32_t capacity = 676;

    DLentry *entryAt(std::uint32_t offset) { return reinterpret_cast<DLentry *>(entries + offset); }

    DLblock *next;
    std::uint32_t used;
    alignas(4) std::uint8_t entries[capacity];
};
