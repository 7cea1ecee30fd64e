// logger_names.h: what the logger's modules, submodules and levels are called.
#pragma once

#include "common/base/debug/logger.h"

// The log id of the logger's own lines.
constexpr logger_log_id_t logger_log_id = logger_id(LOG_SYSTEM, 9);

// Null where no module has the number.
extern const char *const debug_logger_module_idx_names[LOG_MODULES];
extern const char *const debug_logger_level_names[LOG_LEVELS];

// What logger_find_level() gives for "off".
constexpr int logger_level_off = 999;

// Each finds the first name that begins with the text. What isn't found gives a negative value: -1
// for a submodule, and minus the number of modules or levels, which the log shows.
int logger_find_module(const char *text);
int logger_find_level(const char *text);
int logger_find_submodule(int module, const char *text);

// Null for a submodule without a name.
const char *logger_submodule_name(unsigned module, unsigned submodule);
