// Makes a font current: an instance of a scalable one, or a bitmap font that suits the page.
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/fonts/text/underline.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/shared_state.h"

FONT *PDIf;
SFONT *PDIsf;

namespace {

// False without memory, with the old font still current.
bool activate(FONT *font)
{
    PDIrotation direction = PDI1page.textDirection;
    SFONT *instance = nullptr;
    if (font->scalable)
        instance = PDIsfderive(font, direction);
    else
        font = PDIfderive(font, {direction, PDIturnSize(PDI1res, direction)});
    if (!font || (font->scalable && !instance))
        return false;
    PDIf = font;
    PDIsf = instance;
    PDI1.fontNumber = font->ID;
    return true;
}

// Frees memory between the tries: first by waiting for pages to print, then by dropping this one.
bool activate_insistently(FONT *font)
{
    if (activate(font))
        return true;
    PDI1waitForMemory();
    if (activate(font))
        return true;
    FONT_TRACE(FAILURES, "Unable to derive %.3g point %d degree %.*s: calling DLabortpage()\n",
               PDI1.pointSize / SIZE_UNITS_PER_POINT, PDIdegrees(PDI1page.textDirection),
               FONT_NAME(*font));
    DLabortpage();
    return activate(font);
}

bool activate_fallback(const FONT &wanted)
{
    FONT *fallback = PDIfontPtr(FALLBACK_FONT);
    if (!fallback)
        return false;
    FONT_TRACE(FAILURES, "Unable to derive %.3g point %d degree %.*s: reverting to %.*s\n",
               PDI1.pointSize / SIZE_UNITS_PER_POINT, PDIdegrees(PDI1page.textDirection),
               FONT_NAME(wanted), FONT_NAME(*fallback));
    if (!activate(fallback)) {
        // The font as it is stored needs no memory, but isn't rotated for the print direction.
        PDIf = fallback;
        PDIsf = nullptr;
        PDI1.fontNumber = FALLBACK_FONT;
    }
    return true;
}

}  // namespace

bool Recalc()
{
    PDI1underlineFontChanges();
    PDI1page.textDirection = PDI1textDirection();

    // A restored font number may name a font that has been deleted since.
    FONT *font = PDIfontPtr(PDI1.fontNumber);
    font = font ? PDIfbase(font) : PDIfontPtr(DEFAULT_FONT);
    return font && (activate_insistently(font) || activate_fallback(*font));
}

bool PDIfselect(int id)
{
    const FONT *font = PDIfontPtr(id);
    if (!font || (font->Status != StatUsed && font->Status != StatDerived))
        return false;
    FONT_TRACE(TABLE, "PDIfselect(%d)\n", id);
    PDI1.fontNumber = id;
    if (!Recalc())
        return false;
    PDIspacingmode(PDI_PROPORTIONAL);
    FONT_TRACE(TABLE, "PDIfselect(%d) \"%.*s\" gives mode PROPORTIONAL, spacing %f\n", id,
               FONT_NAME(*PDIf), PDI1.spacing_piu);
    return true;
}

void PDI1reactivateFont()
{
    if (PDIfontsReady() && PDIf)
        Recalc();
}

void PDI1scalefont(float size)
{
    if (size == PDI1.pointSize && PDIsf) {
        FONT_TRACE(INSTANCES, "PDI1scalefont(%.4g) already set\n", size / SIZE_UNITS_PER_POINT);
        return;
    }
    PDI1.pointSize = size;
    Recalc();
    PDI1spacingFromFont();
    FONT_TRACE(INSTANCES, "PDI1scalefont(%.4g) sets spacing %f\n", size / SIZE_UNITS_PER_POINT,
               PDI1.spacing_piu);
}

void PDItrotate(PDIrotation direction)
{
    if (direction == PDI1.trotate)
        return;
    DBGprint(DBGPDI1, PDI1_TRACE_ROTATION, "PDItrotate(%d)\n", PDIdegrees(direction));
    PDI1flushUnderline();
    PDI1.trotate = direction;
    PDI1page.textDirection = PDI1textDirection();
    PDI1reactivateFont();
}

PDIrotation PDI1textDirection()
{
    return PDIturns(PDI1page.rotation + PDI1.trotate);
}

void PDI1setTextPath(int path)
{
    PDI1.textPath = path;
}

int PDI1getTextPath()
{
    return PDI1.textPath;
}

void PDI1setObliqueWeight(bool oblique, int weight)
{
    PDI1.obliqueFlag = oblique;
    PDI1.strokeWeight = weight;
}
