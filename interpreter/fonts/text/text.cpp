#include "interpreter/fonts/text/text.h"

#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/text/underline.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/page/shared_state.h"
#include "interpreter/graphics/text/characters.h"

namespace {

constexpr float font_units_per_piu = FONT_UNITS_PER_INCH / PIU_PER_INCH;

// In piu. The HMI (horizontal motion index) is a blank's advance, as it was set. One that comes
// from the font is half a PIU more than PDI1.spacing_piu, by which blanks move.
struct advances {
    float HMI, lastAdvance;
} current, saved;

bool hmi_is_set()
{
    return PDI1.spacingMode == PDI_FIXEDSPACE;
}

int on_grid(float piu, int unit = PDI1global.unit.x)
{
    return unit > 0 ? unit * PDItoInt(std::round(piu / unit)) : PDItoInt(piu);
}

int along_text(PDIipoint point)
{
    return PDIisSideways(PDI1.trotate) ? point.y : point.x;
}

bool runs_backward()
{
    return PDI1.trotate == Rot180 || PDI1.trotate == RotLeft;
}

bool is_beyond_margin()
{
    if (PDI1.rightMargin == PDI_NO_MARGIN)
        return false;
    int extent = along_text(PDIturnSize(PDI1page.size, PDI1page.rotation));
    int margin = PDI1.rightMargin > 0 ? std::min<int>(PDI1.rightMargin, extent) : extent;
    int position = along_text(PDI1page.cursorDots);
    return (runs_backward() ? extent - position : position) > margin;
}

void advance_by(int piu)
{
    int step = runs_backward() ? -piu : piu;
    if (PDIisSideways(PDI1.trotate))
        PDIsetrely(step);
    else
        PDIsetrelx(step);
}

// An HMI that was set counts exactly, and so does the width of an empty glyph then. Anything else
// is rounded to whole PCL units.
float advance_of(const PDIfontChar &character)
{
    if (!character.record || PDIf->spacingFixed)
        return hmi_is_set() ? PDI1.spacing_piu : on_grid(PDI1.spacing_piu);
    int width = character.record->advance_piu();
    return hmi_is_set() && !character.record->hasInk() ? width : on_grid(width);
}

// In a 16-bit symbol set, a two-byte character that the font lacks counts as a blank.
bool is_missing(const PDIfontChar &character)
{
    if (character.record || character.mapped == CHAR_BLANK)
        return false;
    bool is_two_byte = character.mapped > 0xff && !PDIisMarker(character.mapped);
    return !is_two_byte || PDIcurrentSymbolSet().type != SYMSET_16BIT;
}

// PDIcdraw() paints cached bitmaps with the area fill.
DLresult put_on_page(DLCharacter *record, PDIipoint corner)
{
    if (PDI1.characterFill == PDI1.areaFill)
        return PDIcdraw(record, corner);
    return PDI1char2page(corner, record->glyph()) == PDI_LIMCHEK ? DL_ALLOCFAIL : DL_SUCCESS;
}

bool draw(int code, DLCharacter *record)
{
    PDI1beginObject(PDI_TEXT);
    PDIipoint corner = PDI1rotatePoint(PDI1page.cursorDots) + PDIcharCorner(*record);
    DLresult result = put_on_page(record, corner);
    if (result != DL_ALLOCFAIL)
        return result == DL_SUCCESS;
    DBGwarn(DBGPDI1, "PDIprintchar(): DLcharacter() for char:%d failed due to lack of memory.\n",
            code);
    PDI1waitForMemory();
    return put_on_page(record, corner) == DL_SUCCESS;
}

// The cell counts in the frame of the print direction, the cursor in that of the page.
void underline_cell(PDItextCell cell, bool has_ink)
{
    auto dots = [](int piu) { return along_text(PDI1piuToDots({piu, piu})); };
    int last = along_text(PDIturnSize(PDI1page.size, PDI1page.rotation)) - 1;
    int start = dots(cell.start), end = start + dots(cell.width);
    if (runs_backward())
        PDI1extendUnderline(last - start, last - end, has_ink);
    else
        PDI1extendUnderline(start, end, has_ink);
}

}  // namespace

bool PDIprintchar(int code, bool ignoreMissing, std::optional<PDItextCell> cell)
{
    PDI1ejectDeferredPage();
    PDIfontChar character = code == CHAR_BLANK ? PDIfontChar{nullptr, CHAR_BLANK} : PDIfchar(code);
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIprintchar(%d, %d) font %d code %d at %d, %d\n", code,
             ignoreMissing, PDIf->ID, character.mapped, PDI1page.cursor.x, PDI1page.cursor.y);
    if (ignoreMissing && is_missing(character)) {
        DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "  told to ignore missing char\n");
        return false;
    }

    bool has_ink = character.record && character.record->hasInk();
    bool is_outside = is_beyond_margin();
    bool drawn = has_ink && !is_outside && draw(code, character.record.get());
    int start = along_text(PDI1page.cursorDots);
    current.lastAdvance = advance_of(character);
    advance_by(PDItoInt(current.lastAdvance));
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "  %s to %d, %d\n",
             is_outside ? "cell outside right margin, moved"
             : drawn    ? "printed and moved"
                        : "just moved",
             PDI1page.cursor.x, PDI1page.cursor.y);
    if (is_outside)
        return false;
    if (cell)
        underline_cell(*cell, has_ink);
    else
        PDI1extendUnderline(start, along_text(PDI1page.cursorDots), has_ink);
    return drawn;
}

int PDIcharwidth(int code, bool hmiForFixed)
{
    auto [record, mapped] = PDIfchar(code);
    float width = current.HMI;
    if (record && !(PDIf->spacingFixed && hmiForFixed))
        width = PDIf->spacingFixed || record->hasInk() ? record->advance_piu() : 0;
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIcharwidth(%d) font %d code %d gives %f\n", code,
             PDIf->ID, mapped, width);
    return hmi_is_set() ? PDItoInt(width) : on_grid(width);
}

void PDIfatspace(int amount)
{
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDIfatspace(%d) at %d, %d\n", amount, PDI1page.cursor.x,
             PDI1page.cursor.y);
    int start = along_text(PDI1page.cursorDots);
    if (amount != 0)
        advance_by(amount);
    PDI1extendUnderline(start, along_text(PDI1page.cursorDots), false);
}

void PDIprintfAt(int x, int y, const char *format, ...)
{
    char text[300];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    PDIsetabsx(x);
    PDIsetabsy(y);
    for (const char *c = text; *c; ++c)
        PDIprintchar(*c == ' ' ? CHAR_BLANK : static_cast<unsigned char>(*c), true);
}

void PDIspacingmode(PDIspacing mode, float spacing)
{
    PDI1.spacingMode = mode == PDI_FIXEDSPACE && spacing >= 0 ? PDI_FIXEDSPACE : PDI_PROPORTIONAL;
    if (hmi_is_set())
        current.HMI = PDI1.spacing_piu = spacing;
    PDI1spacingFromFont();
}

void PDI1spacingFromFont()
{
    if (hmi_is_set() || !PDIf || (PDIf->scalable && !PDIsf))
        return;
    float pitch = PDIsf ? PDIsf->hmi : PDIf->pitch;
    if (!PDIf->scalable && PDIisSideways(PDI1page.textDirection))
        pitch = pitch * PDI1res.x / PDI1res.y;
    PDI1.spacing_piu = pitch / font_units_per_piu;
    // Half a PIU more makes up for truncating to whole PIU, as on_grid() does without a unit of
    // measure. With one, it only moves the point at which on_grid() rounds up.
    current.HMI = PDI1.spacing_piu + 0.5f;
}

void PDI1spacingUpdate()
{
    PDI1spacingFromFont();
}

int PDI1gridHMI()
{
    return hmi_is_set() ? PDItoInt(current.HMI) : on_grid(current.HMI);
}

// The unit is turned with the page. That matters only for PCL 5 within PCL XL, whose units may
// differ between the two directions.
int PDI1gridAdvance()
{
    int unit = PDIturnSize(PDI1global.unit, PDI1page.rotation).x;
    return hmi_is_set() ? PDItoInt(current.lastAdvance) : on_grid(current.lastAdvance, unit);
}

void PDI1saveAdvance()
{
    saved = current;
}

void PDI1restoreAdvance()
{
    current = saved;
}

void PDIsetrmargin(int margin)
{
    PDI1.rightMargin = margin <= 0 ? std::max(margin, PDI_NO_MARGIN)
                                   : std::min(PDI1piuToDots({margin, 0}).x, DEVCOORD_MAX);
}

void PDI1resetTextState()
{
    current.lastAdvance = 0;
    PDI1resetUnderline();
}
