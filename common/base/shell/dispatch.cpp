#include "common/base/shell/dispatch.h"

#include <optional>

#include "common/base/debug/dbg.h"
#include "common/base/shell/service_access.h"
#include "common/base/shell/tree.h"
#include "kits/kernel/kernel.h"

namespace {

void print_usage(const cmd_entry_t &entry, const std::string &path)
{
    cmd_printf("ERROR: Usage: %s ", path.c_str());
    if (entry.usage) {
        cmd_printf("%s\n", entry.usage);
        return;
    }
    bool any_shown = false;
    for (const cmd_entry_t *sub = entry.subcommands; sub; sub = sub->next) {
        if (cmd_is_hidden(*sub))
            continue;
        cmd_printf("%s%s", any_shown ? "|" : "", sub->name);
        any_shown = true;
    }
    if (entry.subcommands && !any_shown)
        cmd_printf("(all subcommands are hidden)");
    cmd_printf(" ...\n");
}

bool may_run(const cmd_entry_t &entry, cmd_user user)
{
    return user == cmd_serial_user || entry.access == cmd_harmless || service_access_is_on();
}

// A script may try for ever, so only one refusal a second is logged.
int refuse(const std::string &path)
{
    static std::optional<std::uint32_t> logged_second;
    std::uint32_t second = tx_time_get() / TX_TICKS_PER_SECOND;
    if (logged_second != second) {
        logged_second = second;
        dbg_printf("CMD: refused \"%s\" from a remote user: service access is off\n", path.c_str());
    }
    cmd_printf("ERROR: \"%s\" needs service access (\"service on\" on the serial console)\n",
               path.c_str());
    return CMD_ERROR;
}

}  // namespace

int cmd_dispatch(std::vector<std::string> &words, cmd_user user)
{
    const cmd_entry_t *entry = cmd_find(words[0]);
    if (!entry)
        return CMD_ERROR;

    // The names of groups and of the command in them become one word, the path.
    std::string path = words[0];
    std::size_t depth = 1;
    while (!entry->callback && depth < words.size()) {
        const cmd_entry_t *sub = cmd_find_subcommand(*entry, words[depth]);
        if (!sub)
            break;
        entry = sub;
        path += ' ' + words[depth++];
    }

    if (entry->callback && !may_run(*entry, user))
        return refuse(path);

    std::vector<char *> arguments{path.data()};
    for (std::size_t i = depth; i < words.size(); ++i)
        arguments.push_back(words[i].data());
    arguments.push_back(nullptr);

    int result = CMD_USAGE_ERROR;
    if (entry->callback)
        result = entry->callback(static_cast<int>(arguments.size()) - 1, arguments.data());
    if (result == CMD_USAGE_ERROR)
        print_usage(*entry, path);
    return result;
}
