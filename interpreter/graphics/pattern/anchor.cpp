/*
 * Keeps the turns of the two kinds of patterns and the corner that patterns start from.
 * PDI1setPatternAnchor() converts a reference point to dots, turns it into device space and hands
 * it to PDIanchorcorner(). The three setters report a brush change only when the new value differs
 * from the stored one, so they compare before they store.
 */
#include "interpreter/graphics/pattern/anchor.h"

#include "interpreter/graphics/page/page_state.h"
#include "interpreter/graphics/pattern/fill.h"
#include "interpreter/runtime/debug/dbg.h"

namespace {

// Dots, by orientation and print direction. Why the anchor moves by two isn't known.
constexpr PDIipoint adjustments[4][4] = {
    {{0, 0}, {0, -2}, {-2, -2}, {-2, 0}},
    {{0, 0}, {-2, 0}, {-2, 2}, {0, 2}},
    {{0, 0}, {0, 2}, {2, 2}, {2, 0}},
    {{0, 0}, {2, 0}, {2, -2}, {0, -2}},
};

void check_rotation(const char *caller, PDIrotation r)
{
    DBGassert(r == RotNone || r == RotLeft || r == RotRight || r == Rot180);
    DBGprint(DBGPDI1, PDI1_TRACE_LIFE, "%s(%d)\n", caller, PDIdegrees(r));
}

// Rounds to whole PCL units on the way.
int anchor_dots(int piu, PDIipoint page_extent, int units, int dpi)
{
    // At 300 units and 600 dpi the result is an even number of dots, and the extra unit at the
    // page's edge is two dots.
    std::int64_t position = piu;
    if (piu == page_extent.x || piu == page_extent.y)
        position += PIU_PER_INCH / units;
    return PDIscaleRounded(PDIscaleRounded(position, units, PIU_PER_INCH), dpi, units);
}

}  // namespace

void PDIbrotate(PDIrotation r)
{
    check_rotation("PDIbrotate", r);
    PDIrotation rotation = PDIturns(PDI1page.rotation + r);
    if (rotation != PDI1global.baseRotation)
        PDIsetBrushChanged();
    PDI1global.baseRotation = rotation;
}

void PDIurotate(PDIrotation r)
{
    check_rotation("PDIurotate", r);
    PDIrotation rotation = PDIturns(r - PDI1page.rotation);
    if (rotation != PDI1global.userRotation)
        PDIsetBrushChanged();
    PDI1global.userRotation = rotation;
}

void PDIanchorcorner(PDIipoint device)
{
    DBGprint(DBGPDI1, PDI1_TRACE_STATE, "PDIanchorcorner(%d, %d)\n", device.x, device.y);
    if (device != PDI1page.anchor)
        PDIsetBrushChanged();
    PDI1page.anchor = device;
}

PDIpoint gsGetAnchor(const PDIstate *)
{
    return PDItoReal(PDI1page.anchor);
}

void PDI1setPatternAnchor(PDIipoint reference, PDIipoint pageExtent, int orientation,
                          PDIrotation printDirection, bool patternFixed)
{
    // The resolution is turned with the point, as x may run along the page's other axis. An edge
    // of 100 pixels has 101 corners, hence the size plus one below: a half turn takes corner 0 to
    // 100.
    PDIrotation turn = PDIturns(PDI1page.rotation - printDirection);
    PDIipoint dpi = PDIturnSize(PDI1res, turn);
    PDIipoint dots{anchor_dots(reference.x, pageExtent, PDI1.unitsPerInch.x, dpi.x),
                   anchor_dots(reference.y, pageExtent, PDI1.unitsPerInch.y, dpi.y)};

    // The anchor is a corner between pixels, not a pixel.
    PDIipoint anchor = PDIturnPixel(dots, turn, PDI1page.size + PDIipoint{1, 1});
    if (patternFixed) {
        // Applied after the turn, so the dots are along device axes. The print direction is an
        // index here and must be 0 to 3.
        anchor = anchor + adjustments[orientation & 3][printDirection];
        PDIsetBrushChanged();
    }
    PDIanchorcorner(anchor);
}
