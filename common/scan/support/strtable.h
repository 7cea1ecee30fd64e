// strtable.h: stores copies of texts one behind the other in a buffer of fixed size.
#pragma once

#include <cstdint>

#include "common/scan/support/scan_errors.h"

struct strtable {
    char *buffer = nullptr;
    std::uint32_t used = 0;
    std::uint32_t capacity = 0;
    std::uint32_t max_length = 0;  // of one text
};

// `capacity` is in bytes, and each text takes one more than its length. Returns
// SCANERR_OUT_OF_MEMORY when there is no memory for the buffer.
SCANERR strtable_create(strtable &table, std::uint32_t capacity, std::uint32_t max_length);
void strtable_free(strtable &table);
// Stores a copy and returns it in `stored`. SCANERR_INVALID_PARAM: the text is longer than
// `max_length`. SCANERR_OUT_OF_MEMORY: the table has no room for it.
SCANERR strtable_add(strtable &table, const char *text, const char *&stored);
// Replaces the target's texts with copies of the source's. SCANERR_OUT_OF_MEMORY: its capacity is
// smaller than the source's.
SCANERR strtable_copy(strtable &to, const strtable &from);
