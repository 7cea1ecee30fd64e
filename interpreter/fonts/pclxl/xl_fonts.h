// xl_fonts.h: the fonts of PCL XL: selection by name, downloads, and the drawing of characters.
//
// PDI1init() builds the table and PDI1quit() frees it. Names and downloaded data are copied.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "common/base/bytes/byte_reader.h"
#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/device/matrix.h"

// The values are those of XLerror, as which the caller reports them. It adds the font's name, and
// for SymbolSetRemapUndefined the symbol set too.
enum class XLfontResult : int {
    NoProblem = -1,
    UndefinedFontNotRemoved = 4,
    InternalFontNotRemoved = 5,
    MassStorageFontNotRemoved = 6,
    CourierSubstituted = 11,
    SymbolSubstituted = 12,
    WingdingsSubstituted = 13,
    InsufficientMemory = 23,
    NoCurrentFont = 34,
    ExtraData = 37,
    MissingData = 40,
    FontNameAlreadyExists = 44,  // found by the caller
    CannotReplaceCharacter = 45,
    FontUndefined = 46,
    FontUndefinedNoSubstituteFound = 47,
    SymbolSetRemapUndefined = 48,
    FSTMismatch = 61,
    UnsupportedCharacterClass = 62,
    UnsupportedCharacterFormat = 63,
    IllegalCharacterData = 64,
    IllegalFontData = 65,
    IllegalFontHeaderFields = 66,
    IllegalNullSegmentSize = 67,
    IllegalFontSegment = 68,
    MissingRequiredSegment = 69,
    IllegalGlobalTrueTypeSegment = 70,
    IllegalGalleyCharacterSegment = 71,
    IllegalVerticalTxSegment = 72,
    IllegalVerticalExcludeSegment = 73,
    IllegalBitmapResolutionSegment = 74,
    InternalError = 75,
    TooManyCharacters = 77,  // shares its text with IllegalPageRotation
};

constexpr int XL_NO_FONT = -1;

struct XLFontName {
    byte_span bytes;
    bool twoByte = false;  // its elements have 16 bits, in any fixed byte order
};

enum XLcharTransform : std::uint16_t { XL_CHAR_NONE, XL_CHAR_ANGLE, XL_CHAR_SCALE, XL_CHAR_SHEAR };

// The text part of the graphics state.
struct XLFontRecord {
    std::int32_t fontID = XL_NO_FONT;
    CHARSET charset = CSET_NONE;
    float size = 83.3333f;  // user units
    float angle = 0;        // degrees, counter-clockwise
    PDIpoint scale{1, 1};
    PDIpoint shear{0, 0};
    float bold = 0;           // by how much of the em the glyphs grow
    bool substitute = false;  // vertical glyphs replace horizontal ones
    bool vertical = false;    // the writing mode

    // In the order in which they were set; the last one acts on the glyph first.
    std::array<XLcharTransform, 3> order{};
};

bool XLfontinit();  // does nothing when the table exists; false without memory
void XLfontterm();

// The font of that name, which is loaded from mass storage if need be, or XL_NO_FONT.
int XLSearchMassFont(XLFontName name);

// Sets the record's font and charset. It does so too when it warns of a substitute.
XLfontResult XLresolvefont(int symbolSet, XLFontName name, XLFontRecord &record);

// Prepares the record's font, scalable or bitmap, for the characters that follow. The two matrices
// map user space to device space: now, and at the start of the page.
XLfontResult DeriveBitmapFont(const XLFontRecord &record, const PDImatrix &ctm,
                              const PDImatrix &pageDefaultCtm);

// Draws a character of the derived font at the current point, which stays where it is.
XLfontResult XLshowchar(int code, const XLFontRecord &record);

// Appends its outline to the current path instead, for a position in device space.
XLfontResult XLoutline(int code, const XLFontRecord &record, PDIpoint position);

// For the error page, whose units are 1/600 inch: prints with the derived font from (x, y), at the
// pitch of the line printer font.
void XLPrintChar(float x, float y, std::string_view text);

// Downloads. The data is as it came in the stream. A header makes a font. Characters go to the font
// of the last XLbegincharfont(), until XLendcharfont().
XLfontResult XLreadfontheader(byte_span header, XLFontName name);
XLfontResult XLbegincharfont(XLFontName name);
XLfontResult XLreadchar(byte_span data, std::uint16_t code);
void XLendcharfont();

// Removes a downloaded font. `current` names no font afterwards if it named this one.
XLfontResult XLremovefont(XLFontName name, XLFontRecord &current);
void XLfdeldownloaded();  // the entries of PCL fonts too

// Discards all instances but the current one, which only loses its characters; with `all`, that one
// too. True when there were any.
bool XLfdelunused(bool all);

// An entry that stands for the font which a PCL selection string chooses, or XL_NO_FONT. Its
// characters come from the current font of PCL 5.
int XLfaddPCLfont(byte_span selection);
bool XLisPCLfont(int fontID);
byte_span XLgetPCLfontName(int fontID);  // the selection string
