// drawing.h: rectangles, spans and bitmaps on their way from device space to the drawing context.
//
// Those that draw create the context when there is none and install a fill that has changed. They
// don't look at the clip, and cut off what lies off the page.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/geometry.h"
#include "interpreter/render/display_list/context.h"

struct PDIstate;

// For callers that go to the context themselves: after DL_SUCCESS, CurrentDevice.context exists and
// holds the current fill. It takes coordinates less the device origin.
DLresult PDIRprepareDrawing(PDIstate *state);

// Both ends of the boxes are included.
DLresult PDIRrectfill(PDIstate *state, const PDIibox &box);
DLresult PDIRrectDirect(PDIstate *state, const PDIibox &box);  // in pixels of the page bitmap
DLresult PDIRxline(PDIstate *state, int x0, int y, int x1);    // x1 is included

// 1 when PCL 5 places pixels by their centres on paper that is fed long edge first, else 0. Spans
// move right by this much; PDIRxline() adds it itself.
int PDIRlongEdgeShift(const PDIstate *state);

// `at` is the top left pixel. Rows are whole words, with the leftmost pixel in bit 31.
DLresult PDIRdrawchar(PDIstate *state, RefPtr<DLchar> glyph, PDIipoint at);
DLresult PDIRdrawbitmap(PDIstate *state, const std::uint32_t *rows, PDIipoint size, PDIipoint at);

// A display-list glyph with a copy of the rows, or null.
RefPtr<DLchar> PDIRcopyBitmap(PDIstate *state, const std::uint32_t *rows, PDIipoint size);

// Sets the colour of the context, which must exist: that of solid fills, or else that of patterns.
// The page environment of PCL sets its colours and screens in other ways.
DLresult PDIRSetColor(PDIstate *state, std::span<const std::uint8_t> color, bool asFill);

// Clears the whole page, and leaves white as the fill.
DLresult PDIRsetWhiteBackground(PDIstate *state);

// The thresholds of a halftone cell, as render/screens/screen.h describes them.
struct PDI1ScreenDesc {
    int width, height, shift;
    const std::uint8_t *cells;            // the thresholds, row by row
    int perCell = 1;                      // thresholds a position; 3 for a multi-level screen
    const std::uint8_t *table = nullptr;  // of a difference-table screen; null for the usual one
};

// A screen of the kind that suits the device's depth, or null.
RefPtr<DLScreen> PDIRcreateScreen(PDIstate *state, const PDI1ScreenDesc &thresholds);

// One screen for each plane of the device. A device that isn't screened ignores them.
DLresult PDIRsetMultiBitScreens(PDIstate *state, std::span<const PDI1ScreenDesc> planes);
