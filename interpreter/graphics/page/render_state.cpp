/*
 * Keeps the paint settings of the page and passes them on to the display-list context. PDI1 holds
 * the colour, the raster operation and the transparency; PDI1nr holds the object type with its
 * halftones and colour treatments. Setters that affect held marks draw those first, then store the
 * value, then send it. When the context can't take a value, PDIsetBrushChanged() leaves it to the
 * next drawing. Without a context the raster operation and the transparency are only stored, until
 * PDI1sendPaintModes() sends them.
 */
#include "interpreter/graphics/page/render_state.h"

#include "interpreter/graphics/color/color_state.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/font_hooks.h"
#include "interpreter/graphics/page/language_hooks.h"
#include "interpreter/graphics/page/page_context.h"
#include "interpreter/graphics/page/raster_hooks.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/pattern/halftone.h"
#include "interpreter/output/drivers/render_model.h"
#include "interpreter/runtime/options/option_manager.h"

PDI1renderState PDI1nr;

namespace {

// Byte 0 is full ink on a gray device. Stands in when PDI1setcolor() gets no colour.
constexpr PDIcolor default_black{255, 0, 0, 0, 255};

constexpr bool VALID_PCLOBJECTTYPE(int type)
{
    return type >= PDI_TEXT && type <= PDI_RASTER;
}

constexpr bool VALID_PCLCOLORTREATMENT(int treatment)
{
    return treatment > RM_NoIntent && treatment <= CS_UNCHANGED;
}

// Underlines and raster rows that are held back belong to the old settings, so this has to run
// before a new value is stored.
void draw_pending()
{
    PDI1flushUnderline();
    PDIgclose();
}

// Null while no page context is open; this doesn't create one. The device keeps ownership.
DLcontext *open_context()
{
    return pPDIstate->CurrentDevice.context.get();
}

// The colour replaces whatever fill the context has, so the next drawing installs the fill again.
void send_color()
{
    PDI1setFillColor(PDI1.color[0]);
    PDIsetBrushChanged();
}

void update_pixel_placement()
{
    gsSetPixelPlacement(pPDIstate, PDI1pixelPlacementMode() ? CenterPixel : AnyPixelTouched);
}

}  // namespace

// Clears only PDI1nr. The colour, raster operation and transparency in PDI1 stay.
void PDI1resetColorState()
{
    PDI1nr = {};
}

void PDI1setObjectType(PDIobjectType objectType)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    PDI1nr._currObjType = objectType;
}

PDIobjectType PDI1getObjectType()
{
    DBGassert(VALID_PCLOBJECTTYPE(PDI1nr._currObjType));
    return PDI1nr._currObjType;
}

// The object type is the index into the array, so it must be a valid one, here and in the
// functions below.
void PDI1setHalftone(PDIobjectType objectType, int halftone)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    // The limits of a PDIrenderMethod, though a PDIhalftone is at most PDI_LOW_LPI.
    DBGassert(halftone > RM_NoLPI && halftone < RM_HalftoneNum);
    PDI1nr.halftone[objectType] = halftone;
}

int PDI1getHalftone(PDIobjectType objectType)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    return PDI1nr.halftone[objectType];
}

int PDI1getCurrentHalftone()
{
    return PDI1nr.halftone[PDI1nr._currObjType];
}

void PDI1setAdaptiveHalftoning(PDIobjectType objectType, int adaptiveHalftoning)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    DBGassert(adaptiveHalftoning < RM_AdaptiveHTLimit);
    PDI1nr.adaptiveHalftoning[objectType] = adaptiveHalftoning;
}

void PDI1setColorTreatment(PDIobjectType objectType, int rendIntent)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    DBGassert(VALID_PCLCOLORTREATMENT(rendIntent));
    PDI1nr.colorTreatment[objectType] = rendIntent;
}

int PDI1getColorTreatment(PDIobjectType objectType)
{
    DBGassert(VALID_PCLOBJECTTYPE(objectType));
    int rendIntent = PDI1nr.colorTreatment[objectType];
    DBGassert(VALID_PCLCOLORTREATMENT(rendIntent));
    return rendIntent;
}

int PDI1getCurrentColorTreatment()
{
    return PDI1getColorTreatment(PDI1getObjectType());
}

// To be called before an object of another type is drawn: it selects the type's screen and, in
// PCL, converts the foreground again if the type has another colour treatment. A negative
// foreground index means that there is no palette entry to convert.
void PDI1beginObject(PDIobjectType objectType)
{
    PDI1setObjectType(objectType);
    // Without memory for the screen, the drawing tries once more and reports it.
    if (PDI1setScreenDL() != DL_SUCCESS)
        PDIsetBrushChanged();

    std::uint8_t treatment = PDI1nr.colorTreatment[objectType];
    if (pPDIstate->interpreter != PDI_PCL || PDI1nr.foregroundIndex < 0 ||
        treatment == PDI1nr.foregroundTreatment)
        return;
    // Remembered so that further objects with this treatment skip the conversion.
    PDI1nr.foregroundTreatment = treatment;
    if (HPreapplyForegroundColor(PDI1nr.foregroundIndex))
        send_color();
}

// The renderer, the device and PDI1 all have to get the same format, because PDI1setcolor()
// consults the device's first and PDI1's after it.
void PDI1takeRenderModel()
{
    DLcolorFormat format = renderModelLookup(OMGetCurrentEnum(RENDERMODEL, OMSYSTEM))->format;
    gsSetRenderFormat(pPDIstate, format);
    gsSetDeviceFormat(pPDIstate, format);
    PDI1setColorFormat(format);
}

void PDI1setColorFormat(DLcolorFormat format)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDI1setColorFormat(%s)\n", DLcolorFormatName(format));
    PDI1.colorFormat = format;
}

// Takes one ink level, so it refuses formats with several components and changes nothing then.
// With `apply`, the colour goes to the context; otherwise it is only stored, and the result tells
// whether anything changed.
bool PDI1setcolor(const PDIcolor *color, bool apply)
{
    DLcolorFormat format = pPDIstate->CurrentDevice.dlColorFormat;
    if (format == colorFormatIllegal)
        format = PDI1.colorFormat;
    if (COLORFORMAT_COMPONENTS(format) != 1) {
        DBGwarn(DBGPDI1, "PDI1setcolor() called with unsupported color space.\n");
        return false;
    }
    std::uint8_t ink = (color ? *color : default_black)[0];
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDI1setcolor(%d)\n", ink);
    // With `apply`, even an equal colour is sent, since the context may hold another fill by now.
    if (!apply && ink == PDI1.color[0] && format == PDI1.colorFormat)
        return false;

    if (apply)
        draw_pending();
    PDI1.color[0] = ink;
    PDI1.colorFormat = format;
    if (apply)
        send_color();
    return true;
}

bool PDI1setcolorApply(const PDIcolor *color)
{
    return PDI1setcolor(color, true);
}

bool PDI1setcolorQuiet(const PDIcolor *color)
{
    return PDI1setcolor(color, false);
}

void PDI1applyColor()
{
    draw_pending();
    send_color();
}

PDIcolor PDI1getPaintState()
{
    return PDI1.color;
}

// Puts back what PDI1getPaintState() returned, with all components. It doesn't draw held marks, so
// a caller that has some must do that first.
void PDI1setPaintState(const PDIcolor &color, bool apply)
{
    PDI1.color = color;
    if (apply)
        send_color();
}

void PDI1setcolorrend(int renderMethod)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDI1setcolorrend(%d)\n", renderMethod);
    // Leaves held marks alone when nothing changes.
    if (renderMethod == PDI1.renderMethod)
        return;
    draw_pending();
    PDI1.renderMethod = renderMethod;
}

void PDI1bumpColorGeneration()
{
    ++PDI1global.colorGeneration;
}

void PDIopcode(std::uint8_t rop)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIopcode(%d)\n", rop);
    draw_pending();
    PDI1.rop = rop;
    // PDI1 has the new value already, so a failure here loses nothing.
    if (PDIRsetopcode(rop) != DL_SUCCESS)
        PDIsetBrushChanged();
}

void PDItransparent(bool sourceOpaque, bool patternOpaque)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDItransparent(%d, %d)\n", sourceOpaque, patternOpaque);
    draw_pending();
    // A pattern is built differently for each mode. For an opaque one, the source's doesn't matter.
    bool pattern_changes = patternOpaque != PDI1.patternOpaque ||
                           (!patternOpaque && sourceOpaque != PDI1.sourceOpaque);
    PDI1.sourceOpaque = sourceOpaque;
    PDI1.patternOpaque = patternOpaque;
    // The call stands first because || would skip it whenever the pattern changes.
    if (PDIRsettransparency(sourceOpaque, patternOpaque) != DL_SUCCESS || pattern_changes)
        PDIsetBrushChanged();
}

DLresult PDIRsetopcode(std::uint8_t rop)
{
    DLcontext *context = open_context();
    // Sends only a real change. No context counts as success, as PDI1 keeps the value.
    return context && context->rop != rop ? context->SetRop(rop) : DL_SUCCESS;
}

DLresult PDIRsettransparency(bool sourceOpaque, bool patternOpaque)
{
    auto mode = static_cast<DLtransparency>((sourceOpaque ? DL_OPAQUE_SOURCE : 0) |
                                            (patternOpaque ? DL_OPAQUE_PATTERN : 0));
    DLcontext *context = open_context();
    return context && context->transparency != mode ? context->SetTransparency(mode) : DL_SUCCESS;
}

DLresult PDI1sendPaintModes()
{
    // After an error the transparency is not sent. Repeating the call is cheap, since modes that
    // the context already has are skipped.
    if (DLresult error = PDIRsetopcode(PDI1.rop))
        return error;
    return PDIRsettransparency(PDI1.sourceOpaque, PDI1.patternOpaque);
}

void PDIRsetObjectHalftones(int text, int vector, int raster)
{
    // PDI1setHalftone() admits numbers up to 11, but what lies above PDI_LOW_LPI is passed on as
    // 0.
    auto known = [](int halftone) { return halftone <= PDI_LOW_LPI ? halftone : 0; };
    if (DLcontext *context = open_context())
        context->SetObjectHalftone(known(text), known(vector), known(raster));
}

// The request is kept even while placement is disabled, and takes effect once
// PDI1enablePixelPlacement() allows it. The two may come in either order.
void PDI1setPixelPlacement(bool requested)
{
    PDI1global.pixelPlacementRequested = requested;
    update_pixel_placement();
}

void PDI1enablePixelPlacement(bool enabled)
{
    PDI1global.pixelPlacementEnabled = enabled;
    update_pixel_placement();
}

bool PDI1pixelPlacementEnabled()
{
    return PDI1global.pixelPlacementEnabled;
}

// Gives 2 only when placement is both enabled and requested. At 0, PDIrectangle() adds the far
// corner's dot.
int PDI1pixelPlacementMode()
{
    return PDI1global.pixelPlacementEnabled && PDI1global.pixelPlacementRequested ? 2 : 0;
}
