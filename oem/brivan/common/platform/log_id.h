// log_id.h: where the platform's settings report.
#pragma once

#include "common/debug/logger.h"

constexpr logger_log_id_t log_platform = logger_id(LOG_SYSTEM, 15);
