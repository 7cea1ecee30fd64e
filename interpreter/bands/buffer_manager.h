// buffer_manager.h: the buffers in which pages are rendered, shared by all pages.
//
// A page states how many buffers of which class and size it needs. There is one pool a class, large
// enough for the most demanding page. Taking a buffer never waits and never allocates.
#pragma once

#include <cstddef>
#include <cstdint>

struct PMspace;

enum BMclass : std::uint8_t {
    BMClassNone,
    BMClassBand,
    BMClassCompress,
    BMClassDecompress,
    BMClassMask,
    BMClassTemp,
    BMClassContext,
    BMClassAlpha,
    BMClassBlend,
    BMClassScreen,
    BMClassScanline,
    BMClassRLE,
    BMClassTag,
    BMClassRBand,
    BMClassRMask,
    BMClassRDecompress,
    BMClassRContext,
    BMClassRTag,
    BMClassMax
};

// Results.
enum BMresult {
    BM_OK = 0,
    BM_FAILED = 1,  // no cells, or nothing to remove
    BM_NO_MEMORY = 2,
    BM_NOT_OURS = 3,
    BM_NOT_FOUND = 4,  // or not held
    BM_ADJUST = 5,     // the pools don't fit the requirements
    BM_BAD_ARGUMENT = 7
};

enum BMop { opAdd, opSubtract, opMax };

// One class that a page needs, in a list of its own making. The name and the id are the page's.
struct BMrequirementRecord {
    BMrequirementRecord *next;
    std::uint8_t bufferClass;
    const char *name;
    std::uint32_t size;
    std::uint32_t count;
    std::uint32_t id;
};

void BuffMgrProlog();
void BuffMgrEpilog();
void BuffMgrCleanup();  // reports contexts that a job left behind

// Null when all buffers of the class are held, or too small.
void *BuffMgrGetBuffer(int bufferClass, std::uint32_t size, void *, void *,
                       const char *file = __builtin_FILE(), int line = __builtin_LINE());

// Returns BM_OK, BM_NOT_FOUND when nobody held it, or BM_NOT_OURS.
int BuffMgrReleaseBuffer(void *buffer, const char *file = __builtin_FILE(),
                         int line = __builtin_LINE());

// Hardware or a driver is still at work on the buffer.
int BuffMgrTestBusy(const void *buffer);
void BuffMgrSetBusy(void *buffer, int busy);

int BuffMgrGetClass(const void *buffer);  // -1 when it is none of the buffers
std::uint32_t BuffMgrGetSize(const void *buffer);
const char *BuffMgrClassName(int bufferClass);
const char *BuffMgrDescribeBuffer(const void *buffer);  // the text stays until the next call

// Requirements of a page, its `context`. The list is copied. Pools grow at once; BM_ADJUST says
// that a held buffer is in the way.
int BuffMgrAddRequirements(PMspace *space, const void *context,
                           const BMrequirementRecord *requirements);
int BuffMgrSubtractRequirements(PMspace *space, const void *context,
                                const BMrequirementRecord *requirements);
int BuffMgrRemoveRequirements(PMspace *space, const void *context);
int BuffMgrAdjustAllocations(PMspace *space);

// Lists of requirements. The target belongs to the block allocator.
int BuffMgrMergeRequirements(PMspace *space, BMrequirementRecord **target,
                             const BMrequirementRecord *source, int op);
void BuffMgrFreeRequirementList(BMrequirementRecord *requirements);

struct BMclassStats {
    int entries;
    int buffers;
    int held;
};
BMclassStats BuffMgrClassStats(int bufferClass);

void BuffMgrPrintDetail(const char *file, int line);
void BuffMgrPrintClassDetail(int bufferClass, const char *file, int line);
void BuffMgrPrintReqs(const BMrequirementRecord *requirements, const char *prefix);
void BuffMgrPrintContexts();
void BuffMgrPrintClassBuffers(int bufferClass);
