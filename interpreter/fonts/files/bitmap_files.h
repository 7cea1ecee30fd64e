// bitmap_files.h: reads the two kinds of bitmap font files: built-in ones, and those on mass
// storage.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"

// What describes a bitmap font, from a file or from a download.
struct PDIbitmapHeader {
    std::string_view name;
    PDIfontType fontType;
    bool proportional;
    bool derivable;
    std::uint16_t symbolSet, typeface, style;
    std::int8_t weight;
    std::uint8_t orientation;  // as PCL counts: 0 to 3, counter-clockwise
    PDIipoint resolution;
    std::int32_t pitch, height;  // 1/1024 dot: quarter dots * 256 + the extension
    std::int16_t baseline;
    std::int8_t underlinePosition;      // dots, negative below the baseline
    std::uint16_t firstCode, lastCode;  // of files only

    PDIbitmapLayout layout() const { return {PDIturns(-orientation), resolution}; }
};

// The header of the resident font, whose codes are indexes of PDIinternalSet. A damaged file is
// fatal.
PDIbitmapHeader PDIfbuiltInHeader(byte_span file);

// A character of the resident font, which is made at first use and kept in `table`. Null without
// memory, and for an index that the font doesn't have.
DLCharacter *PDIfbuiltInChar(byte_span file, PDIcharTable &table, std::uint16_t index);

// The header of a font on mass storage. None for a file of another kind, or a damaged one.
std::optional<PDIbitmapHeader> PDIfmassHeader(byte_span file);

// Stores all characters of a font on mass storage but the damaged ones. False without memory.
bool PDIfmassChars(byte_span file, const PDIbitmapHeader &header, PDIcharTable &table);
