/*
 * Hands out cleared objects with a reference count directly in front of them, so that holders keep
 * a plain pointer and reference_of() steps back to the count. csAlloc() starts the count and
 * stores the function that frees header and object together; without memory, it reports to the
 * callback of the language. Apart from that, rmAccess reads pieces of a caller's buffer within its
 * bounds.
 */
#include "interpreter/graphics/color/color_object.h"

#include <cstring>

#include "interpreter/graphics/device/memory.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/records/ref_count.h"

namespace {

constexpr std::uint32_t trace_callbacks = 0x1;
constexpr std::uint32_t trace_references = 0x2;
constexpr int read_failed = -16;

// The header that precedes the object.
using csGenericRef = RefCountObject;

// All are null at first, and a language without a callback just gets the null pointer from
// csAlloc().
void (*memory_error_procs[CS_LANGUAGES])(std::size_t size);

// Valid only for pointers from csAlloc(); other memory has no header in front.
csGenericRef *reference_of(void *object)
{
    return static_cast<csGenericRef *>(object) - 1;
}

int read_buffer(rmAccess *access, std::size_t count, std::size_t offset, void *destination)
{
    // Reading nothing succeeds, even with null pointers or an offset beyond the end.
    if (count == 0)
        return 0;
    if (!access || !destination || !access->buffer)
        return read_failed;
    // The subtraction can't wrap around as offset + count could. With a size of 100 and an offset
    // of 90, a count of 20 fails because only 10 are left.
    if (offset > access->size || count > access->size - offset)
        return read_failed;
    std::memcpy(destination, access->buffer + offset, count);
    return 0;
}

}  // namespace

void *csAlloc(PMspace *space, std::size_t size, int language, int blockID)
{
    DBGassert(size > 0);
    DBGassert(blockID > 0 && blockID < cseMaxMemCat);
    std::size_t whole = size + sizeof(csGenericRef);
    void *memory = pdiAlloc(space, whole, PDI_MEM_RECORD);
    if (!memory) {
        if (language >= 0 && language < CS_LANGUAGES && memory_error_procs[language])
            memory_error_procs[language](size);
        return nullptr;
    }
    // This clears the header too, so it must come before the header is filled.
    std::memset(memory, 0, whole);
    auto *reference = static_cast<csGenericRef *>(memory);
    reference->refCount = 1;
    reference->release = [](RefCountObject *object, const char *file, int line) {
        pdiFree(object, file, line);
    };
    return reference + 1;
}

void CCM_RefCountAdd(void **value)
{
    if (*value)
        RefCountAdd(reference_of(*value));
    else
        DBGprint(DBGCOLOR, trace_references, "CCM_RefCountAdd called with NULL\n");
}

void CCM_RefCountRemove(void **value)
{
    if (!*value) {
        DBGprint(DBGCOLOR, trace_references, "CCM_RefCountRemove called with NULL\n");
        return;
    }
    csGenericRef *refCountObject = reference_of(*value);
    // The count has to be read before the reference is given up, as the object may be gone
    // afterwards. Other holders' pointers aren't touched.
    if (refCountObject->refCount == 1)
        *value = nullptr;
    RefCountRemove(refCountObject);
}

void csSetMemErrorProc(void (*callback)(std::size_t size), int language)
{
    if (language < 0 || language >= CS_LANGUAGES) {
        DBGprint(DBGCOLOR, trace_callbacks, "csSetMemErrorProc - bad  pdl ID: %d\n", language);
        return;
    }
    // A null callback turns the reports off again.
    memory_error_procs[language] = callback;
    DBGprint(DBGCOLOR, trace_callbacks, "csSetMemErrorProc - setting proc for ID: %d\n", language);
}

void csInitBufferAccess(rmAccess *access, std::size_t size, const void *buffer)
{
    // The access keeps this pointer, so the buffer must outlive it.
    DBGassert(access != nullptr);
    DBGassert(buffer != nullptr);
    *access = {read_buffer, static_cast<const std::uint8_t *>(buffer), size, true};
}
