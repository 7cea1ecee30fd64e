#include "common/scan/settings/uint32_array.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/scan/support/scanlog.h"

namespace {

constexpr int freed_byte = 0xCC;

}  // namespace

SCANERR uint32_array_new(uint32_array &array, std::int32_t n)
{
    DBG_ASSERT_TEXT("array->data==NULL", !array.data && array.num_entries == 0);
    auto data =
        static_cast<std::uint32_t *>(mem_calloc(static_cast<std::uint32_t>(n), sizeof *array.data));
    if (!data) {
        scanlog_print1("%s out of memory\n", __func__);
        return SCANERR_OUT_OF_MEMORY;
    }
    array = {data, n};
    return SCANERR_NONE;
}

void uint32_array_free(uint32_array &array)
{
    DBG_ASSERT_TEXT("array->data!=NULL", array.data && array.num_entries > 0);
    std::memset(array.data, freed_byte, array.entries().size_bytes());
    mem_free(array.data);
    array = {};
}

SCANERR uint32_array_copy(uint32_array &to, std::span<const std::uint32_t> from)
{
    if (from.empty()) {
        if (to.data)
            uint32_array_free(to);
        return SCANERR_NONE;
    }
    auto num_entries = static_cast<std::int32_t>(from.size());
    if (!to.data) {
        if (SCANERR scerr = uint32_array_new(to, num_entries); scerr != SCANERR_NONE)
            return scerr;
    }
    DBG_ASSERT_TEXT_VALUE("dst->num_entries==num_entries", to.num_entries == num_entries,
                          to.num_entries);
    std::ranges::copy(from, to.data);
    return SCANERR_NONE;
}

SCANERR uint32_array_ensure(bool &valid, uint32_array &array, std::int32_t n)
{
    if (!array.data && valid) {
        SCANERR scerr = uint32_array_new(array, n);
        valid = scerr == SCANERR_NONE;
        return scerr;
    }
    DBG_ASSERT_TEXT_VALUE("array->num_entries==num_entries", array.num_entries == (valid ? n : 0),
                          array.num_entries);
    return SCANERR_NONE;
}
