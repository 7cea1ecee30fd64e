// A glyph goes from its font's units to design units, where it is slanted, turned and made bolder,
// and on to device pixels. From design units on, outlines have 6 fraction bits. In all of them, y
// grows upward.
#include "interpreter/fonts/scaler/scaler.h"

#include <freetype/freetype.h>
#include <freetype/ftbbox.h>
#include <freetype/ftoutln.h>

#include <bit>
#include <cmath>

#include "interpreter/fonts/scaler/resident_search.h"
#include "interpreter/render/surface/pixel_layout.h"
#include "interpreter/runtime/bios/bios.h"

namespace {

constexpr int fraction_bits = 6, one = 1 << fraction_bits;  // of outline coordinates
constexpr double obliquity = 0.34;
constexpr int largest_bitmap = 45000;  // bytes

// A resident font is searched along with its fallbacks, a negative code goes to the soft font's
// searchFont, and other codes are the soft font's own. The outline in `found` stays in the units
// of its face until toDesign is applied.
FRSresult findShape(FRSkit &kit, FRSfonthandle handle, std::int32_t code, bool substitute,
                    FRSplacedShape &found)
{
    // Checked first, since the code or its negative must fit the 16 bits of the lookups below.
    if (code < -0xffff || code > 0xffff || (code < 0 && !handle.soft))
        return FRS_NOCHAR;
    if (handle.resident)
        return FRSsearchResident(kit, *handle.resident, code, FRS_EM, found);
    if (!handle.soft)
        return FRS_BADFONT;
    const scl_font_idx &font = *handle.soft;
    if (code < 0)
        return FRSsearchResident(kit, *font.searchFont, -code, font.em, found);

    std::optional<scl_glyph> glyph = font.byCode(code, substitute);
    FRSshape shape;
    if (FRSresult error = glyph ? kit.load(font, *glyph, shape) : FRS_NOCHAR)
        return error;
    double scale = double(font.em) / shape.unitsPerEm;
    // A descender below the baseline is negative: -410 of 2048 units gives a descent of about 0.2.
    // Zero counts as not given.
    double descent = -double(font.tables.descender) / shape.unitsPerEm;
    found = {.shape = shape,
             .toDesign = {.a = scale, .d = scale},
             .advance = shape.advance * scale,
             .em = font.em,
             .descent = descent != 0 ? descent : FRS_USUAL_DESCENT};
    return FRS_OK;
}

// False when a point would lie too far out for FreeType's arithmetic.
bool transform(FT_Outline &outline, auto map)
{
    constexpr double limit = 1 << 24;
    for (FT_Vector &point : std::span{outline.points, std::size_t(outline.n_points)}) {
        PDIdpoint moved = map(PDIdpoint{double(point.x), double(point.y)});
        // Negated so that a NaN, which fails both comparisons, is refused too. Earlier points are
        // changed by then, so the caller must drop the outline.
        if (!(std::abs(moved.x) < limit && std::abs(moved.y) < limit))
            return false;
        point = {std::lround(moved.x), std::lround(moved.y)};
    }
    return true;
}

bool toDesignUnits(const FRSplacedShape &placed, const FRSsetting &setting)
{
    // Rounding lets an advance of 2047.8 pass for an em of 2048. A half-width glyph of 1024 isn't
    // turned.
    bool turned = setting.vertical && std::lround(placed.advance) == placed.em;
    double descent = placed.descent * placed.em;
    return transform(*placed.shape.outline, [&](PDIdpoint p) {
        // Slanting comes before turning, so that a turned glyph leans along its own baseline.
        p = matrixTransformPoint(placed.toDesign, p);
        if (setting.oblique)
            p.x += obliquity * p.y;
        // With an em of 2048 and a descent of 352, the lower left corner (0, -352) goes to the
        // lower right one (2048, -352), and the upper left one (0, 1696) to (0, -352).
        if (turned)  // within the em square
            p = {placed.em - descent - p.y, p.x - descent};
        return PDIdpoint{p.x * one, p.y * one};
    });
}

// Each edge moves outward by half of the growth.
void embolden(const FRSplacedShape &placed, float bold)
{
    // A bold of 0.02 at an em of 2048 gives 0.02 * 2048 * 64, or 2621 when rounded. The unit is
    // that of toDesignUnits(), so this has to run before toDevice().
    FT_Pos growth = bold > 0 ? std::lround(std::min(bold, 1.0f) * placed.em * one) : 0;
    // FreeType grows an outline to the right and upward, hence the move back by half. If it fails,
    // the glyph keeps its usual weight.
    if (growth != 0 && FT_Outline_Embolden(placed.shape.outline, growth) == FT_Err_Ok)
        FT_Outline_Translate(placed.shape.outline, -growth / 2, -growth / 2);
}

bool toDevice(FT_Outline &outline, const PDIdmatrix &matrix)
{
    return transform(outline, [&](PDIdpoint p) {
        p = matrixTransformDistance(matrix, p);
        return PDIdpoint{p.x, -p.y};
    });
}

// The whole pixels that it touches.
PDIibox pixelBox(const FT_Outline &outline)
{
    FT_BBox box;
    // The control box includes the control points of curves, so it may be larger than the glyph
    // but doesn't cut it.
    FT_Outline_Get_CBox(&outline, &box);
    auto floor = [](FT_Pos value) { return std::int32_t(value >> fraction_bits); };
    // The upper edges are exclusive. From -10 to 130 in 64ths, the box goes from -1 to 3, as the
    // shift rounds negative values down too.
    return {floor(box.xMin), floor(box.yMin), floor(box.xMax + one - 1), floor(box.yMax + one - 1)};
}

// Writes an outline as a stream of the float coding. Without a place for it, it only counts.
class OutlineWriter {
public:
    OutlineWriter(int height, std::uint32_t *stream) : height(height), stream(stream) {}

    // The number of words.
    std::size_t write(FT_Outline &outline)
    {
        static constexpr FT_Outline_Funcs calls{move, line, conic, cubic};
        FT_Outline_Decompose(&outline, &calls, this);
        // No further move follows to close the last contour.
        put(OUTLINE_CLOSE);
        put(OUTLINE_END);
        return count;
    }

private:
    using Point = const FT_Vector *;

    static int move(Point to, void *self)
    {
        // A move starts a contour and so closes the one before, except at the very beginning.
        if (of(self).count != 0)
            of(self).put(OUTLINE_CLOSE);
        return of(self).add(OUTLINE_MOVE, {of(self).pixels(to)});
    }

    static int line(Point to, void *self)
    {
        return of(self).add(OUTLINE_LINE, {of(self).pixels(to)});
    }

    static int conic(Point control, Point to, void *self)
    {
        // The same curve as a cubic: each new control point lies two thirds of the way from an end
        // to the middle one. From (0, 0) by (3, 3) to (6, 0), they are (2, 2) and (4, 2).
        OutlineWriter &w = of(self);
        PDIpoint middle = w.pixels(control), end = w.pixels(to);
        auto near = [&](PDIpoint p) {
            return PDIpoint{(p.x + 2 * middle.x) / 3, (p.y + 2 * middle.y) / 3};
        };
        return w.add(OUTLINE_CURVE, {near(w.last), near(end), end});
    }

    static int cubic(Point first, Point second, Point to, void *self)
    {
        OutlineWriter &w = of(self);
        return w.add(OUTLINE_CURVE, {w.pixels(first), w.pixels(second), w.pixels(to)});
    }

    static OutlineWriter &of(void *self) { return *static_cast<OutlineWriter *>(self); }
    // The stream's y runs down from the top edge: at a height of 20, a y of 96 is 1.5 pixels and
    // becomes 18.5.
    PDIpoint pixels(Point p) const { return {float(p->x) / one, height - float(p->y) / one}; }

    int add(PDIoutlineOperator operation, std::initializer_list<PDIpoint> points)
    {
        put(operation);
        for (PDIpoint point : points) {
            put(point.x);
            put(point.y);
            // A conic that follows starts from here.
            last = point;
        }
        return FT_Err_Ok;
    }

    void put(float value)
    {
        if (stream)
            stream[count] = std::bit_cast<std::uint32_t>(value);
        ++count;
    }

    int height;
    std::uint32_t *stream;
    std::size_t count = 0;
    PDIpoint last{};
};

RefPtr<DLCharacter> glyphToOutlineStream(FT_Outline &outline, PDIipoint size)
{
    // The first pass finds the exact size to allocate. The second takes a new writer, whose count
    // starts from 0 again.
    std::size_t words = OutlineWriter{size.y, nullptr}.write(outline);
    DBGprint(DBGFONTFUSION, FRS_TRACE, "FFPCLrequestchar: allocate %d bytes for outline data %d\n",
             int(sizeof(DLCharacter) + 4 * words), int(4 * words));
    RefPtr<DLCharacter> image = PDIcoutline(size, words);
    if (image)
        OutlineWriter{size.y, image->bits}.write(outline);
    return image;
}

// Null when it would be too large, or memory is short: an outline may still do.
RefPtr<DLCharacter> glyphToBitmap(FRSkit &kit, FT_Outline &outline, PDIipoint size)
{
    if (size.y * DLrowBytes(size.x, 1) > largest_bitmap)
        return nullptr;
    RefPtr<DLCharacter> image = PDIcblank(size);
    return image && kit.render(outline, *image) == FRS_OK ? image : nullptr;
}

// The setting is a copy, since a reclaimer may free the scaled instance that holds it.
FRSresult FFPCLrequestchar(FRSsetting setting, std::int32_t code, bool bitmap, FRSchar &character)
{
    // While the kit exists, FRSreleasefont() refuses to close the faces, so the outline that
    // `placed` points to survives the allocations below.
    FRSkit kit;
    FRSplacedShape placed;
    if (FRSresult error = findShape(kit, setting.font, code, setting.substitute, placed))
        return error;
    // This also drops the image of an earlier request. Bold doesn't widen the advance.
    character = {.advance = matrixTransformDistance(setting.matrix, {float(placed.advance), 0})};

    FT_Outline &outline = *placed.shape.outline;
    if (!toDesignUnits(placed, setting))
        return FRS_NOCHAR;
    embolden(placed, setting.bold);
    if (!toDevice(outline, matrixToDouble(setting.matrix)))
        return FRS_NOCHAR;

    PDIibox box = pixelBox(outline);
    PDIipoint size{box.x1 - box.x0, box.y1 - box.y0};
    if (size.x > MAX_CHARACTER_SIZE || size.y > MAX_CHARACTER_SIZE)
        return FRS_NOCHAR;
    // A glyph without extent, such as a space, succeeds with its advance and no image.
    if (size.x == 0 || size.y == 0)
        return FRS_OK;
    // A move by whole pixels keeps the outline's place on the pixel grid, while the box now starts
    // at 0 as both writers need it.
    FT_Outline_Translate(&outline, -box.x0 * one, -box.y0 * one);

    if (bitmap)
        character.image = glyphToBitmap(kit, outline, size);
    if (!character.image)
        character.image = glyphToOutlineStream(outline, size);
    if (!character.image)
        return FRS_LIMCHEK;
    // A box from -1 to 9 across and from -3 to 12 upward is 10 by 15 pixels, with the offsets -1
    // and 12.
    character.image->xOffset = box.x0;
    character.image->yOffset = box.y1;
    return FRS_OK;
}

}  // namespace

FRSresult FRSripchar(const FRSsetting &setting, std::int32_t code, FRSchar &character)
{
    return FFPCLrequestchar(setting, code, true, character);
}

FRSresult FRSoutline(const FRSsetting &setting, std::int32_t code, FRSchar &character)
{
    return FFPCLrequestchar(setting, code, false, character);
}

FRSresult FRSmetrics(FRSfonthandle font, std::int32_t code, FRSextent &extent)
{
    FRSkit kit;
    FRSplacedShape placed;
    if (FRSresult error = findShape(kit, font, code, false, placed))
        return error;
    // The empty setting leaves out slant and turn, and its matrix isn't read.
    if (!toDesignUnits(placed, {}))
        return FRS_NOCHAR;
    FT_BBox box;
    // Unlike the control box, this one follows the curves exactly.
    FT_Outline_Get_BBox(placed.shape.outline, &box);
    extent = {float(placed.advance), float(box.xMin) / one, float(box.xMax) / one};
    return FRS_OK;
}
