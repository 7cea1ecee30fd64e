// siq_file.h: a parsed image-quality file.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "common/scan/support/scan_errors.h"

struct siq_entry {
    std::int32_t id;  // of the keyword
    std::variant<std::int32_t, std::vector<std::int32_t>, std::string> value;

    const std::int32_t *number() const { return std::get_if<std::int32_t>(&value); }
    const std::vector<std::int32_t> *list() const
    {
        return std::get_if<std::vector<std::int32_t>>(&value);
    }
    const std::string *text() const { return std::get_if<std::string>(&value); }
};

struct siqdata {
    static constexpr std::size_t most_entries = 128;

    std::int32_t class_id = 0;            // a scan_class, which siq_store.cpp finds by the name
    std::vector<siq_entry> entries;       // each keyword once
    bool spares_black_and_white = false;  // such scans don't use it: it would spoil them

    // Null: the file doesn't have that keyword.
    const siq_entry *find(std::int32_t id) const;
};

// Leaves unknown keywords out. SCANERR_INVALID_PARAM: a syntax error, or no known keyword at all.
SCANERR siqparse_parse_file(std::string_view text, siqdata &set);
