// resident_fonts.h: the catalogue of the resident outline fonts, and the files that are built in.
//
// make_fonts.py makes both from catalogue.txt. A file of outline fonts holds whole OpenType and
// TrueType faces, and its numbers are big-endian:
//
//     "PFRc", the number of faces (2 bytes), CR LF
//     for each face its offset and its size (4 bytes each)
//     the faces
//     the size of the file (3 bytes), "$PFR$"
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/runtime/files/fs_rom.h"

inline constexpr std::array FRSfontFiles = {"PCL_FFi.pfr", "plugin.pfr"};

struct FRSfaceID {
    std::uint8_t file, number;

    bool operator==(const FRSfaceID &) const = default;
};

// The face of that number in a file of outline fonts.
byte_span FRSfaceData(byte_span file, int number);

// The complement of the text fonts: a set bit is a collection of characters that they lack. The
// last three bits say that they are indexed by Unicode.
constexpr PDIcollections FRS_TEXT_COMPLEMENT{0xff, 0xff, 0xff, 0xff, 0x00, 0x23, 0xff, 0xfe};

constexpr int FRS_ADVANCE_EM = 26458;  // units to the em, as in groff's metrics

// The low 12 bits of a typeface are its family; the others say who made it.
enum FRSfamily : std::uint16_t {
    FRS_FAMILY_LINE_PRINTER = 0,
    FRS_FAMILY_COURIER = 3,
    FRS_FAMILY_HELVETICA = 4,
    FRS_FAMILY_PALATINO = 15,
    FRS_FAMILY_AVANT_GARDE = 31,
    FRS_FAMILY_DINGBATS = 45,
    FRS_FAMILY_BOOKMAN = 47,
    FRS_FAMILY_NEW_CENTURY_SCHOOLBOOK = 127,
    FRS_FAMILY_ARIAL = 218,
    FRS_FAMILY_SYMBOL = 302,
    FRS_FAMILY_TIMES = 517,
    FRS_FAMILY_WINGDINGS = 2730,
};

constexpr FRSfamily FRSfamilyOf(std::uint16_t typeface)
{
    return static_cast<FRSfamily>(typeface & 0xfff);
}

constexpr std::uint16_t FRS_COURIER = 4099, FRS_COURIER_PS = 24579, FRS_LETTER_GOTHIC = 4102;
constexpr std::uint16_t FRS_ARIAL = 16602;

// The typefaces that have only Arabic or only Hebrew letters.
constexpr std::uint16_t FRS_NASKH = 4124, FRS_KOUFI = 4264, FRS_RYADH = 4859;
constexpr std::uint16_t FRS_MIRYAM = 16584, FRS_DAVID = 16585, FRS_NARKIS = 16587;

// A character that the face has under another code, or that is stretched to the typeface's advance.
struct FRSresidentGlyph {
    std::uint16_t unicode, faceCode;
    std::uint16_t advance;  // in 1/FRS_ADVANCE_EM of the em; 0 for the face's own
};

// A search word says where a missing character is searched next: nowhere, in the resident font
// whose index is the low byte, or in the font at that signed distance in the same list.
constexpr std::uint16_t FRS_SEARCH_END = 0x100;
constexpr std::uint16_t FRS_SEARCH_ABSOLUTE = 0x200;
constexpr std::uint16_t FRS_SEARCH_RELATIVE = 0x400;

struct FRSresidentFont {
    const char *pclName, *xlName;  // padded with blanks to 16 characters
    const char *faceName;
    std::uint16_t typeface, style;
    std::int8_t weight;
    std::uint16_t symbolSet;         // of a picture font, else 0
    std::uint16_t pitch, capHeight;  // in 2048 units to the em
    std::int16_t underline;
    bool monospaced, serif;
    bool points72;                             // else its point is 1/72.307 inch
    bool slanted;                              // its faces must be made oblique
    bool scriptOnly;                           // it has no Latin, Greek or Cyrillic letters
    std::uint16_t nextSearch;                  // a search word
    std::array<FRSfaceID, 3> faces;            // its own, then those for rare characters
    std::span<const FRSresidentGlyph> glyphs;  // sorted
};

// The resident fonts, by their ID in PCL 5; and the fonts that lend characters to downloaded ones.
extern const std::span<const FRSresidentFont> FRSresidentFonts;
extern const std::span<const FRSresidentFont> FRSsearchFonts;

// The font in which a character that `font` lacks is searched next, or null.
const FRSresidentFont *FFPCLnextSearchFont(const FRSresidentFont &font);

// The one of FRSsearchFonts that looks most like a downloaded font.
const FRSresidentFont &FRSsubstituteFont(bool monospaced, int weight, bool serif);

// The files of all resident fonts, for the ROM volume.
std::span<const ROMfile> PDIbuiltInFiles();
