// tree.h: the registered commands. The tree only grows, so an entry that was found stays valid.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "common/base/shell/cmd.h"

struct cmd_entry_t {
    cmd_entry_t *next;  // in the order of registration
    const char *name;
    const char *help;
    const char *usage;
    const char *notes;
    cmd_handler callback;      // null for a group
    cmd_entry_t *subcommands;  // the first one
    cmd_access access;
};

inline bool cmd_is_hidden(const cmd_entry_t &entry)
{
    return entry.name[0] == '_';
}

// Return null for a command that isn't registered. A path is one or more names with single blanks
// between them.
const cmd_entry_t *cmd_find(std::string_view path);
const cmd_entry_t *cmd_find_subcommand(const cmd_entry_t &parent, std::string_view name);

// The top-level commands by name.
std::vector<const cmd_entry_t *> cmd_sorted_commands();
// The names of the top-level commands in order of registration, without the first `known`.
std::vector<std::string> cmd_names_after(std::size_t known);
