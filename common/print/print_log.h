// print_log.h: where the modules of the print path log.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t print_log_id = logger_id(LOG_PRINT);
