// How the page that is being drawn gives up memory. Three reclaimers of the memory space try one
// action after the other, the cheapest first. Each action begins with the band that has the highest
// priority, which is mostly the one that holds the most bytes. To "monsterize" a band is to render
// it in advance.

#include "interpreter/render/display_list/page_context.h"
#include "interpreter/render/display_list/trace.h"
#include "interpreter/runtime/memory/trace.h"

namespace {

// A band with at most one patch and a list below this is left as it is.
constexpr std::uint32_t least_list_bytes = 2560;

std::uint32_t stored_bytes(const DLpageBand &band, bool with_compressed)
{
    std::uint32_t bytes = 0;
    for (const DLsurfaceData &plane : band.surface.planes())
        if (plane.data && (with_compressed || !plane.compressor))
            bytes += plane.currentSize;
    return bytes;
}

std::uint32_t DLBandUncompressedBytes(DLpageBand &band)
{
    return stored_bytes(band, false);
}

std::uint32_t DLBandPatchPriority(DLpageBand &band)
{
    return band.context->QueryUsage(DLUSAGE_UNCOMPRESSED_PATCH_BYTES);
}

DLresult DLBandCompressPatches(DLpageBand &band)
{
    return band.context->Reclaim(DLRECLAIM_COMPRESS_PATCH);
}

// From the top of the page down.
std::uint32_t DLBandDefragPriority(DLpageBand &band)
{
    return INT16_MAX - band.surface.top;
}

DLresult DLBandDefrag(DLpageBand &band)
{
    return band.context->Reclaim(DLRECLAIM_MEM_CRUNCH);
}

DLresult DLPageCompressTiles(std::uint32_t amount)
{
    if (amount != DLTILES_HALF && amount != DLTILES_ALL)
        return DL_COMPRESSFAIL;
    return DLScreenReclaimTiles(static_cast<DLtileAmount>(amount)) > 0 ? DL_SUCCESS
                                                                       : DL_COMPRESSFAIL;
}

// The walk goes on after a band that could free nothing.
bool DLPageReclaimErrorHandler(DLresult *state, DLresult result)
{
    if (result == DL_ALLOCFAIL || result == DL_COMPRESSFAIL)
        return true;
    return DLDefaultErrorHandler(state, result);
}

bool run_step(DLrenderState &state, std::uint32_t actions, const char *report)
{
    RefPtr<DLpageContext> page = RefShare(state.pageContext);
    bool has_freed = page && page->Reclaim(actions) == DL_SUCCESS;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "DLReclaimer%d: %s memory reclaimed %s\n",
             state.lastReclaimState, has_freed ? "SOME" : "NO", report);
    return has_freed;
}

constexpr std::uint32_t compress_tiles(DLtileAmount amount)
{
    return DLRECLAIM_COMPRESS_TILE | amount << DLRECLAIM_TILE_AMOUNT_SHIFT;
}

// The first time, the cheap actions are enough when they free anything. Until DLReclaimer3 has run,
// each later call goes on to the costly ones.
int DLReclaimer1(void *data, int)
{
    auto &state = *static_cast<DLrenderState *>(data);
    int previous = std::exchange(state.lastReclaimState, 1);
    bool has_freed = run_step(state, DLRECLAIM_COMPRESS_BAND, "by BandCompress()");
    has_freed |= run_step(state, DLRECLAIM_COMPRESS_PATCH, "by PatchCompress()");
    has_freed |= run_step(state, DLRECLAIM_MEM_CRUNCH, "by DefragDL()");
    if (has_freed && previous == 0) {
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                 "DLReclaimer1: Memory reclaimed and lastReclaimState was 0, so RETURN NOW\n");
        return 1;
    }
    if (has_freed)
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                 "DLReclaimer1: Memory reclaimed but lastReclaimState was %d, so CONTINUE\n",
                 previous);
    has_freed |= run_step(state, compress_tiles(DLTILES_HALF), "by TileCompress()");
    has_freed |= run_step(state, DLRECLAIM_MONSTERIZE_AND_COMPRESS, "by MonsterizeAndCompress()");
    return has_freed;
}

int DLReclaimer2(void *data, int)
{
    auto &state = *static_cast<DLrenderState *>(data);
    state.lastReclaimState = 2;
    bool has_freed = run_step(state, compress_tiles(DLTILES_ALL), "by TileCompressAggressive()");
    has_freed |= run_step(state, DLRECLAIM_MONSTERIZE_AND_COMPRESS_AGGRESSIVE,
                          "by MonsterizeAndCompressAggressive()");
    has_freed |= run_step(state, DLRECLAIM_MEM_CRUNCH, "by DefragDL()");
    return has_freed;
}

int DLReclaimer3(void *data, int)
{
    auto &state = *static_cast<DLrenderState *>(data);
    state.lastReclaimState = 3;
    bool has_freed = run_step(state, DLRECLAIM_MONSTERIZE_AND_COMPRESS_LOSSY, "(by M&C Lossy)");
    state.lastReclaimState = 0;
    return has_freed;
}

constexpr struct {
    const char *name;
    PMdataReclaimer run;
    PMreclaimerSlot slot;
} reclaimers[] = {
    {"DLReclaimer1", DLReclaimer1, PM_SLOT_DL1},
    {"DLReclaimer2", DLReclaimer2, PM_SLOT_DL2},
    {"DLReclaimer3", DLReclaimer3, PM_SLOT_DL3},
};

void trace_actions(std::uint32_t actions)
{
#define NAME_IF_SET(action) actions &(action) ? #action " " : ""
    DLtrace(DLTRACE_RECLAIM, "DLPageReclaim actions %s%s%s%s%s%s%s\n",
            NAME_IF_SET(DLRECLAIM_MONSTERIZE_AND_COMPRESS_LOSSY),
            NAME_IF_SET(DLRECLAIM_MONSTERIZE_AND_COMPRESS_AGGRESSIVE),
            NAME_IF_SET(DLRECLAIM_MONSTERIZE_AND_COMPRESS), NAME_IF_SET(DLRECLAIM_COMPRESS_BAND),
            NAME_IF_SET(DLRECLAIM_COMPRESS_PATCH), NAME_IF_SET(DLRECLAIM_MEM_CRUNCH),
            NAME_IF_SET(DLRECLAIM_COMPRESS_TILE));
#undef NAME_IF_SET
}

}  // namespace

void DLReclaimInstall(DLrenderState *state)
{
    DBGassert(state->interpreterKind == DL_INTERPRETER_PCL5 ||
              state->interpreterKind == DL_INTERPRETER_PCLXL);
    std::uint8_t step = PM_STEP_DISPLAY_LIST;
    for (const auto &[name, run, slot] : reclaimers)
        state->space->reclaimerIds[slot] =
            PMRegisterReclaimData(name, state->space, step++, run, state);
    state->lastReclaimState = 0;
}

void DLReclaimRemove(DLrenderState *state)
{
    for (const auto &reclaimer : reclaimers) {
        std::uint8_t &id = state->space->reclaimerIds[reclaimer.slot];
        if (id != PM_NO_RID)
            PMUnregisterReclaim(state->space, std::exchange(id, PM_NO_RID));
    }
    if (state->pageContext)
        state->pageContext->leaveRenderState();
}

// Visits the bands that aren't locked, highest priority first. Those that fail are tried again as
// long as others succeed, since each success frees memory to work in.
template <class Priority, class Action>
DLresult DLpageContext::reclaimWalk(Priority priority, Action action)
{
    DLpageBand *candidates = nullptr;
    for (DLpageBand &band : pageBands) {
        band.reclaimPriority = band.lockFile ? 0 : priority(band);
        if (band.reclaimPriority == 0)
            continue;
        DLpageBand **link = &candidates;
        while (*link && (*link)->reclaimPriority >= band.reclaimPriority)
            link = &(*link)->reclaimLink;
        band.reclaimLink = std::exchange(*link, &band);
    }

    DLresult state = DL_COMPRESSFAIL;
    int successes;
    do {
        successes = 0;
        for (DLpageBand **link = &candidates; *link;) {
            DLpageBand &band = **link;
            DLbandLock lock(band);
            DLresult result = action(band);
            if (!DLPageReclaimErrorHandler(&state, result))
                return state;
            if (result == DL_SUCCESS) {
                *link = band.reclaimLink;
                ++successes;
            } else {
                link = &band.reclaimLink;
            }
        }
        if (successes > 0)
            DLtrace(DLTRACE_RECLAIM, "Reclaim succeeded on %d bands\n", successes);
    } while (successes > 0);
    return state;
}

// The bytes that the band holds, when they are at least those of its bitmap.
std::uint32_t DLpageContext::DLPageBandGetReclaimPriorityRenderAndCompress(DLpageBand &band) const
{
    DLbuildContext &list = *band.context;
    std::uint32_t shared = list.QueryUsage(DLUSAGE_SHARED_BYTES);
    if (list.QueryUsage(DLUSAGE_PATCH_COUNT) <= 1 &&
        list.QueryUsage(DLUSAGE_LIST_BYTES) + shared < least_list_bytes)
        return 0;
    std::uint32_t bytes = list.QueryUsage(DLUSAGE_ALL_BYTES) + shared + stored_bytes(band, true);
    return bytes < bandBytes ? 0 : bytes;
}

// Runs the most forceful of the actions.
DLresult DLpageContext::reclaimBy(std::uint32_t actions)
{
    bool lossy = actions & DLRECLAIM_MONSTERIZE_AND_COMPRESS_LOSSY;
    if (lossy || actions & (DLRECLAIM_MONSTERIZE_AND_COMPRESS_AGGRESSIVE |
                            DLRECLAIM_MONSTERIZE_AND_COMPRESS))
        return reclaimWalk(
            [&](DLpageBand &band) { return DLPageBandGetReclaimPriorityRenderAndCompress(band); },
            [&](DLpageBand &band) {
                return DLPageRenderAndCompressBand(band, band.reclaimPriority, lossy);
            });
    if (actions & DLRECLAIM_COMPRESS_BAND)
        return reclaimWalk(DLBandUncompressedBytes,
                           [&](DLpageBand &band) { return DLPageCompressBand(band); });
    if (actions & DLRECLAIM_COMPRESS_PATCH)
        return reclaimWalk(DLBandPatchPriority, DLBandCompressPatches);
    if (actions & DLRECLAIM_MEM_CRUNCH)
        return reclaimWalk(DLBandDefragPriority, DLBandDefrag);
    if (actions & DLRECLAIM_COMPRESS_TILE)
        return DLPageCompressTiles(actions >> DLRECLAIM_TILE_AMOUNT_SHIFT);
    return DL_COMPRESSFAIL;
}

DLresult DLpageContext::Reclaim(std::uint32_t actions)
{
    if (std::exchange(reclaiming, true))
        return DL_COMPRESSFAIL;
    DLAllocatorFree(std::exchange(reserve, nullptr));
    trace_actions(actions);
    DLresult result = reclaimBy(actions);
    // Even the last action could render no band in advance. So the job may have part of the memory
    // that is reserved for that.
    if (result == DL_COMPRESSFAIL && actions & DLRECLAIM_MONSTERIZE_AND_COMPRESS_LOSSY &&
        shrinkReserve())
        result = DL_SUCCESS;
    takeReserve(DLALLOC_LIST | MIH_INHIBIT_RECLAIM);
    reclaiming = false;
    DLtrace(DLTRACE_RECLAIM, "\tresult %s\n", DLresultName(result));
    return result;
}
