/*
 * Sets the font of the graphics state and prints text with it or turns text into a path. The
 * setters store their values in XLgs.font and mark the font as not derived; doText derives it
 * again only when that mark is set. Both text operators collect codes and steps with get_text and
 * pass them to lay_out, which hands each code to a callback and moves the cursor by the job's own
 * steps. Checks only record an error, so XLfailed() has to be asked before work that relies on
 * them.
 */
#include "interpreter/languages/pclxl/text.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "interpreter/fonts/symbol_sets/symbol_sets.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/host/cancel.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/passage.h"
#include "interpreter/languages/pclxl/paths.h"
#include "interpreter/languages/pclxl/session.h"

namespace {

using enum XLattr;

constexpr std::string_view default_font = "Courier         ";  // names have 16 characters
constexpr std::size_t characters_between_polls = 16;
constexpr std::uint8_t vertical_glyphs = 1, vertical_writing = 1;  // 0 is horizontal

// Cleared through XLinvalidateFont() and set by doText() alone, so that texts in a row share one
// derivation.
bool is_derived;  // the font store has XLgs.font ready

struct text_run {
    XLAttribute codes, x_steps, y_steps;  // in user units; without steps the cursor stays

    PDIpoint step(std::size_t index) const
    {
        // A step is a distance, so it is transformed as one: the page origin must not be added to
        // it.
        return ctmTransformDelta(pPDIstate, {float(x_steps[index]), float(y_steps[index])});
    }
};

text_run get_text()
{
    text_run text{XLgetAttrName(TextData)};
    auto get_steps = [&](XLattr id) {
        // A missing attribute gives an empty list. One that is present needs a step for every
        // code, so "AA" takes two.
        if (!XLhasAttr(id))
            return XLAttribute{};
        XLAttribute steps = XLgetAttrArray(id);
        XLcheck(steps.size() == text.codes.size(), XLerror::IllegalArraySize);
        return steps;
    };
    text.x_steps = get_steps(XSpacingData);
    text.y_steps = get_steps(YSpacingData);
    XLcheckCursor();
    return text;
}

// XLfontResult repeats numbers of XLerror. An error that is inserted moves those behind it, up to
// the next one with a number of its own: so the last result of each such group is compared.
constexpr XLerror error_of(XLfontResult result)
{
    return static_cast<XLerror>(result);
}
static_assert(error_of(XLfontResult::WingdingsSubstituted) == XLerror::WingdingsSubstituted);
static_assert(error_of(XLfontResult::InsufficientMemory) == XLerror::InsufficientMemory);
static_assert(error_of(XLfontResult::InternalError) == XLerror::FontInternalError);
static_assert(error_of(XLfontResult::TooManyCharacters) == XLerror::IllegalPageRotation);

// Reports what the font store says. True to go on.
bool check_font(XLfontResult result)
{
    // The result may be a mere warning, after which XLfailed() is still false and the text goes
    // on.
    XLreportError(error_of(result));
    return !XLfailed();
}

// Makes the font ready for its characters. False after an error.
bool derive(const XLFontRecord &font)
{
    // A PCL font is selected again before it is derived. After an earlier error neither step is
    // taken.
    if (!XLfailed() && XLisPCLfont(font.fontID))
        XLreselectPCLFont(font.fontID);
    return !XLfailed() &&
           check_font(DeriveBitmapFont(font, ctmGet(pPDIstate), XLsession.pageDefaultCTM));
}

// Calls `place` with each code and its position in device space, and moves the cursor along.
void lay_out(const text_run &text, auto place)
{
    PDIpoint position = pathCurrentPoint(pPDIstate);
    for (std::size_t i = 0; i < text.codes.size(); ++i) {
        // Polls at the 16th character, the 32nd and so on, so shorter texts never do. After a
        // cancel the remaining characters are dropped.
        if (i % characters_between_polls == characters_between_polls - 1 &&
            hostYieldAndCheckCancel())
            return;
        if (!check_font(place(static_cast<int>(text.codes[i]), position)))
            return;
        // The step comes after the character, and after the last one too, so the next text goes on
        // from there. If a character fails, the cursor stays where that one stands.
        position = position + text.step(i);
        if (!XLcheckDevice(pathMoveTo(pPDIstate, position)))
            return;
    }
}

// Lists the transforms in the order in which they were last set.
void XLnoteCharTransform(XLcharTransform transform)
{
    // Closes the gap that the transform leaves and puts it last: angle, scale, shear becomes
    // scale, shear, angle when the angle is set again. The array needs a place for each kind of
    // transform, or `end` would have no entry to write to.
    auto &order = XLgs.font.order;
    auto end = std::remove_if(order.begin(), order.end(), [&](XLcharTransform entry) {
        return entry == transform || entry == XL_CHAR_NONE;
    });
    *end = transform;
    std::fill(end + 1, order.end(), XL_CHAR_NONE);
    XLinvalidateFont();
}

float only_finite(double value)
{
    // Infinity and NaN are reported and replaced by 0, so neither gets into XLgs.font.
    return XLcheck(std::isfinite(value), XLerror::IllegalAttributeValue) ? value : 0;
}

}  // namespace

void XLinvalidateFont()
{
    is_derived = false;
}

void XLselectDefaultFont()
{
    // If this fails, the first text reports NoCurrentFont.
    XLresolvefont(SYMSET_ROMAN8, {as_byte_span(default_font)}, XLgs.font);
    XLinvalidateFont();
}

XLFontName XLgetAttrFontName()
{
    XLAttribute name = XLgetAttrName(FontName);
    return {name.bytes, name.type == XL_UINT16_ARRAY};
}

void XLreportFont(XLfontResult result, XLFontName name, std::optional<int> number)
{
    if (result == XLfontResult::NoProblem)
        return;
    char detail[XL_DETAIL_SIZE] = "";
    std::size_t length = 0;
    auto add = [&](const char *format, int value) {
        // snprintf returns the length it would have liked, so `length` can pass the size of the
        // buffer. The test then stops further output, and keeps the subtraction below from
        // wrapping round.
        if (length < sizeof detail)
            length += std::snprintf(detail + length, sizeof detail - length, format, value);
    };
    byte_reader in(name.bytes);
    while (in.left() > 0)
        if (name.twoByte)
            add("%#x ", in.le16());
        else
            add("%c", in.u8());
    // A two-byte name already ends in a blank: 1 and 0x1234 with symbol set 277 give "0x1 0x1234 :
    // 277".
    if (number)
        add(name.twoByte ? ": %d" : " : %d", *number);
    XLreportError(error_of(result), detail);
}

void doSetFont()
{
    // Comes first because the size may already have changed when an error ends the operator.
    XLinvalidateFont();
    if (XLhasAttr(PCLSelectFont)) {
        // A PCL selection describes the whole font, so no other attribute may stand beside it.
        XLcheck(XLattributes().size() == 1, XLerror::IllegalAttribute);
        return XLselectPCLFont(XLgetAttrUbyteArray(PCLSelectFont));
    }
    XLFontName name = XLgetAttrFontName();
    XLgs.font.size = only_finite(XLgetAttr(CharSize, {XL_UBYTE, XL_UINT16, XL_REAL32})[0]);
    int symbol_set = XLgetAttrUint16(SymbolSet);
    if (XLfailed())
        return;
    XLfontResult result = XLresolvefont(symbol_set, name, XLgs.font);
    bool blames_set = result == XLfontResult::SymbolSetRemapUndefined;
    XLreportFont(result, name, blames_set ? std::optional{symbol_set} : std::nullopt);
}

void doSetCharAngle()
{
    double angle = XLgetAttr(CharAngle, {XL_UINT16, XL_SINT16, XL_REAL32})[0];
    // Both -360 and 360 are allowed. NaN fails the comparison and is refused as well.
    if (XLcheck(std::abs(angle) <= 360, XLerror::IllegalAttributeValue))
        XLgs.font.angle = angle;
    XLnoteCharTransform(XL_CHAR_ANGLE);
}

void doSetCharScale()
{
    PDIpoint scale = XLgetAttrXYReal(CharScale);
    XLgs.font.scale = {only_finite(scale.x), only_finite(scale.y)};
    XLnoteCharTransform(XL_CHAR_SCALE);
}

void doSetCharShear()
{
    XLAttribute shear =
        XLgetAttr(CharShear, {XL_UBYTE_XY, XL_UINT16_XY, XL_SINT16_XY, XL_REAL32_XY});
    XLgs.font.shear = {only_finite(shear[0]), only_finite(shear[1])};
    XLnoteCharTransform(XL_CHAR_SHEAR);
}

void doSetCharBoldValue()
{
    XLgs.font.bold = only_finite(XLgetAttr(CharBoldValue, {XL_REAL32})[0]);
    XLinvalidateFont();
}

void doSetCharSubMode()
{
    byte_span modes = XLgetAttrUbyteArray(CharSubModeArray);
    for (std::uint8_t mode : modes)
        XLcheck(mode <= vertical_glyphs, XLerror::IllegalAttributeValue);
    // All modes are checked, but only the first has an effect. An empty array turns substitution
    // off.
    XLgs.font.substitute = !modes.empty() && modes[0] == vertical_glyphs;
    XLinvalidateFont();
}

void doSetCharAttributes()
{
    XLgs.font.vertical = XLgetAttrUbyte(WritingMode, vertical_writing);
    XLinvalidateFont();
}

void doText()
{
    text_run text = get_text();
    // A failed derivation leaves this false, so the next text tries again.
    if (!is_derived)
        is_derived = derive(XLgs.font);
    PDI1setObjectType(PDI_TEXT);
    if (XLfailed() || !XLcheck(PDIRcontext(pPDIstate), XLerror::InsufficientMemory) ||
        !XLenableBrush())
        return;

    // The background of a character is transparent, whatever the source transparency.
    PDItransparent(false, !XLgs.paintTransparent);
    // Without a brush, only those raster operations draw that need none.
    bool draws = XLgs.brush.kind != XLBrushSource::NONE || XLropIgnoresPattern(XLgs.rop);
    // Text that leaves no ink is laid out all the same, because the cursor has to move: two unseen
    // characters with steps of 50 put the next one 100 further on.
    lay_out(text, [&](int code, PDIpoint) {
        return draws ? XLshowchar(code, XLgs.font) : XLfontResult::NoProblem;
    });
    // lay_out() also returns to here after an error or a cancel, so the transparency of the
    // graphics state is restored in those cases too.
    PDItransparent(!XLgs.sourceTransparent, !XLgs.paintTransparent);
}

void doTextPath()
{
    text_run text = get_text();
    // Works on a copy, so that the graphics state keeps its bold value.
    XLFontRecord font = XLgs.font;
    font.bold = 0;  // a path gets the plain outlines
    if (derive(font))
        lay_out(text, [&](int code, PDIpoint position) { return XLoutline(code, font, position); });
    // The font store is now ready for the copy without bold, not for XLgs.font.
    XLinvalidateFont();
}
