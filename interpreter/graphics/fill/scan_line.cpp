#include "interpreter/graphics/fill/scan_line.h"

#include <climits>

namespace {

constexpr int fraction_bits = 32;

// More than the steps of the longest edge can lose by rounding. Added to every position, it puts an
// edge that meets a pixel boundary exactly on the same side in every row.
constexpr std::int64_t tie_breaker = 1 << 17;

FIX clamped(float coordinate)
{
    return std::clamp(ftofix(coordinate), (-DEVCOORD_MAX - 1) * FIX_ONE, DEVCOORD_MAX * FIX_ONE);
}

std::int32_t column_of(std::int64_t position)
{
    return position >> fraction_bits;
}

}  // namespace

NFline::NFline(const NFpath &path, NFfillRule rule, const PPRounding &rounding,
               const PDIibox &window)
    : rule(rule), rounding(rounding), window(window), row(window.y0), nextExchange(window.y0)
{
    path.forEachEdge([this](PDIpoint from, PDIpoint to) { add_edge(from, to); });
    std::ranges::sort(waiting, {},
                      [](const NFedge &edge) { return std::pair{edge.firstRow, edge.top.x}; });
}

void NFline::add_edge(PDIpoint from, PDIpoint to)
{
    std::int8_t winding = from.y < to.y ? 1 : -1;
    if (winding < 0)
        std::swap(from, to);
    FIX top = clamped(from.y), bottom = clamped(to.y);
    int first_row = std::max(rounding.y.start(top), window.y0);
    if (first_row <= std::min(rounding.y.end(bottom), window.y1))
        waiting.push({{clamped(from.x), top}, {clamped(to.x), bottom}, first_row, winding});
}

// An edge that begins above the window is set up for the window's first row.
NFinter NFline::reached(const NFedge &edge) const
{
    auto [top, bottom, first_row, winding] = edge;
    int top_row = rounding.y.start(top.y);
    NFinter inter{.lastRow = rounding.y.end(bottom.y), .winding = winding};
    std::int64_t dx = bottom.x - top.x, dy = bottom.y - top.y;
    bool is_centered = rounding.rule == CenterPixel;
    // An edge that AnyPixelTouched finds in one row alone may be horizontal, and needs no position.
    if (is_centered || inter.lastRow > top_row) {
        FIX sample_y =
            top_row * FIX_ONE + (is_centered ? FIX_ONE / 2 : FIX_ONE - rounding.y.bias());
        inter.step = (dx << fraction_bits) / dy;
        inter.x = (std::int64_t{top.x + rounding.x.bias()} << (fraction_bits - FIX_SHIFT)) +
                  (inter.step * (sample_y - top.y) >> FIX_SHIFT) + tie_breaker +
                  inter.step * (first_row - top_row);
    }
    inter.topX = first_row > top_row ? column_of(inter.x - inter.step) : rounding.x.start(top.x);
    inter.endX = rounding.x.start(bottom.x);
    // An exact diagonal through the corners of pixels touches two in each row.
    inter.excludesBoundary = dx > 0 && dx != dy;
    return inter;
}

std::span<NFspan> NFline::nextRow()
{
    if (row == nextExchange)
        exchange_edges();
    spans.clear();
    if (rounding.rule == CenterPixel)
        find_center_spans();
    else
        find_touched_spans();
    ++row;
    return spans;
}

void NFline::exchange_edges()
{
    active.removeIf([this](const NFinter &edge) { return edge.lastRow < row; });
    while (entered < waiting.size() && waiting[entered].firstRow == row)
        active.push(reached(waiting[entered++]));

    nextExchange = entered < waiting.size() ? waiting[entered].firstRow : INT_MAX;
    for (const NFinter &edge : active)
        nextExchange = std::min(nextExchange, edge.lastRow + 1);
}

void NFline::find_center_spans()
{
    for (NFinter &edge : active) {
        edge.xl = column_of(edge.x);
        edge.x += edge.step;
    }
    NFresort(active, &NFinter::xl);

    int winding = 0, left = 0;
    for (const NFinter &edge : active) {
        if (!NFisInside(winding, rule))
            left = edge.xl;
        winding += edge.winding;
        if (!NFisInside(winding, rule))
            add_span(left, edge.xl - 1);
    }
}

void NFline::find_touched_spans()
{
    for (NFinter &edge : active) {
        int bottom_x = edge.lastRow == row ? edge.endX : column_of(edge.x);
        edge.xl = std::min(edge.topX, bottom_x);
        edge.xr = std::max(edge.topX, bottom_x);
        // edge.x lies a tie_breaker right of the edge. Twice that is taken off, so that an edge
        // that leaves the row exactly between two columns counts for the left one.
        if (edge.excludesBoundary && edge.lastRow != row)
            edge.xr = std::max(edge.xl, column_of(edge.x - 2 * tie_breaker));
        edge.topX = bottom_x;
        edge.x += edge.step;
    }
    NFresort(active, &NFinter::xl);

    int winding = 0;
    NFspan open{0, INT_MIN};
    for (const NFinter &edge : active) {
        if (!NFisInside(winding, rule) && edge.xl > open.x1) {
            add_span(open.x0, open.x1);
            open.x0 = edge.xl;
        }
        open.x1 = std::max(open.x1, edge.xr);
        if (edge.lastRow != row)
            winding += edge.winding;
    }
    add_span(open.x0, open.x1);
}

inline void NFline::add_span(int x0, int x1)
{
    x0 = std::max(x0, window.x0);
    x1 = std::min(x1, window.x1);
    if (x0 <= x1)
        spans.push({x0, x1});
}
