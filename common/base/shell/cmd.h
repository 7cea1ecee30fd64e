// cmd.h: the debug command shell: how a module registers its commands, and what their handlers
// print with. For running command lines, see context.h.
#pragma once

#include <cstdint>
#include <span>

constexpr int CMD_OK = 0;
constexpr int CMD_ERROR = -1;
constexpr int CMD_USAGE_ERROR = -2;  // the shell then prints the usage line

// argv[0] is the command's whole path. Handlers read numbers with str_to_u32(), and answer
// CMD_USAGE_ERROR to other texts.
using cmd_handler = int (*)(int argc, char **argv);

// The handler of a command without arguments that runs these functions, one after the other.
template <void (*...actions)()>
int cmd_without_arguments(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    (actions(), ...);
    return CMD_OK;
}

// Who may run a command. Print jobs and the HTTP console get only the harmless ones, unless service
// access is on (service_access.h). Harmless: it changes nothing, starts or stops nothing, shows no
// secret, and answers only whoever asked, since a script could flood the serial console.
enum cmd_access : std::uint8_t { cmd_serial_only, cmd_harmless };

// Registers a command. The path is its name, or for a sub-command its group's path, a blank and the
// name. A null handler makes a group. A name has lower-case letters, digits and "_" only; lists
// leave out those that begin with "_". The texts are not copied, and may be null. `help` is one
// line, and `notes` are what verbose help adds to it. `usage` names the arguments; in the usage
// line, null becomes "...". Returns CMD_OK, or CMD_ERROR when the path is wrong or taken, its group
// is missing, or memory is short.
int cmd_register(const char *path, const char *help, const char *usage, const char *notes,
                 cmd_handler handler, cmd_access access = cmd_serial_only);

// For modules that keep their commands in a table, each group before what it holds. Halts when one
// can't be registered.
struct cmd_definition {
    const char *path;
    const char *help;
    const char *usage;
    const char *notes;
    cmd_handler handler;
    cmd_access access = cmd_serial_only;
};
void cmd_register_all(std::span<const cmd_definition> commands);
inline int cmd_register(const cmd_definition &command)
{
    return cmd_register(command.path, command.help, command.usage, command.notes, command.handler,
                        command.access);
}
// For modules that start again whenever power comes back: a command that is there already stays.
int cmd_register_once(const cmd_definition &command);

// Print to the command's output; append to the command's result. Return the number of characters.
// For handlers only: elsewhere they do nothing and return -1.
int cmd_printf(const char *format, ...);
int cmd_append_result(const char *format, ...);

enum cmd_dump_unit : int { cmd_dump_bytes, cmd_dump_half_words, cmd_dump_words };  // 1, 2, 4 bytes
enum cmd_dump_mode : int {
    cmd_dump_hex_and_characters,  // the characters of single bytes only
    cmd_dump_hex,
    cmd_dump_characters,
};
// Prints `count` units of memory or registers. Returns CMD_OK, or CMD_USAGE_ERROR for a unit or
// mode that isn't listed above.
int cmd_hex_dump(const void *address, std::uint32_t count, cmd_dump_unit unit, cmd_dump_mode mode);

// Sleeps in a command's handler. Returns false, early, when the script is to be stopped.
bool cmd_sleep(std::uint32_t ticks);

// Registers the shell's own commands. Once.
void cmd_init();
