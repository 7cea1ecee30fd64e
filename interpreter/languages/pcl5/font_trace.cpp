/*
 * Prints the steps of a font search as text: the request, the characters its symbol set requires,
 * and a line about a font with the reason given by the caller. Each public function checks the
 * trace switch first, so the helpers print unconditionally. They write fragments of a line, and
 * their callers supply the separators and line ends.
 */
#include "interpreter/languages/pcl5/font_trace.h"

#include "interpreter/languages/pcl5/state.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

bool is_traced()
{
    return DBGmask(DBGPCL) & PCL_TRACE_EVENTS;
}

void print_style(int style)
{
    // Only 0 and 1 have a word; larger values, which carry more than the posture, are printed as
    // numbers.
    if (style <= 1)
        BIOSprintf("Style=%s,", style ? "Obl." : "Uprt");
    else
        BIOSprintf("Style=%d,", style);
}

void print_symbol_set(int value)
{
    BIOSprintf("SymSet=%d%c", PDIsymbolSetNumber(value), PDIsymbolSetLetter(value));
}

// Takes font units. The pitch is a character width, so a wider character gives a smaller number.
void print_size(int pitch, int height)
{
    BIOSprintf("Ptch=%5.2f, Pts=%5.2f, ", HPCharactersPerInch(pitch), HPPoints(height));
}

// Shows the eight bytes in hexadecimal, as two groups of four. `before` and `after` carry the
// brackets and any line end.
void print_collections(const char *before, const PDIcollections &bits, const char *after)
{
    BIOSprintf("%s%02x%02x%02x%02x %02x%02x%02x%02x%s", before, bits[0], bits[1], bits[2], bits[3],
               bits[4], bits[5], bits[6], bits[7], after);
}

void print_bitmap_traits(const FONT &font)
{
    constexpr const char *rotations[] = {"0", "+90", "180", "-90"};
    // The rotation is used as an index without a check, so it must be from 0 to 3.
    BIOSprintf(" Rot=%s,", rotations[font.Rot]);
    if (font.spacingFixed)
        print_size(HPConvertedPitch(font), HPConvertedHeight(font));
    else
        BIOSprintf(" Pts=%5.2f,", HPPoints(HPConvertedHeight(font)));
}

}  // namespace

void HPTraceRequest(const HPFontDesc &request, bool includeBitmap, bool includeTwoByte)
{
    if (!is_traced())
        return;
    BIOSprintf("\nSearch for font:  ");
    print_symbol_set(request.symSet);
    BIOSprintf(" ");
    print_size(request.pitch, request.height);
    print_style(request.style);
    BIOSprintf(" space=%s, Typeface=%d, Weight=%d\n", request.fixed ? "fixed" : "prop.",
               request.typeface, request.weight);
    BIOSprintf("Include bitmap fonts in search: %s\n", includeBitmap ? "Yes" : "No!");
    BIOSprintf("Include two-byte fonts in search: %s\n", includeTwoByte ? "Yes" : "No!");
}

void HPTraceRequirements(PDIrequirements requirements)
{
    if (!is_traced())
        return;
    // Either kind of requirement may be absent, independently of the other, and is tested before
    // it is dereferenced.
    if (requirements.msl)
        print_collections("(", *requirements.msl, ")");
    else
        BIOSprintf(" ( No MSL reqs )");
    if (requirements.unicode)
        print_collections("  (", *requirements.unicode, ")\n");
    else
        BIOSprintf(" ( No Unicode reqs )\n");
}

void HPPrintFontInfo(const FONT &font, const char *prefix, const char *reason)
{
    if (!is_traced())
        return;
    BIOSprintf("%s%s: \"%.16s\" - %s%s", prefix, reason, font.name.data(),
               font.spacingFixed ? "Fixed " : "Prop. ", font.scalable ? "Scalable" : "Bitmap");
    // Resolution, rotation and size are properties of bitmap fonts only, as a scalable font takes
    // its size from the request.
    if (!font.scalable)
        BIOSprintf(" Resol=%d,", font.xres);
    BIOSprintf(" ");
    print_style(font.style);
    if (!font.scalable)
        print_bitmap_traits(font);
    BIOSprintf(" Typeface=%d, Weight=%d", font.typeface, font.weight);
    if (font.bound) {
        BIOSprintf(", ");
        print_symbol_set(font.symbolSet);
    }
    // Ends the line that all the calls above have built up.
    print_collections(", Char Comp=", font.charComplement, "\n");
}
