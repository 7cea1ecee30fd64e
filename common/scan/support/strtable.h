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

// Returns SCANERR_OUT_OF_MEMORY when there is no memory for it.
SCANERR strtable_create(strtable &table, std::uint32_t capacity, std::uint32_t max_length);
void strtable_free(strtable &table);
// Stores a copy and returns it in `stored`. SCANERR_INVALID_PARAM: the text is too long for any
// place; SCANERR_OUT_OF_MEMORY: the table is full.
SCANERR strtable_add(strtable &table, const char *text, const char *&stored);
// Takes over all of the source's texts. The target needs at least its capacity.
SCANERR strtable_copy(strtable &to, const strtable &from);
