// ui_sys_cmd.h: the command "ui_sys" shows and posts the modules' states.
#pragma once

void ui_sys_cmd_register();
