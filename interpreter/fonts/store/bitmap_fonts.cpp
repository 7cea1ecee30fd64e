// Bitmap fonts: adding them, deriving them for other layouts, and copying them.
#include <algorithm>
#include <cctype>
#include <cstdio>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/soft_fonts.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/page/page_state.h"

namespace {

// Pitch and height in a header count in 1/1024 of a dot.
constexpr int header_units_per_dot = 1024;
constexpr int most_initials = 5;
constexpr int blank_index = 0;  // in PDIinternalSet

int font_units(std::int64_t header_units, int resolution)
{
    // Multiplies before dividing, in 64 bits, so that neither the fraction of a dot nor the high
    // bits are lost. 51200 header units at 300 dots per inch are 50 dots, or a sixth of an inch.
    // The resolution must not be 0.
    std::int64_t units = header_units * FONT_UNITS_PER_INCH / (resolution * header_units_per_dot);
    return std::clamp<std::int64_t>(units, 0, PDI_COORDINATE_LIMIT);
}

int code_count(PDIfontType type)
{
    return type == FONT_INTERNAL ? CsetSize : type == FONT_7BIT ? 128 : 256;
}

// Derived fonts are created without a numeric ID, so only the unnumbered ones are searched.
FONT *find_derived(const FONT *base, PDIbitmapLayout layout)
{
    for (FONT *font : PDIunnumberedFonts())
        if (font->isDerivedFrom(base->ID) && font->layout() == layout)
            return font;
    return nullptr;
}

// Needs the base's name still in the font, and its final pitch, height and rotation, because all
// of them go into the new name.
void name_derived(FONT &font)
{
    char size[32];
    if (font.spacingFixed)
        std::snprintf(size, sizeof size, " %.3g (%.3g)", font.charsPerInch(), font.points());
    else
        std::snprintf(size, sizeof size, " %.3g", font.points());
    font.name = PDIfshortName(font.name, size, font.Rot);
}

// The copy has the characters under the codes of the current symbol set.
bool share_translated(FONT &source, FONT &copy)
{
    // Relies on the order of the enumerators: a type above FONT_PC is cut down to it.
    copy.fontType = std::min(PDIcurrentSymbolSet().type, FONT_PC);  // 7-bit, 8-bit or PC
    copy.NumChars = code_count(copy.fontType);
    for (int code = 0; code < copy.NumChars; ++code) {
        // The source is indexed by PDIinternalSet, so each code is translated first. A code whose
        // index is a marker stays empty, except for the blank, which has a place of its own in the
        // set.
        std::int32_t index = PDI1xlat(code);
        if (PDIisMarker(index) && index != CHAR_BLANK)
            continue;
        DLCharacter *character = PDIcget(&source, index == CHAR_BLANK ? blank_index : index);
        // The characters are shared by reference. On failure the copy is left half filled, and
        // clone_bitmap() destroys it.
        if (!character || !copy.tbheads.store(code, RefShare(character)))
            return false;
    }
    return true;
}

FONT *clone_bitmap(FONT &source)
{
    FONT *copy = PDIfcreate();
    if (!copy)
        return nullptr;
    PDIfcopyTraits(source, *copy);
    // These follow PDIfcopyTraits(), which would otherwise overwrite `bound` with the source's
    // value. share_translated() likewise replaces the type and number of characters just copied.
    copy->Origin = OrgRamCart;
    copy->parent = source.ID;
    copy->bound = true;
    if (source.fontType == FONT_INTERNAL ? share_translated(source, *copy)
                                         : copy->tbheads.share(source.tbheads))
        return copy;
    PDIfdestroy(copy);
    return nullptr;
}

}  // namespace

FONT *PDIfaddBitmap(const PDIbitmapHeader &header, FontOrigin origin, std::uint16_t numericID)
{
    FONT *font = PDIfcreate(numericID);
    if (!font) {
        FONT_TRACE(FAILURES, "No room for \"%.*s\" in the table!\n", FONT_NAME(header));
        return nullptr;
    }
    PDIfsetName(font, header.name);
    font->Origin = origin;
    font->Temporary = font->isSoft();
    font->spacingFixed = !header.proportional;
    font->italic = header.style & 1;
    // Only a system ROM font whose header has symbol set 0 stays unbound.
    font->bound = origin != OrgRomSys || header.symbolSet != 0;
    font->twoByte = header.fontType == FONT_TWOBYTE;
    font->points72 = font->ScaleWidth = true;
    font->NoDerive = !header.derivable;
    font->symbolSet = header.symbolSet;
    font->typeface = header.typeface;
    font->style = header.style;
    font->weight = header.weight;
    font->fontType = header.fontType;
    // Fonts in flash list just the codes from first to last, so 32 to 126 makes 95 characters. The
    // others start at 0 and have the full range of their type.
    font->FirstChar = origin == OrgFlash ? header.firstCode : 0;
    font->NumChars =
        origin == OrgFlash ? header.lastCode - header.firstCode + 1 : code_count(header.fontType);
    font->pitch = font_units(header.pitch, PDI1res.x);
    font->height = font_units(header.height, PDI1res.y);
    font->baseline = header.baseline;
    // The header and the font count the underline's distance in opposite directions.
    font->underDist = -header.underlinePosition;
    font->Rot = header.layout().rotation;
    font->xres = header.resolution.x;
    font->yres = header.resolution.y;
    FONT_TRACE(TABLE,
               "new font \"%.*s\" assigned ID %d: %.3g point, %.3g pitch, %d degrees, typeface %d, "
               "weight %d, style %d, set %d\n",
               FONT_NAME(*font), font->ID, font->points(), font->charsPerInch(),
               PDIdegrees(font->Rot), font->typeface, font->weight, font->style, font->symbolSet);
    return font;
}

int PDIfadd(const PDIbitmapHeader &header, std::uint16_t numericID)
{
    const FONT *font = PDIfaddBitmap(header, OrgRamDLL, numericID);
    return font ? font->ID : NO_FONT;
}

// Leaves out the ID, status, origin, parent, `Temporary` and the characters, which each caller
// sets or fills itself. A new field of FONT that copies should inherit has to be added to this
// list.
void PDIfcopyTraits(const FONT &source, FONT &copy)
{
    auto take = [&](auto... field) { ((copy.*field = source.*field), ...); };
    take(&FONT::name, &FONT::scalable, &FONT::spacingFixed, &FONT::italic, &FONT::serif,
         &FONT::bound, &FONT::twoByte, &FONT::points72, &FONT::NoDerive, &FONT::ScaleWidth,
         &FONT::symbolSet, &FONT::typeface, &FONT::style, &FONT::weight, &FONT::fontType,
         &FONT::FirstChar, &FONT::NumChars, &FONT::pitch, &FONT::height, &FONT::baseline,
         &FONT::underDist, &FONT::Rot, &FONT::xres, &FONT::yres, &FONT::headerFormat,
         &FONT::capHeight, &FONT::canOblique, &FONT::weightMask, &FONT::charComplement);
}

PDIfontName PDIfshortName(const PDIfontName &name, const char *size, PDIrotation rotation)
{
    constexpr const char *angles[] = {"", " +90", " 180", " -90"};
    constexpr int longest_angle = 4;
    char text[64];
    int length = 0;
    // Takes the first letter of each word, where a capital behind a small letter also starts one.
    // "CourierBold" gives CB, and "CG Times" gives CT, because the G follows a capital.
    for (unsigned char previous = ' '; unsigned char c : name) {
        bool starts_word = !std::isalpha(previous) || (std::islower(previous) && std::isupper(c));
        if (std::isalpha(c) && starts_word && length < most_initials)
            text[length++] = c;
        previous = c;
    }
    length += std::snprintf(text + length, sizeof text - length, "%s", size);
    // The angle is added only if it fits whole, since a cut one could be misread.
    if (length + longest_angle <= std::ssize(name))
        length += std::snprintf(text + length, sizeof text - length, "%s", angles[rotation]);

    PDIfontName result;
    result.fill(' ');
    // Cuts what is too long for a name; blanks fill the rest.
    std::copy_n(text, std::min<int>(length, result.size()), result.begin());
    return result;
}

FONT *PDIfderive(FONT *font, PDIbitmapLayout layout)
{
    // Starts from the base even when given a derived font, so sizes are rounded only once and each
    // derived font has the base as its parent.
    FONT *base = PDIfbase(font);
    DBGassert(!base->scalable);
    if (base->layout() == layout)
        return base;
    auto [x, y] = layout.resolution;
    int degrees = PDIdegrees(layout.rotation);
    // Reusing a match keeps repeated requests for one layout from filling the table.
    if (FONT *known = find_derived(base, layout)) {
        FONT_TRACE(TABLE, "PDIfderive(%d, %d, %d, %d):  already have %d\n", degrees, x, y,
                   base->ScaleWidth, known->ID);
        return known;
    }
    FONT *derived = PDIfcreate();
    if (!derived) {
        FONT_TRACE(FAILURES, "PDIfderive(%d, %d, %d, %d) unable to allocate ID!\n", degrees, x, y,
                   base->ScaleWidth);
        return nullptr;
    }
    // No characters are copied here; the new font only gets its traits and its parent.
    PDIfcopyTraits(*base, *derived);
    derived->Status = StatDerived;
    derived->Origin = OrgDerived;
    derived->parent = base->ID;
    derived->Temporary = base->Temporary;
    derived->Rot = layout.rotation;
    derived->xres = x;
    derived->yres = y;
    // The pitch follows the horizontal resolution and the other three the vertical one. A baseline
    // of 40 at 300 dots per inch becomes 80 at 600.
    derived->pitch = PDIscaleRounded(base->pitch, x, base->xres);
    derived->height = PDIscaleRounded(base->height, y, base->yres);
    derived->baseline = PDIscaleRounded(base->baseline, y, base->yres);
    derived->underDist = PDIscaleRounded(base->underDist, y, base->yres);
    name_derived(*derived);
    FONT_TRACE(TABLE,
               "PDIfderive(%d, %d, %d, %d), from font %d, creates \"%.*s\" with ID %d;  %.3g "
               "pitch, %.3g point\n",
               degrees, x, y, base->ScaleWidth, base->ID, FONT_NAME(*derived), derived->ID,
               derived->charsPerInch(), derived->points());
    return derived;
}

int PDIfclone()
{
    // Clones the base of the current font, so a layout derived for the page doesn't get into the
    // copy.
    FONT &source = *PDIfbase(PDIf);
    FONT *copy = source.scalable ? PDIsfclone(source) : clone_bitmap(source);
    if (!copy) {
        FONT_TRACE(FAILURES, "PDIfclone() unable to allocate ID for %.*s\n", FONT_NAME(source));
        return NO_FONT;
    }
    copy->Temporary = true;
    FONT_TRACE(TABLE, "Cloned %s font \"%.*s\", set %d, internal ID %d\n",
               copy->scalable ? "scalable" : "bitmap", FONT_NAME(*copy),
               PDIcurrentSymbolSet().index, copy->ID);
    return copy->ID;
}
