#include "common/base/shell/builtin.h"

#include "common/base/shell/cmd.h"
#include "common/base/shell/service_access.h"
#include "common/base/text/str.h"

namespace {

int flow_text(int argc, char **argv)
{
    std::uint32_t columns;
    if (argc != 4 || str_to_u32_in_base(argv[1], str_c_notation, &columns) != 0)
        return CMD_USAGE_ERROR;
    cmd_flow_text(static_cast<int>(columns), argv[2], argv[3]);
    return CMD_OK;
}

void print_arguments(int argc, char **argv, const char *end)
{
    for (int i = 1; i < argc; ++i)
        cmd_printf("%s%s", argv[i], i + 1 < argc ? " " : end);
}

int echo(int argc, char **argv)
{
    print_arguments(argc, argv, "");
    return CMD_OK;
}

int puts(int argc, char **argv)
{
    print_arguments(argc, argv, "\n");
    return CMD_OK;
}

constexpr char list_help[] = "List all top level commands";
constexpr char list_usage[] = "[<columns> = 80]";
constexpr char search_help[] = "Search for commands that contain certain words";
constexpr char search_usage[] = "[-v] [-c <columns>] [<string 1> [<string 2>] ...]";
constexpr char search_notes[] =
    "All commands whose name contains at least one of the provided strings are displayed. You can "
    "use this to search for commands when you do not know the exact name but only a partial name.";
constexpr char help_help[] = "Show help for commands";
constexpr char help_usage[] = "[-v] [--verbose=0|1] [-c <columns>] <cmd>";
constexpr char help_notes[] =
    "Gives help for a command. When verbose help is requested the notes for a specific command are "
    "provided formatted to the specified number of columns.";

constexpr cmd_definition builtins[] = {
    {"cmd", "Cmd system commands", nullptr, nullptr, nullptr},
    {"flowtext", "Flow a text string for line breaks", "<columns> <prefix> <string>",
     "Reflow the provided <string> to the specified number of <columns>. Each new line will be "
     "prefixed by <prefix>.",
     flow_text, cmd_harmless},
    {"cmd list", list_help, list_usage, nullptr, cmd_list, cmd_harmless},
    {"list", list_help, list_usage, nullptr, cmd_list, cmd_harmless},
    {"cmd search", search_help, search_usage, search_notes, cmd_search, cmd_harmless},
    {"search", search_help, search_usage, search_notes, cmd_search, cmd_harmless},
    {"cmd help", help_help, help_usage, help_notes, cmd_help, cmd_harmless},
    {"help", help_help, help_usage, help_notes, cmd_help, cmd_harmless},
    {"echo", "print arguments as output (no implicit CR)", "...", "Prints all arguments", echo,
     cmd_harmless},
    {"puts", "print arguments as output (with implicit CR)", "...",
     "Prints all arguments followed by a CRLF", puts, cmd_harmless},
    {"cmd store", "Store (or append) the results of a command in a file", "[+]<filename> <cmd>",
     "Store the results of the command execution in the specified filename. If filename is "
     "preceded by a + sign then the results are added to any contents already in the file. As a "
     "matter of practical detail, if <cmd> includes argmuments then the entire <cmd> string should "
     "be specified inside of double quotes. For example: \"puts {This is a test}\"",
     cmd_store},
};

}  // namespace

void cmd_init()
{
    cmd_register_all(builtins);
    service_access_cmd_register();
}
