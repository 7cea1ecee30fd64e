// memory_space.h: who owns the interpreter's memory now, and who can give some back.
//
// A module that could do with less memory registers a reclaimer. An allocation that fails starts
// a cycle, which calls the reclaimers of the current language step by step:
//
//     if (PMBeginReclaim(space, file, line))
//         while (PMReclaimMemory(space, flags))
//             if (void *memory = bitfieldMalloc(size, file, line)) {
//                 PMEndReclaim(space);
//                 return memory;
//             }
//
// PMallocate() and PMreallocate() do just that. A reclaimer may allocate: it gets what there is.
#pragma once

#include <cstddef>
#include <cstdint>

constexpr int PM_RECLAIMERS_DIM = 20;  // the first entry stays empty
constexpr std::uint8_t PM_NO_RID = 0;

constexpr std::uint8_t PDL_GLOBAL = 0;
constexpr std::uint8_t PDL_PCL = 4;  // PCL 5 and PCL XL

// Flags of an allocation. The bits below these are the caller's, for the reclaimers to read.
constexpr int MIH_INHIBIT_RECLAIM = 0x20;     // fail without a reclaim cycle
constexpr int MIH_INHIBIT_NO_MEM_ERR = 0x40;  // fail without a call of the space's noMemoryHandler

// Get the flags of the allocation that failed, and return non-zero when they freed something.
using PMreclaimer = int (*)(int flags);
using PMdataReclaimer = int (*)(void *data, int flags);

// Who is asked first in a reclaim cycle: what is cheapest to make again. A language may have only
// one reclaimer a step.
enum PMreclaimStep : std::uint8_t {
    PM_STEP_MEMORY_CACHE = 1,
    PM_STEP_PATHS,
    PM_STEP_USER_PATTERNS,
    PM_STEP_RASTER_PATTERNS,
    PM_STEP_PCL_FONTS,
    PM_STEP_XL_FONTS,
    PM_STEP_DISPLAY_LIST,  // and the two steps after it
};

struct PMreclaimerEntry {
    std::uint8_t pdl;
    std::uint8_t step;  // 1 to 19; 0 in a free entry
    PMreclaimer reclaimer;
    PMdataReclaimer dataReclaimer;  // instead of `reclaimer`
    void *data;
    const char *name;
};

// Where the owners of reclaimers keep the ids they were given.
enum PMreclaimerSlot { PM_SLOT_DL1 = 2, PM_SLOT_DL2, PM_SLOT_DL3, PM_SLOT_PATH, PM_SLOT_CACHE };

struct PMspace {
    std::uint8_t curPDL;      // the current language: PDL_GLOBAL or PDL_PCL
    void *owner;              // only noted
    bool PDIMemPrologCalled;  // this and the handler are for interpreter/graphics/memory
    void (*noMemoryHandler)();
    std::uint8_t reclaimerIds[8];  // by PMreclaimerSlot

    std::int32_t currentStep;  // 0 outside a cycle
    std::int32_t reclaimersCalled;
    std::int32_t cyclesDone;         // since the job or its page started
    std::int32_t fullCycleFailures;  // cycles in a row that found nothing
    std::int32_t numReclaimers;
    std::int32_t numCallOrder;
    std::uint8_t callOrder[PM_RECLAIMERS_DIM];  // ids, by step
    PMreclaimerEntry reclaimers[PM_RECLAIMERS_DIM];
};

// The one space there is.
extern PMspace PMGlobalSpace;

// Takes the interpreter's memory from its host. Returns 0, or 1 when there is none.
int PMProlog();
void PMEpilog();

// Sets the language whose reclaimers are registered, unregistered and called from now on. Returns
// the space.
PMspace *PMSetCurrentPDL(PMspace *space, std::uint8_t pdl, void *owner);

// For the start of a job and of each page: allows a thousand reclaim cycles from now on.
void PMStartJobAction(PMspace *space);

// Return the reclaimer's id. Its language must be the current one again when it is unregistered.
std::uint8_t PMRegisterReclaimSimple(const char *name, PMspace *space, std::uint8_t step,
                                     PMreclaimer reclaimer);
std::uint8_t PMRegisterReclaimData(const char *name, PMspace *space, std::uint8_t step,
                                   PMdataReclaimer reclaimer, void *data);
void PMUnregisterReclaim(PMspace *space, std::uint8_t id);

// The steps of a cycle, as shown above. PMReclaimMemory() ends the cycle itself when it returns 0.
int PMBeginReclaim(PMspace *space, const char *file, int line);
int PMReclaimMemory(PMspace *space, int flags);
void PMEndReclaim(PMspace *space);
int PMInReclaim(const PMspace *space);

// Allocate from the pool, and reclaim memory before they fail.
void *PMallocate(PMspace *space, std::size_t size, int flags, const char *file = __builtin_FILE(),
                 int line = __builtin_LINE());
void *PMreallocate(PMspace *space, void *memory, std::size_t size, int flags,
                   const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Something was freed, so that reclaiming may be worth while again.
void PMNotifyReclaim(PMspace *space, const char *file, int line);

// Prints how much memory is free, when the memory-report mask has a bit of `mask`.
void PMreportFree(std::uint32_t mask, const char *label);
