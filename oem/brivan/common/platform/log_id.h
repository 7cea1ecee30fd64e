// log_id.h: the log id under which this folder prints.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t platform_log_id = logger_id(LOG_SYSTEM, 15);
