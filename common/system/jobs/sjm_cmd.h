// sjm_cmd.h: the debug command "sjm".
#pragma once

void sjm_cmd_init();
