#include "common/scan/support/strtable.h"

#include <cstring>

#include "common/base/memory/memory.h"

namespace {

constexpr char unused = 0x21;  // "!", which stands out in a memory dump

}  // namespace

SCANERR strtable_create(strtable &table, std::uint32_t capacity, std::uint32_t max_length)
{
    table = {};
    auto buffer = static_cast<char *>(mem_malloc(capacity));
    if (!buffer)
        return SCANERR_OUT_OF_MEMORY;
    std::memset(buffer, unused, capacity);
    table = {buffer, 0, capacity, max_length};
    return SCANERR_NONE;
}

void strtable_free(strtable &table)
{
    if (table.buffer)
        std::memset(table.buffer, unused, table.capacity);
    mem_free(table.buffer);
    table = {};
}

SCANERR strtable_add(strtable &table, const char *text, const char *&stored)
{
    std::size_t length = strnlen(text, table.max_length + 1);
    if (length > table.max_length)
        return SCANERR_INVALID_PARAM;
    if (table.capacity - table.used < length + 1)
        return SCANERR_OUT_OF_MEMORY;
    stored = std::strcpy(table.buffer + table.used, text);
    table.used += static_cast<std::uint32_t>(length) + 1;
    return SCANERR_NONE;
}

SCANERR strtable_copy(strtable &to, const strtable &from)
{
    if (to.capacity < from.capacity)
        return SCANERR_OUT_OF_MEMORY;
    std::memcpy(to.buffer, from.buffer, from.capacity);
    to.used = from.used;
    return SCANERR_NONE;
}
