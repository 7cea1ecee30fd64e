// big_buffer.h: a large block of image or page data on its way from module to module. Whoever holds
// it last frees it.
#pragma once

#include <cstdint>

#include "common/base/lists/list.h"

struct mlimiter_t;

struct BigBuffer {
    void *data = nullptr;
    std::int32_t datalen = 0;
    ATLISTENTRY listNode;  // for the holder's lists; a buffer on a list can't be freed
    int (*freeFunc)(BigBuffer *buffer) = nullptr;  // frees data and record, and returns 0
};

// Wraps a block of the memory manager, which is freed with it. Returns null when memory is short:
// the block is then still the caller's.
BigBuffer *big_buffer_create(void *data, std::int32_t length);
// Allocates the block too, on whole cache lines so that devices may use it. No limiter means
// "print". Returns null when memory is short.
BigBuffer *big_buffer_malloc(mlimiter_t *limiter, std::int32_t length);
// The same for a block that is freed soon: see mem_malloc_brief(). The limiter must be given.
BigBuffer *big_buffer_malloc_brief(mlimiter_t *limiter, std::int32_t length);

// Returns what `freeFunc` returns.
int big_buffer_free(BigBuffer *buffer);
// The `freeFunc` that the functions above set.
int big_buffer_default_free(BigBuffer *buffer);
