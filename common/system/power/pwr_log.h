// pwr_log.h: where the power manager logs.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t power_log_id = logger_id(LOG_SYSTEM, 16);
