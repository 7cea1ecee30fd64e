// Prints fonts and their caches, for developers.
#include "interpreter/fonts/scaler/soft_font.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"

namespace {

// By FontOrigin.
constexpr const char *origins[] = {"Unknown",  "ROM",         "Unknown", "Flash",
                                   "Download", "Copy/Assign", "Derived"};

// The names stand in the order of the PDIfontType values, with FONT_INTERNAL as the last that has
// one, so a new type needs its name here too. A higher value prints as Unknown instead of reading
// past the array.
const char *type_name(PDIfontType type)
{
    constexpr const char *names[] = {"7-bit", "8-bit", "PC", "Unknown", "internal"};
    return type <= FONT_INTERNAL ? names[type] : "Unknown";
}

// Only for bitmap fonts: a scalable font keeps design units in these fields. A pitch of 1105920
// font units gives 11059200 / 1105920 = 10 characters per inch, and a height of 1843200 gives
// 1843200 / 153600 = 12 points.
double pitch_or_points(const FONT &font)
{
    return font.spacingFixed ? font.charsPerInch() : font.points();
}

// Prints a heading above the first character of each page, which is 256 codes. Returns the number
// of characters.
int dump_characters(const PDIcharTable &table)
{
    // No page is -1, so the first character gets a heading whatever its code.
    int count = 0, last_page = -1;
    table.forEach([&](int code, const DLCharacter *character) {
        // Code 321 is on page 1, whose heading says 256 to 511. A heading appears once per page as
        // long as forEach() passes the codes of a page in a row.
        int page = code >> 8, first = code & ~0xff;
        if (page != last_page)
            BIOSprintf("\nCache page %d (character codes %d to %d)\n", page, first, first + 255);
        last_page = page;
        BIOSprintf("%4d)  %dx%d at %p\n", code, character->width, character->height,
                   character->bits);
        ++count;
    });
    return count;
}

void dump_selection(const FONT &font)
{
    constexpr const char *rotations[] = {"Portrait", "Rev landscape", "Rev portrait", "Landscape"};
    BIOSprintf("    Selection: Symbolset = %d (%d%c)\n", font.symbolSet,
               PDIsymbolSetNumber(font.symbolSet), PDIsymbolSetLetter(font.symbolSet));
    BIOSprintf("               Spacing   = %s\n", font.spacingFixed ? "Fixed" : "Proportional");
    // The size and the direction of a scalable font belong to its instances, which
    // PDIsfdumpInstance() prints.
    if (!font.scalable)
        BIOSprintf("               %s = %5.2f\n", font.spacingFixed ? "Pitch    " : "Points   ",
                   pitch_or_points(font));
    if (font.style <= 1)
        BIOSprintf("               Style     = %s\n", font.style ? "Oblique" : "Upright");
    else
        BIOSprintf("               Style     = %d\n", font.style);
    BIOSprintf("               Weight    = %d\n", font.weight);
    BIOSprintf("               Typeface  = %d\n", font.typeface);
    if (!font.scalable)
        BIOSprintf("               Rotation  = %s\n", rotations[font.Rot]);
    if (font.FontID.idType == STRINGID)
        BIOSprintf("               Font ID = %s\n", font.FontID.name.stringID.get());
    else
        BIOSprintf("               Font ID = %d\n", font.FontID.name.numericID);
}

void dump_flags(const FONT &font)
{
    const std::pair<const char *, int> flags[] = {
        {"Italics", font.italic},          {"serif", font.serif},
        {"Baseline", font.baseline},       {"UnderDist", font.underDist},
        {"Temporary", font.Temporary},     {"ScaleWidth", font.ScaleWidth},
        {"Def. primary", font.DefPrimary}, {"Def. secondary", font.DefSecondary},
        {"NoDerive", font.NoDerive}};
    const char *heading = " Flags:";
    for (auto [name, value] : flags) {
        // The format pads the empty heading of the later lines as well, which keeps the names in
        // one column.
        BIOSprintf("%-8s%-14s = %d\n", heading, name, value);
        heading = "";  // only the first line has one
    }
}

}  // namespace

void PDIfdump(const FONT *font)
{
    constexpr const char *states[] = {"Empty", "Used", "Del", "Derived"};
    BIOSprintf("Font %d (%.*s):\n    Status   = %s", font->ID, FONT_NAME(*font),
               states[font->Status]);
    // PDIfontPtr() gives null for NO_FONT, so a font without a parent skips this.
    if (const FONT *parent = PDIfontPtr(font->parent))
        BIOSprintf(" (from 0x%X (%.*s))", parent->ID, FONT_NAME(*parent));
    BIOSprintf("\n    Origin   = %s\n    Heads    = %p\n", origins[font->Origin], font->heads);
    BIOSprintf("    1st char = %d\n    NumChars = %d\n", font->FirstChar, font->NumChars);
    BIOSprintf("    %s, Type = %s\n", font->scalable ? "Scalable" : "Bitmap",
               type_name(font->fontType));
    dump_selection(*font);
    dump_flags(*font);
}

void PDIfdumpCache(const FONT *font, bool headerOnly)
{
    // The heading is one line put together by several calls; only the last one, with the size or
    // the word scalable, ends it.
    BIOSprintf("Font \"%.*s\", ID %d:  ", FONT_NAME(*font), font->ID);
    if (font->Status == StatDerived)
        BIOSprintf("derived from #%d;  ", font->parent);
    else
        BIOSprintf("%s;  ", origins[font->Origin]);
    BIOSprintf("typeface %d, weight %d%s, ", font->typeface, font->weight,
               font->italic ? " italic" : "");
    if (font->Rot != RotNone)
        BIOSprintf("angle %d, ", PDIdegrees(font->Rot));
    if (font->twoByte)
        BIOSprintf("two-byte, ");
    if (font->scalable)
        BIOSprintf("scalable\n");
    else
        BIOSprintf("%.3g %s\n", pitch_or_points(*font), font->spacingFixed ? "pitch" : "point");
    if (headerOnly)
        return;
    if (font->engineHandle.soft)
        PDIsclDumpIndex(font->engineHandle);
    // A scalable font has its characters in the instances and a bitmap font has them in tbheads,
    // so this loop serves the one kind and the test after it the other.
    for (const SFONT *instance = font->heads; instance; instance = instance->next)
        PDIsfdumpInstance(instance);
    // The call prints the characters while it counts them, and the message appears when it found
    // none.
    if (!font->scalable && dump_characters(font->tbheads) == 0)
        BIOSprintf("Nobody home!\n");
}

void PDIfdumpAll()
{
    for (const FONT *font : PDIfonts())
        PDIfdumpCache(font, false);
}

void PDIfdumpCurrent()
{
    // Without a current font this reports that there is no font -1.
    PDIfdumpID(PDIf ? PDIf->ID : NO_FONT);
}

void PDIfdumpID(int id)
{
    if (const FONT *font = PDIfontPtr(id))
        PDIfdumpCache(font, false);
    else
        BIOSprintf("There is no font %d\n", id);
}

void PDIfdumpKind()
{
    // Nothing is printed without a current font. isSoft() also holds for copies, so they count as
    // downloaded.
    if (PDIf)
        BIOSprintf("%.*s is... %s\n", FONT_NAME(*PDIf),
                   !PDIf->scalable  ? "\aNot scalable!"
                   : PDIf->isSoft() ? "downloaded"
                                    : "\aNot downloaded!");
}

void PDIsfdumpInstance(const SFONT *instance)
{
    const PDImatrix &m = instance->setting.matrix;
    // ptSize is in 1/40 point, so 480 prints as 12.
    BIOSprintf("Scaled font \"%.*s\", %.3g point at %d deg., matrix %.3g, %.3g, %.3g, %.3g:\n",
               FONT_NAME(*instance), instance->ptSize / SIZE_UNITS_PER_POINT,
               PDIdegrees(instance->rot), m.a, m.b, m.c, m.d);
    if (dump_characters(instance->chrheads) == 0)
        BIOSprintf("   No characters cached.\n");
}

void PDIsfdumpCurrent()
{
    if (PDIsf)
        PDIsfdumpInstance(PDIsf);
    else
        BIOSprintf("Sorry, there ain't one.\n");
}
