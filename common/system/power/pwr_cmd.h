// pwr_cmd.h: the command "pwrmgr".
#pragma once

#include "common/system/power/pwr_mgr.h"

const char *pwr_state_name(pwr_mgr_state_t state);

void pwr_cmd_init();
