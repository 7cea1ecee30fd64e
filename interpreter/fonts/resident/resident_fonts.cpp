/*
 * Answers queries about the resident scalable fonts from constant tables. The two find functions
 * list the fonts by position and differ only in which of a font's names they report. A handle made
 * here points straight at a table entry, and the search functions return entries too, so these
 * stay valid for the whole run.
 */
#include "interpreter/fonts/resident/resident_fonts.h"

#include "interpreter/fonts/files/reader_at.h"
#include "interpreter/fonts/scaler/scaler.h"

namespace {

#include "catalogue.inc"  // resident_fonts and search_fonts, made by make_fonts.py

constexpr PDIcollections picture_complement{0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xfe};

FRSresult find_font(int position, const char *FRSresidentFont::*name, FRSfonthandle &handle,
                    FRSfontinfo &info)
{
    // Positions count from 0, and the first one past the end gives FRS_BADFONT, which is how a
    // caller's loop knows when to stop. The handle and info are then left unset.
    if (position < 0 || position >= std::ssize(resident_fonts))
        return FRS_BADFONT;
    const FRSresidentFont &font = resident_fonts[position];
    // A symbol set other than 0 binds the font to it, which settles both the font type and the
    // complement below.
    bool is_bound = font.symbolSet != 0;
    handle = {.resident = &font};
    info = {.name = font.*name,
            .typeface = font.typeface,
            .style = font.style,
            .weight = font.weight,
            .em = FRS_EM,
            .pitch = font.pitch,
            .capHeight = font.capHeight,
            .underline = font.underline,
            .symbolSet = font.symbolSet,
            .fontType = is_bound ? FONT_PC : FONT_UNBOUND_UNICODE,
            .lastCode = 255,
            .complement = is_bound ? picture_complement : FRS_TEXT_COMPLEMENT,
            .monospaced = font.monospaced,
            .serif = font.serif,
            .points72 = font.points72,
            .weightMask = FRSweightBit(font.weight)};
    return FRS_OK;
}

}  // namespace

constexpr std::span<const FRSresidentFont> FRSresidentFonts = resident_fonts;
constexpr std::span<const FRSresidentFont> FRSsearchFonts = search_fonts;

byte_span FRSfaceData(byte_span file, int number)
{
    constexpr int header_size = 8, entry_size = 8;
    // Entry 2 starts at 8 + 8 * 2 = 24: its offset is at 24 and its size at 28. The offset counts
    // from the start of the file.
    byte_reader entry = readerAt(file, header_size + entry_size * number);
    std::uint32_t offset = entry.be32(), size = entry.be32();
    return readerAt(file, offset).bytes(size);
}

FRSresult FRSpclfindfont(int position, FRSfonthandle &handle, FRSfontinfo &info)
{
    return find_font(position, &FRSresidentFont::pclName, handle, info);
}

FRSresult FRSpclxlfindfont(int position, FRSfonthandle &handle, FRSfontinfo &info)
{
    return find_font(position, &FRSresidentFont::xlName, handle, info);
}

// Only resident fonts name their successor by its index.
const FRSresidentFont *FFPCLnextSearchFont(const FRSresidentFont &font)
{
    if (font.nextSearch & FRS_SEARCH_ABSOLUTE)
        return &resident_fonts[font.nextSearch & 0xff];
    // The low byte is a signed distance: 0x02 leads two entries on and 0xff one back. The font
    // must therefore be the table's own element and not a copy.
    if (font.nextSearch & FRS_SEARCH_RELATIVE)
        return &font + static_cast<std::int8_t>(font.nextSearch);
    return nullptr;
}

const FRSresidentFont &FRSsubstituteFont(bool monospaced, int weight, bool serif)
{
    // The fonts of each kind are in the order serif, serif bold, sans-serif, sans-serif bold.
    constexpr int first_proportional = 1, first_monospaced = 6;
    // Proportional fonts take positions 1 to 4 and monospaced ones 6 to 9. A bold monospaced
    // sans-serif is at 6 + 2 + 1 = 9.
    int position = monospaced ? first_monospaced : first_proportional;
    if (!serif)
        position += 2;
    if (weight > 1)
        position += 1;
    return search_fonts[position];
}
