/*
 * Begins and ends pages and keeps the transform from the job's units to dots. doBeginPage() reads
 * the attributes, completes the last sheet if the new page can't share it, sets up the device and
 * opens the page; doEndPage() prints it. Orientation, paper, binding and copies stay in XLsession,
 * since later pages inherit them and blank sides depend on them. The remaining operators change
 * the current transform.
 */
#include "interpreter/languages/pclxl/page.h"

#include <cmath>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/languages/node/language_node.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/images.h"
#include "interpreter/languages/pclxl/media.h"
#include "interpreter/languages/pclxl/passage.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/text.h"
#include "interpreter/runtime/options/option_manager.h"

namespace {

using enum XLattr;

constexpr int most_copies = 32767;
constexpr float largest_scale = 32767;

// An empty optional means that the attribute is absent, which differs from a value of 0. For
// simplex, presence alone counts.
struct sides_request {
    bool simplex;
    std::optional<int> binding;  // an XLduplexPageMode
    std::optional<int> side;     // an XLduplexPageSide
};

std::optional<int> optional_choice(XLattr id, int highest)
{
    return XLhasAttr(id) ? std::optional<int>{XLgetAttrUbyte(id, highest)} : std::nullopt;
}

sides_request get_sides()
{
    sides_request sides{optional_choice(SimplexPageMode, eSimplexFrontSide).has_value(),
                        optional_choice(DuplexPageMode, eVerticalBinding),
                        optional_choice(DuplexPageSide, eBackSide)};
    // After a page of a standard size, a job may name both modes, and DuplexPageMode holds.
    XLcheck(XLsession.paperCode || !sides.simplex || !sides.binding,
            XLerror::IllegalAttributeCombination);
    return sides;
}

int get_orientation()
{
    // The page's own attribute comes first, then the orientation of the page before, then the
    // printer's option.
    int orientation = XLhasAttr(Orientation) ? XLgetAttrUbyte(Orientation)
                                             : XLsession.orientation.value_or(eDefaultOrientation);
    if (orientation == eDefaultOrientation)
        return OMGetCurrentInt(OMORIENT, OMHPPCL4);
    // Relies on the real orientations being numbered below eDefaultOrientation. Anything above it
    // is reported and becomes portrait.
    if (orientation < eDefaultOrientation)
        return orientation;
    XLreportError(XLerror::IllegalOrientation);
    return ePortrait;
}

PDIpaperRecord get_paper()
{
    if (std::optional<PDIpaperRecord> paper = XLgetMediaSize())
        return *paper;
    // After a page of custom size paperCode is empty, so the printer's option decides.
    return PDIgetPaperInfo(XLsession.paperCode.value_or(OMGetCurrentEnum(OMPAPERSIZE, OMPRINTER)),
                           PDI1res);
}

void eject(int copies)
{
    PDIcopycount(copies);
    XLcheck(PDIformfeed(), XLerror::InsufficientMemory);
}

void eject_blank_side()
{
    // The blank side needs as many copies as the page on its front: three for three. At least one
    // is printed, even if that page asked for zero.
    eject(std::max<int>(XLsession.pageCopies, 1));
}

bool allows_duplex(const PDIpaperRecord &paper)
{
    // Reads the media type from the option, so XLsetMediaType() must have run for this page.
    return OMGetCurrentBool(OMDUPLEXERPRESENT, OMSYSTEM) && !paper.simplexOnly &&
           !XLhasAttr(CustomMediaSize) &&
           OMGetCurrentEnum(PAPERTYPE, OMPRINTER) != OMpaperType::TRANSPARENCY;
}

// A page that names no mode keeps that of the page before.
void set_duplex(const sides_request &sides, int orientation)
{
    if (sides.simplex)
        PDIsetduplex(PDI_SIMPLEX);
    if (sides.binding) {
        // Turning the page swaps the edges: horizontal binding is on the short edge when upright
        // and on the long edge when sideways. Vertical binding is the reverse.
        bool binds_short_edge = (sides.binding == eHorizontalBinding) != PDIisSideways(orientation);
        PDIsetduplex(binds_short_edge ? PDI_DUPLEX_SHORT_BIND : PDI_DUPLEX_LONG_BIND);
        XLsession.binding = sides.binding;
    } else if (sides.side && PDI1getDuplexMode() == PDI_SIMPLEX && !sides.simplex) {
        PDLsetDefaultDuplex();
    }
}

// Whether the page can go on the back of the sheet that has the last one.
bool continues_sheet(const PDIpaperRecord &paper, const sides_request &sides)
{
    // An empty paperCode equals no code, so nothing shares a sheet with a custom page. A page that
    // names no side or binding can continue the sheet.
    return paper.code == XLsession.paperCode && !sides.simplex && sides.side != eFrontSide &&
           (!sides.binding || sides.binding == XLsession.binding);
}

}  // namespace

void doBeginPage()
{
    // Also releases what a page without an EndPage has left behind.
    XLendPageCleanup();
    DLabortpage();
    sides_request sides = get_sides();
    int orientation = get_orientation();
    PDIpaperRecord paper = get_paper();
    // Wrong attributes stop the operator here, before options, tray or paper are changed.
    if (XLfailed())
        return;

    // A blank back that completes the last sheet has that sheet's tray, bin and media type.
    int sheet_type = OMGetCurrentEnum(PAPERTYPE, OMPRINTER);
    XLsetMediaType();
    // Drops the request for a binding or side as well, so that the code below sees a plain simplex
    // page.
    if (!allows_duplex(paper))
        sides = {.simplex = true};
    if (!continues_sheet(paper, sides)) {
        // The new page's type is put aside while the blank back is printed with the old one, then
        // restored.
        int page_type = OMGetCurrentEnum(PAPERTYPE, OMPRINTER);
        OMSetCurrentEnum(PAPERTYPE, OMPRINTER, sheet_type);
        XLcompleteSheet();
        OMSetCurrentEnum(PAPERTYPE, OMPRINTER, page_type);
    }
    // Tray and bin must wait until the last sheet is complete, or its blank back would get those
    // of the new page.
    XLsetMediaSource();
    XLsetMediaDestination();

    PDIsetpaper(paper.code);
    PDI1setLogicalPage(paper);
    PDIorient(orientation);
    set_duplex(sides, orientation);
    // A page that asks for a back side leaves the front of a new sheet blank.
    if (sides.side == eBackSide && PDI1getDuplexMode() != PDI_SIMPLEX &&
        !PDI1global.duplexBackSide) {
        // The blank front needs a page context of its own before it is ejected. XLopenPage() then
        // sets one up for the back.
        PDI1setupPageContext();
        eject_blank_side();
    }
    XLsession.orientation = orientation;
    XLsession.paperCode = paper.code != OMpaper::CUSTOM ? std::optional{paper.code} : std::nullopt;
    XLopenPage();
}

void doEndPage()
{
    int copies =
        XLhasAttr(PageCopies) ? XLgetAttrUint16(PageCopies) : OMGetCurrentInt(OMNCOPIES, OMSYSTEM);
    // Checked before the cleanup, so a refused count leaves the page as it was.
    if (!XLcheck(copies <= most_copies, XLerror::IllegalAttributeValue))
        return;
    XLsession.pageCopies = copies;
    XLendPageCleanup();
    eject(copies);
}

void XLopenPage()
{
    // Works from the paper already set in PDI1page, so doBeginPage() must have chosen it.
    PDI1setLogicalPage(PDI1page.currentPaper);
    PDI1setupPageContext();
    gsReset(pPDIstate);
    XLsetPageTransform();
    XLresetGraphicsState();
    XLnotePageStart();
}

void XLsetPageTransform()
{
    float width = pPDIstate->CurrentDevice.PageWidth, height = pPDIstate->CurrentDevice.PageHeight;
    const PDIpoint corners[] = {{0, 0}, {width, 0}, {width, height}, {0, height}};
    // The rotation, from 0 to 3, picks the corner of the device page where the job's origin lies:
    // 1 gives {width, 0}.
    PDIpoint origin = corners[PDI1page.rotation];
    PDIipoint dots = PDI1logicalResolution();

    ctmSet(pPDIstate, matrixTranslate(origin.x, origin.y));
    ctmRotate(pPDIstate, -PDIdegrees(PDI1page.rotation));
    // With 600 dots and 300 units per inch, one unit becomes 2 dots.
    ctmScale(pPDIstate, dots.x / XLsession.unitsPerInch.x, dots.y / XLsession.unitsPerInch.y);
    XLsession.pageDefaultCTM = ctmGet(pPDIstate);
    pPDIstate->CurrentDevice.baseMatrix = XLsession.pageDefaultCTM;
    // Changes of scale or rotation make the current font stale. doSetPageOrigin() only moves the
    // origin and leaves the font alone.
    XLinvalidateFont();
}

void XLendPageCleanup()
{
    XLimageRelease();
    XLreleaseGraphicsStates();
    XLendPageRastPats();
}

void XLcompleteSheet()
{
    // Does nothing unless a back side is due, so a sheet that is complete gets no extra page.
    if (PDI1getDuplexMode() != PDI_SIMPLEX && PDI1global.duplexBackSide)
        eject_blank_side();
}

void doSetPageDefaultCTM()
{
    ctmSet(pPDIstate, XLsession.pageDefaultCTM);
    // Keeps the recorded angle in step with the transform, which has just lost its rotations.
    XLgs.pageRotation = 0;
    XLinvalidateFont();
}

void doSetPageOrigin()
{
    PDIipoint origin = XLgetAttrXY(PageOrigin);
    ctmTranslate(pPDIstate, origin.x, origin.y);
}

void doSetPageRotation()
{
    // The unsigned type carries negative angles too.
    int angle =
        static_cast<std::int16_t>(PDItoInt(XLgetAttr(PageAngle, {XL_UINT16, XL_SINT16})[0]));
    // By now an unsigned 65446 has become -90.
    if (!XLcheck(std::abs(angle) <= 360, XLerror::IllegalAttributeValue))
        return;
    ctmRotate(pPDIstate, angle);
    // The remainder keeps the sign: 270 + 180 gives 90, and -270 - 180 gives -90.
    XLgs.pageRotation = (XLgs.pageRotation + angle) % 360;
    XLinvalidateFont();
}

void doSetPageScale()
{
    PDIpoint scale;
    if (XLhasAttr(PageScale)) {
        scale = XLgetAttrXYReal(PageScale);
        for (float factor : {scale.x, scale.y})
            XLcheck(factor >= 0 && factor <= largest_scale, XLerror::IllegalAttributeValue);
        XLcheck(XLcountAttrs({Measure, UnitsPerMeasure}) == 0,
                XLerror::IllegalAttributeCombination);
    } else {
        PDIpoint units = XLgetUnitsPerInch();
        // Going from 600 units per inch to 300 gives a scale of 2, as each new unit is twice as
        // long.
        scale = {XLsession.unitsPerInch.x / units.x, XLsession.unitsPerInch.y / units.y};
    }
    // Catches a failure from either branch before the transform is touched.
    if (XLfailed())
        return;
    ctmScale(pPDIstate, scale.x, scale.y);
    XLinvalidateFont();
}
