// scan_line.h: sweeps a path from top to bottom, and finds the pixels that it covers in each row.
//
// With CenterPixel an edge counts in the rows whose centres it passes, at the first column whose
// centre lies to its right; the spans run between these columns, by the fill rule.
//
// With AnyPixelTouched an edge counts in every row that it touches, with the range of columns that
// it touches there. The spans are these ranges, and what the fill rule puts between them at the
// bottom of the row.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/fill/fill.h"
#include "interpreter/graphics/fill/fixed.h"
#include "interpreter/graphics/fill/polygon.h"

// Both ends are included.
struct NFspan {
    std::int32_t x0, x1;
};

// An edge that the sweep hasn't reached yet.
struct NFedge {
    struct {
        FIX x, y;
    } top, bottom;
    std::int32_t firstRow;  // the first row of the window that it reaches
    std::int8_t winding;    // 1 when the path runs down, else -1
};

// An edge that the sweep has reached. Positions have 32 fraction bits, and are biased so that their
// whole part is the column under the pixel placement.
struct NFinter {
    std::int64_t x;     // at the centre of the current row, or with AnyPixelTouched at its bottom
    std::int64_t step;  // from row to row
    std::int32_t lastRow;
    std::int32_t xl, xr;  // its columns in the current row
    std::int32_t topX;    // AnyPixelTouched: the column in which it enters the row
    std::int32_t endX;    // AnyPixelTouched: the column of its lower end
    std::int8_t winding;

    // AnyPixelTouched: where the edge leaves a row exactly between two columns, it doesn't touch
    // the right one. True for all edges that run to the right, but for exact diagonals.
    bool excludesBoundary;
};

// The sweep of one path.
class NFline {
public:
    // Finds only the pixels within `window`, whose ends are included.
    NFline(const NFpath &path, NFfillRule rule, const PPRounding &rounding, const PDIibox &window);

    bool failed() const { return waiting.failed() || active.failed() || spans.failed(); }

    // The spans of the window's first row, then of the next and so on: from left to right, none
    // empty, and without overlap. They last until the next call.
    std::span<NFspan> nextRow();

private:
    void add_edge(PDIpoint from, PDIpoint to);
    NFinter reached(const NFedge &edge) const;
    void exchange_edges();
    void find_center_spans();
    void find_touched_spans();
    void add_span(int x0, int x1);

    const NFfillRule rule;
    const PPRounding rounding;
    const PDIibox window;

    NFarray<NFedge> waiting;  // sorted by firstRow
    int entered = 0;          // how many of them the sweep has reached
    NFarray<NFinter> active;  // sorted by xl
    int row;                  // the next one
    int nextExchange;         // the next row in which an edge is new or gone
    NFarray<NFspan> spans;
};
