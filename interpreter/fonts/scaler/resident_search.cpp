#include "interpreter/fonts/scaler/resident_search.h"

#include <algorithm>

#include "interpreter/runtime/bios/bios.h"

namespace {

constexpr double slant = 0.2;

// Fonts with a point of 1/72.307 inch are drawn larger by this, so that they keep their size.
constexpr double short_point = 72.307 / 72;

// A glyph is stretched to its typeface's advance within these bounds, and centred beyond them.
constexpr double least_stretch = 0.4, most_stretch = 1.25;

constexpr std::uint16_t no_code = 0xffff;

struct Replacement {
    std::uint16_t from, to;
};

std::uint16_t replace(std::uint16_t code, std::initializer_list<Replacement> replacements)
{
    auto found = std::ranges::find(replacements, code, &Replacement::from);
    return found == replacements.end() ? code : found->to;
}

bool isAmong(int value, std::initializer_list<int> values)
{
    return std::ranges::count(values, value) != 0;
}

// Jobs may name ordinary characters by private codes, in codes of two bytes or in a symbol set
// that they download. 0xefee is private as well, and no face has it.
std::uint16_t standardCode(const FRSresidentFont &font, std::uint16_t code)
{
    if (code == 0xf161 && isAmong(font.typeface, {FRS_COURIER, FRS_COURIER_PS, FRS_LETTER_GOTHIC}))
        return u'⌐';
    if (code == 0xf232 && font.typeface == FRS_ARIAL && font.weight == 0)
        return 'i';
    // clang-format off
    return replace(code, {{0xf151, u'’'}, {0xf15f, u'¤'}, {0xf160, u'ℓ'}, {0xf163, u'¬'},
                          {0xf165, u'¶'}, {0xf166, '@'}, {0xf167, u'®'}, {0xf168, u'©'},
                          {0xf169, u'™'}, {0xf16c, '{'}, {0xf16d, '}'}, {0xf187, u'˘'},
                          {0xf188, 0xefee}});
    // clang-format on
}

// The code that an Arabic or Hebrew font looks up in its Latin fallback font, or no_code.
std::uint16_t FFPCLnextSearchCode(const FRSresidentFont &font, std::uint16_t code)
{
    bool arabic = isAmong(font.typeface, {FRS_NASKH, FRS_KOUFI, FRS_RYADH});
    bool hebrew = isAmong(font.typeface, {FRS_MIRYAM, FRS_DAVID, FRS_NARKIS});
    if ((arabic || hebrew) && isAmong(code, {u'Å', u'‘', u'†', u'‡', u'′', u'€', u'″', u'…', u'−'}))
        return no_code;
    if (!arabic)
        return code;
    if (isAmong(code, {'*', u'’', u'∕', u'ƒ'}))
        return no_code;
    return replace(code, {{0x66d, '*'},  // the Arabic star; the others are private codes
                          {0xef4a, '!'},
                          {0xef4f, ','},
                          {0xef53, '-'},
                          {0xef54, '.'},
                          {0xef60, '^'},
                          {0xef63, '~'}});
}

bool isEuropeanLetter(std::uint16_t code)
{
    return ((code | 0x20) >= 'a' && (code | 0x20) <= 'z') || (code >= 0xc0 && code < 0x530);
}

FRSresidentGlyph describeGlyph(const FRSresidentFont &font, std::uint16_t code)
{
    auto found = std::ranges::lower_bound(font.glyphs, code, {}, &FRSresidentGlyph::unicode);
    bool listed = found != font.glyphs.end() && found->unicode == code;
    return listed ? *found : FRSresidentGlyph{code, code, 0};
}

// In design units of FRS_EM.
FRSplacedShape place(const FRSresidentFont &font, const FRSresidentGlyph &glyph, FRSshape shape)
{
    double em = FRS_EM * (font.points72 ? 1 : short_point), scale = em / shape.unitsPerEm;
    double own = shape.advance * scale, advance = own;
    if (font.monospaced && own != 0)
        advance = font.pitch;
    else if (glyph.advance != 0)
        advance = glyph.advance * em / FRS_ADVANCE_EM;

    double stretch = own == 0 ? 1 : std::clamp(advance / own, least_stretch, most_stretch);
    PDIdmatrix toDesign{.a = scale * stretch,
                        .c = font.slanted ? scale * slant : 0,
                        .d = scale,
                        .tx = (advance - own * stretch) / 2};
    return {shape, toDesign, advance, FRS_EM, FRS_USUAL_DESCENT};
}

FRSresult searchFaces(FRSkit &kit, const FRSresidentFont &font, std::uint16_t code,
                      FRSplacedShape &found)
{
    if (font.scriptOnly && isEuropeanLetter(code))
        return FRS_NOCHAR;
    FRSresidentGlyph glyph = describeGlyph(font, standardCode(font, code));
    for (FRSfaceID face : font.faces) {
        FRSshape shape;
        FRSresult result = kit.load(face, glyph.faceCode, shape);
        if (result == FRS_OK)
            found = place(font, glyph, shape);
        if (result != FRS_NOCHAR)
            return result;
    }
    return FRS_NOCHAR;
}

void enlarge(FRSplacedShape &placed, double factor)
{
    PDIdmatrix &m = placed.toDesign;
    for (double *value : {&m.a, &m.c, &m.d, &m.tx, &placed.advance})
        *value *= factor;
}

}  // namespace

FRSresult FRSsearchResident(FRSkit &kit, const FRSresidentFont &first, std::uint16_t code, int em,
                            FRSplacedShape &found)
{
    const FRSresidentFont *font = &first;
    FRSresult result;
    while ((result = searchFaces(kit, *font, code, found)) == FRS_NOCHAR) {
        const FRSresidentFont *next = FFPCLnextSearchFont(*font);
        std::uint16_t nextCode = FFPCLnextSearchCode(*font, code);
        if (!next || nextCode == no_code)
            return FRS_NOCHAR;
        DBGprint(DBGFONTFUSION, FRS_TRACE,
                 "FFPCLripchar: NextSearch cno %d of \"%s\" replace with cno %d of \"%s\" font.\n",
                 code, font->faceName, nextCode, next->faceName);
        font = next;
        code = nextCode;
    }
    if (result == FRS_OK) {
        // Naskh takes its Latin letters from Courier, and brings them to its own pitch.
        double pitchRatio = first.typeface == FRS_NASKH ? double(first.pitch) / font->pitch : 1;
        enlarge(found, pitchRatio * em / FRS_EM);
        found.em = em;
    }
    return result;
}
