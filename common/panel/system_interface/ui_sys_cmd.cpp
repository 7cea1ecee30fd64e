/*
 * Shows the slots of the status poster in the debug shell, and posts states and events by hand.
 * Reading goes through the slots one by one and prints a table, or a single field of one module.
 * Posting makes a parameter block of the words after the second argument and hands it to the same
 * functions that the services use, so the listeners can't tell the difference.
 */
#include "common/panel/system_interface/ui_sys_cmd.h"

#include <strings.h>

#include "common/base/shell/cmd.h"
#include "common/panel/status/sys_status.h"
#include "common/panel/system_interface/ui_sys.h"

namespace {

void print_header()
{
    cmd_printf("%-12s %-20s %-12s %-8s %-10s %s\n", "Module", "State", "Code", "Timed?", "Overall?",
               "Data");
}

const char *yes_or_no(bool value)
{
    return value ? "Yes" : "No";
}

// The slot must be in use, as the status is read without a check. "0x", eight digits and three
// spaces fill the 13 columns that the heading gives to "Code".
void print_row(const ui_sys_module_view &module, bool is_overall)
{
    cmd_printf("%-12s %-20s 0x%08x   %-8s %-10s %s\n", module.module, module.status->state,
               module.status->code, yes_or_no(module.is_timed), yes_or_no(is_overall),
               module.data.c_str());
}

// Only the value goes through cmd_append_result(); its label is just printed. The field's name may
// be in capitals.
int print_field(const ui_sys_module_view &module, const char *field)
{
    auto is = [field](const char *name) { return strcasecmp(field, name) == 0; };
    if (is("state")) {
        cmd_printf("State: ");
        cmd_append_result("%s", module.status->state);
    } else if (is("code")) {
        cmd_printf("Code: ");
        cmd_append_result("%08x", module.status->code);
    } else if (is("data")) {
        cmd_printf("Data: ");
        cmd_append_result("%s", module.data.c_str());
    } else if (is("timed")) {
        cmd_printf("Timed: ");
        cmd_append_result("%s", yes_or_no(module.is_timed));
    } else {
        return CMD_USAGE_ERROR;
    }
    return CMD_OK;
}

// argv[0] is "get" itself. One word lists all modules, two give the row of one module, and three
// give one field without the table's heading.
int run_get(int argc, char **argv)
{
    if (argc > 3)
        return CMD_USAGE_ERROR;
    unsigned overall = ui_sys_status_overall();
    bool found = false;
    if (argc < 3)
        print_header();
    for (unsigned slot = 0; slot < MAX_NUM_MODULES; ++slot) {
        ui_sys_module_view module = ui_sys_module_get(slot);
        // The status is tested first, because a free slot has no module name to compare with.
        if (!module.status || (argc > 1 && std::string_view{argv[1]} != module.module))
            continue;
        found = true;
        if (argc == 3)
            return print_field(module, argv[2]);
        print_row(module, slot == overall);
    }
    // Finding nothing is an error only when a module was named.
    return found || argc == 1 ? CMD_OK : CMD_USAGE_ERROR;
}

// Runs `use` on the module, the word after it, and the parameters.
template <typename Use>
int use_arguments(int argc, char **argv, Use use)
{
    if (argc < 3)
        return CMD_USAGE_ERROR;
    ui_sys_data_block_t *data = ui_sys_data_from_args(argc, argv, 3);
    // Null means no parameters as well as wrong ones, and the count tells them apart: "scan idle"
    // is fine, while "scan idle int" is refused.
    if (argc > 3 && !data)
        return CMD_USAGE_ERROR;
    // The parameters now belong to `use`. Its result isn't looked at, so a state that the table
    // doesn't have still gives CMD_OK.
    use(argv[1], argv[2], data);
    return CMD_OK;
}

int run_set(int argc, char **argv)
{
    return use_arguments(argc, argv, ui_sys_status_post);
}

int run_event(int argc, char **argv)
{
    return use_arguments(argc, argv, ui_sys_notify_ui_of_event);
}

constexpr cmd_definition commands[] = {
    {"ui_sys", "ui_system_interface utilities", nullptr, nullptr, nullptr},
    {"ui_sys state", "Debug ui_system_interface module states", nullptr, nullptr, nullptr},
    {"ui_sys state get", "Show what state a module is in", "[<module>] [state|code|data|timed]",
     "If no module name is given, all known modules will be listed", run_get, cmd_harmless},
    {"ui_sys state set", "Set the state of a module",
     "<module> <state> [<param_type> <param_value> ...]",
     "param_type may be 'int' (integer) or 'str' (string).", run_set},
    {"ui_sys event", "Send an event to the UI", "<module> <event> [<param_type> <param_value> ...]",
     "param_type may be 'int' (integer), or 'str' (string).", run_event},
};

}  // namespace

void ui_sys_cmd_register()
{
    cmd_register_all(commands);
}
