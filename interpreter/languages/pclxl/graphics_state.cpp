/*
 * Keeps the current graphics state in XLgs and the saved ones in a linked list, and copies
 * settings to the device. An operator changes XLgs first and then, where the device has its own
 * copy, passes the value on. Saving and restoring cover the matrix and the path too, which live in
 * the device's state and not in XLgs.
 */
#include "interpreter/languages/pclxl/graphics_state.h"

#include <memory>

#include "interpreter/graphics/color/color_state.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/stroke/stroke.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/patterns.h"
#include "interpreter/languages/pclxl/session.h"
#include "interpreter/languages/pclxl/state_operators.h"
#include "interpreter/languages/pclxl/text.h"

XLGraphicsState XLgs;

namespace {

using enum XLattr;

// Tested in doPushGS(); XLpushGraphicsState() itself sets no limit.
constexpr int most_saved_states = 33;
constexpr int highest_cap = PDI_CAP_TRIANGLE, highest_join = PDI_JOIN_NONE;

struct saved_state {
    XLGraphicsState state;
    PDImatrix ctm;
    savedPath path;
    saved_state *older;
};

struct {
    saved_state *newest;
    int count;
} saved;

void restore_newest()
{
    // Unlinks the level first. XLgs then takes its own references before the level is destroyed
    // and gives up its own.
    saved_state *level = std::exchange(saved.newest, saved.newest->older);
    --saved.count;
    XLgs = level->state;
    ctmSet(pPDIstate, level->ctm);
    pathRestore(pPDIstate, level->path);
    // The level was built with placement new in memory from PDI1alloc(), so it is destroyed by
    // hand and then freed.
    std::destroy_at(level);
    PDI1free(level);
}

void apply_line_style()
{
    const XLlineStyle &line = XLgs.line;
    std::array<PDIdashEntry, XL_MAX_DASHES> dashes;
    // The cap is stored in each dash, so a new cap means building the pattern again. No dashes
    // give an empty pattern, a solid line.
    for (int i = 0; i < line.dashCount; ++i)
        dashes[i] = {line.cap, line.dashes[i]};
    XLcheck(gsSetDashPattern(pPDIstate, line.dashOffset, std::span(dashes).first(line.dashCount)),
            XLerror::InsufficientMemory);
    gsSetLineCap(pPDIstate, line.cap);
    pPDIstate->line.width = line.width;
    pPDIstate->line.join = line.join;
    pPDIstate->line.miterLimit = line.miterLimit;
}

void apply_transparency()
{
    // The device's flags have the opposite sense of those in XLgs.
    PDItransparent(!XLgs.sourceTransparent, !XLgs.paintTransparent);
}

void reset_object_settings()
{
    constexpr int default_trapping = 2;  // has no effect on a device of one colour
    for (PDIobjectType type : {PDI_TEXT, PDI_VECTOR, PDI_RASTER}) {
        PDI1setHalftone(type, type == PDI_VECTOR ? PDI_MEDIUM_LPI : PDI_HIGH_LPI);
        PDI1setColorTreatment(type, CS_PCLXL_DEFAULT_TREATMENT);
        PDI1setAdaptiveHalftoning(type, true);
    }
    PDI1nr.colorTrapping = default_trapping;
    PDI1setObjectType(PDI_TEXT);
}

NFfillRule get_rule(XLattr id)
{
    // eEvenOdd is also the highest value accepted.
    return XLgetAttrUbyte(id, eEvenOdd) == eEvenOdd ? NF_EVEN_ODD : NF_NON_ZERO;
}

void take_dashes(XLlineStyle &line)
{
    XLAttribute lengths = XLgetAttrArray(LineDashStyle);
    line.dashOffset =
        XLhasAttr(DashOffset) ? XLgetAttr(DashOffset, {XL_UBYTE, XL_UINT16, XL_SINT16})[0] : 0;
    // Must return before the loop, which would write past the end of the array.
    if (!XLcheck(lengths.size() <= XL_MAX_DASHES, XLerror::IllegalArraySize))
        return;
    float sum = 0;
    for (std::size_t i = 0; i < lengths.size(); ++i) {
        line.dashes[i] = lengths[i];
        sum += line.dashes[i];
        XLcheck(lengths[i] >= 0, XLerror::IllegalAttributeValue);
    }
    // The count is set last, and only if no check has failed. Lengths of -1 and 3 have a positive
    // sum, but the error noted for the -1 still keeps the count at 0. Lengths of 0 and 0 fail
    // here, as such a pattern would never advance.
    if (XLcheck(sum > 0, XLerror::IllegalAttributeValue))
        line.dashCount = lengths.size();
}

}  // namespace

void XLresetGraphicsState()
{
    XLgs = {};
    XLgs.halftone = XLdeviceHalftone({});
    XLselectDefaultFont();
    ctmSet(pPDIstate, XLsession.pageDefaultCTM);
    pathReset(pPDIstate);
    XLcheckDevice(clipResetToPage(pPDIstate));
    // Must come before XLapplyGraphicsState(), which reads back the halftones set here.
    reset_object_settings();
    XLapplyGraphicsState();
}

void XLapplyGraphicsState()
{
    apply_line_style();
    PDIopcode(XLgs.rop);
    apply_transparency();
    PDIRsetObjectHalftones(PDI1getHalftone(PDI_TEXT), PDI1getHalftone(PDI_VECTOR),
                           PDI1getHalftone(PDI_RASTER));
    XLinvalidateFont();
}

void XLreleaseGraphicsStates()
{
    // Each level is restored and not just freed, so that the device's path goes back through the
    // same steps as with PopGS.
    while (saved.newest)
        restore_newest();
    XLgs = {};
    XLforgetPatternColors();
}

bool XLpushGraphicsState()
{
    void *memory = PDI1alloc(sizeof(saved_state));
    if (!memory) {
        XLreportError(XLerror::InsufficientMemory);
        return false;
    }
    // Copying XLgs adds references to its palettes, patterns and matrices, which the level holds
    // until it is destroyed.
    saved.newest =
        new (memory) saved_state{XLgs, ctmGet(pPDIstate), pathSave(pPDIstate), saved.newest};
    ++saved.count;
    // The level is already linked and counted when the clip is checked, so after a failure it is
    // still freed with the others.
    return XLcheck(saved.newest->path.clip, XLerror::InsufficientMemory);
}

void XLpopGraphicsState()
{
    // A PopGS with nothing saved is ignored and is no error.
    if (!saved.newest)
        return;
    restore_newest();
    XLpopRastPatGS();
    // restore_newest() sets only XLgs, the matrix and the path; the device still has the line
    // style, raster operation and transparency of the state just left.
    XLapplyGraphicsState();
}

int XLsavedGraphicsStates()
{
    return saved.count;
}

void XLforgetFont(int fontID)
{
    // Visits the saved states only; doRemoveFont() hands the current font to XLremovefont().
    for (saved_state *level = saved.newest; level; level = level->older)
        if (level->state.font.fontID == fontID)
            level->state.font.fontID = XL_NO_FONT;
}

bool XLcheckPageRotation()
{
    // The remainder is also 0 for negative turns such as -90, while 45 is refused.
    return XLcheck(XLgs.pageRotation % 90 == 0, XLerror::IllegalPageRotation);
}

void doPushGS()
{
    // The count is tested first, so a refused PushGS saves nothing.
    if (XLcheck(saved.count < most_saved_states, XLerror::MaxGSLevelsExceeded))
        XLpushGraphicsState();
}

void doPopGS()
{
    XLpopGraphicsState();
}

void doSetDefaultGS()
{
    XLresetGraphicsState();
}

void doSetROP()
{
    XLgs.rop = XLgetAttrUbyte(ROP3);
    PDIopcode(XLgs.rop);
}

void doSetSourceTxMode()
{
    XLgs.sourceTransparent = XLgetAttrUbyte(TxMode, eTransparent);
    apply_transparency();
}

void doSetPaintTxMode()
{
    XLgs.paintTransparent = XLgetAttrUbyte(TxMode, eTransparent);
    apply_transparency();
}

void doSetFillMode()
{
    XLgs.fillMode = get_rule(FillMode);
}

void doSetClipMode()
{
    XLgs.clipMode = get_rule(ClipMode);
}

void doSetPenWidth()
{
    XLgs.line.width = XLgetAttrUbyteOrUint16(PenWidth);
    apply_line_style();
}

void doSetLineCap()
{
    XLgs.line.cap = XLgetAttrUbyte(LineCapStyle, highest_cap);
    apply_line_style();
}

void doSetLineJoin()
{
    XLgs.line.join = XLgetAttrUbyte(LineJoinStyle, highest_join);
    apply_line_style();
}

void doSetMiterLimit()
{
    XLgs.line.miterLimit = XLgetAttrUbyteOrUint16(MiterLength);
    apply_line_style();
}

void doSetLineDash()
{
    // Cleared before the attributes are read, so SolidLine, or lengths that are refused, leave a
    // solid line.
    XLgs.line.dashCount = 0;
    if (XLhasAttr(SolidLine))
        XLcheck(XLcountAttrs({LineDashStyle, DashOffset}) == 0,
                XLerror::IllegalAttributeCombination);
    else
        take_dashes(XLgs.line);
    apply_line_style();
}
