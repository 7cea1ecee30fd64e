/*
 * Builds the shell command "scan": it registers the group first, and then has each part add its
 * own subcommands beneath it.
 */
#include "common/scan/debug/scan_commands.h"

#include "common/base/shell/cmd.h"
#include "common/scan/test_input/icefile_app.h"

void scan_cmdline_init()
{
    cmd_register("scan", nullptr, nullptr, nullptr, nullptr);  // the group of all that follow
    scan_var_commands_init();
    scan_config_commands_init();
    scan_device_commands_init();
    scan_store_commands_init();
    scan_task_commands_init();
    scan_cal_commands_init();
    scan_pipe_commands_init();
    scan_icefile_commands_init();
}
