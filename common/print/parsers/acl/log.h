// log.h: the log lines of the service commands.
#pragma once

#include "common/base/debug/logger.h"

// What a person at the console must see, such as a restart, is logged as LOG_ERR: notices aren't
// printed by default.
#define ACL_LOG(level, ...) LOG_LINE(logger_id(LOG_SYSTEM), level, __VA_ARGS__)
