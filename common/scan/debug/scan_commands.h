// scan_commands.h: the debug command "scan".
#pragma once

void scan_cmdline_init();

// For the sources of this folder, each of which registers its part of the command.
void scan_config_commands_init();
void scan_device_commands_init();
void scan_cal_commands_init();
void scan_pipe_commands_init();
void scan_store_commands_init();
void scan_task_commands_init();
void scan_var_commands_init();
