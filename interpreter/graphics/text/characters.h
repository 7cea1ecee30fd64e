// characters.h: puts glyphs on the page.
#pragma once

#include "interpreter/graphics/text/glyph.h"
#include "interpreter/render/display_list/context.h"

// Paints a glyph with the area fill, within the clip. The drawing position is in device space. The
// current path stays as it is.
PDIresult PDIchar2page(PDIstate *state, PDIipoint position, const PDIglyph &glyph);

// The same for a bitmap of the display list, which the page then shares. `corner` is its top left
// pixel in device space. DL_UNCHANGED when the clip hides it.
DLresult PDIdrawClippedChar(PDIstate *state, RefPtr<DLchar> glyph, PDIipoint corner);

// Paints a bitmap of the font store with the area fill. `corner` is its top left pixel, in dots
// from the corner of the logical page along the device's axes. PCL 5's text is limited by the page
// only, PCL XL's by the clip. DL_UNCHANGED when the bitmap lies wholly outside.
DLresult CDLPutClippedCharacterOnDL(DLchar *glyph, PDIipoint corner);

// Paints any glyph, with `corner` as for CDLPutClippedCharacterOnDL(). In PCL 5 it takes the
// character fill. With an opaque source, the rest of its box is painted too.
PDIresult PDI1char2page(PDIipoint corner, const PDIglyph &glyph);

// How many blank columns and rows a bitmap has at each edge. All of them for a blank one.
struct PDImargins {
    int left, top, right, bottom;
};

PDImargins PDIcharmargins(const std::uint32_t *rows, PDIipoint size);

// Draws the set bits of a bitmap run by run through the clip. Slow, but needs no mask.
PDIresult clipBitmapSpans(PDIstate *state, const std::uint32_t *rows, PDIipoint size,
                          PDIipoint corner);
