/*
 * Allocates from the block pool and, when that fails, calls registered reclaimers one at a time,
 * trying again after each that freed something. PMBeginReclaim opens a cycle and lines up the
 * reclaimers of the current language. PMReclaimMemory moves along that line, and the cycle closes
 * in PMEndReclaim after a success or inside PMReclaimMemory once the line is used up. currentStep
 * ties them together: while it is not zero, a reclaimer's own allocations cannot open a second
 * cycle. Two counters, of fruitless cycles in a row and of cycles since PMStartJobAction, stop the
 * effort when it no longer pays.
 */
#include "interpreter/runtime/memory/memory_space.h"

#include <algorithm>
#include <cstring>

#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/allocator_reports.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/memory/source_name.h"
#include "interpreter/runtime/memory/trace.h"

PMspace PMGlobalSpace;

namespace {

constexpr std::uint32_t system_trace_sizes = 0x20;  // in the mask of DBGSYSTEM

constexpr int max_full_failures = 5;
constexpr int max_cycles = 1000;  // a page
constexpr double megabyte = 1048576;

bool reports_sizes()
{
    return (DBGmask(DBGSYSTEM) & system_trace_sizes) != 0 ||
           (DBGmemoryMask() & DBGMEM_STARTUP) != 0;
}

// Ends a cycle, whether it found memory or not.
void EndReclaim(PMspace *space)
{
    DBGassert(space->currentStep != 0);
    // Zero closes the cycle, so the next PMBeginReclaim is let in again. Successful and fruitless
    // cycles alike count towards max_cycles.
    space->currentStep = 0;
    ++space->cyclesDone;
    if (DBGmask(DBGMEMORY) & MEMORY_TRACE_RECLAIMERS) {
        BIOSprintf("EndReclaim: ********* End of job reclaim cycle %d *********\n"
                   "Current memory state:\n\n",
                   space->cyclesDone);
        bitfieldHeapSummary();
    }
}

// The lowest free id. A language may have only one reclaimer a step.
int free_id(const PMspace &space, int step)
{
    int free = PM_NO_RID;
    // Counting down leaves the lowest free id in `free`: with 1 and 3 free, 3 is noted first and
    // then replaced by 1. The walk goes through the whole table even after a free entry, because a
    // later one may hold the same step for this language. Entry 0 is left out, as its index means
    // "no id".
    for (int id = PM_RECLAIMERS_DIM - 1; id > 0; --id) {
        const PMreclaimerEntry &entry = space.reclaimers[id];
        if (entry.step == 0) {
            free = id;
        } else if (entry.step == step && entry.pdl == space.curPDL) {
            DBGwarn(DBGMEMORY, "RegisterReclaim: PDL %d already has step %d as Id %d, %s()\n",
                    space.curPDL, step, id, entry.name);
            DBGstop();
        }
    }
    return free;
}

// Both public ways to register end here. The entry is copied into the table, but `name` and `data`
// remain the caller's pointers and must stay valid until the reclaimer is unregistered.
std::uint8_t RegisterReclaim(PMspace *space, PMreclaimerEntry entry)
{
    // Step 0 marks a free entry, and the step is also an index into callOrder, so only 1 to 19
    // will do.
    DBGassert(entry.step > 0 && entry.step < PM_RECLAIMERS_DIM);
    DBGassert(entry.reclaimer != nullptr || entry.dataReclaimer != nullptr);
    int id = free_id(*space, entry.step);
    if (id == PM_NO_RID) {
        DBGwarn(DBGMEMORY, "RegisterReclaim: out of table space\n");
        DBGstop();
    }
    space->reclaimers[id] = entry;
    ++space->numReclaimers;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "RegisterReclaim: %s() as PDL %d step %d (Id %d), numReclaimers now %d\n", entry.name,
             entry.pdl, entry.step, id, space->numReclaimers);
    return static_cast<std::uint8_t>(id);
}

// Sorts by using the step as the index: ids 1, 2 and 3 at steps 9, 5 and 2 give callOrder[2] = 3,
// callOrder[5] = 2 and callOrder[9] = 1, with numCallOrder 3. Steps without a reclaimer keep
// PM_NO_RID. The line belongs to the language that is current when the cycle begins.
void line_up_reclaimers(PMspace *space)
{
    space->numCallOrder = 0;
    std::memset(space->callOrder, PM_NO_RID, sizeof space->callOrder);
    for (int id = 1; id < PM_RECLAIMERS_DIM; ++id) {
        const PMreclaimerEntry &entry = space->reclaimers[id];
        if (entry.step == 0 || entry.pdl != space->curPDL)
            continue;
        space->callOrder[entry.step] = static_cast<std::uint8_t>(id);
        ++space->numCallOrder;
    }
}

// Calls `allocate` again after each reclaimer that found memory.
template <class Allocate>
void *reclaim_until(PMspace *space, int flags, const char *file, int line, Allocate allocate)
{
    if ((flags & MIH_INHIBIT_RECLAIM) != 0 || !PMBeginReclaim(space, file, line))
        return nullptr;
    // A reclaimer may free too little, so the loop goes on with the next step until `allocate`
    // succeeds. When PMReclaimMemory returns 0 it has closed the cycle itself; a call of
    // PMEndReclaim after the loop would fail its assertion.
    while (PMReclaimMemory(space, flags))
        if (void *memory = allocate()) {
            PMEndReclaim(space);
            return memory;
        }
    return nullptr;
}

}  // namespace

int PMProlog()
{
    DBGprint(DBGMEMORY, MEMORY_TRACE_START, "PMProlog: starting\n");
    void *base = nullptr;
    std::size_t size = 0;
    if (!BIOSMemAlloc(&base, &size)) {
        DBGwarn(DBGSYSTEM, "No memory for memory pool\n");
        return 1;
    }
    if (reports_sizes()) {
        BIOSprintf("PMProlog: memorySize is %.3f megabytes\n", BIOSMemSize() / megabyte);
        BIOSprintf("PMProlog: poolSize is %.3f megabytes\n", size / megabyte);
    }
    if (bitfieldProlog(base, size) != 0)
        return 1;
    // Forgets all registrations, counters and the current language, so reclaimers can be
    // registered only after this.
    PMGlobalSpace = {};
    return 0;
}

void PMEpilog()
{
    // The bytes in use must be read before bitfieldEpilog closes the pool.
    if (std::size_t leaked = bitfieldBytesInUse())
        BIOSprintf("\aPDL leak detected!  %u bytes still in use at exit.\n\n",
                   static_cast<unsigned>(leaked));
    DBGprint(DBGMEMORY, MEMORY_TRACE_START, "PMEpilog\n");
    bitfieldEpilog();
}

PMspace *PMSetCurrentPDL(PMspace *space, std::uint8_t pdl, void *owner)
{
    space->curPDL = pdl;
    space->owner = owner;
    return space;
}

void PMStartJobAction(PMspace *space)
{
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMStartJobAction: Resetting job reclaim variables\n");
    DBGassert(space->currentStep == 0);
    // Only the count of cycles starts anew. fullCycleFailures stays, so a new page does not by
    // itself lift the stop after five fruitless cycles.
    space->cyclesDone = 0;
}

std::uint8_t PMRegisterReclaimSimple(const char *name, PMspace *space, std::uint8_t step,
                                     PMreclaimer reclaimer)
{
    return RegisterReclaim(space, {.pdl = space->curPDL,
                                   .step = step,
                                   .reclaimer = reclaimer,
                                   .dataReclaimer = nullptr,
                                   .data = nullptr,
                                   .name = name});
}

std::uint8_t PMRegisterReclaimData(const char *name, PMspace *space, std::uint8_t step,
                                   PMdataReclaimer reclaimer, void *data)
{
    // PMReclaimMemory chooses the call by dataReclaimer, not by `data`, so a null pointer here
    // would reach the reclaimer unnoticed.
    DBGassert(data != nullptr);
    return RegisterReclaim(space, {.pdl = space->curPDL,
                                   .step = step,
                                   .reclaimer = nullptr,
                                   .dataReclaimer = reclaimer,
                                   .data = data,
                                   .name = name});
}

void PMUnregisterReclaim(PMspace *space, std::uint8_t id)
{
    if (id == PM_NO_RID || id >= PM_RECLAIMERS_DIM || space->reclaimers[id].step == 0) {
        BIOSprintf("PMUnregisterReclaim: reclaim Id %d not in use\n", id);
        DBGstop();
    }
    PMreclaimerEntry &entry = space->reclaimers[id];
    // Ids are shared by all languages, so an id alone does not prove that the caller owns the
    // entry.
    if (entry.pdl != space->curPDL) {
        DBGwarn(DBGMEMORY,
                "PMUnregisterReclaim: curPDL is %d but reclaimId %d %s() is owned by PDL "
                "%d\n",
                space->curPDL, id, entry.name, entry.pdl);
        DBGstop();
    }
    --space->numReclaimers;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMUnregisterReclaim: PDL %d step %d (Id %d) %s(), numReclaimers now %d\n", entry.pdl,
             entry.step, id, entry.name, space->numReclaimers);
    // Clearing the step is what makes the id free for the next registration.
    entry = {};
}

int PMBeginReclaim(PMspace *space, const char *file, int line)
{
    file = PMsourceName(file);
    if (PMInReclaim(space)) {
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                 "PMBeginReclaim(%s:%d): Already in reclaim step %d, avoiding recursive reclaim\n",
                 file, line, space->currentStep);
        return 0;
    }
    // After five fruitless cycles an allocation fails at once instead of asking every reclaimer
    // again. PMNotifyReclaim lifts this when something is freed.
    if (space->fullCycleFailures >= max_full_failures) {
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                 "PMBeginReclaim(%s:%d): fullCycleFailures has reached %d so reclaim avoided\n",
                 file, line, space->fullCycleFailures);
        return 0;
    }
    if (space->cyclesDone >= max_cycles) {
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                 "PMBeginReclaim(%s:%d) sees cycle count %d, epic fail inferred, reclaim avoided\n",
                 file, line, space->cyclesDone);
        // Refused attempts count too, so the number in the trace keeps growing until
        // PMStartJobAction clears it.
        ++space->cyclesDone;
        return 0;
    }
    line_up_reclaimers(space);
    // Step 1 is the lowest that can be registered, and being non-zero it marks the cycle as open
    // from here on.
    space->currentStep = 1;
    space->reclaimersCalled = 0;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMBeginReclaim: ********* Start of job reclaim cycle %d *********\n",
             space->cyclesDone + 1);
    return 1;
}

int PMReclaimMemory(PMspace *space, int flags)
{
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMReclaimMemory: ENTERED with reclaim step %d (%s)\n", space->currentStep,
             space->currentStep == 1 ? "START" : "RESUME");
    DBGassert(space->currentStep != 0);
    // The number of reclaimers called ends the loop, not the last step: with steps 2, 5 and 9
    // taken it stops after 9. With none registered the cycle ends at once and counts as fruitless.
    while (space->reclaimersCalled < space->numCallOrder) {
        DBGassert(space->currentStep < PM_RECLAIMERS_DIM);
        // The step moves on before the call, so the next PMReclaimMemory resumes behind this
        // reclaimer and none is called twice in a cycle. After a success at step 2, currentStep is
        // 3.
        int step = space->currentStep++;
        int id = space->callOrder[step];
        if (id == PM_NO_RID)
            continue;
        // A copy, so that the name is still there for the trace if the reclaimer unregisters
        // itself during the call.
        const PMreclaimerEntry entry = space->reclaimers[id];
        DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "MR Step %d (Id %d): ", step, id);
        ++space->reclaimersCalled;
        int found =
            entry.dataReclaimer ? entry.dataReclaimer(entry.data, flags) : entry.reclaimer(flags);
        if (found) {
            DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
                     "PMReclaimMemory: LEAVING: Reclaim step %d ID %d (%s) got some memory\n", step,
                     id, entry.name);
            return 1;
        }
    }
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMReclaimMemory: DONE: called all %d reclaimers and NO MEMORY FOUND\n",
             space->reclaimersCalled);
    // A cycle that reaches this point counts as a failure even if some steps freed memory, since
    // the caller came back each time for more.
    ++space->fullCycleFailures;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "PMReclaimMemory: fullCycleFailures is now %d\n",
             space->fullCycleFailures);
    EndReclaim(space);
    return 0;
}

void PMEndReclaim(PMspace *space)
{
    EndReclaim(space);
    // EndReclaim has already counted this cycle, so the thousandth is the first to warn. It also
    // leaves fullCycleFailures as it was, unlike a success below the limit.
    if (space->cyclesDone >= max_cycles) {
        DBGwarn(DBGMEMORY,
                "PMEndReclaim sees cycle count %d, possible infinite loop inferred;\n"
                "\tfull cycle failure count remains %d\n",
                space->cyclesDone, space->fullCycleFailures);
        return;
    }
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS, "PMEndReclaim: RESET fullCycleFailures (was %d)\n",
             space->fullCycleFailures);
    space->fullCycleFailures = 0;
}

int PMInReclaim(const PMspace *space)
{
    return space->currentStep != 0;
}

void *PMallocate(PMspace *space, std::size_t size, int flags, const char *file, int line)
{
    if (void *memory = bitfieldMalloc(size, file, line))
        return memory;
    // A null result for size 0 is no shortage, so it must not set off a cycle.
    return size == 0 ? nullptr : reclaim_until(space, flags, file, line, [=] {
        return bitfieldMalloc(size, file, line);
    });
}

void *PMreallocate(PMspace *space, void *memory, std::size_t size, int flags, const char *file,
                   int line)
{
    // With size 0 the block is gone, and there is nothing to try again.
    if (void *resized = bitfieldRealloc(memory, size, file, line))
        return resized;
    // Each retry passes the old block again, which relies on a failed bitfieldRealloc leaving it
    // in place.
    return size == 0 ? nullptr : reclaim_until(space, flags, file, line, [=] {
        return bitfieldRealloc(memory, size, file, line);
    });
}

void PMNotifyReclaim(PMspace *space, const char *file, int line)
{
    // What a reclaimer frees during a cycle must not clear the count, or fruitless cycles would
    // never add up to the limit.
    if (space->fullCycleFailures == 0 || PMInReclaim(space))
        return;
    DBGprint(DBGMEMORY, MEMORY_TRACE_RECLAIMERS,
             "PMNotifyReclaim: RESET fullCycleFailures (was %d) from %s:%d\n",
             space->fullCycleFailures, PMsourceName(file), line);
    space->fullCycleFailures = 0;
}

void PMreportFree(std::uint32_t mask, const char *label)
{
    // Shared by all masks and labels, and changed only when a report is printed. The first report
    // therefore shows all free memory as the change.
    static std::uint32_t last_free = 0;
    bitfieldStats stats;
    if ((DBGmemoryMask() & mask) == 0 || bitfieldChkstats(&stats) != 0)
        return;
    BIOSprintf("%s%s", label, std::strlen(label) > 60 ? ":\n    " : ": ");
    // Converting before the subtraction lets a loss come out negative: from 3 megabytes down to 2
    // prints a change of -1.0000.
    BIOSprintf("%.4f megabytes free (change %.4f)\n", stats.free / megabyte,
               (double(stats.free) - last_free) / megabyte);
    last_free = stats.free;
}
