// siq_keywords.h: the settings that an image-quality file can have, in one table: how each is
// applied to a scanvar, and printed.
#pragma once

#include <span>
#include <string_view>

#include "common/scan/quality/siq_file.h"
#include "common/scan/settings/scanvar.h"

constexpr std::int32_t siq_name_id = 1;

struct siq_keyword {
    const char *name;
    std::int32_t id;

    // Returns whether the value was taken. Null for those that aren't a class's settings.
    bool (*apply)(const siq_keyword &self, const siq_entry &entry, scanvar &sv);
    // Null: not printed.
    void (*print)(const siq_keyword &self, const scanvar &sv);
    const char *taken = nullptr;    // for the log
    const char *refused = nullptr;  // with the value as its argument, if any
    bool scanvar::*shown_when = nullptr;
    // Settings for one scan. An error stops the rest.
    SCANERR (*request)(const siq_entry &entry, scanvar &sv) = nullptr;
};

std::span<const siq_keyword> siq_keywords();
const siq_keyword *siq_find_keyword(std::string_view name);
const siq_keyword *siq_find_keyword(std::int32_t id);

// Prints a part of a file.
void siq_printf(const char *format, ...);
