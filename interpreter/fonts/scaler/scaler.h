// scaler.h: turns the characters of scalable fonts into bitmaps, outlines and metrics.
//
// Every request names its font and size in an FRSsetting, so the scaler keeps nothing for its
// callers, and PCL 5, HP-GL/2 and PCL XL may take turns freely. It only caches open faces.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/device/matrix.h"

struct FRSresidentFont;
struct scl_font_idx;

enum FRSresult : int {
    FRS_OK = 0,
    FRS_BADFONT = 5,
    FRS_ILLEGALCODE = 6,
    FRS_LIMCHEK = PDI_LIMCHEK,  // no memory
    FRS_NOCHAR = 11,            // the character is missing, damaged or too large
    FRS_NOTSCALABLE = 12,
};

constexpr int FRS_EM = 2048;  // design units of resident fonts, and of all fonts of PCL XL

constexpr int FRS_INTERNAL_CODES = 1101;  // codes of a scalable font of the type FONT_INTERNAL

// One of the two is set, or neither for no font.
struct FRSfonthandle {
    const FRSresidentFont *resident;
    scl_font_idx *soft;  // downloaded, or from mass storage
};

// The bit of a weight in a font's weightMask.
constexpr std::uint16_t FRSweightBit(int weight)
{
    return 1u << std::clamp(weight + 8, 0, 15);
}

// Lengths are in design units.
struct FRSfontinfo {
    std::string_view name;
    std::uint16_t typeface, style;
    std::int8_t weight;
    std::uint16_t em, pitch, capHeight;
    std::int16_t baseline;
    std::int16_t underline;   // negative below the baseline
    std::uint16_t symbolSet;  // 0 for an unbound font
    PDIfontType fontType;
    std::uint16_t firstCode, lastCode;
    PDIcollections complement;  // a set bit is a collection of characters that it lacks
    bool monospaced, serif;
    bool points72;             // else its point is 1/72.307 inch
    bool canOblique;           // of two-byte fonts
    std::uint16_t weightMask;  // the FRSweightBit() of each weight that it can be given

    bool isUnbound() const
    {
        return fontType == FONT_UNBOUND_MSL || fontType == FONT_UNBOUND_UNICODE;
    }
    int lowestCode() const { return fontType == FONT_INTERNAL || isUnbound() ? 0 : firstCode; }
    int codeCount() const
    {
        return fontType == FONT_INTERNAL ? FRS_INTERNAL_CODES : lastCode + 1 - lowestCode();
    }
};

// A font at a size.
struct FRSsetting {
    FRSfonthandle font;
    PDImatrix matrix;  // design units with y upward, to device pixels
    float bold = 0;    // by how much of the em the glyphs grow
    bool oblique = false;

    // Full-width glyphs are turned by a quarter to the left, for text that runs down a column.
    bool vertical = false;
    bool substitute = false;  // the font's vertical glyphs replace horizontal ones
};

struct FRSchar {
    RefPtr<DLCharacter> image;  // null for a blank; its set width is left at 0
    PDIpoint advance;           // device pixels

    PDIglyph glyph() const { return image ? image->glyph() : PDIglyph{.kind = GLYPH_BLANK}; }
};

// In design units, along the baseline.
struct FRSextent {
    float advance, left, right;
};

// Users of the scaler: the first one opens the resident font files, the last one frees everything.
// False when the files are missing or damaged.
bool PDI1fontResourcesAcquire();
void PDI1fontResourcesRelease();

// Closes the cached faces, for the reclaimers. False when there were none, or one is in use.
bool FRSreleasefont();

// The resident fonts, by their position from 0. FRS_BADFONT after the last.
FRSresult FRSpclfindfont(int position, FRSfonthandle &handle, FRSfontinfo &info);
FRSresult FRSpclxlfindfont(int position, FRSfonthandle &handle, FRSfontinfo &info);

// Resident fonts take Unicode, the others their own codes. For a downloaded font, -u asks for the
// Unicode character u of a resident font that looks alike.
//
// FRSripchar() gives a bitmap, or an outline where that would be very large or memory is short.
FRSresult FRSripchar(const FRSsetting &setting, std::int32_t code, FRSchar &character);
FRSresult FRSoutline(const FRSsetting &setting, std::int32_t code, FRSchar &character);
FRSresult FRSmetrics(FRSfonthandle font, std::int32_t code, FRSextent &extent);
