// One character of a label: its measures, its fill and its edge.
#include "interpreter/languages/hpgl/labels/label_font.h"

#include "interpreter/fonts/store/current_font.h"
#include "interpreter/graphics/curve/vector.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/text/characters.h"
#include "interpreter/languages/hpgl/fills.h"
#include "interpreter/languages/hpgl/labels/stick_fonts.h"
#include "interpreter/languages/hpgl/lines.h"
#include "interpreter/languages/hpgl/pens.h"

namespace {

// The fixed stick font advances by one and a half cells: a cell 10 wide moves the pen by 15, and
// the ink takes the first 10.
constexpr float stick_advance = 1.5f;  // cell widths
constexpr float edge_width = 0.01f;    // ems

// Sets the default raster operation for its lifetime, unless `may_stay`.
class rop_override {
public:
    // The member `rop` is initialised before this body, so it holds the operation to go back to.
    explicit rop_override(bool may_stay)
    {
        if (!may_stay && rop != PDI_DEFAULT_ROP)
            PDIopcode(PDI_DEFAULT_ROP);
    }
    rop_override(const rop_override &) = delete;
    ~rop_override()
    {
        if (PDI1.rop != rop)
            PDIopcode(rop);
    }

private:
    const std::uint8_t rop = PDI1.rop;
};

// Strokes overlap. These operations give the same result when a pixel is painted twice. With
// rop.h's P and D they are 0, P & D, D, P | D and 1.
bool suits_stick_font(std::uint8_t rop)
{
    return rop == 0 || rop == 160 || rop == 170 || rop == 250 || rop == 255;
}

// The bits of a code come in pairs, which differ only in the destination.
bool ignores_destination(std::uint8_t rop)
{
    // Shifting by one lines up the two bits of each pair, and 0x55 keeps one result per pair. 240
    // (11110000) has equal pairs and passes; 160 (10100000) has 10 in two pairs and fails.
    return ((rop >> 1 ^ rop) & 0x55) == 0;
}

// What to paint a character with. A pen without a value means that this part is not painted.
struct character_paint {
    std::optional<int> fill_pen, edge_pen;
    GLpaint fill;
};

// Stick and bitmap fonts have no outline. For them, "edge only" fills with the edge pen, and
// hatching is solid.
character_paint paint_of_characters()
{
    const GLlabelSettings &label = GL2data.label;
    GLcharFill mode = label.charFillMode;
    bool has_outline = GLfont.isPCL() && PDIf->scalable && !GLfont.bitmapFontSelected;

    character_paint paint{.fill_pen = GL2data.selectedPen};
    // Edge pen 0 means no edge. With CF_EDGED the character is then not painted at all, since its
    // fill pen is empty too.
    if (mode != GL_NO_MODE && mode != CF_FILLED && label.charEdgePen != 0)
        paint.edge_pen = GLnormalizePen(label.charEdgePen);
    if (mode == CF_EDGED)
        paint.fill_pen = has_outline ? std::nullopt : paint.edge_pen;
    // Must follow the line that lends the edge pen to the fill. Earlier, "edge only" would lose
    // its pen for fonts without an outline.
    if (!has_outline)
        paint.edge_pen.reset();
    if (mode >= CF_FILLED && (has_outline || !GL2data.fill.isHatching()))
        paint.fill = GL2data.fill;
    return paint;
}

GLstickGlyph stick_glyph(int code)
{
    return {GLfont.fontKind == GL_PROP_STICK_FONT, GLselectedFontDef().symbolSet, code};
}

// The pen's width is proportional to the size of the characters, and to (weight + 8)^2 + 48. The
// factors are empirical.
GLpenStyle GLsetStrokeWeightPen(int pen, const GLpaint &paint)
{
    constexpr float mm_per_plu_of_cell = 0.00155f * 300 / PLU_PER_INCH / PLU_PER_POINT;
    int weight = GLselectedFontDef().weight;
    // The proportional stick font counts as 8/9 of its cell. The smaller of the reduced height and
    // the width then sets the size, so narrow characters don't clog.
    auto [width, height] = GLfont.cell * (GLfont.fontKind == GL_STICK_FONT ? 1 : 8.0f / 9);
    float size = std::min(0.695f * height, GLfont.bitmapFontSelected ? 0.9f * width : width);
    GLpenStyle style{.pen = pen, .paint = paint};
    if (std::abs(weight) <= GL_BOLDEST) {
        // The weight factor is 64 + 48 = 112 at weight 0, and 121 + 48 = 169 at weight 3, about
        // one and a half times as wide.
        style.width = ((weight + 8) * (weight + 8) + 48) * size * mm_per_plu_of_cell;
        return style;
    }
    if (weight != GL_WEIGHT_OF_PEN)
        GL_NOTE_VALUE("invalid stroke weight of", weight);
    // GL_WEIGHT_OF_PEN, and weights out of range, take the width of the selected pen.
    GLpenStyle selected = GLselectedStyle();
    style.width = selected.width;
    style.widthRelative = selected.widthRelative;
    return style;
}

// Turns the steps of a stick glyph into a path on the device. After the first error the remaining
// steps do nothing, so the caller checks `result` once, at the end.
struct path_pen final : GLstickPen {
    explicit path_pen(PDIpoint origin) : origin(origin) {}

    void stepTo(PDIpoint to, bool isLine) override
    {
        // Only the linear part of the matrix applies to the glyph's point. The character's
        // position comes from `origin`.
        to = origin + matrixTransformDistance(GLfont.glyphMatrix, to);
        if (result == PDI_OK)
            result = isLine ? pathLineToDevice(pPDIstate, to) : pathMoveTo(pPDIstate, to);
    }

    const PDIpoint origin;
    PDIresult result = PDI_OK;
};

void GLstickDrawChar(int code, PDIpoint origin, const character_paint &paint)
{
    if (!paint.fill_pen)
        return;
    path_pen pen{origin};
    GLstickRunGlyph(stick_glyph(code), pen);
    if (pen.result != PDI_OK)
        return GLpainted(pen.result);
    // Lives until the stroke below is done. Where strokes cross, another operation could paint a
    // pixel twice with a different result.
    rop_override rop{suits_stick_font(PDI1.rop)};
    PDI1beginObject(PDI_VECTOR);
    GLstrokeWith(GLsetStrokeWeightPen(*paint.fill_pen, paint.fill));
}

// Reports a failure of the font store.
bool succeeded(FRSresult result, const char *message)
{
    if (result != FRS_OK)
        GL_NOTE(message);
    // Only a lack of memory ends the job. Other failures are noted, and the caller gets false.
    if (result == FRS_LIMCHEK)
        GLoutOfMemory();
    return result == FRS_OK;
}

// Makes the outline the device's path, and paints it.
bool with_outline(int code, PDIipoint origin, auto paint)
{
    // False means that the font store has failed. A blank character is a success without painting,
    // and an error in building the path goes to GLpainted() and also returns true.
    FRSchar character;
    if (!succeeded(PDI1outline(code, character), "Error from PDI1outline."))
        return false;
    pathReset(pPDIstate);
    if (!character.image)
        return true;
    if (PDIresult error = fntOutlineToPath(pPDIstate, character.glyph(), origin))
        GLpainted(error);
    else
        paint();
    return true;
}

void draw_glyph(const PDIglyph &glyph, PDIipoint origin)
{
    if (glyph.kind != GLYPH_BLANK)
        GLpainted(PDIchar2page(pPDIstate, origin, glyph));
}

// The page shares the bitmaps of the font store's cache.
void draw_cached(PDIfoundChar found, PDIipoint origin)
{
    // A character without ink, such as a space, adds nothing to the page.
    if (!found.record || !found.record->hasInk())
        return;
    if (found.glyph.kind != GLYPH_BITMAP)
        return draw_glyph(found.glyph, origin);
    // The record is moved into the page's list, which then holds its share of the bitmap. Results
    // other than success or unchanged are reported as a shortage of memory.
    DLresult result =
        PDIdrawClippedChar(pPDIstate, std::move(found.record), origin + found.glyph.offset);
    GLpainted(result == DL_SUCCESS || result == DL_UNCHANGED ? PDI_OK : PDI_LIMCHEK);
}

bool fill_pcl_character(int code, PDIipoint origin, int pen, const GLpaint &fill)
{
    // Hatch lines are drawn within a path, so this fill needs the outline and bypasses the
    // bitmaps.
    if (fill.isHatching())
        return with_outline(code, origin, [&] { GLfillPath(pen, NF_NON_ZERO); });
    if (!GLselectPaint(fill, pen))
        return true;
    if (GLfont.imageChars) {
        std::optional<PDIfoundChar> found = PDI1findchar(code);
        bool is_found = found.has_value();
        if (is_found)
            draw_cached(*std::move(found), origin);
        // A bitmap font without this character has nothing to draw, which is no failure. A
        // scalable font goes on to make the image itself.
        if (is_found || !PDIf->scalable)
            return true;
    }
    FRSchar character;
    if (!succeeded(PDI1imagechar(code, character), "Error from PDI1imagechar"))
        return false;
    draw_glyph(character.glyph(), origin);
    return true;
}

bool edge_pcl_character(int code, PDIipoint origin, int pen)
{
    // An edge is a hundredth of an em wide: an em of 400 plotter units gives 4, which is then
    // converted to millimetres.
    float em = std::max(GLfont.cell.x, GLfont.cell.y) * 72 / PDIf->pointsPerInch();
    // The edge falls partly on the fill just painted. An operation that reads the destination
    // would mix the two, so the default replaces it meanwhile.
    rop_override rop{ignores_destination(PDI1.rop)};
    return with_outline(code, origin,
                        [&] { GLstrokeWith({.pen = pen, .width = edge_width * em / PLU_PER_MM}); });
}

// Widths are whole pixels at the height of the font's definition, as they are in PCL 5's text.
float on_pixel_grid(float ems)
{
    // Pixels in an em.
    float PixOverMast = GLselectedFontDef().height * PDI1res.x / PDIf->pointsPerInch();
    // With 50 pixels to the em, 0.523 em is 26.15 pixels, which becomes 26, or 0.52 em. A zero
    // size is left as it is, to avoid dividing by zero.
    return PixOverMast > 0 ? std::round(ems * PixOverMast) / PixOverMast : ems;
}

// The advance and the two ends of the ink, in units of the cell. The store gives device vectors,
// which are measured along the baseline, so the result holds for rotated and slanted labels too.
std::optional<GLcharExtent> pcl_metrics(int code)
{
    PDIcharMetrics metrics;
    // A space that the font lacks gets a width of zero, and the label goes on. Other characters
    // have no metrics then.
    if (!succeeded(PDI1metrics(code, metrics), "Error from PDI1metrics."))
        return code == ' ' ? std::optional{GLcharExtent{}} : std::nullopt;

    PDIpoint em{GLfont.glyphMatrix.a, GLfont.glyphMatrix.b};
    float square = PDIdot(em, em), cell = GLfont.cell.x;
    // Projects onto the baseline. With an em of (30, 40), the vector (15, 20) gives 1250 / 2500 =
    // 0.5 em. A matrix without extent gives 0 instead of a division by zero.
    auto in_ems = [&](PDIpoint device) { return square > 0 ? PDIdot(device, em) / square : 0; };
    float exact = in_ems(metrics.width);
    float width = GLfont.imageChars
                      ? in_ems({std::round(metrics.width.x), std::round(metrics.width.y)})
                      : on_pixel_grid(exact);
    return GLcharExtent{width * cell, in_ems(metrics.leftBearing) * cell,
                        (width - in_ems(metrics.rightBearing)) * cell};
}

}  // namespace

std::optional<GLcharExtent> GLcharMetrics(int code)
{
    float cell = GLfont.cell.x;
    if (GLfont.isPCL())
        return pcl_metrics(code);
    if (GLfont.fontKind == GL_STICK_FONT)
        return GLcharExtent{stick_advance * cell, 0, cell};
    // The ink starts at the left edge, and the spacing follows it as part of the advance.
    float ink = GLpropStickWidth(code) * cell;
    return GLcharExtent{ink + GLpropStickSpacing(code) * cell, 0, ink};
}

// False only if the font store fails, so a character that paints nothing still counts as drawn.
// The fill is painted before the edge, which therefore lies on top.
bool GLdrawChar(int code, PDIpoint device)
{
    // The functions below reset and rebuild the device's path, so this must be in place before
    // them.
    pathScratch scratch{pPDIstate};
    character_paint paint = paint_of_characters();
    if (!GLfont.isPCL()) {
        GLstickDrawChar(code, device, paint);
        return true;
    }
    if (code == ' ')
        return true;
    // PCL characters start on whole pixels. Stick characters, handled above, keep their exact
    // position.
    PDIipoint origin{PDItoInt(std::round(device.x)), PDItoInt(std::round(device.y))};
    PDI1beginObject(PDI_TEXT);
    if (paint.fill_pen && !fill_pcl_character(code, origin, *paint.fill_pen, paint.fill))
        return false;
    return !paint.edge_pen || edge_pcl_character(code, origin, *paint.edge_pen);
}

// How far to move the origin of a character so that its middle falls on the plotted point. Without
// a value if the metrics can't be had.
std::optional<PDIpoint> GLsymbolOffset(int code)
{
    if (!GLfont.isPCL())
        return -matrixTransformDistance(GLfont.glyphMatrix, GLstickCenter(stick_glyph(code)));
    std::optional<GLcharExtent> extent = pcl_metrics(code);
    if (!extent)
        return std::nullopt;
    // Half the advance and half the height of a capital: 0.6 by 0.7 em gives (-0.3, -0.35) before
    // the matrix turns it into device space.
    PDIpoint ems{extent->width / GLfont.cell.x, GLfont.capHeight / GLfont.cell.y};
    return matrixTransformDistance(GLfont.glyphMatrix, ems * -0.5f);
}
