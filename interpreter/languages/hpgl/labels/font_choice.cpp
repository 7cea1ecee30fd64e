// The standard and the alternate font definition, and the font that suits one best: a PCL font, or
// one of the stick fonts.
#include <algorithm>
#include <cmath>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/languages/hpgl/commands.h"
#include "interpreter/languages/hpgl/labels/label_font.h"
#include "interpreter/languages/hpgl/labels/stick_fonts.h"
#include "interpreter/languages/hpgl/scaling.h"
#include "interpreter/languages/pcl5/font_selection.h"
#include "interpreter/languages/pcl5/soft_fonts.h"
#include "interpreter/languages/pcl5/state.h"

namespace {

// The first parameter of SD and AD.
enum font_attribute { SYMBOL_SET = 1, SPACING, PITCH, HEIGHT, STYLE, WEIGHT, TYPEFACE };

// set_attribute() keeps the pitch within these limits, so that request_for() never divides by a
// zero that came from a command.
constexpr float least_pitch = 0.025609756f, greatest_pitch = 576;  // characters per inch
constexpr int last_style = 24;
// In font units per character. A bitmap font whose pitch is off by this much or more loses to the
// stick font.
constexpr int pitch_tolerance = FONT_UNITS_PER_INCH / 4800;

constexpr int first_stick_typeface = GL_STICK_TYPEFACE, last_stick_typeface = 50;

// The symbol sets that the stick fonts have in full, and those of which they have most characters.
constexpr std::string_view own_symbol_sets[] = {"0E", "0U", "6Q", "8U"};
// These sets suffice when a stick typeface is asked for outright. In the comparison with a PCL
// font only the sets above count, and these make the PCL font win.
constexpr std::string_view similar_symbol_sets[] = {"0F", "0K", "1D",  "1K",  "2U", "3S",
                                                    "4S", "8K", "16S", "17S", "18S"};

bool is_among(int symbol_set, std::span<const std::string_view> ids)
{
    // The ids are parsed as they are compared, so the tables can hold readable names while
    // definitions hold numbers.
    return std::ranges::find(ids, symbol_set, PDIparseSymbolSet) != ids.end();
}

bool is_stick_typeface(int typeface)
{
    return typeface >= first_stick_typeface && typeface <= last_stick_typeface;
}

// True for an upright, fixed-pitch request for a stick typeface in a symbol set the stick fonts
// cover. The weight doesn't matter, since the pen's width can express it. A font chosen by ID is
// excluded.
bool asks_for_stick_font(const GLfontDef &definition)
{
    int set = definition.symbolSet;
    return is_stick_typeface(definition.typeface) && definition.style == 0 &&
           !definition.proportional && definition.fontID == GL_NO_FONT_ID &&
           (is_among(set, own_symbol_sets) || is_among(set, similar_symbol_sets));
}

// The sign is dropped, so -12 points asks for the same as 12. The limits are applied while the
// value is still a double, because converting one that is too large would be undefined. The
// minimum of 1 keeps a size from becoming zero.
std::int32_t font_units(double points)
{
    constexpr double largest = INT32_MAX / 2;  // PCL 5's font selection rounds and adds to it
    return std::clamp<double>(std::round(std::abs(points) * FONT_UNITS_PER_POINT), 1, largest);
}

// A bitmap font can't be scaled, so its request has the size of the label on the page.
HPFontDesc request_for(const GLfontDef &definition, bool bitmapFontSelected)
{
    // Pitch is characters per inch, but a request wants the width of one character: a pitch of 9
    // gives 72 / 9 = 8 points.
    PDIpoint points{72 / definition.pitch, definition.height};
    if (bitmapFontSelected) {
        // A size requested for the label replaces that of the definition. Its height is that of a
        // capital, so it is divided by the capital's share of the em.
        if (std::optional<PDIpoint> size = GLrequestedSize())
            points = {size->x / PLU_PER_POINT, size->y / PLU_PER_POINT / GL_PCL_CAPITAL.y};
        // Scales both measures by the ratio between the picture frame and the plot.
        points = {points.x * GLframeRatio().x, points.y * GLframeRatio().y};
    }

    HPFontDesc request;
    request.setSymbolSet(definition.symbolSet);
    request.pitch = font_units(points.x);
    request.height = font_units(points.y);
    request.style = definition.style;
    request.typeface = definition.typeface;
    request.fixed = !definition.proportional;
    // PCL 5 has no weight that means "as wide as the pen", so it is asked for weight 0.
    request.weight = definition.weight == GL_WEIGHT_OF_PEN ? 0 : definition.weight;
    return request;
}

// The outcome of one criterion. A tie passes the decision on to the next one.
enum verdict { tie, pcl_font, stick_font };

struct criterion {
    const char *name;
    verdict (*judge)(const HPFontDesc &request, const FONT &font);
};

// In order of priority. A later entry is reached only if those before it were ties, so moving one
// changes which font wins.
constexpr criterion criteria[] = {
    {"Symbol set",
     [](auto &request, auto &) {
         // The stick fonts stay in the contest only for a set they have in full.
         return is_among(request.symSet, own_symbol_sets) ? tie : pcl_font;
     }},
    {"Spacing", [](auto &request,
                   auto &font) { return request.fixed == font.spacingFixed ? tie : stick_font; }},
    {"Pitch",
     [](auto &request, auto &font) {
         // Spacing has tied by now, so a fixed request means a fixed font here. Scalable fonts can
         // take any pitch and tie. A bitmap font wins if its pitch is close enough and loses
         // otherwise.
         if (!request.fixed || font.scalable)
             return tie;
         return std::abs(HPConvertedPitch(font) - request.pitch) < pitch_tolerance ? pcl_font
                                                                                   : stick_font;
     }},
    {"Style",
     [](auto &request, auto &font) {
         // An upright font ties. A slanted or otherwise styled font wins if it is what was asked
         // for, loses if upright was asked for, and ties if the request has yet another style.
         if (font.style == 0)
             return tie;
         return font.style == request.style ? pcl_font : request.style == 0 ? stick_font : tie;
     }},
    {"Weight",
     [](auto &request, auto &font) {
         // Only a fixed-pitch font can lose by its weight.
         return !font.spacingFixed || font.weight == request.weight ? tie : stick_font;
     }},
    {"Typeface (etc)",
     [](auto &request, auto &font) {
         // A request for another kind of typeface ends here in favour of the PCL font. Only a
         // stick typeface that the font's family matches goes on to the last criterion.
         if (!is_stick_typeface(request.typeface))
             return pcl_font;
         return FRSfamilyOf(font.typeface) == request.typeface ? tie : stick_font;
     }},
    {"Location", [](auto &, auto &font) { return font.Origin == OrgRomSys ? tie : pcl_font; }},
};

// The first criterion that is no tie decides.
verdict compare_with_stick_font(const HPFontDesc &request, const FONT &font)
{
    for (const criterion &each : criteria) {
        PCL_TRACE(EVENTS, "Comparing with Stick for %s: ", each.name);
        if (verdict found = each.judge(request, font); found != tie)
            return found;
        PCL_TRACE(EVENTS, "Equally good matches.\n");
    }
    return tie;
}

bool stick_font_wins(const HPFontDesc &request, const FONT &font)
{
    // A full tie leaves the PCL font in place. The stick font is looked for only once it has won,
    // and if it isn't open the PCL font stays too.
    bool wins =
        compare_with_stick_font(request, font) == stick_font && GLstickFontIsOpen(!request.fixed);
    PCL_TRACE(EVENTS, "%s\n",
              !wins           ? "PCL font is better match."
              : request.fixed ? "Stick font is better match."
                              : "Proportional stick font is better match.");
    return wins;
}

// Values out of range are ignored for pitch, height and style, but clamped for weight. An unknown
// kind changes nothing and is noted.
void set_attribute(GLfontDef &definition, int kind, float value)
{
    int integer = std::lround(value);
    switch (kind) {
    case SYMBOL_SET:
        definition.symbolSet = value;
        break;
    case SPACING:
        definition.proportional = integer > 0;
        break;
    case PITCH:
        // A negative pitch is ignored, while 0 is raised to the least pitch. The stick pitch
        // follows along.
        if (value >= 0)
            definition.pitch = definition.stickPitch =
                std::clamp(value, least_pitch, greatest_pitch);
        break;
    case HEIGHT:
        // Heights are kept in quarter points: 11.6 gives 46.4, rounded to 46, which is 11.5.
        if (value >= 0 && value < INT16_MAX)
            definition.height = std::round(4 * value) / 4;
        break;
    case STYLE:
        if (integer >= 0 && integer <= last_style)
            definition.style = integer;
        break;
    case WEIGHT:
        // GL_WEIGHT_OF_PEN is a marker and not a weight, so it must escape the clamp.
        definition.weight =
            integer == GL_WEIGHT_OF_PEN ? integer : std::clamp(integer, -GL_BOLDEST, GL_BOLDEST);
        break;
    case TYPEFACE:
        definition.typeface = integer;
        break;
    default:
        GL_NOTE_VALUE("Unknown kind:", kind);
    }
}

float default_of_attribute(int kind)
{
    constexpr GLfontDef usual;
    switch (kind) {
    case SYMBOL_SET:
        return usual.symbolSet;
    case SPACING:
        return usual.proportional;
    case PITCH:
        return usual.pitch;
    case HEIGHT:
        return usual.height;
    case STYLE:
        return usual.style;
    case WEIGHT:
        return usual.weight;
    case TYPEFACE:
        return usual.typeface;
    }
    // For an unknown kind the value doesn't matter: set_attribute() rejects the kind itself.
    return 0;
}

void reset_attribute(GLfontDef &definition, int kind)
{
    set_attribute(definition, kind, default_of_attribute(kind));
    // set_attribute() has just given the stick pitch the value of the ordinary pitch. The stick
    // font has a default of its own, which is put back here.
    if (kind == PITCH)
        definition.stickPitch = GLfontDef{}.stickPitch;
}

// Without parameters the whole definition returns to its defaults, a kind alone resets that
// attribute, and a kind with a value sets it.
template <GLfontChoice which>
GLresult define_font(const GLparams &params)
{
    GLfontDef &definition = GL2data.label.fonts[which];
    if (params.count == 0)
        definition = {};
    else if (params.count == 1)
        reset_attribute(definition, params.integer(0));
    else
        set_attribute(definition, params.integer(0), params.real(1));
    // Changing an attribute ends a choice by ID, so that GLchooseFont() selects by attributes
    // again.
    definition.fontID = GL_NO_FONT_ID;
    return GL_OK;
}

// Copies the font's attributes into the definition, so that later changes by SD or AD start from
// them. An ID that no font has leaves the definition as it was.
template <GLfontChoice which>
GLresult GLfontByID(const GLparams &params)
{
    int id = std::clamp<int>(params.integer(0), 0, MAX_NUMERIC_ID);
    const FONT *font = HPFindFontByID(HPID(id));
    if (!font)
        return GL_OK;
    GLfontDef &definition = GL2data.label.fonts[which];
    definition.fontID = id;
    definition.proportional = !font->spacingFixed;
    definition.style = font->style;
    definition.weight = font->weight;
    definition.typeface = font->typeface;
    // An unbound font can take various symbol sets, so the one already asked for stays.
    if (font->bound)
        definition.symbolSet = font->symbolSet;
    // A scalable font has no size of its own, so the height and pitch of the definition stay.
    // Below, a bitmap font brings its own.
    if (font->scalable)
        return GL_OK;

    GL2data.label.bitmapFontsAllowed = true;
    definition.height = float(HPConvertedHeight(*font)) / FONT_UNITS_PER_POINT;
    // Turns the width of a character into characters per inch: a tenth of an inch gives 10. The
    // maximum avoids a division by zero, and set_attribute() applies the limits.
    if (font->spacingFixed)
        set_attribute(definition, PITCH,
                      float(FONT_UNITS_PER_INCH) / std::max(HPConvertedPitch(*font), 1));
    return GL_OK;
}

template <GLfontChoice which>
GLresult select_font(const GLparams &)
{
    // The font for symbols changes along with that for labels.
    GL2data.label.selectedFont = GL2data.label.symbolFont = which;
    return GL_OK;
}

GLresult allow_bitmap_fonts(const GLparams &params)
{
    if (!GLisSwitch(params.integer(0)))
        return GL_OUT_OF_RANGE;
    GL2data.label.bitmapFontsAllowed = params.integer(0);
    return GL_OK;
}

constexpr GLcommand commands[] = {
    {"SD", ",i,r", define_font<GL_STANDARD_FONT>, GL_REPEATS},
    {"AD", ",i,r", define_font<GL_ALTERNATE_FONT>, GL_REPEATS},
    {"FI", "i", GLfontByID<GL_STANDARD_FONT>},
    {"FN", "i", GLfontByID<GL_ALTERNATE_FONT>},
    {"SS", "", select_font<GL_STANDARD_FONT>},
    {"SA", "", select_font<GL_ALTERNATE_FONT>},
    {"SB", ",i", allow_bitmap_fonts},
};

}  // namespace

const GLcommandTable GLfontCommands = commands;

// Tries a stick font asked for outright, then PCL 5's selection, and lets the stick fonts compete
// with its result. Returns GL_STICK_FONT, GL_PROP_STICK_FONT or the number of the installed PCL
// font.
int GLchooseFont(bool bitmapFontSelected)
{
    const GLfontDef &definition = GLselectedFontDef();
    if (asks_for_stick_font(definition) && GLstickFontIsOpen(false))
        return GL_STICK_FONT;

    const HPFontDesc request = request_for(definition, bitmapFontSelected);
    // The selection works on this copy, so the comparison below still sees what was originally
    // asked for.
    HPFontDesc matched = request;
    bool by_id = definition.fontID != GL_NO_FONT_ID;
    const FONT *font = by_id ? HPFindFontByID(HPID(definition.fontID))
                             : PDIfontPtr(HPSelectFont(matched, GL2data.label.bitmapFontsAllowed));
    // A font chosen by ID is taken as it is, without a contest.
    if (font && !by_id && stick_font_wins(request, *font))
        return request.fixed ? GL_STICK_FONT : GL_PROP_STICK_FONT;
    int installed = font ? HPInstallFont(matched, font->ID) : NO_FONT;
    // With no font found, or none installed, the label is still drawn, in the fixed stick font.
    return installed == NO_FONT ? GL_STICK_FONT : installed;
}
