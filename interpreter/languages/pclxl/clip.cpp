// The clip operators. All but SetPathToClip leave an empty path.
#include "interpreter/graphics/fill/clip.h"

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/paths.h"

namespace {

// Whether the outside of the shape is meant.
bool get_exterior()
{
    // eExterior is also the highest value allowed, so a greater one is reported as
    // IllegalAttributeValue.
    bool exterior = XLgetAttrUbyte(XLattr::ClipRegion, eExterior) == eExterior;
    // Only the even-odd rule turns the rectangle that intersect() adds into an inversion. Under
    // the nonzero rule it could cover the shape as well.
    XLcheck(!exterior || XLgs.clipMode == NF_EVEN_ODD, XLerror::ClipModeMismatch);
    return exterior;
}

// For the exterior, the page's rectangle is added: the even-odd rule then inverts the path.
void intersect(bool exterior)
{
    if (exterior)
        XLcheckDevice(pathAddRectangle(pPDIstate));
    // After an error the path may be incomplete and mustn't become the clip, but it is still
    // dropped below.
    if (!XLfailed())
        XLcheckDevice(XLgs.clipMode == NF_EVEN_ODD ? pathClipEvenOdd(pPDIstate)
                                                   : pathClipNonZero(pPDIstate));
    doNewPath();
}

void replace_by_rectangle(const PDIibox &box)
{
    auto corner = [](int x, int y) { return ctmTransformPoint(pPDIstate, PDItoReal({x, y})); };
    const PDIpoint corners[] = {corner(box.x0, box.y0), corner(box.x1, box.y0),
                                corner(box.x1, box.y1), corner(box.x0, box.y1)};
    // At other angles the box has slanting sides on the device, which takes all four corners.
    // Otherwise two opposite ones describe it.
    if (XLgs.pageRotation % 90 != 0) {
        XLcheckDevice(clipSetQuad(pPDIstate, corners));
        return;
    }
    PPRounding round = PDIgetPixelOps(pPDIstate, CenterPixel);
    // Both corners go through start(), so an edge that two boxes share falls on the same pixel for
    // both.
    PDIpoint first = PDItoReal({round.x.start(corners[0].x), round.y.start(corners[0].y)});
    PDIpoint second = PDItoReal({round.x.start(corners[2].x), round.y.start(corners[2].y)});
    XLcheckDevice(pathClipRectangle(pPDIstate, {first.x, first.y, second.x, second.y}));
}

}  // namespace

void doSetClipReplace()
{
    bool exterior = get_exterior();
    // With the old clip gone, only the page still limits the shape that intersect() applies.
    XLcheckDevice(clipResetToPage(pPDIstate));
    intersect(exterior);
}

void doSetClipIntersect()
{
    intersect(get_exterior());
}

void doSetClipRectangle()
{
    PDIibox box = XLgetAttrBox(XLattr::BoundingBox);
    // The old path has to go before the box is added, or it would take part in the exterior clip.
    doNewPath();
    if (!get_exterior())
        return replace_by_rectangle(box);
    XLaddRectangle(box);
    intersect(true);
}

void doSetClipToPage()
{
    XLcheckDevice(clipResetToPage(pPDIstate));
    doNewPath();
}

void doSetPathToClip()
{
    XLcheckDevice(pathFromClip(pPDIstate));
}
