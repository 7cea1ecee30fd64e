#include "common/base/shell/tree.h"

#include <algorithm>
#include <cstring>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "kits/kernel/guards.h"

namespace {

struct {
    tx_mutex lock{.name = "cmd_cmd", .inherit = true};
    cmd_entry_t *first = nullptr;
} tree;

cmd_entry_t *find_among(cmd_entry_t *first, std::string_view name)
{
    while (first && first->name != name)
        first = first->next;
    return first;
}

cmd_entry_t *find(std::string_view path)
{
    std::size_t blank = path.rfind(' ');
    if (blank == std::string_view::npos)
        return find_among(tree.first, path);
    const cmd_entry_t *parent = find(path.substr(0, blank));
    return parent ? find_among(parent->subcommands, path.substr(blank + 1)) : nullptr;
}

bool is_valid_name(std::string_view name)
{
    constexpr char allowed[] = "abcdefghijklmnopqrstuvwxyz0123456789_";
    return !name.empty() && name.find_first_not_of(allowed) == std::string_view::npos;
}

// The list that a command of this path belongs in, or null when the path has no valid parent.
cmd_entry_t **siblings_of(std::string_view path)
{
    std::size_t blank = path.rfind(' ');
    if (blank == std::string_view::npos)
        return &tree.first;
    cmd_entry_t *parent = find(path.substr(0, blank));
    return parent && !parent->callback ? &parent->subcommands : nullptr;
}

}  // namespace

int cmd_register(const char *path, const char *help, const char *usage, const char *notes,
                 cmd_handler handler, cmd_access access)
{
    if (!path)
        return CMD_ERROR;
    const char *blank = std::strrchr(path, ' ');
    const char *name = blank ? blank + 1 : path;

    mutex_guard guard{tree.lock};
    cmd_entry_t **place = siblings_of(path);
    if (!place || !is_valid_name(name) || find_among(*place, name))
        return CMD_ERROR;

    std::size_t name_size = std::strlen(name) + 1;
    auto *entry = static_cast<cmd_entry_t *>(mem_malloc(sizeof(cmd_entry_t) + name_size));
    if (!entry)
        return CMD_ERROR;
    auto *own_name = static_cast<char *>(std::memcpy(entry + 1, name, name_size));
    *entry = {.next = nullptr,
              .name = own_name,
              .help = help,
              .usage = usage,
              .notes = notes,
              .callback = handler,
              .subcommands = nullptr,
              .access = access};
    while (*place)
        place = &(*place)->next;
    *place = entry;
    return CMD_OK;
}

void cmd_register_all(std::span<const cmd_definition> commands)
{
    for (const cmd_definition &command : commands) {
        int cmd_res = cmd_register(command);
        DBG_ASSERT_VALUE(cmd_res == CMD_OK, cmd_res);
    }
}

int cmd_register_once(const cmd_definition &command)
{
    return cmd_find(command.path) ? CMD_OK : cmd_register(command);
}

const cmd_entry_t *cmd_find(std::string_view path)
{
    mutex_guard guard{tree.lock};
    return find(path);
}

const cmd_entry_t *cmd_find_subcommand(const cmd_entry_t &parent, std::string_view name)
{
    mutex_guard guard{tree.lock};
    return find_among(parent.subcommands, name);
}

std::vector<const cmd_entry_t *> cmd_sorted_commands()
{
    std::vector<const cmd_entry_t *> commands;
    mutex_guard guard{tree.lock};
    for (const cmd_entry_t *entry = tree.first; entry; entry = entry->next)
        commands.push_back(entry);
    std::ranges::sort(commands, std::less<std::string_view>{}, &cmd_entry_t::name);
    return commands;
}

std::vector<std::string> cmd_names_after(std::size_t known)
{
    std::vector<std::string> names;
    mutex_guard guard{tree.lock};
    for (const cmd_entry_t *entry = tree.first; entry; entry = entry->next) {
        if (known > 0)
            --known;
        else
            names.emplace_back(entry->name);
    }
    return names;
}
