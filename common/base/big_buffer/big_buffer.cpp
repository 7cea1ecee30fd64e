#include "common/base/big_buffer/big_buffer.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/mlimiter.h"

namespace {

BigBuffer *new_buffer(mlimiter_t *limiter, void *data, std::int32_t length)
{
    return new (limiter)
        BigBuffer{.data = data, .datalen = length, .freeFunc = big_buffer_default_free};
}

// Gives a new buffer its block of memory. Returns null when memory was short for either.
template <typename Allocate>
BigBuffer *add_block(BigBuffer *buffer, Allocate allocate)
{
    if (!buffer)
        return nullptr;
    DBG_ASSERT(buffer->datalen > 0);
    buffer->data = allocate();
    if (!buffer->data) {
        mem_free(buffer);
        return nullptr;
    }
    return buffer;
}

void check_freeable(const BigBuffer *bigBuffer)
{
    DBG_ASSERT(bigBuffer && bigBuffer->freeFunc);
    DBG_ASSERT(bigBuffer->listNode.prevEntry == 0);
    DBG_ASSERT(bigBuffer->listNode.nextEntry == 0);
}

}  // namespace

BigBuffer *big_buffer_create(void *data, std::int32_t length)
{
    return new_buffer(mem_system, data, length);
}

BigBuffer *big_buffer_malloc(mlimiter_t *limiter, std::int32_t len)
{
    if (!limiter)
        limiter = mlimiter_by_name("print");
    return add_block(new_buffer(limiter, nullptr, len),
                     [=] { return mem_malloc_for_dma(limiter, len); });
}

BigBuffer *big_buffer_malloc_brief(mlimiter_t *limiter, std::int32_t len)
{
    return add_block(new_buffer(limiter, nullptr, len),
                     [=] { return mem_malloc_brief(limiter, len); });
}

int big_buffer_free(BigBuffer *buffer)
{
    check_freeable(buffer);
    return buffer->freeFunc(buffer);
}

int big_buffer_default_free(BigBuffer *buffer)
{
    if (!buffer)
        return 0;
    check_freeable(buffer);
    mem_free(buffer->data);
    mem_free(buffer);
    return 0;
}
