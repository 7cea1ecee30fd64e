// The outline is cut into edges along which y never decreases, and rows are sampled at their
// centres. Three rules keep thin strokes whole:
//
//   - a run that covers no pixel centre becomes the pixel under its middle;
//   - where a run lies apart from its run in the row above, each row takes half of the gap;
//   - tops and bottoms that no run covers get a connector run.
//
// Coordinates are fixed point with 14 fraction bits.
#include "interpreter/graphics/fill/fast_fill.h"

#include <climits>

#include "interpreter/graphics/device/drawing.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/graphics/path/path.h"
#include "interpreter/host/cancel.h"

namespace {

constexpr int fraction_bits = 14;
// Row n has its centre at n * one_pixel + half_pixel.
constexpr int one_pixel = 1 << fraction_bits, half_pixel = one_pixel / 2;

constexpr std::uint32_t trace_edges = 0x40, trace_runs = 0x100;

// A stretch of outline whose points, `first` to `last` inclusive in edge_store::points, are stored
// from top to bottom whichever way it was drawn. `winding` keeps the direction: 1 for downward, -1
// for upward.
struct FFedge {
    int first, last;  // its points
    int ymin, ymax;
    int winding;
};

// An edge that the sweep has reached. `x` is its position at the centre of the current row and
// `dx` the change from row to row. The run's limits mean nothing until `has_run` is set.
struct FFactive {
    const FFedge *edge;
    int point;  // that ends the current segment
    int x, dx;
    bool has_run, is_top_connected;
    int run_left, run_right;  // of its latest run
};

struct FFrun {
    int first, last, row;

    // The pixels whose centres lie between two edges, or else the one under their middle.
    static FFrun between(int left, int right, int row)
    {
        // From 10.6 to 10.9 no centre is covered: `first` is 11 and `last` is 10. The middle,
        // 10.75, then gives pixel 10. The extra bit in the shift halves the sum.
        FFrun run = covered(left, right, row);
        if (run.first > run.last)
            run.first = run.last = (left + right) >> (fraction_bits + 1);
        return run;
    }

    // May be empty, with `last` before `first`.
    static FFrun covered(int left, int right, int row)
    {
        // A centre exactly on either limit counts as covered: from 10.5 to 12.5 the run is 10 to
        // 12.
        return {(left + half_pixel - 1) >> fraction_bits, (right - half_pixel) >> fraction_bits,
                row};
    }
    bool covers(const FFrun &other) const { return first <= other.first && last >= other.last; }
};

struct edge_store {
    NFarray<PDIipoint> points;
    NFarray<FFedge> edges;

    // Begins at the topmost point, so that the first edge and the last don't run the same way.
    // Where the outline turns up or down, an edge ends and the next one begins.
    void add_outline(std::span<const NFsegment> ring)
    {
        auto top = std::ranges::min_element(ring, {}, [](NFsegment s) { return s.point.y; });
        int first = points.size(), winding = 1;
        for (std::size_t i = 0; i <= ring.size() && !points.failed(); ++i) {
            // The index wraps, so the last round adds the top point again and closes the outline.
            PDIpoint exact = ring[(top - ring.begin() + i) % ring.size()].point;
            PDIipoint point{PDItoInt(exact.x * one_pixel), PDItoInt(exact.y * one_pixel)};
            if (i > 0 && (winding > 0 ? point.y < points.back().y : point.y > points.back().y)) {
                // The point is copied before closeEdge(), which may reverse the edge and so put
                // its other end at the back. Both edges need the turn, as each owns a separate
                // range of points. The box (0,0) (2,0) (2,2) (0,2) gives a downward edge of all
                // four points, and an upward one from (0,2) to (0,0) that is stored reversed.
                PDIipoint turn = points.back();
                closeEdge(first, winding);
                first = points.size();
                winding = -winding;
                points.push(turn);
            }
            points.push(point);
        }
        closeEdge(first, winding);
    }

    void closeEdge(int first, int winding)
    {
        if (points.failed())
            return;
        if (winding < 0)
            std::reverse(&points[first], points.end());
        FFedge edge{first, points.size() - 1, points[first].y, points.back().y, winding};
        DBGprint(DBGPDI, trace_edges, "FF: edge of %d points from y %d to %d, winding %d\n",
                 edge.last - first + 1, edge.ymin, edge.ymax, winding);
        // An outline that is level throughout has no height and leaves no edge. Any other gives as
        // many downward edges as upward ones.
        if (edge.ymin < edge.ymax)
            edges.push(edge);
    }
};

// Sweeps the edges row by row. The store must be sorted by `ymin`, hold at least one edge and stay
// unchanged meanwhile, because the active entries point into it.
class run_filler {
public:
    run_filler(PDIstate *state, const edge_store &store) : state(state), store(store) {}
    PDIresult fillerup();

private:
    int row() const { return y >> fraction_bits; }
    void insert(const FFedge &edge);
    void seek_segment(FFactive &entry) const;
    void step();
    void active_connect_tops();
    void active_connect_bottoms();
    void connect(const FFrun &connector);
    void active_render();
    void render_run(std::span<FFactive> entries);
    void draw(const FFrun &run);

    PDIstate *const state;
    const edge_store &store;
    int y = 0;  // the centre of the current row
    bool drawing_failed = false;
    NFarray<FFactive> active;  // from left to right
    NFarray<FFrun> connectors, row_runs;
};

PDIresult run_filler::fillerup()
{
    const NFarray<FFedge> &edges = store.edges;
    // The active edges and the runs of a row can't outnumber the edges. Connectors may pile up
    // over several tops and bottoms before a row is rendered, so their array is asked for failure
    // again at the end.
    if (!active.reserve(edges.size()) || !connectors.reserve(edges.size()) ||
        !row_runs.reserve(edges.size()))
        return PDI_LIMCHEK;

    // Picks the first centre below the top: a `ymin` of 10.4 gives row 10, and 10.6 gives row 11.
    int first_row = (edges[0].ymin + half_pixel) >> fraction_bits;
    y = first_row * one_pixel + half_pixel;
    const FFedge *next = edges.begin();
    // Connectors left by the last bottoms keep the loop going for one more active_render(), which
    // draws them.
    while (next != edges.end() || !active.empty() || !connectors.empty()) {
        int top = next != edges.end() ? next->ymin : INT_MAX, bottom = INT_MAX;
        for (const FFactive &entry : active)
            bottom = std::min(bottom, entry.edge->ymax);

        // Edges that begin at a height enter before those that end there leave. Tops and bottoms
        // both come in pairs of opposite winding, so the windings of the active edges add up to
        // zero whenever a row is rendered.
        if (top <= y && top <= bottom) {
            while (next != edges.end() && next->ymin == top)
                insert(*next++);
            active_connect_tops();
        } else if (bottom < y) {
            // The connectors need the run limits of the edges that end, so this comes before their
            // removal. An edge that ends exactly at the centre still takes part in the row.
            active_connect_bottoms();
            active.removeIf([=](const FFactive &entry) { return entry.edge->ymax == bottom; });
        } else if (hostYieldAndCheckCancel()) {
            break;
        } else {
            active_render();
            step();
        }
    }
    return drawing_failed || connectors.failed() ? PDI_LIMCHEK : PDI_OK;
}

void run_filler::insert(const FFedge &edge)
{
    FFactive entry{.edge = &edge, .point = edge.first + 1};
    // An edge that ends above the centre has no segment there, so the middle between its ends
    // stands in for its position. It leaves again before the row is rendered.
    if (y <= edge.ymax)
        seek_segment(entry);
    else
        entry.x = (store.points[edge.first].x + store.points[edge.last].x) / 2;
    active.push(entry);
    NFresort(active, &FFactive::x);
}

// The edge reaches the current row.
void run_filler::seek_segment(FFactive &entry) const
{
    const NFarray<PDIipoint> &points = store.points;
    // Ends at the last point at the latest, since that isn't above `y`. Level segments are
    // skipped, which also keeps the divisor below from being zero.
    while (points[entry.point].y < y || points[entry.point].y == points[entry.point - 1].y)
        ++entry.point;
    PDIipoint from = points[entry.point - 1], to = points[entry.point];
    double slope = double(to.x - from.x) / (to.y - from.y);
    entry.dx = PDItoInt(slope * one_pixel);
    // Starting afresh from the segment's own end keeps the rounding of `dx` from adding up over a
    // whole edge.
    entry.x = from.x + PDItoInt((y - from.y) * slope);
}

void run_filler::step()
{
    y += one_pixel;
    // An edge that ends above the new centre keeps its old `x`, which active_connect_bottoms() may
    // still use.
    for (FFactive &entry : active)
        if (store.points[entry.point].y >= y)
            entry.x += entry.dx;
        else if (y <= entry.edge->ymax)
            seek_segment(entry);
    NFresort(active, &FFactive::x);
}

void run_filler::active_connect_tops()
{
    for (int i = 1; i < active.size(); i += 2) {
        FFactive &left = active[i - 1], &right = active[i];
        // A pair that ends before this centre is left to active_connect_bottoms().
        if ((left.is_top_connected && right.is_top_connected) ||
            (left.edge->ymax < y && right.edge->ymax < y))
            continue;
        connect(FFrun::between(left.x, right.x, row()));
        left.is_top_connected = right.is_top_connected = true;
    }
}

void run_filler::active_connect_bottoms()
{
    for (int i = 1; i < active.size(); i += 2) {
        const FFactive &left = active[i - 1], &right = active[i];
        // The bottom lies below the previous centre, so the connector goes into the row above. Two
        // edges of one run from 4.0 to 8.0 give between(8.0, 4.0), hence pixel 6, which connect()
        // drops as covered.
        if (left.edge->ymax < y || right.edge->ymax < y)
            connect(FFrun::between(left.has_run ? left.run_right : left.x,
                                   right.has_run ? right.run_left : right.x, row() - 1));
    }
}

void run_filler::connect(const FFrun &connector)
{
    // Until the next active_render(), `row_runs` holds the runs of the row above. The comparison
    // looks at columns alone.
    if (std::ranges::none_of(row_runs, [&](const FFrun &run) { return run.covers(connector); }))
        connectors.push(connector);
}

void run_filler::active_render()
{
    row_runs.clear();
    int winding = 0;
    FFactive *first = active.begin();
    for (FFactive &entry : active) {
        // The non-zero rule: windings 1, 1, -1, -1 make one run, while 1, -1, 1, -1 make two.
        winding += entry.edge->winding;
        if (winding == 0) {
            FFactive *behind = &entry + 1;
            render_run({first, behind});
            first = behind;
        }
    }
    // Connectors wait until all runs are known, because render_run() removes those that a run
    // covers.
    for (const FFrun &connector : connectors)
        draw(connector);
    connectors.clear();
}

void run_filler::render_run(std::span<FFactive> entries)
{
    int left = entries.front().x, right = entries.back().x;
    int above_left = left, above_right = right;
    for (const FFactive *entry : {&entries.front(), &entries.back()})
        if (entry->has_run) {
            above_left = std::min(above_left, entry->run_right);
            above_right = std::max(above_right, entry->run_left);
        }
    // If the last run ended at 10.2 and this one spans 13.0 to 13.2, the gap is halved at 11.6.
    // The row above gets pixels 10 and 11, and this row gets pixel 12.
    if (above_left < left) {
        left = (above_left + left) / 2;
        draw(FFrun::covered(above_left, left, row() - 1));
    }
    if (above_right > right) {
        right = (above_right + right) / 2;
        draw(FFrun::covered(right, above_right, row() - 1));
    }

    FFrun run = FFrun::between(left, right, row());
    draw(run);
    row_runs.push(run);
    connectors.removeIf([&](const FFrun &connector) { return run.covers(connector); });
    // Inner edges remember the run too, as they may be the outermost ones in a later row.
    for (FFactive &entry : entries) {
        entry.has_run = true;
        entry.run_left = left;
        entry.run_right = right;
    }
}

void run_filler::draw(const FFrun &run)
{
    if (run.first > run.last || drawing_failed)
        return;
    DBGprint(DBGPDI, trace_runs, "FF: run from %d to %d in row %d\n", run.first, run.last, run.row);
    drawing_failed = NFresultOfDrawing(PDIRxline(state, run.first, run.row, run.last)) != NF_OK;
}

bool is_well_formed(const pathDescriptor &path)
{
    // An empty path passes, and ends as a fill without edges.
    if (path.pointCount() == 1) {
        DBGwarn(DBGPDI, "\nFF:  given bogus character path\n");
        return false;
    }
    for (pathSegment segment : path)
        if (segment.pseudo()) {
            DBGwarn(DBGPDI, "\nFF:  Unknown path operator %d\n", segment.code);
            return false;
        }
    return true;
}

}  // namespace

PDIresult ffFillPath(PDIstate *state)
{
    pathBusy busy{state};
    pathDescriptor described = pathGetDescriptor(state);
    if (!is_well_formed(described))
        return PDI_LIMCHEK;
    NFpath outline = NFconvertPath(state, described);
    // Runs are drawn without clipping, so a box that is not wholly inside is refused here, before
    // anything is painted.
    if (outline.hasEdges() && NFclassifyBox(state->ClipRegion, outline.box) != NF_IN)
        return PDI_LIMCHEK;

    edge_store store;
    outline.forEachSubPath([&](std::span<const NFsegment> ring) { store.add_outline(ring); });
    if (outline.failed() || store.points.failed() || store.edges.failed()) {
        DBGwarn(DBGPDI, "\nFF:  insufficient memory for new edge\n");
        return PDI_LIMCHEK;
    }
    if (store.edges.empty())
        return PDI_OK;
    // The sweep takes its first row from the first edge and lets edges enter in this order.
    std::ranges::sort(store.edges, {}, &FFedge::ymin);
    return run_filler(state, store).fillerup();
}
