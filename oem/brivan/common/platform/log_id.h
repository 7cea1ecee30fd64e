// log_id.h: where the platform's settings report.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t platform_log_id = logger_id(LOG_SYSTEM, 15);
