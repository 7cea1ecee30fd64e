// string_tables.h: the texts, in every language.
#pragma once

#include <cstdint>
#include <span>

#include "common/system/strings/string_mgr.h"

struct string_texts {
    std::uint32_t index;
    const char *in_language[STRING_MGR_LANGUAGES];  // null where the text is missing
};
using string_table = std::span<const string_texts>;

// By the top byte of the texts' ids. Each table is in the order of its indexes.
extern const std::span<const string_table> string_tables;
