// copy_cmd.h: the console command "copy".
#pragma once

void copyappcmd_init();
