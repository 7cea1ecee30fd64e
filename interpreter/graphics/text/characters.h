// characters.h: puts glyphs on the page.
#pragma once

#include "interpreter/graphics/text/glyph.h"
#include "interpreter/render/display_list/context.h"

// In device space, with the area fill, within the clip. The current path stays as it is.
PDIresult PDIchar2page(PDIstate *state, PDIipoint position, const PDIglyph &glyph);
DLresult PDIdrawClippedChar(PDIstate *state, RefPtr<DLchar> glyph, PDIipoint corner);

// For the font store. `corner` is the top left of the glyph's box, in dots from the corner of the
// logical page along the device's axes. PCL 5's text is limited by the page only, PCL XL's by the
// clip. A cached glyph that lies wholly outside gives DL_UNCHANGED.
DLresult CDLPutClippedCharacterOnDL(DLchar *glyph, PDIipoint corner);

// The same for a glyph that isn't cached. In PCL 5 it takes the character fill. With an opaque
// source, the rest of its box is painted too.
PDIresult PDI1char2page(PDIipoint corner, const PDIglyph &glyph);

// How many blank columns and rows a bitmap has at each edge. All of them for a blank one.
struct PDImargins {
    int left, top, right, bottom;
};

PDImargins PDIcharmargins(const std::uint32_t *rows, PDIipoint size);

// Draws the set bits of a bitmap run by run through the clip. Slow, but needs no mask.
PDIresult clipBitmapSpans(PDIstate *state, const std::uint32_t *rows, PDIipoint size,
                          PDIipoint corner);
