/*
 * Manages the arrays behind the current path: a table of slots, one of which CurrentPath selects,
 * and records that let a caller build another path and return to the first. Saving raises base to
 * the end of the path, so that a pathReset() afterwards starts behind the saved points in the same
 * arrays. pathSpaceInit() makes just the table; pathNewSpace() must follow before anything is
 * appended. When memory is short, a reclaimer cuts the current slot down, unless the path is busy
 * or expanding.
 */
#include "interpreter/graphics/path/path_space.h"

#include <span>
#include <utility>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/fill/clip.h"
#include "interpreter/graphics/path/path.h"

namespace {

constexpr std::uint32_t trace_space = 0x4000;

constexpr struct {
    int slots, growth_step;
} small_table{5, 100}, large_table{200, 300};

pathSlot *current_slot(PDIpath &path)
{
    if (!path.slots || !path.slots[path.CurrentPath.slot].points)
        return nullptr;
    return &path.slots[path.CurrentPath.slot];
}

// Clearing the slot matters: null points are how pathNewSpace() recognises a free one.
void free_slot(pathSlot &slot)
{
    pdiFree(slot.points);
    pdiFree(slot.codes);
    slot = {};
}

int PDIRReclaimPath(void *state, int)
{
    bool freed = PDIshrinkpath(static_cast<PDIstate *>(state), PATH_KEEP_NOTHING);
    PDItraceReclaim("PDIRReclaimPath", freed);
    return freed;
}

bool resize_slot(pathSlot &slot, int capacity)
{
    if (!PDIresizeArray(slot.points, capacity))
        return false;
    // A code array that could not shrink is only larger than it need be.
    if (!PDIresizeArray(slot.codes, capacity) && capacity > slot.capacity) {
        // The points have grown but the codes haven't. Both arrays share one capacity, so the
        // points go back to the old one.
        if (!PDIresizeArray(slot.points, slot.capacity))
            DBGwarn(DBGPDI, "could not revert Point space to old size\n");
        return false;
    }
    slot.capacity = capacity;
    return true;
}

savedPath save_position(PDIstate *state)
{
    pathPosition &current = state->path.CurrentPath;
    // The last point is kept by value, because a move appended later may overwrite it in place if
    // the saved path ends with a move.
    savedPath saved{.position = current, .lastPoint = pathCurrentPoint(state)};
    current.base = current.stop;
    return saved;
}

void restore_position(PDIstate *state, const savedPath &saved)
{
    // This brings back the base, flags and serial, too. The serial counter lies outside the
    // position and runs on.
    state->path.CurrentPath = saved.position;
    if (pathPointCount(state) == 0)
        return;
    // Once a record has been restored, the reclaimer may cut its points off. Restoring it again
    // then gives an empty path.
    if (saved.position.stop.point > current_slot(state->path)->capacity) {
        state->path.CurrentPath.base = {};
        pathReset(state);
        return;
    }
    pathSetCurrentPoint(state, saved.lastPoint);
}

}  // namespace

bool pathSpaceInit(PDIstate *state, bool small)
{
    DBGassert(PDIisPCL(state));
    auto [slots, growth_step] = small ? small_table : large_table;
    state->path = {.slots = PDInewArray<pathSlot>(slots).release(),
                   .slotCount = slots,
                   .growthStep = growth_step};
    if (!state->path.slots)
        return false;
    state->space->reclaimerIds[PM_SLOT_PATH] = PMRegisterReclaimData(
        "PDIRReclaimPath", state->space, PM_STEP_PATHS, PDIRReclaimPath, state);
    return true;
}

void pathSpaceTerm(PDIstate *state)
{
    PDIpath &path = state->path;
    if (!path.slots)
        return;
    for (pathSlot &slot : std::span(path.slots, path.slotCount))
        free_slot(slot);
    pdiFree(path.slots);
    // From here on, a reclaim finds no slot and does nothing, so the reclaimer can be unregistered
    // last.
    path = {};
    if (std::uint8_t id = std::exchange(state->space->reclaimerIds[PM_SLOT_PATH], PM_NO_RID))
        PMUnregisterReclaim(state->space, id);
}

PDIresult pathNewSpace(PDIstate *state, int points)
{
    PDIpath &path = state->path;
    if (!path.slots)
        return PDI_NOPATHTABLE;
    if (points == 0) {
        if (!current_slot(path))
            return PDI_NOPATHSPACE;
        // Asks for as much as the current slot has beyond base: a capacity of 1000 with base at
        // 400 gives 600.
        points = current_slot(path)->capacity - path.CurrentPath.base.point;
    }
    std::span slots(path.slots, path.slotCount);
    auto slot = std::ranges::find(slots, nullptr, &pathSlot::points);
    if (slot == slots.end() || points <= 0)
        return PDI_LIMCHEK;

    // The slot is filled in after both allocations have succeeded; until then a failure leaves the
    // table and the current position unchanged.
    auto point_array = PDInewArray<PDIpoint>(points);
    auto code_array = PDInewArray<std::uint8_t>(points);
    if (!point_array || !code_array)
        return PDI_LIMCHEK;
    *slot = {point_array.release(), code_array.release(), points, points};
    // The old position is lost here, so a caller that wants its path back must have saved it.
    path.CurrentPath = {.slot = static_cast<int>(slot - slots.begin())};
    path.penFlags = 0;
    pathReset(state);
    return PDI_OK;
}

void pathFreeSpace(PDIstate *state)
{
    PDIpath &path = state->path;
    free_slot(path.slots[path.CurrentPath.slot]);
    // The slot stays selected but has no arrays, so appending fails until there is a new space.
    path.CurrentPath = {.slot = path.CurrentPath.slot};
}

PDIresult pathGrow(PDIstate *state, int points)
{
    PDIpath &path = state->path;
    pathSlot *slot = current_slot(path);
    if (!slot)
        return PDI_NOPATHSPACE;
    DBGassert(!path.expanding_path);

    // Large spaces grow in proportion, so that appending stays linear.
    int capacity = slot->capacity + std::max({points, path.growthStep, slot->capacity / 100});
    // Allocating may call the reclaimer, which must not resize the same arrays halfway through.
    // With a growth step of 300, a capacity of 1000 becomes 1300 and one of 50000 becomes 50500.
    path.expanding_path = true;
    bool grown = resize_slot(*slot, capacity);
    path.expanding_path = false;
    if (!grown) {
        DBGwarn(DBGPDI, "FAILED TO EXPAND PATH SPACE TO %d\n", capacity);
        return PDI_LIMCHEK;
    }
    DBGprint(DBGPDI, trace_space, "pathGrow: path space expanded to %d\n", capacity);
    return PDI_OK;
}

bool PDIshrinkpath(PDIstate *state, pathShrinkLevel level)
{
    PDIpath &path = state->path;
    if (path.expanding_path || path.busy) {
        DBGprint(DBGPDI, trace_space, "PDIshrinkpath: the path is in use\n");
        return false;
    }
    pathSlot *slot = current_slot(path);
    if (!slot)
        return false;
    // With stop at 250 and a growth step of 300, this is 251 or 551. The slot doesn't go below its
    // initial capacity, and points beyond stop may be cut off, which restore_position() checks
    // for.
    int needed =
        path.CurrentPath.stop.point + 1 + (level == PATH_KEEP_ONE_STEP ? path.growthStep : 0);
    int target = std::max(needed, slot->initialCapacity);

    // Makes a nested reclaim during the resize return at once.
    pathBusy busy{state};
    if (slot->capacity <= target || !resize_slot(*slot, target))
        return false;
    DBGprint(DBGPDI, trace_space, "PDIshrinkpath: path space shrunk to %d\n", target);
    return true;
}

pathBusy::pathBusy(PDIstate *state) : busy(state->path.busy)
{
    ++busy;
}

savedPath pathSave(PDIstate *state)
{
    savedPath saved = save_position(state);
    saved.clip = clipStackCopy(state, state->ClipRegion);
    return saved;
}

// The clip moves out of the record, so a second restore from it leaves the clip region alone.
void pathRestore(PDIstate *state, savedPath &saved)
{
    restore_position(state, saved);
    if (saved.clip) {
        clipStackFree(state, &state->ClipRegion);
        state->ClipRegion = std::exchange(saved.clip, nullptr);
    }
}

void pathRestoreWithClip(PDIstate *state, savedPath &saved)
{
    pathRestore(state, saved);
    // A fresh copy lets the same record restore the clip once more.
    saved.clip = clipStackCopy(state, state->ClipRegion);
}

// The copy gets its own clip, to be freed separately, but refers to the same points.
savedPath pathCopySaved(PDIstate *state, const savedPath &saved)
{
    savedPath copy = saved;
    copy.clip = clipStackCopy(state, saved.clip);
    return copy;
}

void pathFreeSaved(PDIstate *state, savedPath &saved)
{
    clipStackFree(state, &saved.clip);
}

// Without a reset, the caller goes on appending to the current path; the destructor drops what was
// added.
pathKept::pathKept(PDIstate *state) : state(state), saved(save_position(state)) {}

pathKept::~pathKept()
{
    restore_position(state, saved);
}

// Pen flags are cleared so that lines of the scratch path don't turn into pseudo lines.
pathScratch::pathScratch(PDIstate *state)
    : state(state), saved(save_position(state)), penFlags(std::exchange(state->path.penFlags, 0))
{
    pathReset(state);
}

pathScratch::~pathScratch()
{
    // Must come before the restore, which selects the caller's slot again; that one would be freed
    // instead.
    if (ownsSpace)
        pathFreeSpace(state);
    restore_position(state, saved);
    state->path.penFlags = penFlags;
}

PDIresult pathScratch::useNewSpace(int points)
{
    PDIresult result = pathNewSpace(state, points);
    // Set on success alone. After a failure the scratch path stays in the caller's space, which
    // the destructor must not free.
    ownsSpace = result == PDI_OK;
    return result;
}
