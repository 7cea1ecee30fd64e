// siq_keywords.h: the settings that an image-quality file can have, in one table: how each is
// applied to a scanvar, and printed.
#pragma once

#include <span>
#include <string_view>

#include "common/scan/quality/siq_file.h"
#include "common/scan/settings/scanvar.h"

// The keyword "name", which says for which class of scans the file is.
constexpr std::int32_t siq_name_id = 1;

struct siq_keyword {
    const char *name;
    std::int32_t id;

    // Returns whether the value was taken. Null for those that aren't a class's settings.
    bool (*apply)(const siq_keyword &self, const siq_entry &entry, scanvar &sv);
    // Null: not printed.
    void (*print)(const siq_keyword &self, const scanvar &sv);
    const char *taken = nullptr;  // the log's text for a value that was taken; null: none
    // The log's text for a refused value. The setting's kind (siq_kinds.h) gives it arguments, and
    // has a text of its own for null.
    const char *refused = nullptr;
    bool scanvar::*shown_when = nullptr;  // printed only while this is set
    // Settings for one scan. An error stops the rest.
    SCANERR (*request)(const siq_entry &entry, scanvar &sv) = nullptr;
};

std::span<const siq_keyword> siq_keywords();
const siq_keyword *siq_find_keyword(std::string_view name);
const siq_keyword *siq_find_keyword(std::int32_t id);

// Prints a part of a file, to the sink of scanvar_siq_set_print_sink().
void siq_printf(const char *format, ...);
