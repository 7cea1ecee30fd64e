/*
 * Narrows a clip state by a path and tells how a box lies to a clip. clipWithPath() first tries
 * cases that need little work: path and clip apart, two rectangles, or one wholly inside the
 * other. Only what remains goes to intersect(), which keeps its last operands and result in the
 * state's `clipCache`. Outlines are reference-counted and held in common by clip states and cache,
 * so a change installs a new one through install().
 */
#include "interpreter/graphics/fill/clip_state.h"

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"

// The last intersection. Drivers set the same clip again for object after object.
struct NFclipCache {
    // The clip's outline as it was, with its own rule inside; `rule` below belongs to `path`.
    RefPtr<NFclipPath> before;
    NFpath path;
    NFfillRule rule;
    RefPtr<NFclipPath> after;
};

namespace {

bool are_apart(const PDIbox &a, const PDIbox &b)
{
    return NFboxIsEmpty(NFboxIntersection(a, b));
}

// Positive on one side of the line, negative on the other.
double side_of(PDIpoint from, PDIpoint to, double x, double y)
{
    return (double{to.x} - from.x) * (y - from.y) - (double{to.y} - from.y) * (x - from.x);
}

bool NFsegmentBoxTest(PDIpoint from, PDIpoint to, const PDIbox &box)
{
    if (are_apart(NFboxAround({{from, to}}), box))
        return false;
    // The line misses the box if all corners lie on one side. For (0, 0) to (10, 10) and the box
    // (6, 0) to (8, 2), the values run from -80 to -40: no contact, though the boxes overlap. A
    // corner exactly on the line gives 0 and counts as met.
    auto [least, most] =
        std::minmax({side_of(from, to, box.x0, box.y0), side_of(from, to, box.x1, box.y0),
                     side_of(from, to, box.x0, box.y1), side_of(from, to, box.x1, box.y1)});
    return least <= 0 && most >= 0;
}

// A box that no edge meets lies wholly on the side of its top left corner.
NFrelation relation_to(const NFpath &path, NFfillRule rule, const PDIbox &box)
{
    bool is_met = false;
    int winding = 0;
    path.forEachEdge([&](PDIpoint from, PDIpoint to) {
        if (is_met || std::max(from.y, to.y) < box.y0 || std::min(from.y, to.y) > box.y1)
            return;
        is_met = NFsegmentBoxTest(from, to, box);
        // 1 for an edge that crosses the corner's row downward, -1 upward, else 0.
        int direction = (to.y > box.y0) - (from.y > box.y0);
        // Counts the edges that cross the row to the right of the corner. In a ring from 0 to 100
        // whose right edge runs downward, the corner (10, 10) gets +1 from that edge and nothing
        // from the left one, so the winding is 1.
        if (direction * side_of(from, to, box.x0, box.y0) > 0)
            winding += direction;
    });
    if (is_met)
        return NF_PARTIAL;
    return NFisInside(winding, rule) ? NF_IN : NF_OUT;
}

// Null without memory.
RefPtr<NFclipPath> share(NFpath outline, NFfillRule rule)
{
    if (outline.failed())
        return nullptr;
    void *memory = PDI1alloc(sizeof(NFclipPath));
    if (!memory)
        return nullptr;
    auto release = [](RefCountObject *object, const char *file, int line) {
        static_cast<NFclipPath *>(object)->~NFclipPath();
        PDI1free(object, file, line);
    };
    // Must be found before the outline is moved into the new object.
    bool is_rectangle = NFpathIsRectangle(outline, NF_EXACT);
    return RefAdopt(new (memory) NFclipPath{{1, release}, std::move(outline), rule, is_rectangle});
}

NFresult clipMakeEmpty(NFclipState &clip)
{
    // The flag isn't cleared again here: narrowing can't enlarge a clip, so an empty one stays
    // empty until its state is replaced.
    clip.path = nullptr;
    clip.empty = true;
    return NF_OK;
}

NFresult install(NFclipState &clip, RefPtr<NFclipPath> path)
{
    if (!path)
        return NF_NO_MEMORY;
    if (!path->outline.hasEdges())
        return clipMakeEmpty(clip);
    clip.path = std::move(path);
    return NF_OK;
}

bool is_same(const NFclipPath &clip, const NFpath &path, NFfillRule rule)
{
    return clip.rule == rule && NFpathEqual(clip.outline, path);
}

NFresult intersect(PDIstate *state, NFpath path, NFclipState &clip, NFfillRule rule)
{
    const NFclipPath &old = *clip.path;
    const NFclipCache *cache = state->clipCache;
    // Outlines are compared by content, so a clip that was set up anew with the same shape also
    // hits. An empty result is remembered too, and install() empties the clip again.
    if (cache && cache->rule == rule && NFpathEqual(cache->path, path) &&
        is_same(*cache->before, old.outline, old.rule))
        return install(clip, cache->after);
    // `cache` is invalid from here on. `old` stays valid, as the clip holds its own reference
    // until install().
    clipCacheFree(state);

    NFpath common;
    if (NFresult error = NFclipIntersect(old.outline, old.rule, path, rule, common))
        return error;
    RefPtr<NFclipPath> after = share(std::move(common), NF_NON_ZERO);
    if (!after)
        return NF_NO_MEMORY;
    // Without memory for the record only the shortcut is lost, and the intersection still
    // succeeds.
    if (void *memory = PDI1alloc(sizeof(NFclipCache)))
        state->clipCache = new (memory) NFclipCache{clip.path, std::move(path), rule, after};
    return install(clip, std::move(after));
}

}  // namespace

NFrelation NFclassifyBox(const NFclipState *clip, const PDIbox &box)
{
    if (NFboxIsEmpty(box))
        return NF_OUT;
    if (!clip)
        return NF_PARTIAL;
    PDIbox extent = clip->extent();
    if (clip->empty || are_apart(extent, box))
        return NF_OUT;
    NFrelation relation =
        clip->isRectangle() ? NF_IN : relation_to(clip->path->outline, clip->path->rule, box);
    // For a rectangle NF_IN was only assumed. With a clip from 0 to 100, a box from 90 to 110
    // sticks out and becomes NF_PARTIAL.
    return relation == NF_IN && !NFboxContains(extent, box) ? NF_PARTIAL : relation;
}

NFresult clipWithPath(PDIstate *state, NFpath path, NFclipState &clip, NFfillRule rule)
{
    if (path.failed())
        return NF_NO_MEMORY;
    NFpathSimplify(path);
    // The path's box stands for the path here: if it is inside the clip, so is the whole path. A
    // path without edges encloses nothing and empties the clip.
    NFrelation relation = path.hasEdges() ? NFclassifyBox(&clip, path.box) : NF_OUT;
    if (relation == NF_OUT)
        return clipMakeEmpty(clip);
    if (clip.isRectangle() && NFpathIsRectangle(path, NF_EXACT))
        return install(clip, share(NFpathOfBox(NFboxIntersection(clip.extent(), path.box)), rule));

    NFpreclip(path, clip.extent());
    NFpathSimplify(path);
    // Asked again because trimming and simplifying may have run out of memory since the first
    // test.
    if (path.failed())
        return NF_NO_MEMORY;
    // If the clip is a plain rectangle, the trimmed path is already the intersection.
    if (!clip.path || relation == NF_IN)
        return install(clip, share(std::move(path), rule));

    // Now the other way round: where the clip's box lies in the path. If it is inside, the path
    // covers the whole clip and nothing changes.
    relation = relation_to(path, rule, clip.extent());
    if (relation == NF_OUT)
        return clipMakeEmpty(clip);
    if (relation == NF_IN || is_same(*clip.path, path, rule))
        return NF_OK;
    return intersect(state, std::move(path), clip, rule);
}

void clipCacheFree(PDIstate *state)
{
    if (NFclipCache *cache = std::exchange(state->clipCache, nullptr)) {
        cache->~NFclipCache();
        PDI1free(cache);
    }
}
