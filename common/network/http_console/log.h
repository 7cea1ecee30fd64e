// log.h: the log lines of the HTTP console.
#pragma once

#include "common/base/debug/logger.h"

constexpr logger_log_id_t dbghttp_log_id = logger_id(LOG_NETWORK, 14);
