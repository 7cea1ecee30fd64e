/*
 * Turns glyphs into drawing by kind: blank ones end at once, bitmaps go to the display list as a
 * copy or else run by run, and outlines become a path that is filled. PDIchar2page() makes that
 * choice in device space. PDI1char2page() comes before it for text placed on the logical page, and
 * adds PCL 5's page clip and character fill and the background of an opaque source. These steps
 * work by changing the interpreter's global state for a while, so each change is undone on failure
 * as well as success.
 */
#include "interpreter/graphics/text/characters.h"

#include <bit>
#include <optional>
#include <utility>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/graphics/text/clip_mask.h"
#include "interpreter/render/blit/rop.h"
#include "interpreter/render/surface/pixel_layout.h"

namespace {

// The right and bottom edges lie just past the last pixel: a corner at x = 10 and a width of 5
// give 10 to 15. A PDIibox holds the last pixel itself, here 14.
PDIbox box_of(PDIipoint corner, PDIipoint size)
{
    return {float(corner.x), float(corner.y), float(corner.x + size.x), float(corner.y + size.y)};
}

int row_words(int width)
{
    return DLrowBytes(width, 1) / 4;
}

// Counts an unknown kind as an outline too; fntOutlineToPath() then refuses it with PDI_TYPECHECK.
bool is_outline(const PDIglyph &glyph)
{
    return glyph.kind != GLYPH_BITMAP && glyph.kind != GLYPH_BLANK;
}

// From the logical page's corner to device space.
PDIipoint to_device(PDIipoint logical)
{
    return logical + PDI1page.origin + pPDIstate->CurrentDevice.origin;
}

// Builds the outline as a character path, in a box if `framed`, and fills it.
PDIresult PDIchar2path(PDIstate *state, PDIipoint position, const PDIglyph &glyph, bool framed)
{
    pathScratch scratch{state};
    // PCL 5's space may hold HP-GL/2's polygons.
    if (state->interpreter != PDI_PCLXL)
        if (PDIresult error = scratch.useNewSpace(fntOutlinePoints(glyph)))
            return error;
    pathSetFlags(state, PATH_NO_COPY | PATH_CHARACTER);
    // The box turns the glyph inside out under the even-odd rule: a point between box and outline
    // is enclosed once and gets painted, one inside the outline twice and stays clear.
    if (framed)
        if (PDIresult error = pathAddBox(state, box_of(position + glyph.offset, glyph.size)))
            return error;
    if (PDIresult error = fntOutlineToPath(state, glyph, position))
        return error;

    // The coarser flatness is for this fill only. The result is held until the caller's value is
    // back, so a failed fill restores it too.
    float flatness = std::exchange(state->line.flatness, 1);
    bool even_odd = framed || glyph.kind == GLYPH_FIXED_OUTLINE_EVEN_ODD ||
                    glyph.kind == GLYPH_FLOAT_OUTLINE_EVEN_ODD;
    PDIresult result = even_odd ? PDIfillEvenOdd(state) : PDIfillNonZero(state);
    state->line.flatness = flatness;
    return result;
}

PDIresult draw_bitmap(PDIstate *state, PDIipoint corner, const PDIglyph &glyph)
{
    // Also keeps a negative height out of the unsigned product below.
    if (glyph.size.x <= 0 || glyph.size.y <= 0)
        return PDI_OK;
    DBGassert(glyph.data.size() >= std::size_t(row_words(glyph.size.x)) * glyph.size.y);

    // Blank margins paint only with an opaque source.
    if (!PDI1.sourceOpaque) {
        // Only the inked part is tested against the clip. A 32 by 10 bitmap with margins 4, 2, 8
        // and 3 leaves 20 by 5 pixels, starting at `corner` plus (4, 2).
        auto [left, top, right, bottom] = PDIcharmargins(glyph.data.data(), glyph.size);
        PDIipoint inked{glyph.size.x - left - right, glyph.size.y - top - bottom};
        // The height alone tells a blank bitmap: its margins are all the full size, so the height
        // comes out negative, while any ink leaves at least one row.
        if (inked.y <= 0 ||
            clipClassifyRect(state, box_of(corner + PDIipoint{left, top}, inked)) == CLIP_OUTSIDE)
            return PDI_OK;
    }
    RefPtr<DLchar> copy = PDIRcopyBitmap(state, glyph.data.data(), glyph.size);
    // Without a copy to share with the page, the bits are drawn directly from the glyph's own
    // data.
    if (!copy)
        return clipBitmapSpans(state, glyph.data.data(), glyph.size, corner);
    DLresult result = PDIdrawClippedChar(state, std::move(copy), corner);
    // A glyph that the clip hides is no error here.
    return result == DL_SUCCESS || result == DL_UNCHANGED ? PDI_OK : PDI_LIMCHEK;
}

// Selects a fill without ending the run of underlining that the character belongs to.
void use_fill(int fill)
{
    // The brush is marked only when the value really differs, so that setting the same fill again
    // costs nothing.
    if (std::exchange(PDI1.areaFill, fill) != fill)
        PDIsetBrushChanged();
}

// The white of an opaque source: the glyph's box, less the glyph. Shapes have a black source, so
// the raster operation is rewritten to give them the results for a white one. Where the source is
// white, the pattern's own white counts too.
PDIresult PDI1revchar2page(PDIipoint position, const PDIglyph &glyph)
{
    bool pattern_opaque = std::exchange(PDI1.patternOpaque, true);
    std::uint8_t rop = std::exchange(PDI1.rop, ropWithSource(PDI1.rop, true));
    // The brush depends on the values just set, so it is marked after they change, and once more
    // after they are put back.
    PDIsetBrushChanged();

    PDIresult result = PDIchar2path(pPDIstate, position, glyph, true);
    if (result != PDI_OK)
        DBGwarn(DBGPDI1, "Error %d from PDI1revchar2page() - data type %d\n", result, glyph.kind);

    PDI1.patternOpaque = pattern_opaque;
    PDI1.rop = rop;
    PDIsetBrushChanged();
    return result;
}

PDIresult paint_character(PDIipoint position, const PDIglyph &glyph)
{
    // The background goes first and the glyph over it. Bitmaps need no such step, as draw_bitmap()
    // keeps their blank margins when the source is opaque.
    if (PDI1.sourceOpaque && is_outline(glyph))
        if (PDIresult error = PDI1revchar2page(position, glyph))
            return error;
    PDIresult result = PDIchar2page(pPDIstate, position, glyph);
    if (result == PDI_LIMCHEK)
        DBGwarn(DBGPDI1, "Error PDI_LIMCHEK from PDIchar2page() - data type %d\n", glyph.kind);
    else if (result != PDI_OK)
        DBGwarn(DBGPDI1, "Error %d from PDIchar2page() - data type %d\n", result, glyph.kind);
    return result;
}

// PCL 5 has no clip of its own: the state's is HP-GL/2's window, or an earlier logical page.
PDIresult paint_pcl5_character(PDIipoint position, const PDIglyph &glyph)
{
    // The clip is taken out of the state before the reset, so that the stack freed below is the
    // one made here and not the caller's.
    NFclipState *clip = std::exchange(pPDIstate->ClipRegion, nullptr);
    int fill = PDI1.areaFill;
    use_fill(PDI1.characterFill);

    PDIresult result = clipResetToPage(pPDIstate);
    if (result == PDI_OK)
        result = paint_character(position, glyph);

    // Reached after a failure as well, since the fill and clip must be put back in either case.
    use_fill(fill);
    clipStackFree(pPDIstate, &pPDIstate->ClipRegion);
    pPDIstate->ClipRegion = clip;
    return result;
}

}  // namespace

PDIresult PDIchar2page(PDIstate *state, PDIipoint position, const PDIglyph &glyph)
{
    PDIipoint corner = position + glyph.offset;
    if (glyph.kind == GLYPH_BLANK)
        return PDI_OK;
    if (glyph.kind == GLYPH_BITMAP)
        return draw_bitmap(state, corner, glyph);
    if (clipClassifyRect(state, box_of(corner, glyph.size)) == CLIP_OUTSIDE)
        return PDI_OK;
    // Takes the position and not `corner`, because the outline code adds the glyph's offset
    // itself.
    return PDIchar2path(state, position, glyph, false);
}

DLresult PDIdrawClippedChar(PDIstate *state, RefPtr<DLchar> glyph, PDIipoint corner)
{
    // Both ends are included, hence the - 1: 8 columns from x = 10 are 10 to 17.
    PDIclipScope clip{
        state, {corner.x, corner.y, corner.x + glyph->width - 1, corner.y + glyph->height - 1}};
    if (clip.result() != DL_SUCCESS)
        return clip.result() == DL_NO_CLIP ? DL_UNCHANGED : clip.result();
    DLresult result = PDIRdrawchar(state, std::move(glyph), corner);
    // After a failed drawing the scope's destructor removes the clip. After a good one it is ended
    // here, so that an error in doing so reaches the caller.
    return result != DL_SUCCESS ? result : clip.end();
}

DLresult CDLPutClippedCharacterOnDL(DLchar *glyph, PDIipoint corner)
{
    if (!glyph->bits && !glyph->produceBits)
        return DL_INVALIDPARAM;
    if (!PDIisPCL(pPDIstate)) {
        DBGwarn(DBGPDI1, "CDLPutClippedCharacterOnDL: Current PDL is not PCL or XL.\n");
        return DL_FATAL;
    }
    corner = to_device(corner);
    if (pPDIstate->interpreter == PDI_PCLXL)
        return PDIdrawClippedChar(pPDIstate, RefShare(glyph), corner);

    PDIibox page = PDIRpageBox(pPDIstate);
    // Only drops bitmaps that are clear of the page; one that is partly on it is handed over
    // whole.
    if (corner.x + glyph->width < page.x0 || corner.y + glyph->height < page.y0 ||
        corner.x > page.x1 || corner.y > page.y1)
        return DL_UNCHANGED;
    return PDIRdrawchar(pPDIstate, RefShare(glyph), corner);
}

PDIresult PDI1char2page(PDIipoint corner, const PDIglyph &glyph)
{
    DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDI1char2page(%d, %d)\n", corner.x, corner.y);
    if (glyph.size.x == 0 || glyph.size.y == 0)
        DBGprint(DBGPDI1, PDI1_TRACE_MOVES, "PDI1char2page: zero width or zero height char\n");

    // Outlines have CenterPixel anyway, but their spans must not get PDIRlongEdgeShift().
    bool placement = std::exchange(PDI1global.pixelPlacementRequested, false);
    // The offset is taken off because painting adds it again: a corner at x = 100 with an offset
    // of 5 gives position 95, and the box starts at 100.
    PDIipoint position = to_device(corner) - glyph.offset;
    PDIresult result = pPDIstate->interpreter == PDI_PCL ? paint_pcl5_character(position, glyph)
                                                         : paint_character(position, glyph);
    PDI1global.pixelPlacementRequested = placement;
    return result;
}

PDImargins PDIcharmargins(const std::uint32_t *rows, PDIipoint size)
{
    std::optional<PDIibox> ink;
    int words = row_words(size.x);
    for (int y = 0; y < size.y; ++y, rows += words)
        for (int i = 0; i < words; ++i) {
            if (rows[i] == 0)
                continue;
            // Bit 31 is the leftmost pixel. For i = 1 and the word 0x00F00000, 8 zeros lead and 20
            // trail, so the ink runs from column 40 to 43.
            int first = 32 * i + std::countl_zero(rows[i]);
            int last = 32 * i + 31 - std::countr_zero(rows[i]);
            if (!ink)
                ink = {first, y, last, y};
            ink->extend({first, y});
            ink->extend({last, y});
        }
    if (!ink)
        return {size.x, size.y, size.x, size.y};
    // Bits set in the padding after the last column would make the right margin negative, so it
    // stops at 0.
    return {ink->x0, ink->y0, std::max(size.x - 1 - ink->x1, 0), size.y - 1 - ink->y1};
}

PDIresult clipBitmapSpans(PDIstate *state, const std::uint32_t *rows, PDIipoint size,
                          PDIipoint corner)
{
    for (int y = 0; y < size.y; ++y, rows += row_words(size.x))
        for (int x = 0; x < size.x; ++x) {
            int first = x;
            // Leaves `x` on the first clear bit or at the row's end. With bits 3 to 6 set, `first`
            // is 3 and `x` becomes 7, so the span ends at 6, its last pixel. The loop's own step
            // then skips the clear bit.
            while (x < size.x && DLbitAt(rows, x))
                ++x;
            if (x == first)
                continue;
            if (PDIresult error =
                    clipSpanFill(state, corner.x + first, corner.y + y, corner.x + x - 1))
                return error;
        }
    return PDI_OK;
}
