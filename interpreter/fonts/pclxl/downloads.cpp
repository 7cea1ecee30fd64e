// Downloaded fonts, with high bytes first:
//
//     header      format 0, orientation, symbol set (2), technology, variety, characters (2), and
//                 segments: an ID (2), a size (4) and data, up to the ID 0xffff
//     bitmap      format 0, class, left and top offset (2 each, signed), width and height (2 each),
//                 and rows of whole bytes
//     TrueType    format 1, class, size (2) from here on, and what the scaler takes
#include "interpreter/fonts/pclxl/font_table.h"
#include "interpreter/fonts/scaler/soft_font.h"

namespace {

using enum XLfontResult;

constexpr int truetype_technology = 1, bitmap_technology = 254;
constexpr int bitmap_format = 0, truetype_format = 1, highest_class = 2;
constexpr int unbound_set = PDIparseSymbolSet("1X");

// Kept as an ID rather than a pointer: XLfontPtr() gives null for XL_NO_FONT, and XLreadchar()
// then reports FontUndefined.
int XLdl = XL_NO_FONT;  // the font that receives characters

struct font_header {
    int format, orientation, symbolSet, technology, variety, characters;
};

XLfontResult result_of(FRSsegmentResult result)
{
    switch (result) {
        using enum FRSsegmentResult;
    case ok:
        return NoProblem;
    case unknownSegment:
        return IllegalFontSegment;
    case missingSegment:
        return MissingRequiredSegment;
    case badGalley:
        return IllegalGalleyCharacterSegment;
    case badGlobalData:
        return IllegalGlobalTrueTypeSegment;
    case badVerticalTx:
        return IllegalVerticalTxSegment;
    case badNullSegment:
        return IllegalNullSegmentSize;
    case badVerticalExclude:
        return IllegalVerticalExcludeSegment;
    case noMemory:
        return InsufficientMemory;
    }
    return InternalError;
}

XLfontResult XLssfadd(const font_header &header, byte_span segments, XLFontName name)
{
    if (header.variety != 0 || header.orientation != 0)
        return IllegalFontHeaderFields;
    FRSfonthandle handle{};
    if (FRSsegmentResult result = FRSsetdlxlfont(segments, header.characters, handle);
        result != FRSsegmentResult::ok)
        return result_of(result);
    int symbol_set = header.symbolSet == unbound_set ? 0 : header.symbolSet;
    if (!XLsfadd(name, XL_DOWNLOADED, handle, symbol_set))
        return InsufficientMemory;
    FONT_TRACE(TABLE, "XLssfadd added soft scalable font; character set %d (%d%c)\n",
               header.symbolSet, PDIsymbolSetNumber(header.symbolSet),
               PDIsymbolSetLetter(header.symbolSet));
    return NoProblem;
}

XLfontResult read_resolution(byte_reader in, PDIipoint &resolution)
{
    // Each segment is split off `in` whole, so the next ID is found even when its data isn't read,
    // as for VI. Of several BR segments the last counts.
    for (int id; (id = in.be16()) != FRS_NULL_SEGMENT;) {
        byte_reader segment = in.nested(in.be32());
        if (in.failed())
            return MissingRequiredSegment;
        if (id == FRSsegmentID("BR")) {
            resolution = {segment.be16(), segment.be16()};
            if (segment.failed() || segment.left() != 0 || resolution.x == 0 || resolution.y == 0)
                return IllegalBitmapResolutionSegment;
        } else if (id != FRSsegmentID("VI")) {
            return IllegalFontSegment;
        }
    }
    // Testing x is enough: the caller starts with zeros, and a BR segment with a zero in either
    // place was refused above.
    return resolution.x != 0 ? NoProblem : MissingRequiredSegment;
}

XLfontResult add_bitmap_font(const font_header &header, byte_span segments, XLFontName name)
{
    if (header.orientation > 3)
        return IllegalFontHeaderFields;
    PDIipoint resolution{};
    // Comes before the entry is made, so that a bad segment leaves no half-filled font in the
    // table.
    if (XLfontResult error = read_resolution(byte_reader(segments), resolution); error != NoProblem)
        return error;
    XLFONT *font = XLFreeFontEntry(name, XL_DOWNLOADED);
    if (!font)
        return InsufficientMemory;
    font->symbolSet = header.symbolSet;
    // Quarter turns are counted counter-clockwise, as in PDIbitmapHeader, hence the sign.
    font->layout = {PDIturns(-header.orientation), resolution};
    return NoProblem;
}

XLfontResult add_bitmap_character(XLFONT *font, std::uint16_t code, byte_reader in)
{
    // Braces fix the order of evaluation from left to right, which reads in sequence need;
    // arguments in parentheses wouldn't have it.
    PDIipoint offset{static_cast<std::int16_t>(in.be16()), static_cast<std::int16_t>(in.be16())};
    PDIipoint size{in.be16(), in.be16()};
    // Rows fill whole bytes: a width of 9 takes 2.
    std::size_t row_bytes = (size.x + 7) / 8;
    byte_span rows = in.bytes(row_bytes * size.y);
    if (in.failed())
        return MissingData;
    // Characters derived from an earlier download of this code must go, or show_derived() would
    // still find them. Truncated data has returned before this, and leaves the old character in
    // place.
    XLcpurge(font, code);
    constexpr int set_width = 0;  // the format has none
    RefPtr<DLCharacter> character = PDIcmake(size, offset, set_width, rows, row_bytes);
    return character && font->characters.store(code, std::move(character)) ? NoProblem
                                                                           : InsufficientMemory;
}

XLfontResult XLscadd(XLFONT *font, std::uint16_t code, byte_span data)
{
    // Six bytes of class 0 go on to the scaler; six of class 1 or 2, or seven of any class, are
    // accepted and dropped.
    constexpr std::size_t empty_of_class_0 = 6, shortest_of_others = 8;
    // The size counts from its own first byte, so the two bytes before it are added: a size of 4
    // means 6 in all. subspan() needs two bytes, which XLreadchar() has checked.
    std::size_t expected = byte_reader(data.subspan(2)).be16() + 2;
    if (data.size() < empty_of_class_0 || data.size() != expected)
        return data.size() > expected ? ExtraData : MissingData;
    // What is too short for a glyph is accepted, but not stored.
    if (data.size() < shortest_of_others && (data[1] != 0 || data.size() != empty_of_class_0))
        return NoProblem;
    auto [result, affects_others] = PDIsclinsert(font->engineHandle, code, data);
    // Purges before looking at the result, so also when the insertion failed; affects_others tells
    // whether more than this code is concerned.
    XLcpurge(font, code, affects_others);
    switch (result) {
    case FRS_OK:
        return NoProblem;
    case FRS_ILLEGALCODE:
        return TooManyCharacters;
    case FRS_LIMCHEK:
        return InsufficientMemory;
    default:
        return IllegalCharacterData;
    }
}

}  // namespace

XLfontResult XLreadfontheader(byte_span data, XLFontName name)
{
    byte_reader in(data);
    font_header header{in.u8(), in.u8(), in.be16(), in.u8(), in.u8(), in.be16()};
    if (header.format == 0 && header.technology == truetype_technology)
        return XLssfadd(header, in.rest(), name);
    if (header.format == 0 && header.technology == bitmap_technology)
        return add_bitmap_font(header, in.rest(), name);
    return IllegalFontHeaderFields;
}

XLfontResult XLbegincharfont(XLFontName name)
{
    const XLFONT *font = XLfontPtr(XLSearchMassFont(name));
    // XLdl changes only on success; a refused name leaves the font chosen before.
    if (!font || font->origin != XL_DOWNLOADED)
        return font ? CannotReplaceCharacter : FontUndefined;
    XLdl = font->ID;
    return NoProblem;
}

XLfontResult XLreadchar(byte_span data, std::uint16_t code)
{
    XLFONT *font = XLfontPtr(XLdl);
    if (!font)
        return FontUndefined;
    byte_reader in(data);
    int format = in.u8(), character_class = in.u8();
    if (in.failed())
        return MissingData;
    if (format > truetype_format)
        return UnsupportedCharacterFormat;
    // Bitmap characters need a font of dots, and TrueType ones a scalable font: format 0 with
    // `scalable` true compares equal and is refused.
    if ((format == bitmap_format) == font->scalable)
        return FSTMismatch;
    if (character_class > highest_class)
        return UnsupportedCharacterClass;

    // XLscadd() takes the data from the format byte on, as its checks and the scaler count from
    // there; the reader for bitmaps already stands behind format and class.
    return font->scalable ? XLscadd(font, code, data) : add_bitmap_character(font, code, in);
}

void XLendcharfont()
{
    XLdl = XL_NO_FONT;
}

XLfontResult XLremovefont(XLFontName name, XLFontRecord &current)
{
    XLFONT *font = XLfontPtr(XLSearchMassFont(name));
    if (!font)
        return UndefinedFontNotRemoved;
    if (font->origin != XL_DOWNLOADED)
        return font->origin == XL_RESIDENT ? InternalFontNotRemoved : MassStorageFontNotRemoved;
    // Both IDs are cleared while font->ID can still be read, before the font's data goes;
    // otherwise `current` and XLdl would name a font that is gone.
    if (current.fontID == font->ID)
        current.fontID = XL_NO_FONT;
    if (XLdl == font->ID)
        XLendcharfont();
    XLremovescData(font);
    return NoProblem;
}
