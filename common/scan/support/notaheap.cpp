#include "common/scan/support/notaheap.h"

#include "common/base/debug/assert.h"
#include "common/scan/support/scanlog.h"

namespace {

notaheap::block *find(notaheap &region, std::uint8_t tag, std::int32_t instance)
{
    for (notaheap::block &block : region.blocks) {
        if (block.tag == tag && block.instance == instance)
            return &block;
    }
    return nullptr;
}

notaheap::block *find_free(notaheap &region)
{
    for (notaheap::block &block : region.blocks) {
        if (block.tag == 0)
            return &block;
    }
    return nullptr;
}

void log(const char *who, const notaheap::block &block)
{
    scanlog_print2("%s block tag=%d instance=%d ptr=%p len=%d\n", who, block.tag, block.instance,
                   block.ptr, block.size_bytes);
}

}  // namespace

void notaheap_init(notaheap &region, void *base, std::int32_t size)
{
    scanlog_print2("%s base=%p size=%d\n", __func__, base, size);
    auto start = static_cast<std::uint8_t *>(base);
    region = {.next_free = start, .free_size_bytes = size, .base = start, .size_bytes = size};
}

void *notaheap_alloc(notaheap &region, std::uint8_t tag, std::int32_t bytes, std::int32_t instance)
{
    if (region.free_size_bytes < bytes)
        return nullptr;
    DBG_ASSERT_TEXT("0", tag != 0 && !find(region, tag, instance));
    notaheap::block *block = find_free(region);
    DBG_ASSERT(block);
    *block = {tag, instance, region.next_free, bytes};
    region.next_free += bytes;
    region.free_size_bytes -= bytes;
    region.num_allocated += 1;
    log("notaheap_alloc", *block);
    return block->ptr;
}

void notaheap_free(notaheap &region, std::uint8_t tag, const void *ptr, std::int32_t datalen,
                   std::int32_t instance)
{
    notaheap::block *block = find(region, tag, instance);
    DBG_ASSERT(block);
    log("notaheap_free", *block);
    DBG_ASSERT_TEXT("block->ptr==ptr", block->ptr == ptr);
    DBG_ASSERT_VALUE(block->size_bytes == datalen, block->size_bytes);
    *block = {};
    region.num_allocated -= 1;
    if (region.num_allocated == 0) {
        region.next_free = region.base;
        region.free_size_bytes = region.size_bytes;
    }
}
