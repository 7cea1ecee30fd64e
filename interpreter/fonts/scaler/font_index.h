// font_index.h: what the scaler keeps of a soft font. For this folder only.
#pragma once

#include <array>
#include <optional>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/scaler/truetype.h"

constexpr std::uint32_t FRS_TRACE = 1;  // the scaler's trace level, in the module DBGFONTFUSION

// Begins a block of memory, in which a copy of downloaded data follows it. Copies of a font share
// the block.
struct scl_block : RefCountObject {
    byte_span bytes;
};

struct scl_glyph {
    std::uint16_t glyph_id;
    byte_span outline;                 // as in a "glyf" table
    std::optional<TTmetrics> metrics;  // else the font's tables have them
};

struct scl_chr_type : scl_block {
    scl_glyph glyph;
    bool hasCode;
};

// A block with a copy of the data. Null without memory.
template <class Block>
RefPtr<Block> sclCopyBlock(byte_span data)
{
    void *memory = PDI1fontAlloc(sizeof(Block) + data.size());
    if (!memory)
        return nullptr;
    auto *block = new (memory) Block{};
    block->refCount = 1;
    block->release = [](RefCountObject *dead, const char *, int) { PDI1fontFree(dead); };
    auto *copy = reinterpret_cast<std::uint8_t *>(block + 1);
    block->bytes = {copy, std::ranges::copy(data, copy).out};
    return RefAdopt(block);
}

enum class FRSfontKind { pcl, pclxl, massStorage };

// The spans point into `segments`, or into the file.
struct scl_font_header {
    FRSfontKind kind;
    std::array<char, 16> name{};
    int em = FRS_EM;
    int limit = 0;                                           // the most characters with a code
    const FRSresidentFont *searchFont = &FRSsearchFonts[0];  // for characters that it lacks
    RefPtr<scl_block> segments;
    TTtables tables;
    byte_span galley, verticalGlyphs;  // the segments "GC" and "VT"

    // The character map of a font file: a list of codes, or for a bound font a table from the first
    // code on.
    byte_span codeList, codeTable;
    std::uint16_t firstCode = 0, lastCode = 0;
};

struct scl_font_idx : scl_font_header {
    PDIcodeTable<scl_chr_type> characters;  // by code
    PDIcodeTable<scl_chr_type> glyphs;      // by glyph ID, for composite glyphs
    int num_chr = 0;                        // characters with a code

    std::optional<scl_glyph> byGlyphID(std::uint16_t id) const;

    // What is drawn for the code: its own glyph or the galley character's, or the vertical twin.
    std::optional<scl_glyph> byCode(std::uint16_t code, bool vertical) const;

    TTmetrics metrics(const scl_glyph &glyph) const
    {
        return glyph.metrics.value_or(tables.metrics(glyph.glyph_id));
    }
};

// A font without characters. Null without memory.
scl_font_idx *sclCreateFont(const scl_font_header &header);
