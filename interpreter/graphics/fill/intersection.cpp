// The common area of two polygons, by a sweep from top to bottom.
//
// The sweep cuts the plane into horizontal beams, at every vertex and wherever two edges cross.
// Within a beam the edges have one order, and a walk from left to right finds those at which the
// common area begins and ends. As long as an edge keeps that role it is one side of the result:
//
//           head o-----o tail
//               /       \          Left sides run up and right sides down, from tail to head.
//         tail o---------o head
//
// On each line between two beams there are as many heads as tails, and horizontal lines join them
// in their order from the left. Horizontal lines don't change winding numbers, so the area is right
// however close the edges lie, and no rounding can make the sweep inconsistent.
#include <cmath>

#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/host/cancel.h"

namespace {

// A crossing is moved by up to this many pixels, which bounds the number of beams.
constexpr double least_beam_height = 1.0 / 16;

// Edges that lie closer than this many pixels are taken as one line.
constexpr double coincident = 1e-4;

// Beyond this, the sweep is likely to be faster along the other axis.
constexpr int most_active_edges = 500;

constexpr int beams_between_cancel_checks = 64;
constexpr int none = -1;

enum edge_role : std::int8_t { no_side, left_side, right_side };

struct NFclipEdge {
    PDIpoint top;
    float bottom;
    double slope;
    double x;  // where the edges were sorted last
    std::int8_t polygon, winding;
    edge_role role;
    int side;  // the index of the side that it forms

    double x_at(double y) const { return top.x + slope * (y - top.y); }
};

struct side {
    PDIpoint tail, head;
    int next;
};

struct joint {
    float x;
    int side;
};

class beam_sweep {
public:
    explicit beam_sweep(bool transposed) : transposed(transposed) {}

    void add(const NFpath &path, NFfillRule rule, const PDIbox &area);
    NFresult run();
    bool gave_up() const { return is_crowded; }
    NFpath outline();

private:
    PDIpoint turned(PDIpoint point) const
    {
        return transposed ? PDIpoint{point.y, point.x} : point;
    }
    bool failed() const
    {
        return lacked_memory || waiting.failed() || active.failed() || sides.failed() ||
               heads.failed() || tails.failed();
    }

    void exchange_edges(double y);
    double end_of_beam(double y);
    void sort_at(double y);
    void assign_roles(double y);
    void set_role(NFclipEdge &edge, edge_role role, double y);
    void note_end(const NFclipEdge &edge, bool is_head, double y);
    void join_sides();

    const bool transposed;
    bool is_crowded = false, lacked_memory = false;
    NFfillRule rules[2]{};
    std::int8_t polygons = 0;
    NFarray<NFclipEdge> waiting;  // sorted by their tops
    int entered = 0;              // how many of them the sweep has reached
    NFarray<NFclipEdge> active;   // sorted by x
    NFarray<side> sides;
    NFarray<joint> heads, tails;  // on the current line
};

void beam_sweep::add(const NFpath &path, NFfillRule rule, const PDIbox &area)
{
    NFpath near = NFpathCopy(path);
    NFpreclip(near, area);
    lacked_memory |= near.failed();
    near.forEachEdge([&](PDIpoint from, PDIpoint to) {
        PDIpoint top = turned(from), bottom = turned(to);
        std::int8_t winding = top.y < bottom.y ? 1 : -1;
        if (winding < 0)
            std::swap(top, bottom);
        if (top.y != bottom.y)
            waiting.push({.top = top,
                          .bottom = bottom.y,
                          .slope = (double{bottom.x} - top.x) / (double{bottom.y} - top.y),
                          .polygon = polygons,
                          .winding = winding});
    });
    rules[polygons++] = rule;
}

NFresult beam_sweep::run()
{
    std::ranges::sort(waiting, {}, [](const NFclipEdge &edge) { return edge.top.y; });
    double y = waiting.empty() ? INFINITY : waiting[0].top.y;
    for (int beam = 1; y < INFINITY && !failed(); ++beam) {
        exchange_edges(y);
        is_crowded = !transposed && active.size() > most_active_edges;
        if (is_crowded)
            return NF_OK;
        if (beam % beams_between_cancel_checks == 0 && hostYieldAndCheckCancel())
            return NF_CANCELLED;

        double bottom = end_of_beam(y);
        sort_at((y + bottom) / 2);
        assign_roles(y);
        join_sides();
        y = bottom;
    }
    return failed() ? NF_NO_MEMORY : NF_OK;
}

void beam_sweep::exchange_edges(double y)
{
    for (NFclipEdge &edge : active)
        if (edge.bottom <= y)
            set_role(edge, no_side, y);
    active.removeIf([y](const NFclipEdge &edge) { return edge.bottom <= y; });
    while (entered < waiting.size() && waiting[entered].top.y <= y)
        active.push(waiting[entered++]);
}

// The next vertex or crossing below `y`; infinity after the last.
double beam_sweep::end_of_beam(double y)
{
    double vertex = entered < waiting.size() ? waiting[entered].top.y : INFINITY;
    for (const NFclipEdge &edge : active)
        vertex = std::min<double>(vertex, edge.bottom);
    if (vertex <= y + least_beam_height)
        return vertex;

    // The first crossing is between neighbours.
    double earliest = y + least_beam_height, bottom = vertex;
    sort_at(earliest);
    for (int i = 1; i < active.size(); ++i) {
        const NFclipEdge &left = active[i - 1], &right = active[i];
        if (left.x_at(vertex) > right.x_at(vertex) + coincident)
            bottom = std::min(bottom, earliest + (right.x - left.x) / (left.slope - right.slope));
    }
    return bottom;
}

void beam_sweep::sort_at(double y)
{
    for (NFclipEdge &edge : active)
        edge.x = edge.x_at(y);
    NFresort(active, &NFclipEdge::x);
}

// Of coincident edges, only the last can be a side.
void beam_sweep::assign_roles(double y)
{
    int winding[2] = {};
    bool was_inside = false;
    for (int i = 0; i < active.size(); ++i) {
        NFclipEdge &edge = active[i];
        winding[edge.polygon] += edge.winding;
        bool is_inside = NFisInside(winding[0], rules[0]) && NFisInside(winding[1], rules[1]);
        if (i + 1 < active.size() && active[i + 1].x - edge.x < coincident)
            is_inside = was_inside;
        set_role(edge, is_inside == was_inside ? no_side : is_inside ? left_side : right_side, y);
        was_inside = is_inside;
    }
}

void beam_sweep::set_role(NFclipEdge &edge, edge_role role, double y)
{
    if (edge.role == role)
        return;
    if (edge.role != no_side)
        note_end(edge, edge.role == right_side, y);
    edge.role = no_side;
    if (role != no_side && sides.push({.next = none})) {
        edge.role = role;
        edge.side = sides.size() - 1;
        note_end(edge, role == left_side, y);
    }
}

void beam_sweep::note_end(const NFclipEdge &edge, bool is_head, double y)
{
    PDIpoint point{float(edge.x_at(y)), float(y)};
    if (is_head) {
        sides[edge.side].head = point;
        heads.push({point.x, edge.side});
    } else {
        sides[edge.side].tail = point;
        tails.push({point.x, edge.side});
    }
}

void beam_sweep::join_sides()
{
    if (failed())
        return;
    DBGassert(heads.size() == tails.size());
    std::ranges::sort(heads, {}, &joint::x);
    std::ranges::sort(tails, {}, &joint::x);
    for (int i = 0; i < heads.size(); ++i)
        sides[heads[i].side].next = tails[i].side;
    heads.clear();
    tails.clear();
}

NFpath beam_sweep::outline()
{
    NFpath path;
    for (int first = 0; first < sides.size(); ++first) {
        int i = first;
        while (sides[i].next != none) {
            if (i == first)
                NFmoveTo(path, turned(sides[i].tail));
            else
                NFlineTo(path, turned(sides[i].tail));
            NFlineTo(path, turned(sides[i].head));
            i = std::exchange(sides[i].next, none);  // each side is drawn once
        }
    }
    NFpathSimplify(path);
    return path;
}

}  // namespace

NFresult NFclipIntersect(const NFpath &a, NFfillRule ruleA, const NFpath &b, NFfillRule ruleB,
                         NFpath &common)
{
    // Only the first sweep can give up. The second one runs along the other axis.
    for (bool transposed = false;; transposed = true) {
        beam_sweep sweep{transposed};
        sweep.add(a, ruleA, b.box);
        sweep.add(b, ruleB, a.box);
        if (NFresult error = sweep.run())
            return error;
        if (!sweep.gave_up()) {
            common = sweep.outline();
            return common.failed() ? NF_NO_MEMORY : NF_OK;
        }
    }
}
