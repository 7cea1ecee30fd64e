#include "common/scan/support/scands.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "common/scan/support/scanlog.h"
#include "common/scan/support/strtable.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::size_t longest_name = 32;
constexpr std::uint32_t names_size = 1024;

struct entry {
    bool is_valid;
    const char *name;  // in the table of names
    std::size_t name_length;
    std::int32_t value;
};

struct {
    tx_mutex lock{.name = "/scands"};
    entry entries[128];
    strtable names;  // one that is deleted keeps its place until the table is full
} scands;

bool is_letter(char ch)
{
    return (ch >= 'a' && ch <= 'z') || (ch >= 'A' && ch <= 'Z') || ch == '_';
}

bool scands_check_name(const char *name)
{
    if (!name || !is_letter(*name))
        return false;
    std::size_t length = strnlen(name, longest_name + 1);
    return length <= longest_name && std::all_of(name, name + length, [](char ch) {
               return is_letter(ch) || (ch >= '0' && ch <= '9');
           });
}

entry *find(std::string_view name)
{
    auto found = std::ranges::find_if(scands.entries, [=](const entry &entry) {
        return entry.is_valid && std::string_view{entry.name, entry.name_length} == name;
    });
    return found == std::end(scands.entries) ? nullptr : found;
}

// Drops the names that no entry uses.
void compact_names()
{
    strtable names;
    if (strtable_create(names, names_size, longest_name) != SCANERR_NONE)
        return;
    for (entry &entry : scands.entries) {
        const char *copy = nullptr;
        if (entry.is_valid && strtable_add(names, entry.name, copy) == SCANERR_NONE)
            entry.name = copy;
    }
    strtable_free(scands.names);
    scands.names = names;
}

SCANERR add(const char *name, std::int32_t value)
{
    const char *stored = nullptr;
    SCANERR scerr = strtable_add(scands.names, name, stored);
    if (scerr == SCANERR_OUT_OF_MEMORY) {
        compact_names();
        scerr = strtable_add(scands.names, name, stored);
    }
    if (scerr != SCANERR_NONE)
        return scerr;
    auto free = std::ranges::find(scands.entries, false, &entry::is_valid);
    if (free == std::end(scands.entries))
        return SCANERR_NO_ENTRY;
    *free = {true, stored, std::strlen(stored), value};
    return SCANERR_NONE;
}

}  // namespace

SCANERR scands_init()
{
    mutex_guard guard{scands.lock};
    std::ranges::fill(scands.entries, entry{});
    strtable_free(scands.names);
    return strtable_create(scands.names, names_size, longest_name);
}

SCANERR scands_get(const char *name, std::int32_t &value)
{
    if (!scands_check_name(name))
        return SCANERR_INVALID_PARAM;
    mutex_guard guard{scands.lock};
    const entry *entry = find(name);
    if (!entry)
        return SCANERR_NO_ENTRY;
    value = entry->value;
    return SCANERR_NONE;
}

SCANERR scands_get_or_default(const char *name, std::int32_t &value, std::int32_t default_value)
{
    value = default_value;
    SCANERR scerr = scands_get(name, value);
    return scerr == SCANERR_NO_ENTRY ? SCANERR_NONE : scerr;
}

SCANERR scands_set(const char *name, std::int32_t value)
{
    if (!scands_check_name(name))
        return SCANERR_INVALID_PARAM;
    mutex_guard guard{scands.lock};
    entry *entry = find(name);
    if (!entry)
        return add(name, value);
    entry->value = value;
    return SCANERR_NONE;
}

SCANERR scands_delete(const char *name)
{
    if (!scands_check_name(name))
        return SCANERR_INVALID_PARAM;
    mutex_guard guard{scands.lock};
    entry *entry = find(name);
    if (!entry)
        return SCANERR_NO_ENTRY;
    *entry = {};
    return SCANERR_NONE;
}

void scands_dump()
{
    mutex_guard guard{scands.lock};
    for (int i = 0; const entry &entry : scands.entries) {
        if (entry.is_valid)
            scanlog_print1("[%d] name=%s namelen=%d value=%d (0x%x)\n", i, entry.name,
                           entry.name_length, entry.value, entry.value);
        ++i;
    }
}
