// ref_count.h: how contexts, compressors, allocators and glyphs are shared.
#pragma once

#include <cstdint>

#include "interpreter/runtime/debug/dbg.h"

// Comes first in every shared record. The creator holds the first reference. `release` frees the
// record when the last one goes, for the caller at `file` and `line`; null for one that stays.
struct RefCountObject {
    std::int32_t refCount;
    void (*release)(RefCountObject *object, const char *file, int line);
};

inline void RefCountAdd(RefCountObject *refCountObject)
{
    DBGassert(refCountObject->refCount > 0);
    ++refCountObject->refCount;
}

// Gives a reference back, and releases the object with the last one.
inline void RefCountRemove(RefCountObject *refCountObject, const char *file = __builtin_FILE(),
                           int line = __builtin_LINE())
{
    DBGassert(refCountObject->refCount > 0);
    if (--refCountObject->refCount == 0 && refCountObject->release)
        refCountObject->release(refCountObject, file, line);
}
