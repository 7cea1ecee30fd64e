// Derives a font for the current matrix, and draws its characters.
//
// A point of a scalable glyph, with y upward, goes through the transforms of the font record, is
// scaled to the character size and mirrored into user space, and then follows the CTM. A bitmap
// font keeps the size of its dots, times the page's scale, and turns only by quarters.
#include <algorithm>
#include <cmath>
#include <optional>

#include "interpreter/fonts/files/bitmap_files.h"
#include "interpreter/fonts/pclxl/font_table.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/path/path.h"

namespace {

using enum XLfontResult;

// 36 dots at 600 dpi make about 16.67 characters per inch.
constexpr int line_printer_pitch = 36;  // dots at 600 dpi

PDImatrix matrix_of(XLcharTransform transform, const XLFontRecord &record)
{
    // A turn by -angle before y is mirrored equals a turn by +angle after it, so in user space the
    // angle keeps its sign.
    switch (transform) {
    case XL_CHAR_ANGLE:
        return matrixRotate(-record.angle);
    case XL_CHAR_SCALE:
        return matrixScale(record.scale.x, record.scale.y);
    case XL_CHAR_SHEAR:
        return {.b = record.shear.y, .c = record.shear.x};
    default:
        return matrixIdentity();
    }
}

XLshape scalable_shape(const XLFONT &font, const XLFontRecord &record, const PDImatrix &ctm)
{
    float factor = record.size / FRS_EM;
    // The second factor of a concatenation meets the point first. So the transforms of
    // record.order act on the glyph before this scaling, and the last one in the list acts first
    // of all.
    PDImatrix m = matrixConcat(pPDIstate, ctm, matrixScale(factor, -factor));
    for (XLcharTransform transform : record.order)
        m = matrixConcat(pPDIstate, m, matrix_of(transform, record));
    bool has_vertical_forms = font.origin == XL_DOWNLOADED;
    // The translation is left out: draw() takes the place from the current point, so the shape
    // doesn't depend on the position.
    return {.matrix = {m.a, m.b, m.c, m.d},
            .bold = record.bold,
            .vertical = record.vertical && has_vertical_forms,
            .substitute = record.substitute && has_vertical_forms};
}

XLshape bitmap_shape(const PDImatrix &ctm, const PDImatrix &unscaled)
{
    // The longer component of the transformed x axis chooses the quarter: (0.9, 0.4) gives
    // RotNone, (0, 1) RotRight. A tie counts as unturned or Rot180.
    PDIrotation rotation = std::abs(ctm.a) >= std::abs(ctm.b) ? (ctm.a >= 0 ? RotNone : Rot180)
                                                              : (ctm.b > 0 ? RotRight : RotLeft);
    // The default matrix may scale the two axes of the device differently.
    PDIpoint unit = matrixTransformDistance(unscaled, {1, 1});
    // The length of a transformed axis, measured in default units, scales the resolution: with
    // unit.x = 2, an axis of (1, 0) at 600 dpi gives 300. The lower limit keeps a tiny scale from
    // giving 0.
    auto resolution = [&](float dx, float dy, int dpi) {
        return std::clamp(PDItoInt(dpi * std::hypot(dx / unit.x, dy / unit.y) + 0.5), 1,
                          DEVCOORD_MAX);
    };
    PDIipoint dpi = PDIturnSize(PDI1res, rotation);
    return {
        .layout = {rotation, {resolution(ctm.a, ctm.b, dpi.x), resolution(ctm.c, ctm.d, dpi.y)}}};
}

// Needs a current instance; show_derived() and XLoutline() check XLsf before they get here.
FRSsetting current_setting()
{
    const XLshape &shape = XLsf->shape;
    auto [a, b, c, d] = shape.matrix;
    return {.font = XLf->engineHandle,
            .matrix = {a, b, c, d},
            .bold = shape.bold,
            .vertical = shape.vertical,
            .substitute = shape.substitute};
}

// Translates a code of the job to one of the derived font. None when it prints nothing.
std::optional<std::uint16_t> translate(int code, const XLFontRecord &record)
{
    if (XLf->origin == XL_MASS_STORAGE && code == ' ')  // whatever the file has for it
        return std::nullopt;
    // Two translations may follow each other: the charset's table, and for the built-in bitmap
    // font the one from Unicode to its own index. Either may end in a marker, which must not be
    // translated again.
    if (XLf->origin == XL_RESIDENT && code < 256)
        code = XLcharxlat(record.charset)[code];
    if (!XLf->builtIn.empty() && !PDIisMarker(code))
        code = PDI1unicodeToInternal(code);
    return PDIisMarker(code) ? std::nullopt : std::optional<std::uint16_t>{code};
}

// A character that the font lacks is a blank.
XLfontResult result_of(FRSresult result)
{
    if (result == FRS_LIMCHEK)
        return InsufficientMemory;
    return result == FRS_BADFONT ? InternalError : NoProblem;
}

XLfontResult XLinsert_charlist(std::uint16_t code, const RefPtr<DLCharacter> &character)
{
    // One with FRSdata counts as done without being stored here. Null means that making the
    // character failed.
    if (character && (character->FRSdata || XLsf->characters.store(code, character)))
        return NoProblem;
    DBGwarn(DBGPDI1FONTS, "XLinsert_charlist: Insufficient memory for header for character %d!\n",
            code);
    return InsufficientMemory;
}

// A missing character isn't cached: a download may yet bring it, or a part of it.
XLfontResult XLsfchar(std::uint16_t code, RefPtr<DLCharacter> &character)
{
    FRSchar made{};
    // For a missing character, this returns NoProblem and leaves `character` null, which
    // show_derived() takes as nothing to draw.
    if (FRSresult error = FRSripchar(current_setting(), code, made))
        return result_of(error);
    character = made.image ? std::move(made.image) : PDIcblank({});
    return XLinsert_charlist(code, character);
}

XLfontResult XLbitmapchar(std::uint16_t code, RefPtr<DLCharacter> &character)
{
    bool is_built_in = !XLf->builtIn.empty();
    // XLf->characters holds the font's own dots, XLsf->characters what was derived from them for
    // the current shape.
    character = RefShare(is_built_in ? PDIfbuiltInChar(XLf->builtIn, XLf->characters, code)
                                     : XLf->characters.get(code));
    if (!character)
        return is_built_in ? InsufficientMemory : NoProblem;
    // With equal layouts the font's own character serves as it is, and no copy goes to the
    // instance.
    if (XLsf->shape.layout == XLf->layout)
        return NoProblem;
    FONT_TRACE(CHARACTERS, "XLfchar(%d) in font %d\n", code, XLf->ID);
    character = PDIfderivechar(character.get(), XLf->layout, XLsf->shape.layout);
    if (!character) {
        DBGwarn(DBGPDI1FONTS, "XLfchar() failed for font, character %d\n", code);
        return InsufficientMemory;
    }
    return XLinsert_charlist(code, character);
}

PDIipoint nearest_corner(PDIpoint point)
{
    // Halves go up on both sides of zero: 2.5 gives 3 and -2.5 gives -2, so a shift by whole
    // pixels never changes the rounding.
    return {PDItoInt(std::floor(point.x + 0.5f)), PDItoInt(std::floor(point.y + 0.5f))};
}

XLfontResult draw(DLCharacter *character, PDIipoint offset)
{
    if (!character || !character->hasInk())
        return NoProblem;
    DLresult result = PDIcdraw(character, nearest_corner(pathCurrentPoint(pPDIstate)) + offset);
    return result == DL_SUCCESS || result == DL_UNCHANGED || result == DL_STOP ? NoProblem
                                                                               : InsufficientMemory;
}

// Works on the current instance and ignores record.fontID; of the record, only the charset is
// read, by translate().
XLfontResult show_derived(int code, const XLFontRecord &record)
{
    if (!XLsf)
        return NoCurrentFont;
    std::optional<std::uint16_t> own_code = translate(code, record);
    if (!own_code)
        return NoProblem;
    RefPtr<DLCharacter> character = RefShare(XLsf->characters.get(*own_code));
    if (!character) {
        XLfontResult result =
            XLf->scalable ? XLsfchar(*own_code, character) : XLbitmapchar(*own_code, character);
        if (result != NoProblem)
            return result;
    }
    // yOffset counts upward, the device's rows downward.
    return character ? draw(character.get(), {character->xOffset, -character->yOffset}) : NoProblem;
}

}  // namespace

// Chooses the instance that showing and outlining depend on, for scalable fonts as well as
// bitmaps, so it must run again when the record or a matrix changes. PCL fonts get none and count
// as done.
XLfontResult DeriveBitmapFont(const XLFontRecord &record, const PDImatrix &ctm,
                              const PDImatrix &pageDefaultCtm)
{
    XLFONT *font = XLfontPtr(record.fontID);
    if (!font)
        return NoCurrentFont;
    if (font->origin == XL_PCL_FONT)
        return NoProblem;
    bool is_transformed =
        record.angle != 0 || record.scale != PDIpoint{1, 1} || record.shear != PDIpoint{};
    if (!font->scalable && is_transformed)
        return IllegalFontData;

    XLshape shape =
        font->scalable ? scalable_shape(*font, record, ctm) : bitmap_shape(ctm, pageDefaultCtm);
    // Huge sizes or scales can overflow to infinity in the products, and the difference of two
    // infinities is NaN.
    if (!std::ranges::all_of(shape.matrix, [](float value) { return std::isfinite(value); }))
        return IllegalFontData;
    return XLuseInstance(font, shape) ? NoProblem : InsufficientMemory;
}

XLfontResult XLshowchar(int code, const XLFontRecord &record)
{
    if (!XLisPCLfont(record.fontID))
        return show_derived(code, record);
    std::optional<PDIfoundChar> found = PDI1findchar(code);
    return found ? draw(found->record.get(), found->glyph.offset) : NoProblem;
}

XLfontResult XLoutline(int code, const XLFontRecord &record, PDIpoint position)
{
    bool is_pcl = XLisPCLfont(record.fontID);
    if (!is_pcl && !XLsf)
        return NoCurrentFont;
    if (!(is_pcl ? PDIf->scalable : XLf->scalable))
        return IllegalFontData;

    FRSchar outline{};
    // Stays so for a code that prints nothing, which then ends as NoProblem without an image.
    FRSresult result = FRS_NOCHAR;
    if (is_pcl)
        result = PDI1outline(code, outline);
    else if (std::optional<std::uint16_t> own_code = translate(code, record))
        result = FRSoutline(current_setting(), *own_code, outline);
    // result_of() serves only as a test here: a bad font is reported as IllegalFontData, not as
    // InternalError.
    if (result_of(result) != NoProblem) {
        DBGwarn(DBGPDI1FONTS, "XLoutline: FRSoutline() returns errcode %d\n", result);
        return result == FRS_LIMCHEK ? InsufficientMemory : IllegalFontData;
    }
    if (!outline.image)
        return NoProblem;
    PDIresult added = fntOutlineToPath(pPDIstate, outline.glyph(), nearest_corner(position));
    return added == PDI_OK        ? NoProblem
           : added == PDI_LIMCHEK ? InsufficientMemory
                                  : IllegalFontData;
}

void XLPrintChar(float x, float y, std::string_view text)
{
    pathReset(pPDIstate);
    for (std::uint8_t code : text) {
        // draw() reads the place from the path's current point, so the path carries the position
        // from character to character; what it held before the call is gone.
        pathLineTo(pPDIstate, {x, y});
        // An error is only logged, and the next character still takes its own column.
        if (XLfontResult error = show_derived(code, {.charset = CSET_ROMAN8}); error != NoProblem)
            DBGwarn(DBGPDI1FONTS, "XLPrintChar() failed inside XLPrintf()%s\n",
                    error == InsufficientMemory ? ": InsufficientMemory" : "");
        x += line_printer_pitch;
    }
}
