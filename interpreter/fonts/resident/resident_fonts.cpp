#include "interpreter/fonts/resident/resident_fonts.h"

#include "interpreter/fonts/scaler/scaler.h"

namespace {

#include "catalogue.inc"  // resident_fonts and search_fonts, made by make_fonts.py

constexpr PDIcollections picture_complement{0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xfe};

FRSresult find_font(int position, const char *FRSresidentFont::*name, FRSfonthandle &handle,
                    FRSfontinfo &info)
{
    if (position < 0 || position >= std::ssize(resident_fonts))
        return FRS_BADFONT;
    const FRSresidentFont &font = resident_fonts[position];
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
            .weightMask = static_cast<std::uint16_t>(1 << (font.weight + 8))};
    return FRS_OK;
}

}  // namespace

constexpr std::span<const FRSresidentFont> FRSresidentFonts = resident_fonts;
constexpr std::span<const FRSresidentFont> FRSsearchFonts = search_fonts;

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
    if (font.nextSearch & FRS_SEARCH_RELATIVE)
        return &font + static_cast<std::int8_t>(font.nextSearch);
    return nullptr;
}

// From 1 on stand the proportional fonts, from 6 on the monospaced ones, both in the same order:
// serif, serif bold, sans-serif, sans-serif bold.
const FRSresidentFont &FRSsubstituteFont(bool monospaced, int weight, bool serif)
{
    return search_fonts[(monospaced ? 6 : 1) + (weight > 1) + (serif ? 0 : 2)];
}
