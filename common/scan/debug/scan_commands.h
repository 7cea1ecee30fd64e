// scan_commands.h: the debug command "scan".
#pragma once

#include <cstdint>

#include "common/scan/support/scandbg.h"

void scan_cmdline_init();

// Each source of this folder registers its part of the command. scan_cmdline_init() calls them.
void scan_config_commands_init();
void scan_device_commands_init();
void scan_cal_commands_init();
void scan_pipe_commands_init();
void scan_store_commands_init();
void scan_task_commands_init();
void scan_var_commands_init();

// Queues a request for the scan task, which serves it after the scan in progress. scandbg.h says
// what param2 is. Returns the command's result.
int scan_post_request(scan_dbgmsg request, std::uint32_t param2 = 0);
