// command_names.h: what the tables of private commands have in common, that of the station and that
// of the printer's own network: how callers look a command up by name, and how its row is found.
//
// A command has a number, or shares it with its family and has a sub-command of its own, which
// comes in the flags of the request. The tables' rows have `number`, `sub` (0: none) and `name`
// (empty: not described).
#pragma once

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <span>
#include <vector>

#include "common/base/text/str.h"

constexpr std::uint32_t first_command_number = 0x8BE0;  // of those that are described
// With the sub-command 1, the station leaves its network. To throw a guest out of the printer's own
// network, there is deauthenticate_command (../control/w5j2_shim.h).
constexpr std::uint32_t deauth_command = 0x8BE8;
constexpr std::uint32_t bss_type_command = 0x89FF;  // of both interfaces: run_bss_type()
constexpr std::uint32_t user_command = 0x8BF7;      // a family, with these sub-commands and others
constexpr std::uint16_t setuserscan = 3, getscantable = 4;

// The description of one command, as the Linux wireless extensions have it (iw_priv_args).
struct wireless_command_name {
    // Below first_command_number it is a sub-command of the family with these arguments.
    std::uint32_t number;
    std::uint16_t set_arguments, get_arguments;  // type and largest count: see below
    char name[64];                               // empty: begins a family
};

constexpr std::uint16_t no_arguments = 0, address_type = 0x6000;
constexpr std::uint16_t bytes(unsigned count)
{
    return static_cast<std::uint16_t>(0x1000 | count);
}
constexpr std::uint16_t characters(unsigned count)
{
    return static_cast<std::uint16_t>(0x2000 | count);
}
constexpr std::uint16_t integers(unsigned count)
{
    return static_cast<std::uint16_t>(0x4000 | count);
}

// The arguments of all commands with that number. Each described command needs a family, even if it
// has the number for itself.
struct command_family {
    std::uint32_t number;
    std::uint16_t set_arguments, get_arguments;
    int unknown_sub = -EINVAL;  // what other sub-commands get
};

// The described commands, in the order of the table. Before the first sub-command of each family
// stands a row for the family.
template <typename Row>
std::vector<wireless_command_name> wosl_describe_commands(std::span<const Row> commands,
                                                          std::span<const command_family> families)
{
    std::vector<wireless_command_name> names;
    auto add = [&](std::uint32_t number, const command_family &family, const char *name) {
        wireless_command_name row{number, family.set_arguments, family.get_arguments, {}};
        str_copy(row.name, sizeof row.name, name);
        names.push_back(row);
    };
    for (const Row &command : commands) {
        if (!*command.name)
            continue;
        auto &family = *std::ranges::find(families, command.number, &command_family::number);
        bool is_open =
            std::ranges::find(names, command.number, &wireless_command_name::number) != names.end();
        if (command.sub != 0 && !is_open)
            add(command.number, family, "");
        add(command.sub != 0 ? command.sub : command.number, family, command.name);
    }
    return names;
}

// Null when there is none.
template <typename Row>
const Row *wosl_find_command(std::span<const Row> commands, std::uint32_t number, std::uint16_t sub)
{
    auto command = std::ranges::find_if(commands, [&](const Row &each) {
        return each.number == number && (each.sub == 0 || each.sub == sub);
    });
    return command == commands.end() ? nullptr : &*command;
}

// What a caller gets when there is none.
inline int wosl_unknown_command(std::span<const command_family> families, std::uint32_t number)
{
    auto family = std::ranges::find(families, number, &command_family::number);
    return family == families.end() ? -EINVAL : family->unknown_sub;
}
