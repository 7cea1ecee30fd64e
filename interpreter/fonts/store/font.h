// font.h: the table of the fonts that PCL 5 and HP-GL/2 can select.
//
// Resident fonts have the IDs from 0 on, other fonts the lowest free one, and fonts downloaded
// under a number NUMERIC_BASE_ID plus that. Derived fonts and scaled instances are caches: any
// allocation may free those that aren't current.
#pragma once

#include <array>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/scaler/scaler.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/page/page_state.h"

constexpr int NO_FONT = -1;
constexpr int FALLBACK_FONT = 93;  // the resident bitmap font
constexpr int NUMERIC_BASE_ID = 100000;
constexpr int MAX_NUMERIC_ID = 32767;
constexpr std::uint16_t NO_NUMERIC_ID = 0xffff;

constexpr int FONT_UNITS_PER_INCH = 11059200;  // of an HMI, and a bitmap font's pitch and height
constexpr int FONT_UNITS_PER_POINT = FONT_UNITS_PER_INCH / 72;
constexpr int SIZE_UNITS_PER_POINT = 40;  // of the size of a scalable font

enum FontStatus : std::uint8_t { StatEmpty, StatUsed, StatDel, StatDerived };

enum FontOrigin : std::uint8_t {
    OrgNone,
    OrgRomSys,  // resident
    OrgCartridge,
    OrgFlash,    // mass storage
    OrgRamDLL,   // downloaded
    OrgRamCart,  // a copy
    OrgDerived,  // a bitmap font for another rotation or resolution
};

enum FontIDType : std::uint8_t { NUMERICID, STRINGID, INVALID_ID };

using PDIfontName = std::array<char, 16>;  // padded with blanks, not terminated

// A scalable font at one size and in one direction, with the characters rendered so far.
struct SFONT {
    SFONT *next;  // of the same font, the most recently used first
    PDIfontName name;
    PDIrotation rot;
    float ptSize;  // 1/40 point
    FRSsetting setting;

    std::int32_t hmi;    // font units
    std::int32_t ulpos;  // dots, of the underline below the baseline
    PDIcharTable chrheads;
    PDIcharTable borrowed;  // from another font, by Unicode value
};

struct FONT {
    std::int32_t ID;
    FontStatus Status;
    FontOrigin Origin;
    std::int32_t parent = NO_FONT;  // of a derived font or a copy
    PDIfontName name;

    // The number that the job made it under, or an alias that the job gave it later. INVALID_ID: it
    // has only its originalStringID. The texts are terminated, and the font frees them.
    struct {
        FontIDType idType;
        struct {
            std::uint16_t numericID = NO_NUMERIC_ID;
            PDIowned<char[]> stringID;
        } name;
    } FontID;
    PDIowned<char[]> originalStringID;  // the string ID or file that it was made from

    bool Temporary, DefPrimary, DefSecondary;
    bool scalable, spacingFixed, italic, serif;
    bool bound;       // to `symbolSet`
    bool twoByte;     // its codes aren't translated
    bool points72;    // else its point is 1/72.307 inch
    bool NoDerive;    // its style is locked
    bool ScaleWidth;  // only traced

    std::uint16_t symbolSet, typeface, style;
    std::int8_t weight;
    PDIfontType fontType;
    std::int32_t FirstChar, NumChars;

    // A bitmap font has its pitch and height in font units, as if its dots were those of the
    // device, and the next two in dots. A scalable font has its advance and its em here, and all
    // four in design units.
    std::int32_t pitch, height;
    std::int16_t baseline;
    std::int16_t underDist;  // positive below the baseline; of a scalable font, above it

    // Bitmap fonts.
    PDIrotation Rot;
    std::int16_t xres, yres;
    PDIcharTable tbheads;
    byte_span builtIn;  // the file that the resident font takes its characters from

    // Scalable fonts.
    FRSfonthandle engineHandle;
    std::uint8_t headerFormat;  // of a PCL 5 download and of its copies; 0 for others
    std::uint16_t capHeight;
    bool canOblique;
    std::uint16_t weightMask;  // the FRSweightBit() of each weight that it can be given
    PDIcollections charComplement;
    SFONT *heads;

    FONT *next;  // free for callers that list fonts

    bool isSoft() const { return Origin == OrgRamDLL || Origin == OrgRamCart; }
    bool isDerivedFrom(int id) const { return Origin == OrgDerived && parent == id; }
    double pointsPerInch() const { return points72 ? 72.0 : 72.307; }
    double charsPerInch() const { return double{FONT_UNITS_PER_INCH} / pitch; }  // bitmap fonts
    double points() const { return double(height) / FONT_UNITS_PER_POINT; }      // bitmap fonts
    PDIbitmapLayout layout() const { return {Rot, {xres, yres}}; }
};

// Builds the table with the resident fonts and registers its reclaimer, unless that is done.
// Returns their number, or 0 without memory. PDI1init() does so for PCL 5.
int PDI1fontinit();
bool PDIfontsReady();

// Frees the table with all fonts and downloaded symbol sets. PDI1quit() does so, too.
void PDIfdelder();

// Null for an ID that has no font, whatever its value.
FONT *PDIfontPtr(int id);

FONT *PDIfontAfter(int id);  // the font with the next higher ID, or null

// for (FONT *font : PDIfonts()) visits all fonts in the order of their IDs, derived ones too. Fonts
// may be deleted on the way.
struct PDIfonts {
    int first = 0, limit = INT32_MAX;  // of the IDs; the limit is excluded

    struct iterator {
        FONT *font;
        int limit;
        int id = font ? font->ID : limit;  // still known when the font has been deleted

        FONT *operator*() const { return font; }
        void operator++() { *this = {PDIfontAfter(id), limit}; }
        bool operator==(std::default_sentinel_t) const { return id >= limit; }
    };

    iterator begin() const { return {PDIfontAfter(first - 1), limit}; }
    std::default_sentinel_t end() const { return {}; }
};

int PDIfirstSoftID();                       // the number of resident fonts
int PDIfnameSearch(std::string_view name);  // NO_FONT when no font has it
void PDIfsetTemporary(int id, bool temporary);

// A terminated copy for FontID or originalStringID, or null.
PDIowned<char[]> PDIfcopyText(std::string_view text);

// The character of a bitmap font that is stored under the code, or null.
DLCharacter *PDIcget(FONT *font, std::uint16_t code);
