// poison.h: tells the address sanitizer which bytes of the pool nobody may touch.
#pragma once

#include <cstddef>

#if defined(__has_feature)
#if __has_feature(address_sanitizer)
#define PM_POISON 1
#endif
#elif defined(__SANITIZE_ADDRESS__)
#define PM_POISON 1
#endif

#ifdef PM_POISON
#include <sanitizer/asan_interface.h>

inline void PMhide(const void *memory, std::size_t size)
{
    __asan_poison_memory_region(memory, size);
}

inline void PMreveal(const void *memory, std::size_t size)
{
    __asan_unpoison_memory_region(memory, size);
}
#else
inline void PMhide(const void *, std::size_t) {}
inline void PMreveal(const void *, std::size_t) {}
#endif
