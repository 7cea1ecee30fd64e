// help.cpp: the commands that list and describe commands.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <string>

#include "common/base/shell/builtin.h"
#include "common/base/shell/tree.h"

namespace {

struct help_options {
    std::optional<bool> verbose;
    int columns = cmd_default_columns;
};

int read_columns(const char *text)
{
    long columns = std::strtol(text, nullptr, 0);
    return columns < 1 ? cmd_default_columns : static_cast<int>(std::min(columns, 10000L));
}

// Takes the options off the front of the arguments. Returns false when one lacks its value.
bool take_options(std::span<char *> &arguments, help_options &options)
{
    while (!arguments.empty()) {
        std::string_view argument = arguments.front();
        if (argument == "-v" || argument == "--verbose=1") {
            options.verbose = true;
        } else if (argument == "--verbose=0") {
            options.verbose = false;
        } else if (argument == "-c") {
            if (arguments.size() < 2)
                return false;
            arguments = arguments.subspan(1);
            options.columns = read_columns(arguments.front());
        } else {
            return true;
        }
        arguments = arguments.subspan(1);
    }
    return true;
}

void print_names(int columns)
{
    std::vector<const cmd_entry_t *> commands = cmd_sorted_commands();
    std::erase_if(commands, [](const cmd_entry_t *entry) { return cmd_is_hidden(*entry); });
    int width = 1;
    for (const cmd_entry_t *entry : commands)
        width = std::max(width, static_cast<int>(std::strlen(entry->name)));

    // The blanks between the names don't count.
    auto names_a_line = static_cast<std::size_t>(std::max(columns / width, 1));
    for (std::size_t i = 0; i < commands.size(); ++i) {
        bool ends_line = (i + 1) % names_a_line == 0 || i + 1 == commands.size();
        cmd_printf("%*s%s", width, commands[i]->name, ends_line ? "\n" : " ");
    }
}

struct display {
    // An entry whose name holds one of them is shown.
    std::span<const std::string_view> words;
    help_options options;

    bool matches(std::string_view name) const
    {
        auto is_in_name = [=](std::string_view word) {
            return name.find(word) != std::string_view::npos;
        };
        return std::ranges::any_of(words, is_in_name);
    }
    bool names(std::string_view name) const
    {
        return std::ranges::find(words, name) != words.end();
    }
};

void print_entry(const cmd_entry_t &entry, const std::string &prefix, const help_options &options)
{
    if (!prefix.empty())
        cmd_printf("%s ", prefix.c_str());
    cmd_printf("%s", entry.name);
    if (entry.callback && entry.usage && *entry.usage)
        cmd_printf(" %s", entry.usage);
    if (entry.help && *entry.help)
        cmd_printf(" -- %s", entry.help);
    cmd_printf("\n");
    if (options.verbose.value_or(false) && entry.notes && *entry.notes)
        cmd_flow_text(options.columns, "  ", entry.notes);
}

// Shows the entry and all below it, as far as they match.
void show(const cmd_entry_t &entry, const std::string &prefix, const display &display)
{
    if (cmd_is_hidden(entry) && !display.names(entry.name))
        return;
    if (display.matches(entry.name))
        print_entry(entry, prefix, display.options);
    std::string path = prefix.empty() ? entry.name : prefix + ' ' + entry.name;
    for (const cmd_entry_t *sub = entry.subcommands; sub; sub = sub->next)
        show(*sub, path, display);
}

}  // namespace

int cmd_list(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    print_names(argc == 2 ? read_columns(argv[1]) : cmd_default_columns);
    return CMD_OK;
}

int cmd_search(int argc, char **argv)
{
    std::span<char *> arguments{argv + 1, static_cast<std::size_t>(argc - 1)};
    help_options options;
    if (!take_options(arguments, options) || arguments.empty())
        return CMD_USAGE_ERROR;
    std::vector<std::string_view> words{arguments.begin(), arguments.end()};
    for (const cmd_entry_t *entry : cmd_sorted_commands())
        show(*entry, "", {words, options});
    return CMD_OK;
}

int cmd_help(int argc, char **argv)
{
    std::span<char *> arguments{argv + 1, static_cast<std::size_t>(argc - 1)};
    help_options options;
    if (!take_options(arguments, options))
        return CMD_USAGE_ERROR;
    if (arguments.empty()) {
        cmd_printf("You should request help for one of the commands:\n");
        print_names(options.columns);
        return CMD_OK;
    }

    std::string prefix;
    for (const char *word : arguments.first(arguments.size() - 1))
        prefix += prefix.empty() ? word : std::string{" "} + word;
    const char *name = arguments.back();
    const cmd_entry_t *entry = cmd_find(prefix.empty() ? name : prefix + ' ' + name);
    if (!entry) {
        cmd_printf("Command is not valid: \"");
        if (!prefix.empty())
            cmd_printf("%s ", prefix.c_str());
        cmd_printf("%s\"\n", name);
        return CMD_ERROR;
    }
    if (!options.verbose)
        options.verbose = entry->callback != nullptr;
    std::string_view everything[] = {""};  // which every name holds
    show(*entry, prefix, {everything, options});
    return CMD_OK;
}
