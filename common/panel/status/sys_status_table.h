// sys_status_table.h: every status that a module can have. status_display.cpp says what the panel
// shows for it.
#pragma once

#include <span>

#include "common/panel/status/sys_status.h"

extern const std::span<const ui_sys_status_t> ui_sys_status_table;
