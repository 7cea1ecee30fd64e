// What HP-GL/2's labels ask about one character of the current font.
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/page/page_state.h"

namespace {

bool is_blank(std::int32_t mapped)
{
    return mapped == CHAR_BLANK || mapped == CHAR_UNDEFINED;
}

// Logs the result of `caller`, which has asked the scaler's `callee`, and returns it.
FRSresult reported(const char *caller, const char *callee, int code, FRSresult result)
{
    if (result == FRS_OK)
        DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "%s(%d) font \"%.*s\" code %d\n", caller, code,
                 FONT_NAME(*PDIf), PDI1xlat(code));
    else if (result == FRS_ILLEGALCODE)
        DBGwarn(DBGPDI1, "%s(%d), \"%.*s\" - illegal code\n", caller, code, FONT_NAME(*PDIf));
    else if (result == FRS_NOTSCALABLE)
        DBGwarn(DBGPDI1, "%s: non-scalable font selected!\n", caller);
    else if (!PDIf->scalable)
        DBGwarn(DBGPDI1, "%s(%d), \"%.*s\", PDI1 error\n", caller, code, FONT_NAME(*PDIf));
    else
        DBGwarn(DBGPDI1, "%s(%d), font \"%.*s\" code %d, got %d from %s()\n", caller, code,
                FONT_NAME(*PDIf), PDI1xlat(code), result, callee);
    return result;
}

// A length along the baseline, as a vector in device pixels.
PDIpoint scaled(float design_units)
{
    return matrixTransformDistance(PDIsfsetting().matrix, {design_units, 0});
}

FRSresult scalable_metrics(std::int32_t mapped, PDIcharMetrics &metrics)
{
    FRSextent extent{.advance = float(PDIf->pitch), .left = 0, .right = float(PDIf->pitch)};
    if (mapped == CHAR_UNMAPPED)
        return FRS_ILLEGALCODE;
    if (!is_blank(mapped))
        if (FRSresult error = FRSmetrics(PDIsfsetting().font, mapped, extent))
            return error;
    metrics = {scaled(extent.advance), scaled(extent.left), scaled(extent.advance - extent.right)};
    return FRS_OK;
}

FRSresult bitmap_metrics(int code, PDIcharMetrics &metrics)
{
    auto [record, mapped] = PDIfchar(code);
    if (!record && !is_blank(mapped) && !PDIf->twoByte)
        return FRS_NOCHAR;
    int dpi = PDIturnSize(PDI1res, PDIf->Rot).x;
    int advance = !record || PDIf->spacingFixed
                      ? PDIscaleRounded(PDIf->pitch, dpi, FONT_UNITS_PER_INCH)
                      : record->setWidth * dpi / SET_WIDTH_PER_INCH;

    // Where the box begins and ends along the text.
    PDIipoint along = PDIdirectionVector(PDIf->Rot);
    int left = 0, right = advance;
    if (record && record->hasInk()) {
        int near = record->xOffset * along.x - record->yOffset * along.y;
        int far = near + record->width * along.x + record->height * along.y;
        left = std::min(near, far);
        right = std::max(near, far);
    }
    PDIpoint unit{float(along.x), float(along.y)};
    metrics = {unit * advance, unit * left, unit * (advance - right)};
    return FRS_OK;
}

FRSresult render(decltype(FRSripchar) scaler, std::int32_t mapped, FRSchar &character)
{
    if (!PDIf->scalable)
        return FRS_NOTSCALABLE;
    if (mapped == CHAR_UNMAPPED)
        return FRS_ILLEGALCODE;
    if (!is_blank(mapped)) {
        // In a 16-bit symbol set, a character that the font lacks is a blank.
        FRSresult result = scaler(PDIsfsetting(), mapped, character);
        if (result != FRS_NOCHAR || PDIcurrentSymbolSet().type != SYMSET_16BIT)
            return result;
    }
    character = {nullptr, scaled(PDIf->pitch)};
    return FRS_OK;
}

}  // namespace

FRSresult PDI1metrics(int code, PDIcharMetrics &metrics)
{
    FRSresult result =
        PDIf->scalable ? scalable_metrics(PDI1xlat(code), metrics) : bitmap_metrics(code, metrics);
    if (reported("PDI1metrics", "FRSmetrics", code, result) == FRS_OK) {
        auto [width, left, right] = metrics;
        DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "  width %f,%f; lsb %f,%f; rsb %f,%f\n", width.x,
                 width.y, left.x, left.y, right.x, right.y);
    }
    return result;
}

FRSresult PDI1outline(int code, FRSchar &character)
{
    return reported("PDI1outline", "FRSoutline", code,
                    render(FRSoutline, PDI1xlat(code), character));
}

FRSresult PDI1imagechar(int code, FRSchar &character)
{
    return reported("PDI1imagechar", "FRSripchar", code,
                    render(FRSripchar, PDI1xlat(code), character));
}
