// character.h: the image of one character, shared by the font caches and the display list.
#pragma once

#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/fonts/characters/code_table.h"
#include "interpreter/graphics/text/glyph.h"
#include "interpreter/render/display_list/sources.h"

constexpr int MAX_CHARACTER_SIZE = 0x7fff;  // dots, in each direction

// A set width is a character's advance, in 1/1200 inch. A piu is 1/7200 inch.
constexpr int SET_WIDTH_PER_INCH = 1200;
constexpr int PIU_PER_SET_WIDTH = 6;

// A glyph with its place and its advance. Its words follow the record in the same block.
struct DLCharacter : DLchar {
    std::int32_t xOffset;  // from the reference point to the left column
    std::int32_t yOffset;  // from the reference point up to the top row
    std::uint32_t wordCount;
    std::uint16_t setWidth;
    std::uint8_t setWidthFine;  // the rest of the advance, in piu
    bool FRSdata;               // the words are an outline stream; such records aren't cached

    std::span<std::uint32_t> words() const { return {bits, wordCount}; }
    std::uint32_t *row(int y) const { return bits + y * (widthBytes / 4); }
    PDIipoint size() const { return {width, height}; }
    int advance_piu() const { return setWidth * PIU_PER_SET_WIDTH + setWidthFine; }
    void set_advance_piu(int piu)
    {
        setWidth = piu / PIU_PER_SET_WIDTH;
        setWidthFine = piu % PIU_PER_SET_WIDTH;
    }

    // Fonts code a space as an empty bitmap, or as one of a single blank word.
    bool hasInk() const { return FRSdata || wordCount > 1 || (wordCount == 1 && bits[0] != 0); }

    PDIglyph glyph() const;  // valid while the record lives
};

using PDIcharTable = PDIcodeTable<DLCharacter>;

// A white bitmap, or room for an outline stream. Null without memory or beyond the largest size.
RefPtr<DLCharacter> PDIcblank(PDIipoint size);
RefPtr<DLCharacter> PDIcoutline(PDIipoint size, std::size_t words);

// A character from rows of `rowBytes` bytes, the leftmost pixel in the highest bit. Missing rows
// are white, and bits beyond the width are ignored.
RefPtr<DLCharacter> PDIcmake(PDIipoint size, PDIipoint offset, int setWidth, byte_span rows,
                             std::size_t rowBytes);

// Draws it with the top left of its box at `corner`, in dots from the corner of the logical page
// along the device's axes. DL_UNCHANGED without ink, and for a bitmap that lies outside.
DLresult PDIcdraw(DLCharacter *character, PDIipoint corner);

// How the characters of a bitmap font lie on the page.
struct PDIbitmapLayout {
    PDIrotation rotation;
    PDIipoint resolution;  // along the axes of the text

    bool operator==(const PDIbitmapLayout &) const = default;
};

// The character turned and scaled for another layout, or `source` itself where nothing changes.
// Null without memory, or beyond the largest size.
RefPtr<DLCharacter> PDIfderivechar(DLCharacter *source, PDIbitmapLayout from, PDIbitmapLayout to);

// Whether characters that are enlarged by exactly two get smooth edges.
void PDI1fontSmoothing(bool on);
