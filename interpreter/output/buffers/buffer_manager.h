// buffer_manager.h: the buffers in which pages are rendered, shared by all pages.
//
// A page states how many buffers of which class and size it needs. There is one pool a class, large
// enough for the most demanding page. Taking a buffer never waits and never allocates.
#pragma once

#include <cstddef>
#include <cstdint>

struct PMspace;

// What a buffer is for. BuffMgrGetBuffer() takes any but the first and the last.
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
    BMClassRBand,  // R is for render
    BMClassRMask,
    BMClassRDecompress,
    BMClassRContext,
    BMClassRTag,
    BMClassMax
};

enum BMresult {
    BM_OK = 0,
    BM_UNKNOWN_CONTEXT = 1,  // BuffMgrRemoveRequirements() doesn't know the page
    BM_NO_MEMORY = 2,
    BM_NOT_OURS = 3,   // none of the buffers
    BM_NOT_FOUND = 4,  // a page without requirements, or a buffer that nobody holds
    BM_IN_USE = 5      // a buffer that is held is too small: the next change replaces it
};

// Levels of the buffer manager's trace mask.
constexpr std::uint32_t BMTRACE_LIFE = 0x1;
constexpr std::uint32_t BMTRACE_BUFFERS = 0x4;
constexpr std::uint32_t BMTRACE_MEMORY = 0x8;
constexpr std::uint32_t BMTRACE_BANDS = 0x40;
constexpr std::uint32_t BMTRACE_BUSY = 0x80;  // also makes the renderer mark and check busy buffers
constexpr std::uint32_t BMTRACE_CONTEXTS = 0x100;
constexpr std::uint32_t BMTRACE_POOLS = 0x200;
constexpr std::uint32_t BMTRACE_FAULTS = 0x80000000;

// What a page needs of one class, as a list item. The buffer manager doesn't read name and id.
struct BMrequirementRecord {
    BMrequirementRecord *next;
    std::uint8_t bufferClass;
    const char *name;
    std::uint32_t size;
    std::uint32_t count;
    std::uint32_t id;
};

// Frees a list that was made in blocks of the allocator.
void BuffMgrFreeRequirementList(BMrequirementRecord *requirements);

void BuffMgrProlog();
void BuffMgrEpilog();
void BuffMgrCleanup();  // reports the pages that a job left behind

// Add to, or take from, what a page needs; `context` is the page, and the buffers' memory comes
// from `space`. The pools follow at once, as far as they can. Return a BMresult. After
// BM_NO_MEMORY, remove the page's requirements.
int BuffMgrAddRequirements(PMspace *space, const void *context,
                           const BMrequirementRecord *requirements);
int BuffMgrSubtractRequirements(PMspace *space, const void *context,
                                const BMrequirementRecord *requirements);

// Call this when the page is gone. Its buffers stay for the next one. Returns a BMresult.
int BuffMgrRemoveRequirements(PMspace *space, const void *context);

// Takes a buffer of at least `size` bytes. Null when all of the class are held, or too small.
void *BuffMgrGetBuffer(int bufferClass, std::uint32_t size, const char *file = __builtin_FILE(),
                       int line = __builtin_LINE());

// Returns BM_OK, BM_NOT_FOUND when nobody held the buffer, or BM_NOT_OURS.
int BuffMgrReleaseBuffer(void *buffer, const char *file = __builtin_FILE(),
                         int line = __builtin_LINE());

// Whether hardware or a driver is still at work on a buffer. Only noted: a busy buffer can be
// released.
int BuffMgrTestBusy(const void *buffer);
void BuffMgrSetBusy(const void *buffer, int busy);

int BuffMgrGetClass(const void *buffer);           // -1 when it is none of the buffers
std::uint32_t BuffMgrGetSize(const void *buffer);  // 0 then

// These are for traces. A description stays until the next call.
const char *BuffMgrClassName(int bufferClass);
const char *BuffMgrDescribeBuffer(const void *buffer);
void BuffMgrPrintContexts();
void BuffMgrPrintClassBuffers(int bufferClass);
void BuffMgrPrintDetail(const char *file = __builtin_FILE(), int line = __builtin_LINE());
