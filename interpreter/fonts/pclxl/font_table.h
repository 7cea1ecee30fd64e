// font_table.h: the inside of PCL XL's font table, for the sources of this folder.
//
// A font's ID is its index. An instance is a font at one size or in one direction, with the
// characters made so far. Any allocation may free those characters, and all instances but the
// current one.
#pragma once

#include <cstdint>

#include "interpreter/fonts/characters/character.h"
#include "interpreter/fonts/pclxl/xl_fonts.h"
#include "interpreter/fonts/scaler/scaler.h"
#include "interpreter/fonts/trace.h"

// What sets an instance apart: the layout for a bitmap font, all else for a scalable one.
struct XLshape {
    PDIbitmapLayout layout{};
    std::array<float, 4> matrix{};  // a, b, c and d of a PDImatrix
    float bold = 0;
    bool vertical = false, substitute = false;

    bool operator==(const XLshape &) const = default;
};

struct XLinstance {
    XLshape shape;
    XLinstance *next;  // of the same font, the most recently used first
    PDIcharTable characters;
};

// Fonts from XL_DOWNLOADED on come from the job.
enum XLfontOrigin : std::uint8_t { XL_RESIDENT, XL_MASS_STORAGE, XL_DOWNLOADED, XL_PCL_FONT };

struct XLFONT {
    XLFontName name() const { return {{nameBytes.get(), nameSize}, nameIsTwoByte}; }

    std::int32_t ID;
    XLfontOrigin origin;
    PDIowned<std::uint8_t[]> nameBytes;  // of a PCL font, its selection string
    std::size_t nameSize;
    bool nameIsTwoByte;
    std::uint16_t symbolSet = 0;  // 0 when it isn't bound to one
    XLinstance *instances = nullptr;

    bool scalable = false;
    FRSfonthandle engineHandle{};

    // Bitmap fonts.
    PDIbitmapLayout layout{};
    PDIcharTable characters;
    byte_span builtIn;  // the file that the resident one takes its characters from
};

// The font that DeriveBitmapFont() has prepared, and its instance. Both are null when there is
// none, and the instance also when it was discarded.
extern XLFONT *XLf;
extern XLinstance *XLsf;

XLFONT *XLfontPtr(int id);  // null for an ID without a font
int XLfontCount();          // of IDs, the free ones included

// Frees nothing: fills a free entry for a new font, with a copy of the name. Null without memory
// or a free entry.
XLFONT *XLFreeFontEntry(XLFontName name, XLfontOrigin origin);

// The same for a font of the scaler. The entry takes over a soft handle, which is freed on failure.
XLFONT *XLsfadd(XLFontName name, XLfontOrigin origin, FRSfonthandle handle, int symbolSet);

void XLremovescData(XLFONT *font);  // frees the font and its entry

// Makes the instance current, and creates it if need be. False without memory.
bool XLuseInstance(XLFONT *font, const XLshape &shape);

// Drops the cached images of a character, and with `others` those of the whole font.
void XLcpurge(XLFONT *font, std::uint16_t code, bool others = false);

bool XLsameName(XLFontName a, XLFontName b);

constexpr std::string_view XL_LINE_PRINTER = "Line Printer    ";  // the resident bitmap font
