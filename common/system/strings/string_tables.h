// string_tables.h: the texts, in every language.
#pragma once

#include <cstdint>
#include <span>

#include "common/system/strings/string_mgr.h"

struct string_texts {
    std::uint32_t index;                            // string_text_index() of its id
    const char *in_language[STRING_MGR_LANGUAGES];  // null where the text is missing
};
using string_table = std::span<const string_texts>;

// The tables, by string_table_index() of their texts' ids. Each table is in the order of its
// indexes.
extern const std::span<const string_table> string_tables;
