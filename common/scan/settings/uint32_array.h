// uint32_array.h: the tables that a scanvar owns. An array without data has no entries.
#pragma once

#include <cstdint>
#include <span>

#include "common/scan/support/scan_errors.h"

struct uint32_array {
    std::uint32_t *data;
    std::int32_t num_entries;

    std::span<std::uint32_t> entries() const
    {
        return {data, static_cast<std::size_t>(num_entries)};
    }
};

// The array must be empty. The entries are 0. Like the next ones, returns SCANERR_OUT_OF_MEMORY
// when memory is short.
SCANERR uint32_array_new(uint32_array &array, std::int32_t n);
// The array must hold data.
void uint32_array_free(uint32_array &array);
// An array that has data keeps its number of entries, which must be that of the source. An empty
// source empties the array.
SCANERR uint32_array_copy(uint32_array &to, std::span<const std::uint32_t> from);
// Makes the array when the flag is set and it is empty. The flag is cleared when memory is short.
// An array that holds data already must have `n` entries, and its flag must be set.
SCANERR uint32_array_ensure(bool &valid, uint32_array &array, std::int32_t n);
