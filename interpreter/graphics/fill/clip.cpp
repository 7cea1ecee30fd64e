/*
 * Keeps the stack of clip states that hangs from `ClipRegion`, and answers questions about its
 * top. Operations that replace the clip build a new state aside, starting from the page rectangle,
 * and put it in the top place only once it is complete, so a failure leaves the old clip in force.
 * Those that narrow it convert the current path and pass it to clipWithPath(), which changes the
 * top directly. Saved states share their outlines with the copies above them, which works because
 * narrowing installs a new outline and doesn't edit the old one.
 */
#include "interpreter/graphics/fill/clip.h"

#include <cmath>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip_state.h"
#include "interpreter/graphics/path/path.h"

namespace {

constexpr int deepest_stack = 51;

// Without the older states. Null without memory.
NFclipState *clipStateCopy(const NFclipState &clip)
{
    // The state is built in memory of PDI1alloc(), so it must be released as clipStatePop() does
    // it: destructor first, then PDI1free(), not `delete`.
    void *memory = PDI1alloc(sizeof clip);
    return memory ? new (memory) NFclipState{clip.rectangle, clip.path, clip.empty} : nullptr;
}

PDIresult clipStatePush(const NFclipState &clip, NFclipState *&top)
{
    NFclipState *copy = clipStateCopy(clip);
    if (!copy)
        return PDI_LIMCHEK;
    // `clip` may be the very state that `top` points to, as in clipPushCopy(), so the copy is
    // complete before `top` moves.
    copy->next = std::exchange(top, copy);
    return PDI_OK;
}

void clipStatePop(NFclipState *&top)
{
    // `top` must not be null: its `next` is read without a test.
    NFclipState *popped = std::exchange(top, top->next);
    popped->~NFclipState();
    PDI1free(popped);
}

PDIresult replace_top(PDIstate *state, NFclipState clip)
{
    if (!state->path.slots)
        return PDI_NOPATHTABLE;
    if (!state->ClipRegion)
        return clipStatePush(clip, state->ClipRegion);
    // The new state takes over the link to the older ones before it overwrites the top, or the
    // rest of the stack would be lost. This way needs no memory; only an empty stack has to
    // allocate.
    clip.next = state->ClipRegion->next;
    *state->ClipRegion = std::move(clip);
    return PDI_OK;
}

NFclipState page_clip(const PDIstate *state, PDIipoint origin)
{
    const PDIdevice &device = state->CurrentDevice;
    return {{float(origin.x), float(origin.y), float(origin.x + device.PageWidth),
             float(origin.y + device.PageHeight)}};
}

PDIresult replace_by_polygon(PDIstate *state, PDIipoint origin, std::span<const PDIpoint> corners)
{
    // Tested before any geometry is computed, so a NaN or an infinity gets no further and the clip
    // stays as it was.
    for (PDIpoint corner : corners)
        if (!std::isfinite(corner.x) || !std::isfinite(corner.y))
            return PDI_OVERFLOW;
    // The polygon narrows a fresh page clip and not the one in force, so the result can be larger
    // than the old clip but not larger than the page. A polygon off the page gives an empty clip,
    // not an error.
    NFclipState clip = page_clip(state, origin);
    if (NFresult error = clipWithPath(state, NFpathOfPoints(corners), clip, NF_NON_ZERO))
        return NFresultToPDI(error);
    return replace_top(state, std::move(clip));
}

PDIresult clip_with_current_path(PDIstate *state, NFfillRule rule)
{
    if (!state->ClipRegion)
        return PDI_NOCLIP;
    pathBusy busy{state};
    return NFresultToPDI(clipWithPath(state, NFconvertPath(state, pathGetDescriptor(state)),
                                      *state->ClipRegion, rule));
}

// `ring` needs at least one point. The first call that fails ends the ring, which then stays open.
PDIresult append_ring(PDIstate *state, std::span<const NFsegment> ring)
{
    PDIresult result = pathMoveTo(state, ring[0].point);
    for (std::size_t i = 1; i < ring.size() && result == PDI_OK; ++i)
        result = pathLineToDevice(state, ring[i].point);
    return result == PDI_OK ? pathClose(state) : result;
}

bool is_clip_empty(const PDIstate *state)
{
    return !state->ClipRegion || state->ClipRegion->empty;
}

// From device space to the box around it in user space.
PDIresult boxTransform(const PDIstate *state, PDIbox &box)
{
    // All four corners are needed, since a rotated CTM moves them off the axes. Turned by 45
    // degrees, (0, 0) and (1, 1) land on one vertical line, and a box around these two alone would
    // have no width.
    PDIpoint corners[] = {{box.x0, box.y0}, {box.x0, box.y1}, {box.x1, box.y1}, {box.x1, box.y0}};
    for (PDIpoint &corner : corners)
        if (PDIresult error = ctmInverseTransformPoint(state, corner))
            return error;
    box = NFboxAround(corners);
    return PDI_OK;
}

void trace_box(const char *name, const PDIbox &box)
{
    constexpr std::uint32_t trace_bounds = 0x10000;
    DBGprint(DBGPDI, trace_bounds, "clipPathBounds: %s box (%g, %g) to (%g, %g)\n", name, box.x0,
             box.y0, box.x1, box.y1);
}

}  // namespace

PDIresult clipResetToPage(PDIstate *state)
{
    return replace_top(state, page_clip(state, state->CurrentDevice.origin));
}

PDIresult pathClipRectangle(PDIstate *state, const PDIbox &box)
{
    // The corners follow the outline around. Swapped edges, such as x0 = 20 and x1 = 10, only
    // reverse its direction, which the non-zero rule ignores.
    return replace_by_polygon(
        state, state->CurrentDevice.origin,
        {{{box.x0, box.y0}, {box.x1, box.y0}, {box.x1, box.y1}, {box.x0, box.y1}}});
}

PDIresult clipSetQuad(PDIstate *state, std::span<const PDIpoint, 4> corners)
{
    bool has_origin = state->interpreter == PDI_PCLXL;
    return replace_by_polygon(state, has_origin ? state->CurrentDevice.origin : PDIipoint{},
                              corners);
}

PDIresult pathClipNonZero(PDIstate *state)
{
    return clip_with_current_path(state, NF_NON_ZERO);
}

PDIresult pathClipEvenOdd(PDIstate *state)
{
    return clip_with_current_path(state, NF_EVEN_ODD);
}

PDIresult pathFromClip(PDIstate *state)
{
    // The old path is gone even when PDI_NOCLIP follows. A clip that exists but is empty gives an
    // empty path and PDI_OK.
    pathReset(state);
    const NFclipState *clip = state->ClipRegion;
    if (is_clip_empty(state))
        return clip ? PDI_OK : PDI_NOCLIP;
    if (!clip->path)
        return pathAddBox(state, clip->rectangle);

    // The walk over the sub-paths can't be stopped from the callback, so after an error the
    // remaining rings are passed over and the first error is returned.
    PDIresult result = PDI_OK;
    clip->path->outline.forEachSubPath([&](std::span<const NFsegment> ring) {
        if (result == PDI_OK)
            result = append_ring(state, ring);
    });
    return result;
}

clipRelation clipClassifyRect(PDIstate *state, const PDIbox &box)
{
    // Without a clip state the relation is NF_PARTIAL, so the answer is CLIP_PARTLY.
    NFrelation relation = NFclassifyBox(state->ClipRegion, box);
    return relation == NF_IN ? CLIP_INSIDE : relation == NF_OUT ? CLIP_OUTSIDE : CLIP_PARTLY;
}

bool clipGetBounds(const NFclipState *clip, PDIibox *bounds)
{
    if (!clip || !clip->isRectangle())
        return false;
    auto [x0, y0, x1, y1] = clip->extent();
    if (bounds)
        *bounds = {PDItoInt(x0), PDItoInt(y0), PDItoInt(x1), PDItoInt(y1)};
    return true;
}

PDIresult clipDeviceBox(const PDIstate *state, PDIbox &box)
{
    if (is_clip_empty(state))
        return PDI_NOCLIP;
    auto [x0, y0, x1, y1] = state->ClipRegion->extent();
    // Rounds toward minus infinity, unlike the truncation of clipGetBounds(): an edge at -0.5
    // becomes -1, not 0.
    box = {std::floor(x0), std::floor(y0), std::floor(x1), std::floor(y1)};
    return PDI_OK;
}

PDIresult clipUserBox(const PDIstate *state, PDIbox &box)
{
    if (is_clip_empty(state))
        return PDI_NOCURPT;
    box = state->ClipRegion->extent();
    return boxTransform(state, box);
}

PDIresult clipPathBounds(const PDIstate *state, PDIbox &box, bool preferPath)
{
    // Both start as zeros because they are traced and intersected even if no box was found.
    PDIbox clip{}, path{};
    bool has_clip = clipDeviceBox(state, clip) == PDI_OK;
    bool has_path = pathBoundsOrEmpty(state, path) == PDI_OK;
    trace_box("clip", clip);
    trace_box("path", path);
    if (!has_clip && !has_path)
        return PDI_NOCLIP;

    // The intersection counts only if it has width and height. Clip 0 to 10 and path 10 to 20
    // share just the edge at 10 and so don't meet; neither does a path whose box has no height.
    PDIbox common = NFboxIntersection(clip, path);
    if (!has_clip || !has_path)
        box = has_clip ? clip : path;
    else if (common.x0 < common.x1 && common.y0 < common.y1)
        box = common;
    else
        box = preferPath ? path : clip;
    return PDI_OK;
}

PDIresult pathBoundsUser(const PDIstate *state, PDIbox &box)
{
    PDIresult result = pathBoundsOrEmpty(state, box);
    return result == PDI_OK ? boxTransform(state, box) : result;
}

PDIresult clipPushCopy(PDIstate *state)
{
    DBGassert(state->ClipRegion);
    // With 50 states the push makes the 51st; with 51 it is refused.
    if (clipStackDepth(state->ClipRegion) >= deepest_stack)
        return PDI_LIMCHEK;
    return clipStatePush(*state->ClipRegion, state->ClipRegion);
}

PDIresult clipRestoreFromSaved(PDIstate *state, const savedPath *saved)
{
    // A depth of 0 also comes here, and replace_top() then pushes the saved clip. Deeper stacks
    // ignore `saved`. Without a saved clip the last state is popped too, which leaves `ClipRegion`
    // null.
    if (clipStackDepth(state->ClipRegion) <= 1 && saved && saved->clip)
        return replace_top(state, *saved->clip);
    if (state->ClipRegion)
        clipStatePop(state->ClipRegion);
    return PDI_OK;
}

int clipStackDepth(const NFclipState *top)
{
    int depth = 0;
    for (; top; top = top->next)
        ++depth;
    return depth;
}

NFclipState *clipStackCopy(PDIstate *state, const NFclipState *top)
{
    NFclipState *copy = nullptr;
    // `link` is the place where the next copy belongs, so the order is kept. Each copy starts
    // without a successor, so a partial list can be freed at any point.
    for (NFclipState **link = &copy; top; top = top->next, link = &(*link)->next) {
        *link = clipStateCopy(*top);
        // The loop must end here, as its step would follow the null link. clipStackFree() leaves
        // `copy` null, which is the result.
        if (!*link) {
            clipStackFree(state, &copy);
            break;
        }
    }
    return copy;
}

void clipStackFree(PDIstate *, NFclipState **top)
{
    while (*top)
        clipStatePop(*top);
}
